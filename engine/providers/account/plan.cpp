/*
 * Remembers for each account whether the gateway's plan is active, absent or not known, and
 * answers from memory where it can. The first look at an account fills its entry from the state
 * file; later news goes through note(), which changes the entry, writes the file and wakes whoever
 * waits. find_out_plan() puts the question on a thread of its own, so a slow gateway costs its
 * caller no more than the deadline. An entry's mutex guards its state and is let go before the
 * file is read or written. Entries and file are both keyed by account_key(), so no token is
 * written there.
 */
#include "engine/providers/account/plan.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>

#include "base/crypto/hash.h"
#include "base/files/home.h"
#include "base/files/shared_file.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/net/oauth.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/trace/trace.h"
#include "engine/config/settings.h"

namespace zelk::providers {
namespace {

constexpr std::string_view kFile = "quillet.json";
// The 64 accounts include the one being written.
constexpr size_t kMostBytes = 1 << 20, kMostAccounts = 64;
constexpr int64_t kFreshMs = 3'600'000;

// note() treats this source as a mere inference; a state from any other source counts as told.
constexpr std::string_view kCatalogue = "catalog";

constexpr auto kPlans = enum_words<PlanState>(
    {{PlanState::unknown, "none"}, {PlanState::active, "has_quillet"}, {PlanState::absent, "no_quillet"}});

// One entry is shared by all threads that deal with the account, and its mutex guards every member
// but the condition. `read` says that the file has been consulted, `asking` that a thread is under
// way with the question.
struct Known {
    std::mutex mutex;
    std::condition_variable changed;
    PlanState state{};
    bool read{}, told{}, asking{};  // told: by the gateway, in this run
};

// The map's lock covers only the lookup, and entries are never removed, so all callers with the
// same key get the same Known for the whole run.
std::shared_ptr<Known> known_of(const std::string& account) {
    struct All {
        std::mutex mutex;
        std::map<std::string, std::shared_ptr<Known>> by_account;
    };
    static All& all = *new All;  // questions may outlive main()
    std::lock_guard lock(all.mutex);
    auto& known = all.by_account[account];
    if (!known) known = std::make_shared<Known>();
    return known;
}

struct Saved {
    PlanState state{};
    bool fresh{};  // the gateway needn't be asked again yet
};
// A missing no_plan reads as unknown, a missing time as 1970 and so as stale. With no_plan true,
// checked ten minutes ago, the age is 600'000 ms: absent and fresh. Unknown can be fresh as well,
// when the gateway was asked and said nothing of plans.
Saved saved_state(json::Value file, const std::string& account) {
    const json::Value saved = file["teams"][account];
    const auto none = saved["no_plan"].boolean();
    const int64_t age = wall_ms() - saved["checked_at_ms"].integer().value_or(0);
    // A time in the future, as after the clock was set back, gives a negative age and counts as
    // stale; otherwise the entry could stay fresh far longer than an hour.
    return {!none   ? PlanState::unknown
            : *none ? PlanState::absent
                    : PlanState::active,
            age >= 0 && age < kFreshMs};
}

// No folder, no file and a text that doesn't parse all end in an empty Saved, which isn't fresh,
// so the gateway may be asked.
Saved read_state(const std::string& account) {
    auto state = open_state_folder(StateUse::read);
    if (!state || !*state) return {};
    auto text = read_file(*state, kFile, kMostBytes, true);
    if (!text) return {};
    auto file = json::Document::parse(std::move(*text));
    return file ? saved_state(file->root(), account) : Saved();
}

// The other accounts stay, up to a number that nobody has.
Result<void> save_state(const std::string& account, PlanState plan) {
    const Folder state = TRY(open_state_folder(StateUse::write));
    SharedFile file = TRY(SharedFile::open(state, kFile, kMostBytes));
    auto old = json::Document::parse(file.text());
    // Where the file says the same and is still fresh, nothing is written. The old time stands
    // too, so repeated notes don't stretch the hour.
    if (old)
        if (const Saved saved = saved_state(old->root(), account); saved.state == plan && saved.fresh)
            return {};
    std::string text;
    json::Writer out(text);
    out.begin_object().key("teams").begin_object();
    out.key(account).begin_object();
    // Unknown is written by leaving no_plan out, which saved_state() reads back as unknown. The
    // time is written all the same, so the question rests for an hour.
    if (plan != PlanState::unknown) out.member("no_plan", plan == PlanState::absent);
    out.member("checked_at_ms", wall_ms()).end_object();
    // Starts at one for the account written above. With 64 others in the file, 63 are copied and
    // the last is dropped. The key is compared first, so this account's old entry takes no place
    // in the count. If the old text doesn't parse, the file begins anew with this account alone.
    size_t kept = 1;
    if (old)
        for (json::Member member : (*old)["teams"].members())
            if (member.key != account && kept++ < kMostAccounts) out.key(member.key).raw(member.value.raw());
    out.end_object().end_object();
    return file.replace(text + "\n");
}

// What was saved counts until somebody knows better. The file isn't read with the lock.
std::unique_lock<std::mutex> locked(Known& known, const std::string& account) {
    std::unique_lock lock(known.mutex);
    if (known.read) return lock;
    lock.unlock();
    const Saved saved = read_state(account);
    lock.lock();
    // Two threads may both have read the file while the lock was open. The first one back sets the
    // entry; the other drops its reading, which could otherwise undo what note() has stored since.
    if (!std::exchange(known.read, true)) {
        known.state = saved.state;
        // A saved state under an hour old counts as told: find_out_plan() doesn't ask again, and
        // the catalogue can't override it.
        known.told = saved.fresh;
    }
    return lock;
}

void note(Known& known, const std::string& account, PlanState state, std::string_view source) {
    {
        // The block ends before save_state(), so nobody who wants the state waits for the disk.
        const auto lock = locked(known, account);
        const bool inferred = source == kCatalogue;
        // An inference gives way to what was told, and one that brings nothing new causes no
        // write.
        if (inferred && (known.told || known.state == state)) return;
        // Set even when the told state is unknown, so the gateway isn't asked about this account
        // again in this run.
        known.told = !inferred;
        known.state = state;
    }
    trace("usage", "{} source={}", kPlans[state], source);
    if (auto saved = save_state(account, state); !saved)
        trace("usage", "the plan's state isn't kept: {}", saved.error().name);
    known.changed.notify_all();  // who waited may end the process next
}

}  // namespace

std::optional<std::string> account_key(const ResolvedCredential& credential) {
    // The source is part of the digest, so equal texts from different kinds of credential don't
    // meet in one account. The line breaks keep the parts apart: "ab" and "c" differ from "a" and
    // "bc".
    auto key = [](std::string_view source, std::string_view who) {
        return sha256_hex(std::string(source) + '\n' + std::string(who));
    };
    const std::string_view token = credential.token.reveal();
    switch (credential.source) {
        case CredentialSource::zelk_login: {
            // Built from the claims and not from the token's text, which changes with each
            // renewal. The same owner has a separate account for each project and team.
            const auto claims = oauth::token_claims(token);
            if (!claims) return {};
            const std::string_view owner = (*claims)["owner_id"].text();
            if (owner.empty()) return {};
            const std::string& team = credential.team_id.empty() ? credential.team_slug : credential.team_id;
            return key("login",
                       std::string(owner) + '\n' + std::string((*claims)["project_id"].text()) + '\n' + team);
        }
        // Both share one word, so the same key is the same account whichever of the two it came
        // from.
        case CredentialSource::sorvane_api_key:
        case CredentialSource::stored_key:
            if (token.empty()) return {};
            return key("api_key", token);
        case CredentialSource::brantel_oidc_token: {  // another one for each run
            const auto claims = oauth::token_claims(token);
            const std::string_view subject = claims ? (*claims)["sub"].text() : std::string_view();
            if (subject.empty()) return {};
            return key("oidc", subject);
        }
        case CredentialSource::chatgpt_subscription:
        case CredentialSource::grok_subscription:
        case CredentialSource::google_subscription:
            if (credential.account_id.empty()) return {};
            // The enumerator's number goes into the digest. Renumbering CredentialSource would
            // change these keys, and what is saved under the old ones would no longer be found.
            return key(std::to_string(static_cast<int>(credential.source)), credential.account_id);
        default: return {};
    }
}

// Asks no service, but the first call for an account may read the file.
PlanState known_plan(const ResolvedCredential& credential) {
    const auto account = account_key(credential);
    if (!account) return {};
    const auto known = known_of(*account);
    const auto lock = locked(*known, *account);
    return known->state;
}

// Unknown is no news here and is dropped. Only the asking thread passes it on, by calling note()
// directly.
void note_plan(const ResolvedCredential& credential, PlanState state, std::string_view source) {
    const auto account = account_key(credential);
    if (account && state != PlanState::unknown) note(*known_of(*account), *account, state, source);
}

void note_plan_models(const ResolvedCredential& credential) {
    note_plan(credential, PlanState::active, kCatalogue);
}

// Who has an older answer gets it at once, while the thread renews it for later callers. Only who
// has none waits, and gets whatever is known when the answer, the deadline or a cancel ends the
// wait.
PlanState find_out_plan(const ResolvedCredential& credential, const config::Settings& settings,
                        Deadline deadline, const Cancel& cancel) {
    const auto account = account_key(credential);
    if (!account) return {};
    const auto known = known_of(*account);
    auto lock = locked(*known, *account);
    const PlanState saved = known->state;
    if (!known->told && !known->asking) {
        // Everything is captured by value, because the detached thread may outlive the caller's
        // credential and settings; the shared pointer keeps the entry.
        auto ask = [known, account = *account, credential, settings] {
            const Credits credits = fetch_credits(credential, settings, Cancel::never());
            // One that says nothing about plans isn't asked again at each start.
            const bool tells = credits.quillet != PlanState::unknown;
            // Credits that carry a message are not noted, so a later call may ask again. An
            // unknown is noted only where nothing is known, lest it wipe out an active or absent
            // plan.
            if (credits.message.empty() && (tells || known_plan(credential) == PlanState::unknown))
                note(*known, account, credits.quillet, "credits");
            // Locked only now: known_plan() and note() take the same mutex themselves, and holding
            // it across them would block this thread for good.
            std::lock_guard done(known->mutex);
            known->asking = false;
            known->changed.notify_all();
        };
        auto thread = Thread::start("zelk-plan", std::move(ask));
        if (!thread) return saved;
        thread->detach();
        // Set after the start, yet in time: the caller still holds the lock, which the thread
        // needs before it can clear the flag. Without a thread it stays false, and the next call
        // tries again.
        known->asking = true;
    }
    // If the gateway has already answered without telling, nobody is asking and the condition
    // holds at once.
    if (saved == PlanState::unknown)
        (void)wait_until(lock, known->changed, deadline, cancel,
                         [&] { return !known->asking || known->state != PlanState::unknown; });
    return known->state;
}

bool plan_has_both(Provider& provider, const ResolvedCredential& credential, std::string_view model,
                   std::string_view other, const Cancel& cancel) {
    constexpr int64_t kCatalogueMs = 2000;
    // Only a known absence saves loading the list. An unknown plan goes on, since the list itself
    // marks which models are in the plan.
    if (known_plan(credential) == PlanState::absent) return false;
    const auto models = provider.load_models(credential, cancel, Deadline::in_ms(kCatalogueMs));
    auto has = [&](std::string_view id) {
        return std::ranges::any_of(
            *models, [&](const ModelInfo& info) { return info.in_plan && equal_ignoring_case(info.id, id); });
    };
    // The check of `models` must come first, as has() dereferences it.
    return models && has(model) && has(other);
}

std::string plan_line(PlanState state) {
    return state == PlanState::active ? "Quillet is active: its models use no Sorvane credits." : "";
}

}  // namespace zelk::providers

/*
 * Keeps tokens that are still to be revoked in one JSON file per kind, shared by the processes
 * that use the same state folder. Each change reads the list under its lock, edits it and writes
 * it back whole; requests to issuers run outside that lock. A claim, made of a process id and an
 * end time, marks who is sending an entry or telling of dropped ones, so that work isn't done
 * twice and a dead process doesn't block it. Entries dropped for lack of room are counted until
 * settle_telling() confirms that the person was told.
 */
#include "engine/providers/auth/sign_out_queue.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <limits>
#include <set>
#include <vector>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/stamped_lock.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/process/identity.h"
#include "base/sync/deadline.h"
#include "base/trace/trace.h"

namespace zelk::providers {
namespace {

// An entry has nine texts, at most 36,864 bytes, and eight entries make 294,912. A list within the
// other two limits can therefore still exceed kMostBytes, and write_list() has to shorten it.
constexpr size_t kMostEntries = 8, kMostBytes = 262144, kMostText = 4096;
constexpr int64_t kListLockMs = 12'000, kLongestMs = 30ll * 24 * 3600 * 1000;

struct ListFile {
    SignOutKind kind;
    std::string_view word, file, lock, label;
    // A try takes at most 15 s, or 45 s for brantel, so 17 s and 47 s leave 2 s to report the
    // outcome.
    int64_t claim_ms;  // longer than one try can take
};
// clang-format off
constexpr ListFile kListFiles[] = {
    {SignOutKind::codex, "codex", "chatgpt-revocations.json", "chatgpt-revocations.lock", "Codex kept sign-outs", 17'000},
    {SignOutKind::grok, "grok", "grok-revocations.json", "grok-revocations.lock", "Grok kept sign-outs", 17'000},
    {SignOutKind::google, "google", "google-revocations.json", "google-revocations.lock", "Google kept sign-outs", 17'000},
    {SignOutKind::brantel, "zelk_login", "auth-revocations.json", "auth-revocations.lock", "zelk login kept sign-outs", 47'000},
    {SignOutKind::mcp, "mcp", "mcp-revocations.json", "mcp-revocations.lock", "MCP kept sign-outs", 17'000},
};
// clang-format on
const ListFile& list_of(SignOutKind kind) { return *std::ranges::find(kListFiles, kind, &ListFile::kind); }

// The refresh token is the key: entries with the same one count as the same sign-out.
struct Entry {
    int64_t saved_at_ms{};
    KeptSignOut tokens;
    std::optional<SendingClaim> sending;
};
// Some process is telling the person of `count` dropped entries. The number is fixed here because
// `dropped` may grow meanwhile.
struct Telling {
    uint32_t count{};
    SendingClaim claim;
};
struct List {
    std::vector<Entry> entries;  // the oldest first
    uint32_t dropped{};          // given up unsent, and nobody was told yet
    std::optional<Telling> telling;
    bool reset{};  // what was stored is of no use: it is replaced, whatever else happens

    // The list must not be empty. The count stops at its largest value, since wrapping round to 0
    // would hide the loss.
    void drop_oldest() {
        entries.erase(entries.begin());
        if (dropped < std::numeric_limits<uint32_t>::max()) ++dropped;
    }
};

// Visits each text but the refresh token, which has rules of its own. Checking, reading, measuring
// and writing all go through here, so a text added here is handled by all four.
template <typename Tokens, typename Do>
void for_each_text(Tokens& tokens, const Do& use) {  // in the order of the file
    use("access_token", tokens.access_token);
    use("issuer", tokens.issuer);
    use("client_id", tokens.client_id);
    use("token_type_hint", tokens.token_type_hint);
    use("revocation_endpoint", tokens.revocation_endpoint);
    use("client_secret", tokens.client_secret);
    use("client_auth", tokens.client_auth);
    use("server_url", tokens.server_url);
}
std::string_view text_of(const Secret& secret) { return secret.reveal(); }
std::string_view text_of(const std::string& text) { return text; }

// The refresh token is required, the other texts may be empty. Both keep() and parse_entry() ask
// this, so nothing is written that would be refused when read.
bool fits(const KeptSignOut& tokens) {
    bool good = !tokens.refresh_token.empty() && tokens.refresh_token.reveal().size() <= kMostText;
    for_each_text(tokens, [&](const char*, const auto& text) { good &= text_of(text).size() <= kMostText; });
    return good;
}

// Nothing: it has another form. What is missing reads as `otherwise`.
std::optional<int64_t> number(json::Value value, int64_t most = INT64_MAX) {
    // A missing member reads as 0, which the callers take as no claim or no count. With the
    // default limit negative numbers pass too; is_held() treats such a process id as nobody.
    if (!value) return 0;
    auto found = value.integer();
    return found && (most == INT64_MAX || (*found >= 0 && *found <= most)) ? found : std::nullopt;
}

std::optional<Entry> parse_entry(json::Value value) {
    auto saved_at = value["saved_at_ms"].integer();
    auto pid = number(value["sender_pid"]), until = number(value["sending_until_ms"]);
    if (!saved_at || !pid || !until) return {};
    Entry entry{.saved_at_ms = *saved_at, .tokens = {}, .sending = {}};
    entry.tokens.refresh_token = Secret(value["refresh_token"].text());
    bool texts = true;
    for_each_text(entry.tokens, [&](const char* name, auto& text) {
        json::Value member = value[name];
        // A text may be missing and is then empty, but a member of another type spoils the entry.
        texts &= !member || member.string();
        text = std::remove_cvref_t<decltype(text)>(member.text());
    });
    if (!texts || !fits(entry.tokens)) return {};
    // Process id 0 means that nobody is sending it.
    if (*pid != 0) entry.sending = SendingClaim{*pid, *until};
    return entry;
}

// One bad entry spoils the whole list, which read_list() then replaces. Of entries with the same
// refresh token the first stays; beyond eight, the oldest are dropped and counted.
std::optional<List> parse_list(std::string text) {
    auto document = json::Document::parse(std::move(text), {.secret = true});
    if (!document) return {};
    json::Value root = document->root();
    constexpr int64_t kMostCount = std::numeric_limits<uint32_t>::max();
    auto dropped = number(root["dropped"], kMostCount), telling = number(root["telling"], kMostCount),
         teller = number(root["teller_pid"]), until = number(root["telling_until_ms"]);
    if (root["version"].integer() != 1 || !root["entries"].is(json::Kind::array) || !dropped || !telling ||
        !teller || !until)
        return {};
    List list;
    list.dropped = static_cast<uint32_t>(*dropped);
    for (json::Value value : root["entries"].items()) {
        auto entry = parse_entry(value);
        if (!entry) return {};
        bool known = std::ranges::any_of(list.entries, [&](const Entry& other) {
            return other.tokens.refresh_token == entry->tokens.refresh_token;
        });
        if (!known) list.entries.push_back(std::move(*entry));
    }
    while (list.entries.size() > kMostEntries) list.drop_oldest();
    // No more can be told than was dropped: with `dropped` 2 and `telling` 5, the count is 2. A
    // teller or a count of 0 means that nobody is telling.
    if (auto count = static_cast<uint32_t>(std::min(*dropped, *telling)); *teller != 0 && count != 0)
        list.telling = Telling{count, {*teller, *until}};
    return list;
}

std::string text_of(const List& list) {
    std::string text;
    // 1024 bytes for the frame and as many for each entry cover names and numbers; doubling the
    // sum leaves room for escaped characters.
    size_t most = 1024;
    for (const Entry& entry : list.entries) {
        most += 1024 + entry.tokens.refresh_token.reveal().size();
        for_each_text(entry.tokens, [&](const char*, const auto& one) { most += text_of(one).size(); });
    }
    text.reserve(2 * most);  // it never moves and leaves no copy behind
    json::Writer writer(text);
    writer.begin_object().member("version", 1).key("entries").begin_array();
    for (const Entry& entry : list.entries) {
        writer.begin_object()
            .member("saved_at_ms", entry.saved_at_ms)
            .member("refresh_token", entry.tokens.refresh_token.reveal());
        for_each_text(entry.tokens, [&](const char* name, const auto& one) {
            // parse_entry() reads a missing text as empty, so leaving it out loses nothing.
            if (!text_of(one).empty()) writer.member(name, text_of(one));
        });
        if (entry.sending)
            writer.member("sender_pid", entry.sending->pid)
                .member("sending_until_ms", entry.sending->until_ms);
        writer.end_object();
    }
    writer.end_array();
    if (list.dropped) writer.member("dropped", list.dropped);
    if (list.telling)
        writer.member("telling", list.telling->count)
            .member("teller_pid", list.telling->claim.pid)
            .member("telling_until_ms", list.telling->claim.until_ms);
    writer.end_object();
    text += '\n';
    return text;
}

// No file and an empty file both give an empty list. One with unusable content or access rights
// gives a list marked for replacement, while other errors are returned and leave the file as it
// is, since a later read may succeed.
Result<List> read_list(const ListFile& row, const Folder& folder) {
    auto useless = [&](std::string_view why) {
        trace("auth", "{} can't be used: {}", row.file, why);
        List list;
        // How many entries it held can't be known, so it counts as one, enough for the person to
        // be told.
        list.dropped = 1;
        list.reset = true;
        return list;
    };
    auto file = folder.file(row.file, O_RDONLY);
    if (!file && file.error() == "FileNotFound") return List();
    if (!file && (file.error() == "SymLinkLoop" || file.error() == "DurablePathUnsafe"))
        return useless("InsecureKeptSignOuts");
    if (!file) return std::unexpected(std::move(file).error());
    struct stat status;
    if (::fstat(file->get(), &status) != 0) return fail_errno(errno);
    // Tokens may be reachable by others through a second hard link or through rights for group or
    // others: mode 0600 passes, 0640 doesn't.
    if (status.st_nlink != 1 || status.st_mode & 077) return useless("InsecureKeptSignOuts");
    auto text = read_all(file->get(), kMostBytes);
    if (!text && text.error() == "StreamTooLong") return useless("StreamTooLong");
    if (!text) return std::unexpected(std::move(text).error());
    if (text->empty()) return List();
    auto list = parse_list(std::move(*text));
    return list ? *std::move(list) : useless("InvalidKeptSignOuts");
}

Result<void> write_list(const ListFile& row, const Folder& folder, List& list) {
    // An empty list is stored as no file, which lets a sweep return without taking the lock. A
    // count still to be told keeps the file.
    if (list.entries.empty() && list.dropped == 0) {
        before_durable_change();
        auto removed = folder.remove_file(row.file);
        if (!removed && removed.error() != "FileNotFound") return removed;
        // The file is already gone from the folder, so a failed sync is traced and not returned.
        if (auto synced = folder.sync(); !synced) trace("auth", "{}: {}", row.file, synced.error().name);
        return {};
    }
    std::string text = text_of(list);
    // Each round drops one entry and builds the text anew, wiping the old one because it holds
    // tokens. The last entry stays, whatever its size.
    while (text.size() > kMostBytes && list.entries.size() > 1) {
        trace("auth", "{}: over {} bytes", row.word, kMostBytes);
        list.drop_oldest();
        wipe(text);
        text = text_of(list);
    }
    auto written = replace_file(folder, row.file, text);
    wipe(text);
    return written;
}

// Reads the list under its lock, lets `change` have it, and saves it when that says so. Without a state
// folder there is nothing to change, unless it is to be made.
Result<void> change_list(const ListFile& row, StateUse use, const std::function<bool(List&)>& change) {
    Folder state = TRY(open_state_folder(use));
    if (!state) return use == StateUse::write ? fail("KeptSignOutsUnavailable") : Result<void>();
    // Held from before the read until after the write. Otherwise two processes could start from
    // the same list, and the later write would undo the earlier one.
    auto lock = TRY(StampedLock::take(state, row.lock, kListLockMs, "auth", std::string(row.label)));
    List list = TRY(read_list(row, state));
    // A reset list is written even if `change` had nothing to do, or each later read would meet
    // the same useless file.
    if (!change(list) && !list.reset) return {};
    return write_list(row, state, list);
}

void trace_failure(const ListFile& row, const Result<void>& done) {
    if (!done) trace("auth", "kept sign-outs of {}: {}", row.word, done.error().name);
}

// Entries from the future come from a clock that was wrong.
bool drop_old(const ListFile& row, List& list, int64_t now) {
    bool changed = false;
    for (Entry& entry : list.entries)
        if (entry.saved_at_ms > now) {
            // Left in the future, the entry would outlive its 30 days by as much as the clock was
            // wrong.
            entry.saved_at_ms = now;
            changed = true;
        }
    size_t old =
        std::erase_if(list.entries, [&](const Entry& entry) { return now - entry.saved_at_ms > kLongestMs; });
    // Entries that are too old aren't added to `dropped`, so the person isn't told of them; only
    // this trace is.
    if (old) trace("auth", "{} kept sign-outs of {} are too old", old, row.word);
    return changed || old;
}

// Wall time, because other processes compare the stored end with their own clock. For codex it
// lies 17 s ahead.
SendingClaim new_claim(const ListFile& row) { return {::getpid(), wall_ms() + row.claim_ms}; }

// Whether a process that still lives is at it.
bool is_held(const std::optional<SendingClaim>& claim, int64_t now) {
    // A claim past its end holds nothing, even if its process lives. The upper limit keeps the
    // cast to pid_t below from changing the number.
    if (!claim || claim->until_ms <= now || claim->pid <= 0 || claim->pid > INT32_MAX) return false;
    auto status = process_status(static_cast<pid_t>(claim->pid));
    // If the status can't be read for another reason than a missing process, the claim counts as
    // held; its end time frees the entry later.
    return status ? !status->dead : status.error() != "ProcessNotFound";
}

Result<void> keep(SignOutKind kind, const KeptSignOut& tokens, const SendingClaim& claim) {
    const ListFile& row = list_of(kind);
    if (!fits(tokens)) return fail("InvalidKeptSignOut");
    return change_list(row, StateUse::write, [&](List& list) {
        const int64_t now = wall_ms();
        drop_old(row, list, now);
        auto same = std::ranges::find_if(list.entries, [&](const Entry& entry) {
            return entry.tokens.refresh_token == tokens.refresh_token;
        });
        // A known token only gets the new claim and keeps its date, so keeping it again doesn't
        // prolong its 30 days. A new one goes to the end, where it survives the cut: a ninth entry
        // pushes out the first.
        if (same == list.entries.end())
            list.entries.push_back({.saved_at_ms = now, .tokens = tokens, .sending = claim});
        else
            same->sending = claim;
        while (list.entries.size() > kMostEntries) list.drop_oldest();
        return true;
    });
}

}  // namespace

// Returns the very claim that was stored, because finish_sign_out() compares with it before it
// releases the entry.
Result<SendingClaim> keep_sign_out_for_sending(SignOutKind kind, const KeptSignOut& tokens) {
    const SendingClaim claim = new_claim(list_of(kind));
    auto kept = keep(kind, tokens, claim);
    trace_failure(list_of(kind), kept);
    if (!kept) return std::unexpected(std::move(kept).error());
    return claim;
}

void finish_sign_out(SignOutKind kind, const KeptSignOut& tokens, const SendingClaim& claim, bool settled) {
    const ListFile& row = list_of(kind);
    trace_failure(row, change_list(row, StateUse::read, [&](List& list) {
                      auto found = std::ranges::find_if(list.entries, [&](const Entry& entry) {
                          return entry.tokens.refresh_token == tokens.refresh_token;
                      });
                      if (found == list.entries.end()) return false;
                      // A settled entry goes whoever holds its claim, as there is nothing left to
                      // send. An unsettled one only loses the claim, so the next sweep can take it
                      // at once.
                      if (settled) {
                          list.entries.erase(found);
                          return true;
                      }
                      if (found->sending != claim) return false;  // another process has taken it over
                      found->sending.reset();
                      return true;
                  }));
}

// Gives up every entry of the kind unsent. They go through drop_oldest() and are counted, so that
// a later sweep can have the person told.
void drop_sign_outs(SignOutKind kind) {
    const ListFile& row = list_of(kind);
    auto state = open_state_folder(StateUse::read);
    // If it can't be found out whether the file exists, change_list() is tried all the same and
    // its error is traced.
    if (!state || !*state || !state->exists(row.file).value_or(true)) return;
    trace_failure(row, change_list(row, StateUse::read, [](List& list) {
                      const bool any = !list.entries.empty();
                      while (!list.entries.empty()) list.drop_oldest();
                      return any;
                  }));
}

// Errors that another try wouldn't mend. They settle an entry as a success does, but don't count
// as revoked.
bool is_hopeless(const Error& error) {
    return error == "RevocationEndpointMissing" || error == "InvalidE2EOAuthIssuer" ||
           error == "KeptSignOutUnusable" || error == "InvalidE2EOAuthEndpoint";
}

// Claims the free entries in one change, sends them without the lock, and reports each outcome in
// a change of its own. Other processes can thus use the list while a slow issuer is waited for.
SignOutSweep sweep_sign_outs(SignOutKind kind, const Revoke& revoke, const std::function<void()>& begins,
                             const Cancel& cancel) {
    const ListFile& row = list_of(kind);
    SignOutSweep sweep;
    auto state = open_state_folder(StateUse::read);
    if (!state || !*state || !state->exists(row.file).value_or(true)) return sweep;

    const SendingClaim claim = new_claim(row);
    std::vector<KeptSignOut> ours;
    auto claimed = change_list(row, StateUse::read, [&](List& list) {
        const int64_t now = wall_ms();
        bool changed = drop_old(row, list, now);
        for (Entry& entry : list.entries)
            if (!is_held(entry.sending, now)) {
                entry.sending = claim;
                ours.push_back(entry.tokens);
            }
        // One process tells at a time. `dropped` isn't lowered before settle_telling(), so if the
        // teller dies, the number is still there for the next sweep.
        if (list.dropped && !(list.telling && is_held(list.telling->claim, now))) {
            list.telling = Telling{list.dropped, claim};
            sweep.to_tell = list.dropped;
            sweep.telling = claim;
        }
        // New claims have to be saved before anything is sent, or another process would take the
        // same entries.
        return changed || !ours.empty() || sweep.telling;
    });
    if (!claimed) {
        trace_failure(row, claimed);
        // Claims that weren't saved hold nobody off, so nothing is sent. The result is a fresh one
        // because the change may already have filled in `sweep`.
        return {};
    }
    if (!ours.empty() && begins) begins();
    std::set<std::string> failed_servers;  // the next entry would only wait for them again
    for (const KeptSignOut& tokens : ours) {
        if (cancel.requested() || failed_servers.contains(tokens.server_url)) {
            // Untried entries are released at once, so that the next sweep needn't wait for the
            // claim to end.
            finish_sign_out(kind, tokens, claim, false);
            continue;
        }
        auto done = revoke(tokens, cancel);
        if (!done) trace("auth", "earlier sign-out of {}: {}", row.word, done.error().name);
        finish_sign_out(kind, tokens, claim, done || is_hopeless(done.error()));
        if (done) ++sweep.revoked;
        if (!done && !is_hopeless(done.error())) failed_servers.insert(tokens.server_url);
    }
    return sweep;
}

void settle_telling(SignOutKind kind, const SignOutSweep& sweep, bool told) {
    if (!sweep.telling) return;
    const ListFile& row = list_of(kind);
    trace_failure(row, change_list(row, StateUse::read, [&](List& list) {
                      // The claim ran out and another process has taken over the telling, so the
                      // count is now its affair.
                      if (!list.telling || list.telling->claim != *sweep.telling) return false;
                      // Takes off only what was told: if 3 were being told and a fourth was
                      // dropped meanwhile, 1 remains. If nobody was told, the count stays whole
                      // and only the claim goes.
                      if (told) list.dropped -= std::min(list.dropped, list.telling->count);
                      list.telling.reset();
                      return true;
                  }));
}

std::string dropped_sign_outs_text(std::string_view label, uint32_t count) {
    // An empty label takes its space with it: "1 earlier sign-out", but "2 earlier MCP sign-outs".
    const std::string_view space = label.empty() ? "" : " ";
    return count == 1 ? fmt::format(
                            "1 earlier {}{}sign-out was dropped before zelk could revoke it; it may stay "
                            "active until it expires.",
                            label, space)
                      : fmt::format(
                            "{} earlier {}{}sign-outs were dropped before zelk could revoke them; they "
                            "may stay active until they expire.",
                            count, label, space);
}

}  // namespace zelk::providers

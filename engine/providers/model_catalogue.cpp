/*
 * Keeps one list of models for each address and login, loaded on detached threads and shared by
 * whoever asks. `listed_models` starts a load when the list is due and none is running; it waits
 * only while there is no list yet, and otherwise returns the last good one at once. Each `List`
 * has its own mutex, the table with its count of running loads has another, and the state for
 * fault reports a third. Where two are held together, a list's mutex is taken before the table's,
 * never the other way round.
 */
#include "engine/providers/model_catalogue.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "base/crypto/hash.h"
#include "base/sync/thread.h"
#include "base/trace/trace.h"
#include "engine/providers/recent_events.h"

namespace zelk::providers {
namespace {

constexpr int64_t kGoodForMs = 300'000, kFirstPauseMs = 5000, kLongestPauseMs = 300'000;
constexpr int64_t kFreshMs = 5000;  // for who opens a list

// `mutex` guards the other fields. `due_at` starts at 0, so a new list is due when it is first
// asked for.
struct List {
    std::mutex mutex;
    std::condition_variable changed;
    std::optional<std::vector<ModelInfo>> models;  // of the last load that went well
    Error error;                                   // of the last one, without a name where it went well
    bool loading{};
    int64_t due_at{}, begun_at{}, pause_ms = kFirstPauseMs;
};

struct Lists {
    std::mutex mutex;
    std::map<std::string, std::shared_ptr<List>> by_name;
    size_t loading{};
    std::condition_variable changed;
};
Lists& lists() {
    static Lists& lists = *new Lists;  // loads may outlive main()
    return lists;
}

// A token may change while its account stays; a key is its own account.
std::string name_of(const std::string& address, const ResolvedCredential& login) {
    const std::string account =
        login.account_id.empty() ? sha256_hex(login.token.reveal()) : "account " + login.account_id;
    // The address comes first, so a name built with an empty address is the end of that login's
    // names at any address. The line break before the source keeps source 3 from matching 13.
    return address + '\n' + std::to_string(static_cast<int>(login.source)) + '\n' + account;
}

std::shared_ptr<List> list_of(const std::string& name) {
    std::lock_guard lock(lists().mutex);
    // An unseen name gets a null pointer here, which the next line fills. Nothing takes lists out
    // of the table again.
    auto& list = lists().by_name[name];
    if (!list) list = std::make_shared<List>();
    return list;
}

// Those of that login, at any address; all for an empty name.
std::vector<std::shared_ptr<List>> lists_named(std::string_view end) {
    // Collects pointers only; callers lock the lists after the table's lock is gone. Locking them
    // in here could deadlock with `listed_models`, which calls `count_load` while it holds a list.
    std::vector<std::shared_ptr<List>> found;
    std::lock_guard lock(lists().mutex);
    for (const auto& [name, list] : lists().by_name)
        if (name.ends_with(end)) found.push_back(list);
    return found;
}

void count_load(bool begins) {
    std::lock_guard lock(lists().mutex);
    begins ? ++lists().loading : --lists().loading;
    lists().changed.notify_all();
}

// One state for all lists: when two loads overlap, the later change overwrites the earlier one.
struct LastLoad {
    std::mutex mutex;
    CatalogueState state;
};
LastLoad& last_load() {
    static auto& state = *new LastLoad;
    return state;
}
template <typename Change>
void change_state(Change change) {
    std::lock_guard lock(last_load().mutex);
    change(last_load().state);
}

void load(List& list, const FetchModels& fetch) {
    change_state([](CatalogueState& now) {
        now.state = "loading";
        now.asked_at_ms = wall_ms();
    });
    // Runs without a lock, so others can read the old list meanwhile.
    auto models = fetch();
    change_state([&](CatalogueState& now) {
        now.state = models ? "ready" : "failed";
        if (models) now.entries = models->size();
        now.failure = models ? std::nullopt : std::optional(models.error());
    });
    note_event(Affair::model_catalogue, "load", !models,
               models ? fmt::format("{} models", models->size())
                      : fmt::format("{} {}", models.error().name, models.error().text));
    std::lock_guard lock(list.mutex);
    list.loading = false;
    // An empty answer resets the error and the pause like any success, but doesn't replace a list
    // that is there.
    if (models) {
        // A server that suddenly has none has a bad moment, rather than no models.
        if (!models->empty() || !list.models) list.models = std::move(*models);
        list.error = {};
        list.pause_ms = kFirstPauseMs;
        list.due_at = monotonic_ms() + kGoodForMs;
    } else {
        trace("provider", "no list of models: {} {}", models.error().name, models.error().text);
        list.error = std::move(models).error();
        // The pause is used before it is doubled: failures in a row wait 5, 10, 20, 40, 80, 160
        // and then 300 seconds. `models` isn't touched, so an older list goes on serving.
        list.due_at = monotonic_ms() + list.pause_ms;
        list.pause_ms = std::min(2 * list.pause_ms, kLongestPauseMs);
    }
    list.changed.notify_all();
}

}  // namespace

CatalogueState catalogue_state() {
    std::lock_guard lock(last_load().mutex);
    return last_load().state;
}

Result<std::vector<ModelInfo>> listed_models(const std::string& address, const ResolvedCredential& login,
                                             FetchModels fetch, const Cancel& cancel, Deadline deadline) {
    if (cancel.requested()) return fail("Cancelled");
    const std::shared_ptr<List> list = list_of(name_of(address, login));
    std::unique_lock lock(list->mutex);
    if (!list->loading && monotonic_ms() >= list->due_at) {
        // Counted before the thread starts: otherwise `await_lists` could miss it, or a quick load
        // could take the count below 0.
        count_load(true);
        auto thread = Thread::start("zelk-models", [list, fetch = std::move(fetch)] {
            load(*list, fetch);
            count_load(false);
        });
        if (!thread) {
            // No thread will take the count back. `due_at` is unchanged, so the next caller tries
            // again at once.
            count_load(false);
            return std::unexpected(std::move(thread).error());
        }
        thread->detach();
        // Set after the start, yet not too late: `load` needs this list's mutex to clear it, and
        // that is held here until the wait or the return.
        list->loading = true;
        list->begun_at = monotonic_ms();
    }
    if (!list->models) TRY(wait_until(lock, list->changed, deadline, cancel, [&] { return !list->loading; }));
    if (list->models) return *list->models;
    return std::unexpected(list->error);
}

Error last_list_error(const ResolvedCredential& login) {
    Error error;
    int64_t latest = -1;
    for (const std::shared_ptr<List>& list : lists_named(name_of("", login))) {
        std::lock_guard lock(list->mutex);
        // `begun_at` is set when a load starts, so while the newest one still runs this is the
        // error of the load before it at that address.
        if (list->begun_at > latest) error = list->error;
        latest = std::max(latest, list->begun_at);
    }
    return error;
}

void hurry_lists() {
    for (const std::shared_ptr<List>& list : lists_named("")) {
        std::lock_guard lock(list->mutex);
        // A list begun at 100 s and due at 400 s becomes due at 105 s; `min` never puts it off.
        // After a failure the pause stands, so opening lists doesn't press a server in trouble.
        if (list->error.name.empty()) list->due_at = std::min(list->due_at, list->begun_at + kFreshMs);
    }
}

bool await_lists(const Cancel& cancel) {
    std::unique_lock lock(lists().mutex);
    if (lists().loading == 0) return false;
    // Also false when the wait ends early. The count falls only after `load` has returned, so the
    // results are in place by then.
    return wait_until(lock, lists().changed, {}, cancel, [] { return lists().loading == 0; }).has_value();
}

}  // namespace zelk::providers

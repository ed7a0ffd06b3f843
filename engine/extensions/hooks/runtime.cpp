/*
 * Holds the hooks of a folder as a set that is replaced whole, and for each agent the state in
 * which its events are told. HookRuntime::refresh() comes first: before it the runtime is off and
 * has no set, and only listeners hear anything. Later calls use the set it left, so a run keeps
 * its own even when a newer one comes. Most events run on the caller's thread; those told beside
 * go into a queue that one thread empties in order. finish() waits for that queue and then cancels
 * what remains, and the destructor joins the thread.
 */
#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

#include "base/contains.h"
#include "base/sync/thread.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/extensions/hooks/run.h"
#include "engine/extensions/hooks/waiting.h"

namespace zelk::extensions {

struct HookFiles::State {
    mutable std::mutex mutex;
    std::shared_ptr<const HookSet> set;
};

HookFiles::HookFiles(std::string workspace)
    : workspace_(std::move(workspace)), state_(std::make_unique<State>()) {}
HookFiles::~HookFiles() = default;

bool HookFiles::is_current() const {
    // Takes its own reference first, so the check runs without the mutex.
    const auto set = now();
    return set && set->is_current();
}

void HookFiles::refresh() {
    const auto before = now();
    if (before && before->is_current()) return;
    // The files are read without the mutex, which is taken only to put the new set in place; now()
    // doesn't have to wait for the disk.
    HookSet loaded = load_hook_set(workspace_);
    if (before) keep_unreadable_hooks(loaded, *before);
    std::lock_guard lock(state_->mutex);
    state_->set = std::make_shared<const HookSet>(std::move(loaded));
}

std::shared_ptr<const HookSet> HookFiles::now() const {
    std::lock_guard lock(state_->mutex);
    return state_->set;
}

struct HookRuntime::State {
    const std::shared_ptr<HookFiles> files;
    const std::shared_ptr<const config::ActiveSettings> settings;
    const HookEventRecord agent;
    const std::vector<HookListener> listeners;
    std::atomic<bool> on = false;
    const Cancel over{};  // requested once nothing is told beside any more

    mutable std::mutex mutex;  // for the rest; never held while a hook runs
    bool begun = false, ended = false;
    std::string start_context;
    std::vector<std::string> kept;
    std::vector<HookNews> told;
    std::shared_ptr<const HookSet> told_of;
    struct Decision {
        std::string path;
        uint64_t stamp{};
        bool keep{};
    };
    std::deque<Decision> decisions;
    // An event stays at the front while it is told. So an empty queue means that all is done, not
    // just taken, and a queue that isn't empty means that a thread is at work.
    std::deque<HookEventRecord> beside;  // told by the thread, the first one now
    std::condition_variable all_told;
    Thread teller;  // ends when nothing is left to tell

    // Null while the setting is off, which silences the commands; listeners are kept apart from
    // the set and still hear.
    std::shared_ptr<const HookSet> set() const {
        return on.load(std::memory_order_relaxed) ? files->now() : nullptr;
    }
};

HookRuntime::HookRuntime(std::shared_ptr<HookFiles> files,
                         std::shared_ptr<const config::ActiveSettings> settings, HookEventRecord agent,
                         std::vector<HookListener> listeners)
    : state_(new State{.files = std::move(files),
                       .settings = std::move(settings),
                       .agent = std::move(agent),
                       .listeners = std::move(listeners)}) {}
HookRuntime::~HookRuntime() {
    // The thread works with this object, so it must have ended before the state goes. The request
    // comes first, or the join could wait for a long command.
    state_->over.request();
    state_->teller.join();
}

const std::shared_ptr<HookFiles>& HookRuntime::files() const { return state_->files; }

void HookRuntime::refresh() {
    // While it is off the files aren't looked at, but the last set stays in HookFiles for when it
    // is on again.
    const bool on = state_->settings->now()->settings.hooks;
    if (on) state_->files->refresh();
    state_->on = on;
}

bool HookRuntime::listens(HookEvent event) const {
    const auto set = state_->set();
    // Looks at neither matcher nor trust, so it may say yes where the look at a whole record says
    // no.
    return (set && set->events >> std::to_underlying(event) & 1) ||
           std::ranges::any_of(state_->listeners,
                               [&](const HookListener& one) { return contains(one.events, event); });
}

bool HookRuntime::listens(const HookEventRecord& record) const {
    return hears(state_->set().get(), record, {.listeners = state_->listeners});
}

HookEventRecord HookRuntime::record(HookEvent event, std::string target) const {
    HookEventRecord record = state_->agent;
    record.event = event;
    record.match_target = std::move(target);
    return record;
}

HookRunResult HookRuntime::run(const HookEventRecord& record, const Cancel& cancel, Deadline until) {
    // The temporary shared_ptr lives until the whole expression ends, so the set outlasts the run
    // even if a refresh replaces it meanwhile.
    return run_hooks(state_->set().get(), record, {.listeners = state_->listeners, .until = until}, cancel);
}

void HookRuntime::run_beside(HookEventRecord record) {
    if (!listens(record)) return;
    std::lock_guard lock(state_->mutex);
    // Checked under the mutex: after finish() nothing new gets into the queue.
    if (state_->over.requested()) return;
    state_->beside.push_back(std::move(record));
    // More than one means that a thread is telling an earlier event and will come to this one.
    // With exactly one the thread before has left its loop, or there was none, and a new one is
    // needed.
    if (state_->beside.size() > 1) return;
    auto thread = Thread::start("hooks", [this] {
        std::unique_lock told(state_->mutex);
        while (!state_->beside.empty()) {
            const HookEventRecord next = state_->beside.front();
            told.unlock();
            // Runs without the mutex, so others can add events meanwhile. Once `over` is requested
            // no further command starts, and the rest of the queue empties quickly.
            for (const HookNotice& notice : run(next, state_->over).notices)
                trace("hooks", "{}", notice.line());
            told.lock();
            state_->beside.pop_front();
        }
        state_->all_told.notify_all();
    });
    // Without a thread the queue must be emptied: an event left in it would make the next call
    // believe that somebody is at work, and nothing would be told any more.
    if (thread)
        state_->teller = *std::move(thread);  // the one before has ended, or is about to
    else
        state_->beside.clear();
}

std::vector<HookNews> HookRuntime::news() {
    const auto set = state_->set();
    std::lock_guard lock(state_->mutex);
    const auto before = std::exchange(state_->told_of, set);
    // The same pointer means that neither the files nor the setting changed since the last look.
    // When asked while hooks are off, the set is null and `told` becomes empty, so all of it is
    // news again once they are on.
    if (before == set) return {};
    const std::string& workspace = state_->files->workspace();
    const Surface surface = state_->agent.surface;
    std::vector<HookNews> now, news;
    if (set) now = hook_news(*set, workspace, surface);
    if (set && before && surface != Surface::subagent) news = lost_hook_news(*before, *set, workspace);
    for (const HookNews& one : now)
        if (!contains(state_->told, one.text, &HookNews::text)) news.push_back(one);
    // Replaced, not added to: what is no longer the case is forgotten here, and is told again if
    // it comes back.
    state_->told = std::move(now);
    return news;
}

bool HookRuntime::begin() {
    std::lock_guard lock(state_->mutex);
    return !std::exchange(state_->begun, true);
}

bool HookRuntime::on() const { return state_->on.load(std::memory_order_relaxed); }

bool HookRuntime::end() {
    std::lock_guard lock(state_->mutex);
    // An end before any begin answers false and doesn't use up the one that is due, since `ended`
    // is set only after `begun` was found true.
    return state_->begun && !std::exchange(state_->ended, true);
}

void HookRuntime::finish(Deadline until) {
    {
        std::unique_lock lock(state_->mutex);
        (void)wait_until(lock, state_->all_told, until, Cancel::never(),
                         [&] { return state_->beside.empty(); });
    }
    // Only after the wait, as the request would cut off the very commands it waits for. run() on a
    // caller's thread goes by the caller's own cancel and isn't touched.
    state_->over.request();
}

void HookRuntime::set_start_context(std::string text) {
    std::lock_guard lock(state_->mutex);
    state_->start_context = std::move(text);
}

std::string HookRuntime::start_context() const {
    std::lock_guard lock(state_->mutex);
    return state_->start_context;
}

void HookRuntime::keep(std::string text) {
    std::lock_guard lock(state_->mutex);
    state_->kept.push_back(std::move(text));
}

std::vector<std::string> HookRuntime::take_kept() {
    std::lock_guard lock(state_->mutex);
    // Leaves an empty list, so each text is handed out once.
    return std::exchange(state_->kept, {});
}

std::optional<bool> HookRuntime::instruction_decision(std::string_view path, uint64_t stamp) const {
    std::lock_guard lock(state_->mutex);
    const auto found = std::ranges::find(state_->decisions, path, &State::Decision::path);
    // A decision holds for one stamp: with another stamp the answer is nothing, as if the file had
    // never been decided on.
    return found != state_->decisions.end() && found->stamp == stamp ? std::optional(found->keep)
                                                                     : std::nullopt;
}

void HookRuntime::decide_instruction(std::string_view path, uint64_t stamp, bool keep) {
    constexpr size_t kMostDecisions = 512;
    std::lock_guard lock(state_->mutex);
    // Keeps one decision for each path, which is why the lookup can stop at the first. A path
    // decided again moves to the back; with 512 others behind it the oldest falls out.
    std::erase_if(state_->decisions, [&](const State::Decision& one) { return one.path == path; });
    state_->decisions.push_back({std::string(path), stamp, keep});
    if (state_->decisions.size() > kMostDecisions) state_->decisions.pop_front();
}

}  // namespace zelk::extensions

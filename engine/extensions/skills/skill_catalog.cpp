/*
 * Keeps the latest skills of a workspace and renews them on a background thread. look raises a
 * counter and starts the thread if none is running; the thread scans until its count has caught
 * up, publishes what differs and tells the watchers. The counters and `running` are guarded by
 * State's mutex, which isn't held during a scan. wait compares a look's number with the last one
 * that is over.
 */
#include "engine/extensions/skills/skill_catalog.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "base/json/writer.h"
#include "base/sync/published.h"
#include "base/sync/thread.h"
#include "base/sync/watchers.h"
#include "base/trace/trace.h"
#include "engine/extensions/skills/skill_scan.h"
#include "engine/extensions/skills/skill_words.h"

namespace zelk::extensions {

struct SkillCatalog::State {
    State(std::shared_ptr<const config::ActiveSettings> from, Skills skills)
        : settings(std::move(from)),
          scan(settings ? settings->workspace() : std::string()),
          now(std::move(skills)) {}

    const std::shared_ptr<const config::ActiveSettings> settings;  // null: nothing is looked for
    SkillScan scan;                                                // the thread's
    Published<Skills> now;
    Watchers watchers;
    const Cancel end;

    std::mutex mutex;
    std::condition_variable changed;
    uint64_t wanted{}, over{};  // looks
    bool running{};

    void run() {
        std::unique_lock lock(mutex);
        while (over < wanted && !end.requested()) {
            // Taken before the scan, so a request that comes during it gets another pass. If two
            // come during look 1, `wanted` is 3 and a single further pass serves both.
            const uint64_t number = wanted;
            lock.unlock();
            take_up(scan.look(SkillReach(settings->now()->settings.skill_symlink_authorities), end));
            lock.lock();
            // Raised after take_up, so whoever waited finds the result in now().
            over = number;
            changed.notify_all();
        }
        // Set under the same lock as the loop's last test. A look() either comes before that test
        // and is served, or finds no thread running and starts one.
        running = false;
        changed.notify_all();
    }

    void take_up(Result<Skills> found) {
        // A scan that failed leaves the former skills in place, yet counts as over, so nobody
        // waits for it in vain.
        if (!found) return;
        const auto before = now.get();
        trace("skills", "looked: {} skills, {} problems", found->all.size(), found->problems.size());
        // If nothing differs, the old object stays and no watcher runs. Of the roots just the
        // paths are compared.
        const bool same =
            found->key == before->key && found->all == before->all && found->problems == before->problems &&
            std::ranges::equal(found->roots, before->roots, {}, &SkillRoot::path, &SkillRoot::path);
        if (same) return;
        if (found->problems != before->problems) trace_problems(found->problems);
        now.set(std::move(*found));
        watchers.tell();
    }
};

SkillCatalog::SkillCatalog(std::shared_ptr<const config::ActiveSettings> settings)
    : state_(std::make_shared<State>(std::move(settings), Skills())) {}

SkillCatalog::SkillCatalog(Skills skills) : state_(std::make_shared<State>(nullptr, std::move(skills))) {}

SkillCatalog::~SkillCatalog() {
    constexpr int64_t kMostMs = 1000;
    // Asks the scan to stop and gives it a second. The result is ignored because the thread holds
    // its own share of the state and can end later.
    state_->end.request();
    std::unique_lock lock(state_->mutex);
    (void)wait_until(lock, state_->changed, Deadline::in_ms(kMostMs), Cancel::never(),
                     [&] { return !state_->running; });
}

std::shared_ptr<const Skills> SkillCatalog::now() const { return state_->now.get(); }

uint64_t SkillCatalog::look() {
    std::lock_guard lock(state_->mutex);
    // Without settings the answer is 0, a look that wait takes as over at once.
    if (!state_->settings) return 0;
    const uint64_t number = ++state_->wanted;
    if (state_->running) return number;
    // The new thread needs the mutex held here, so it can't set `running` to false before this has
    // set it to true.
    auto thread = Thread::start("skills", [state = state_] { state->run(); });
    if (thread) {
        state_->running = true;
        thread->detach();
    } else {
        trace("skills", "no look at the disk: {}", thread.error().name);
        // Counted as over although nothing was read; otherwise wait would last until its deadline.
        state_->over = number;
    }
    return number;
}

Result<void> SkillCatalog::wait(uint64_t look, Deadline until, const Cancel& cancel) const {
    std::unique_lock lock(state_->mutex);
    return wait_until(lock, state_->changed, until, cancel, [&] { return state_->over >= look; });
}

std::shared_ptr<void> SkillCatalog::watch(std::function<void()> changed) {
    return state_->watchers.add(std::move(changed));
}

}  // namespace zelk::extensions

/*
 * Repeats an answered request so that the provider's prompt cache doesn't lapse, with a
 * WarmingSchedule deciding after each step what comes next. keep() stores the request in State and
 * queues its due time with WarmingThread. That thread asks the schedule again when the time comes
 * and starts a thread for the send, which reports its outcome to the schedule and may queue the
 * next wait. The mutex of a State and that of WarmingThread are never held together: release one
 * before you take the other.
 */
#include "engine/agent/warming/cache_warmer.h"

#include <time.h>

#include <condition_variable>
#include <map>
#include <mutex>

#include "base/sync/thread.h"
#include "base/test_switches.h"
#include "base/text/number.h"
#include "base/trace/trace.h"
#include "engine/agent/warming/schedule.h"
#include "engine/conversation/usage.h"
#include "engine/providers/auth/account.h"
#include "engine/providers/auth/renewal.h"
#include "engine/providers/errors.h"

namespace zelk::agent {

using Next = WarmingSchedule::Next;
using Outcome = WarmingSchedule::Outcome;

namespace {

int64_t cache_lifetime() {
    // A value outside 500 to kLifetimeMs isn't clamped but dropped: 499 gives the full lifetime.
    const auto set = read_number<int64_t>(test_switch(TestSwitch::cache_warming_ttl_ms));
    return set && *set >= 500 && *set <= WarmingSchedule::kLifetimeMs ? *set : WarmingSchedule::kLifetimeMs;
}

// An answer that had to read most of the prompt anew says that the provider had forgotten it.
Outcome judge(const providers::ModelResult& result) {
    if (!result) return Outcome::failed;
    const UsageRecord& usage = result->usage;
    const bool read = usage.cache_read.value_or(0) > 0;
    // 9000 tokens read and 200 written is read; 200 read and 9000 written is missed. The
    // dereference relies on the check of `read` before it.
    return read && usage.cache_write.value_or(0) <= *usage.cache_read ? Outcome::read : Outcome::missed;
}

bool was_refused(const providers::ModelResult& result) {
    return !result && result.error().error_class == providers::ProviderErrorClass::unauthorized;
}

}  // namespace

// Shared between the warmer and its running sends, so a send may outlive the warmer. The mutex
// guards all the fields below.
struct CacheWarmer::State {
    std::mutex mutex;
    WarmingSchedule schedule{cache_lifetime()};
    std::shared_ptr<const Answered> last;
    Cancel sending;
    UsageRecord cost;

    // Leaves schedule and cost alone: callers tell the schedule themselves, and what was spent
    // still waits for take_usage().
    void let_go() {  // with the lock
        last.reset();
        sending.request();
    }
};

// Sleeps until the first of all agents is due. Sends have threads of their own: a slow one makes no other
// late.
struct WarmingThread {
    using State = CacheWarmer::State;

    static WarmingThread& shared() {
        static WarmingThread& one = *new WarmingThread;  // sleeps beyond the end of main()
        return one;
    }

    void follow(const std::shared_ptr<State>& state, const Next& next) {
        if (next.kind != Next::Kind::wait) return;
        std::lock_guard lock(mutex);
        // An older entry of the same state stays queued. That does no more than wake look_at()
        // once, which goes by the schedule and not by the entry.
        due.emplace(next.at_ms, state);
        // If the start fails, `running` stays false and the entry stays queued, so the next call
        // tries again.
        if (!running) {
            auto thread = Thread::start("zelk-warming", [this] { run(); });
            if (!thread) return trace("cache", "no thread: {}", thread.error().name);
            thread->detach();
            running = true;
        }
        // The new entry may be due before the one the thread sleeps for.
        changed.notify_one();
    }

private:
    void run() {
        std::unique_lock lock(mutex);
        for (;;) {
            if (due.empty()) {
                changed.wait(lock);
                continue;
            }
            // Worked out anew after each wake: due at 70,000 and now 10,000 waits 60,000 ms, but a
            // notification or a spurious wake can end that early.
            const int64_t left = due.begin()->first - CacheWarmer::now_ms();
            if (left > 0) {
                changed.wait_for(lock, std::chrono::milliseconds(left));
                continue;
            }
            const std::shared_ptr<State> state = due.begin()->second.lock();
            due.erase(due.begin());
            if (!state) continue;
            // look_at() may call follow(), which takes this same mutex; holding it here would
            // deadlock.
            lock.unlock();
            look_at(state);
            lock.lock();
        }
    }

    void look_at(const std::shared_ptr<State>& state) {
        std::unique_lock lock(state->mutex);
        const Next next = state->schedule.due(CacheWarmer::now_ms());
        // Asking the schedule may have stopped it. The check of `last` keeps a state that was
        // already let go from being traced again.
        if (!state->schedule.active() && state->last) {
            trace("cache", "stopped reason={} count={}", state->schedule.why_stopped(),
                  state->schedule.count());
            state->let_go();
        }
        if (next.kind != Next::Kind::send) {
            lock.unlock();
            return follow(state, next);
        }
        // A new one for each send, since let_go() may have used up the old.
        state->sending = Cancel();
        // The send owns its own pointer to the request, so keep() or rest() can replace `last`
        // meanwhile.
        auto send = [state, last = state->last, cancel = state->sending, generation = next.generation] {
            warm(state, *last, generation, cancel);
        };
        auto thread = Thread::start("zelk-warm", std::move(send));
        if (thread)
            thread->detach();
        else
            (void)state->schedule.ended(next.generation, Outcome::failed);
    }

    // Holds no lock during renewal or sending, so keep() and rest() needn't wait for the network.
    static void warm(const std::shared_ptr<State>& state, const CacheWarmer::Answered& last,
                     uint64_t generation, const Cancel& cancel) {
        const auto settings = last.settings->now();
        providers::ResolvedCredential credential = last.credential;
        bool other_account = false;  // is signed in now, and must not pay for this
        // True only if a newer credential was taken over; an error and "nothing newer" both give
        // false and leave the old one in place.
        auto renew = [&](providers::RefreshPolicy policy) {
            auto newer = providers::renew_credential(last.provider->identity().provider, settings->settings,
                                                     credential, policy, cancel);
            other_account = !newer && newer.error() == "CredentialAuthorityChanged";
            if (newer && *newer) credential = std::move(**newer);
            return newer && newer->has_value();
        };
        // Copies the request each time, so a second attempt gets its own 60 seconds.
        auto send = [&]() -> providers::ModelResult {
            if (other_account) return std::unexpected(providers::ModelFailure());
            providers::ModelRequest request = last.request;
            request.purpose = providers::ModelRequest::Purpose::auxiliary;
            request.deadline = Deadline::in_ms(60'000);
            return last.provider->send_chat(request, credential, {}, cancel);
        };
        renew(providers::RefreshPolicy::if_needed);
        providers::ModelResult result = send();
        // Forces a renewal only if the reload brought nothing newer, and sends again at most once.
        if (was_refused(result) && providers::account_of(credential.source) &&
            (renew(providers::RefreshPolicy::reload) || renew(providers::RefreshPolicy::force))) {
            std::unique_lock lock(state->mutex);
            // Renewal takes time, in which the schedule may have moved on; then the refusal stands
            // as the result.
            const bool counts = state->schedule.counts(generation, CacheWarmer::now_ms());
            lock.unlock();
            if (counts) result = send();
        }
        if (result)
            if (auto store = last.store.lock(); store && !cancel.requested())
                if (auto added = store->add_usage(result->usage); !added)
                    trace("cache", "usage not stored: {}", added.error().name);

        const Outcome outcome = judge(result);
        std::unique_lock lock(state->mutex);
        // A missed send was paid for too, so the outcome doesn't matter here.
        if (result) add_usage(state->cost, result->usage);
        const Next next = state->schedule.ended(generation, outcome);
        trace("cache", "warmed outcome={} next={} stopped={}", static_cast<int>(outcome), next.at_ms,
              state->schedule.why_stopped());
        if (!state->schedule.active()) state->last.reset();
        lock.unlock();
        shared().follow(state, next);
    }

    std::mutex mutex;
    std::condition_variable changed;
    // Keyed by absolute now_ms() time; weak, so that a queued entry doesn't keep a discarded state
    // alive.
    std::multimap<int64_t, std::weak_ptr<State>> due;
    bool running = false;
};

int64_t CacheWarmer::now_ms() {
    timespec time{};
    clock_gettime(CLOCK_BOOTTIME, &time);
    // 12 s and 345,678,901 ns give 12,345.
    return int64_t{time.tv_sec} * 1000 + time.tv_nsec / 1'000'000;
}

CacheWarmer::CacheWarmer() : state_(std::make_shared<State>()) {}
CacheWarmer::~CacheWarmer() { rest(); }

void CacheWarmer::keep(Answered answered) {
    std::unique_lock lock(state_->mutex);
    state_->let_go();
    const Next next = state_->schedule.answered(CacheWarmer::now_ms(), answered.asked_at_ms);
    // Stored under the same lock as the schedule's answer, so look_at() can't see one without the
    // other.
    if (state_->schedule.active()) state_->last = std::make_shared<const Answered>(std::move(answered));
    lock.unlock();
    WarmingThread::shared().follow(state_, next);
}

void CacheWarmer::rest() {
    std::lock_guard lock(state_->mutex);
    state_->schedule.rest();
    state_->let_go();
}

UsageRecord CacheWarmer::take_usage() {
    std::lock_guard lock(state_->mutex);
    // Reads and clears under one lock, so usage added by a send is neither lost nor handed out
    // twice.
    return std::exchange(state_->cost, {});
}

}  // namespace zelk::agent

/*
 * Runs posted functions and timers on the thread of the windows, and jobs on a pool of workers. A
 * worker runs its job without the lock, then posts a function that hands the result back when
 * run_posted gets to it. One mutex guards the queues, the counts and the wake function; the timers
 * and the standing clock go without it. Nothing is accepted before open, and close drops what
 * still waits.
 */
#include "ui/state/loop.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include "base/sync/thread.h"

namespace zelk::ui {
namespace {

using namespace std::chrono_literals;
using Function = std::function<void()>;
using Work = std::function<Function(const Cancel&)>;

struct Timer {
    Cancel stop;
    std::shared_ptr<Function> work;
    Moment::duration period{};  // zero: once
};

struct Job {
    Cancel stop;
    std::shared_ptr<Work> work;
};

// More would only wait for each other; few jobs do more than wait for a program or the network.
constexpr size_t kMostThreads = 32;
constexpr auto kIdleTime = 10s;
// Work that doesn't watch its token must not keep the application from ending.
constexpr auto kEndTime = 2s;

struct Shared {
    std::mutex mutex;
    bool open = false;
    Function wake;
    std::deque<Function> posted;

    std::deque<Job> jobs;
    // Workers alive, those of them waiting for a job, and jobs taken on whose way back hasn't run
    // yet.
    size_t threads = 0, idle = 0, out = 0;
    std::condition_variable job_came, thread_ended, post_came;
    Cancel end;

    // Only the thread of the windows sees these.
    std::multimap<Moment, Timer> timers;
    // When set, now() answers this instead of the steady clock, and only pass() moves it on.
    std::optional<Moment> stands_at;
};

// Never destroyed: a thread that outlasts the application may still ask whether it is open.
Shared& shared() {
    static Shared& shared = *new Shared;
    return shared;
}

void work_on_jobs() {
    Shared& s = shared();
    std::unique_lock lock(s.mutex);
    while (true) {
        ++s.idle;
        bool came = s.job_came.wait_for(lock, kIdleTime, [&] { return !s.jobs.empty() || !s.open; });
        --s.idle;
        if (!came || s.jobs.empty()) break;
        Job job = std::move(s.jobs.front());
        s.jobs.pop_front();
        lock.unlock();

        Function done;
        // A job cancelled while it waited is skipped, but still posts its way back, so that it is
        // counted off.
        if (!job.stop.requested()) done = (*job.work)(job.stop);
        // Whatever the job holds is let go on the thread that it came from.
        bool back = post([job, done = std::move(done)] {
            {
                std::lock_guard guard(shared().mutex);
                --shared().out;
            }
            if (done && !job.stop.requested()) done();
        });
        job = {};

        lock.lock();
        if (!back) --s.out;
    }
    --s.threads;
    s.thread_ended.notify_all();
}

Task add_timer(std::chrono::milliseconds time, Function work, bool again) {
    Shared& s = shared();
    // Cancelled timers would otherwise stay until their moment comes.
    std::erase_if(s.timers, [](const auto& entry) { return entry.second.stop.requested(); });
    Timer timer;
    timer.work = std::make_shared<Function>(std::move(work));
    // At least 1 ms, since a period of zero means once.
    if (again) timer.period = std::max(time, 1ms);
    Task task(timer.stop);
    auto place = s.timers.emplace(loop::now() + time, std::move(timer));
    // Only a new earliest timer shortens the loop's sleep. One due at the same moment as another
    // goes behind it and needs no wake.
    if (place == s.timers.begin()) loop::wake();
    return task;
}

}  // namespace

bool post(Function f) {
    Shared& s = shared();
    std::lock_guard lock(s.mutex);
    if (!s.open) return false;
    s.posted.push_back(std::move(f));
    // One wake is enough for a batch: run_posted takes the whole queue, so the next post finds it
    // empty and wakes again. The wake function runs under the mutex and must not call post or
    // loop::wake itself.
    if (s.posted.size() == 1) {
        s.post_came.notify_all();
        s.wake();
    }
    return true;
}

Task after(std::chrono::milliseconds time, Function f) { return add_timer(time, std::move(f), false); }
Task every(std::chrono::milliseconds time, Function f) { return add_timer(time, std::move(f), true); }

Task run_in_background(Work work) {
    Shared& s = shared();
    std::unique_lock lock(s.mutex);
    Job job{s.end.child(), std::make_shared<Work>(std::move(work))};
    Task task(job.stop);
    if (!s.open) return task;
    ++s.out;
    s.jobs.push_back(std::move(job));
    // The new job is already counted: with 2 idle workers a second waiting job wakes one of them,
    // a third starts a thread.
    if (s.jobs.size() <= s.idle || s.threads == kMostThreads) {
        s.job_came.notify_one();
        return task;
    }
    // Counted before it starts, so that other callers keep to the limit and close waits for it.
    ++s.threads;
    lock.unlock();
    auto thread = Thread::start("background", work_on_jobs);
    if (thread) {
        thread->detach();
    } else {
        lock.lock();
        --s.threads;  // the job waits for one of the others
    }
    return task;
}

namespace loop {

void open(Function wake, std::optional<Moment> stands_at) {
    Shared& s = shared();
    std::lock_guard lock(s.mutex);
    s.open = true;
    s.wake = std::move(wake);
    // A fresh token, because the one that close requested would cancel new jobs too.
    s.end = Cancel();
    s.stands_at = stands_at;
}

void close() {
    Shared& s = shared();
    s.end.request();
    // Let go outside the lock: what they hold may post, or end tasks.
    std::deque<Function> posted;
    std::deque<Job> jobs;
    auto timers = std::exchange(s.timers, {});
    std::unique_lock lock(s.mutex);
    s.open = false;
    jobs.swap(s.jobs);
    s.job_came.notify_all();
    // The wait gives up the mutex, which workers need in order to finish.
    s.thread_ended.wait_for(lock, kEndTime, [&] { return s.threads == 0; });
    posted.swap(s.posted);
    s.out = 0;
    lock.unlock();
}

void wake() {
    std::lock_guard lock(shared().mutex);
    if (shared().open) shared().wake();
}

Moment now() { return shared().stands_at.value_or(std::chrono::steady_clock::now()); }

bool run_posted() {
    Shared& s = shared();
    std::deque<Function> now;
    {
        std::lock_guard lock(s.mutex);
        now.swap(s.posted);
    }
    // Taken out of the queue first, so what a function holds is let go right after its call,
    // before the next one runs. What it posts waits for the next run_posted.
    for (Function& f : now) std::exchange(f, {})();
    return !now.empty();
}

void wait(Moment::duration most) {
    Shared& s = shared();
    std::unique_lock lock(s.mutex);
    s.post_came.wait_for(lock, most, [&] { return !s.posted.empty(); });
}

bool work_is_out() {
    std::lock_guard lock(shared().mutex);
    return shared().out > 0;
}

std::optional<Moment> next_timer() {
    const auto& timers = shared().timers;
    return timers.empty() ? std::nullopt : std::optional(timers.begin()->first);
}

void run_timers() {
    auto& timers = shared().timers;
    const Moment now = loop::now();
    while (!timers.empty() && timers.begin()->first <= now) {
        auto entry = timers.extract(timers.begin());
        Timer& timer = entry.mapped();
        if (timer.stop.requested()) continue;
        // Keeps the function alive while it runs: it may cancel its own timer and add another, and
        // add_timer then erases the cancelled one.
        std::shared_ptr<Function> work = timer.work;
        if (timer.period > Moment::duration::zero()) {
            // After a pause of the machine the missed turns aren't made up for.
            entry.key() = std::max(entry.key() + timer.period, now + 1ms);
            timers.insert(std::move(entry));
        }
        (*work)();
    }
}

void pass(Moment::duration time) {
    Shared& s = shared();
    // The clock must be standing, so open needs to have been given a moment.
    const Moment end = *s.stands_at + time;
    while (true) {
        auto next = next_timer();
        if (!next || *next > end) break;
        // Goes from timer to timer, so each finds the clock at its own time: 250 ms with a fresh
        // 100 ms timer run it at 100 and 200, then stop at 250. An overdue timer doesn't turn the
        // clock back.
        s.stands_at = std::max(*s.stands_at, *next);
        run_timers();
        // Posted work may post more or add timers that are due before the end, so it is run dry
        // before the next timer is looked up.
        while (run_posted()) {}
    }
    s.stands_at = end;
}

}  // namespace loop
}  // namespace zelk::ui

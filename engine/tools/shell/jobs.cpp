/*
 * Runs shell commands in the background, each on a thread of its own, while calls from other
 * threads wait for it, report on it or stop it. Jobs::start lists a job and begins its thread; run
 * passes what the command prints to take_output, which counts and holds it, and at last sets end_
 * and wakes whoever waits. A report takes the held output away, so the next one has only what came
 * later. What both sides touch is under the job's mutex_; the listener has a lock of its own, so a
 * slow one doesn't block those who ask for the state. Stopping only raises a token: the end shows
 * once run has it.
 */
#include "engine/tools/shell/jobs.h"

#include <algorithm>
#include <cstdlib>

#include "base/files/file.h"
#include "base/process/identity.h"
#include "base/trace/trace.h"
#include "engine/terminal/session/journal.h"
#include "engine/terminal/session/live_terminal.h"

namespace zelk::tools::shell {
namespace {

// Counted apart, so 64 running and 32 ended jobs can be listed together. At the first limit a
// start is refused; at the second it drops the oldest ended job.
constexpr size_t kMostRunning = 64, kMostEnded = 32;
constexpr int64_t kQuiet = 120'000;
constexpr int64_t kSteeringGrace = 1000;
constexpr uint64_t kBusy = 10'000'000;  // nanoseconds of CPU time between two looks
// So long a program has said nothing when it seems to wait for keys: after an answer, and without one.
constexpr int64_t kAnswered = 250, kUnanswered = 1000;
constexpr int64_t kUnasked = 3000;  // nothing on the screen asks for any: it may wait for something else

// Zero when the file can't be read, so that a tree can be summed without a check for each process.
// The newline in the name ties the match to the start of a line, as another line there ends in the
// same words.
uint64_t bytes_written(pid_t pid) {
    auto counts = read_file("/proc/" + std::to_string(pid) + "/io", 4096);
    constexpr std::string_view kName = "\nwrite_bytes: ";
    size_t at = counts ? counts->find(kName) : std::string::npos;
    return at == std::string::npos ? 0 : std::strtoull(counts->c_str() + at + kName.size(), nullptr, 10);
}

}  // namespace

// The join can't be left to thread_'s destructor: the mutex and the output are declared after it
// and would be gone first, while run still uses them. So destroying a job takes as long as its
// command takes to end.
Job::~Job() {
    end();
    thread_.join();
}

// replay_ has to be there before the thread, which adds to it. If the thread can't start, end_
// stays empty and the job would count as running, so Jobs::start forgets it.
Result<void> Job::begin(sessions::OpenSession* session) {
    replay_ = Replay::in(session);
    thread_ = TRY(Thread::start("shell", [this] { run(); }));
    return {};
}

// end_ has two layers: empty while the command runs, then either how it ended or the error that
// kept it from running. Only the outer one counts here.
bool Job::ended() const {
    std::lock_guard lock(mutex_);
    return end_.has_value();
}

int64_t Job::age_ms() const { return monotonic_ms() - began_; }

// Force is raised first, so that whoever wakes at the stop token finds it decided already. A
// gentle stop can be followed by a forced one.
void Job::stop(bool force) {
    if (force) force_.request();
    stop_.request();
}

void Job::run() {
    CommandHooks hooks{
        .started =
            [this](pid_t pid) {
                std::lock_guard lock(mutex_);
                pid_ = pid;
            },
        .output = [this](bool to_stderr, std::string_view bytes) { take_output(to_stderr, bytes); }};
    auto end = start_.run(hooks, stop_, force_);
    if (!end) trace("shell", "{} did not run: {}", id_, end.error().name);
    // The terminal hears of the end before end_ is set, so a waiter that wakes finds it told.
    // Signal 9 becomes {true, 9}, exit status 1 becomes {false, 1}; with no known end `how` stays
    // empty.
    if (start_.terminal) {
        std::optional<terminal::Termination> how;
        if (end && end->end)
            how = {end->end->kind == ChildEnd::Kind::signaled, static_cast<uint32_t>(end->end->value)};
        start_.terminal->ended(how, end && end->timed_out);
    }
    {
        std::lock_guard lock(mutex_);
        end_ = std::move(end);
        ended_ = monotonic_ms();
        // The system may give the number to another process from now on, so nobody should look it
        // up here.
        pid_ = 0;
        changed_.notify_all();
    }
    if (start_.over) start_.over();
}

void Job::take_output(bool to_stderr, std::string_view bytes) {
    {
        std::lock_guard lock(mutex_);
        last_output_ = monotonic_ms();
        (to_stderr ? stderr_bytes_ : stdout_bytes_) += bytes.size();
        if (!start_.sink) {
            held_.add(bytes);
            has_escapes_ |= start_.terminal && bytes.contains('\x1b');
            // A terminal's is on the disk already.
            if (!start_.terminal || !start_.terminal->record()) replay_.add(to_stderr, bytes);
        }
    }
    // Neither the sink nor the listener is called with mutex_ held, so both may ask the job how it
    // stands.
    if (start_.sink) return start_.sink(to_stderr, bytes);
    // Held during the call, so the end of a wait, which takes the listener away under this lock,
    // can't come while it still runs. A listener must therefore not wait for the job itself.
    std::lock_guard lock(listener_mutex_);
    if (listener_ && *listener_) (*listener_)(to_stderr, bytes);
}

Result<void> Job::wait(Deadline until, const Cancel& cancel, const Cancel& steer, const Listener& listener) {
    struct Listening {
        Job& job;
        Listening(Job& job_, const Listener& listener_) : job(job_) { set(&listener_); }
        ~Listening() { set(nullptr); }
        void set(const Listener* to) {
            std::lock_guard lock(job.listener_mutex_);
            job.listener_ = to;
        }
    } listening(*this, listener);
    bool steered = false;
    // Made before mutex_ is taken below, as the callback locks it too. Setting the flag under the
    // lock keeps a wake-up from falling between the waiter's test and its sleep.
    Cancel::Callback on_steering(steer, [&] {
        std::lock_guard lock(mutex_);
        steered = true;
        changed_.notify_all();
    });
    std::unique_lock lock(mutex_);
    auto waited = wait_until(lock, changed_, until, cancel, [&] { return end_ || steered; });
    // Steered, it still gets a moment to end by itself, but never past `until`: with 10 s left it
    // waits 1 s more, with 300 ms left only those.
    if (waited && !end_)
        waited = wait_until(lock, changed_, until.or_earlier(Deadline::in_ms(kSteeringGrace)), cancel,
                            [&] { return end_.has_value(); });
    lock.unlock();
    // Running out of time is no failure here: the caller asks ended() to tell the cases apart.
    if (!waited && waited.error() != "Timeout") return waited;
    return {};
}

// Of all its processes so far.
uint64_t Job::cpu_time() {
    pid_t pid = 0;
    {
        std::lock_guard lock(mutex_);
        pid = pid_;
    }
    ProcessTree tree(pid);
    if (pid != 0) (void)tree.look();
    uint64_t time = 0;
    for (pid_t each : tree.descendants())
        if (auto status = process_status(each)) time += static_cast<uint64_t>(status->cpu_time.count());
    return time;
}

uint64_t Job::printed() const {
    std::lock_guard lock(mutex_);
    return stdout_bytes_ + stderr_bytes_;
}

// For a job with a terminal only, since its screen is asked below. Each round sleeps until the
// silence could be long enough, then compares CPU time over two looks.
Result<void> Job::wait_for_answer(Deadline until, std::optional<uint64_t> printed, const Cancel& cancel,
                                  const Cancel& steer, const Listener& listener) {
    const int64_t began = monotonic_ms();
    std::optional<uint64_t> before;
    for (int64_t pause = kAnswered;;) {
        TRY(wait(until.or_earlier(Deadline::in_ms(pause)), cancel, steer, listener));
        if (ended() || until.passed() || steer.requested()) return {};
        int64_t last = 0;
        bool answered = false;
        {
            std::lock_guard lock(mutex_);
            last = last_output_;
            answered = stdout_bytes_ > printed.value_or(0);
        }
        // It has only begun and printed nothing: silence says nothing yet, so it looks again every
        // 250 ms.
        if (!answered && !printed) continue;
        // Silence from before this call doesn't count, or a program long idle would seem done
        // before it had read the keys.
        const int64_t quiet = monotonic_ms() - std::max(last, began);
        // If the screen asks for keys and an answer ended 100 ms ago, 250 - 100 leaves 150 ms to
        // wait. Zero or less means quiet for long enough.
        pause = (!start_.terminal->asks() ? kUnasked : answered ? kAnswered : kUnanswered) - quiet;
        if (pause > 0) continue;
        const uint64_t busy = cpu_time();
        // The first look only sets the mark. From the second on, less than 10 ms of CPU time since
        // the last look counts as idle; a busy program is looked at again after 50 ms.
        if (before && busy < *before + kBusy) return {};
        before = busy;
        pause = 50;
    }
}

// A server can be quiet for hours; a command that hangs should be seen.
std::optional<CommandOutcome::Quiet> Job::look_at_quiet() {
    const int64_t quiet = monotonic_ms() - last_output_;
    if (quiet < kQuiet || pid_ == 0) return std::nullopt;
    ProcessTree tree(pid_);
    (void)tree.look();
    Activity now;
    for (pid_t pid : tree.descendants()) {
        if (auto status = process_status(pid)) now.cpu_ns += static_cast<uint64_t>(status->cpu_time.count());
        now.written += bytes_written(pid);
    }
    CommandOutcome::Quiet found{.ms = static_cast<uint64_t>(quiet)};
    // The first look has nothing to compare with and leaves both as they are by default. Later
    // ones compare with the last quiet look: 5.000 s of CPU time then and 5.004 s now isn't use,
    // 5.010 s is.
    if (activity_) {
        found.uses_cpu = now.cpu_ns >= activity_->cpu_ns + kBusy;
        found.writes_files = now.written > activity_->written;
    }
    activity_ = now;
    return found;
}

std::optional<CommandOutcome::Quiet> Job::quiet() {
    std::lock_guard lock(mutex_);
    return end_ ? std::nullopt : look_at_quiet();
}

// Text with escape sequences says little: the model sees what a person would.
void Job::show_screen(CommandOutcome& outcome) {
    // The caller holds mutex_. Output without escape sequences stays as it was held; otherwise the
    // screen takes its place. With 40 rows gone at the last report and 55 now, 15 were never
    // shown, so it counts as truncated.
    auto picture = start_.terminal->picture();
    outcome.tty = outcome.persistent = true;
    if (has_escapes_) {
        // What has left the top since the last answer isn't in this one.
        outcome.truncated |= picture.rows_gone > rows_gone_;
        outcome.output = std::move(picture.text);
    }
    has_escapes_ = false;
    rows_gone_ = picture.rows_gone;
}

// What a terminal printed since it was last reported, of `printed` bytes in all.
Replay Job::printed_there(sessions::OpenSession* session, uint64_t printed) {
    Replay replay = Replay::in(session);
    const auto record = start_.terminal->record();
    // A record that ends at 900 when 1000 bytes were printed lacks some, and the replay has to say
    // so.
    bool lost = record->output_cursor.offset < printed;
    while (told_ < record->output_cursor) {
        auto piece = terminal::read_output(*start_.terminal->state(), *record, told_);
        lost |= !piece || piece->gap;
        // An empty piece wouldn't move told_, and the loop would never end.
        if (!piece || piece->data.empty()) break;
        replay.add(false, piece->data);
        told_ = piece->range.end;
    }
    if (lost) replay.lose();
    return replay;
}

Job::Report Job::report(sessions::OpenSession* session, bool keep_all) {
    using State = CommandOutcome::State;
    Replay next = Replay::in(session);
    Replay replay;
    Report report;
    CommandOutcome& outcome = report.outcome;
    {
        std::lock_guard lock(mutex_);
        auto output = held_.take();
        // Swapped under the lock, so each byte lands in exactly one report's replay. The new one
        // is made before, to keep the command's thread from waiting for that.
        std::swap(replay, replay_);
        replay_ = std::move(next);
        outcome.command = start_.command;
        outcome.cwd = start_.cwd;
        outcome.placement = start_.placement;
        outcome.forced = force_.requested();
        outcome.output = std::move(output.text);
        outcome.truncated = output.truncated;
        if (start_.terminal) show_screen(outcome);
        outcome.stdout_bytes = stdout_bytes_;
        outcome.stderr_bytes = stderr_bytes_;
        outcome.elapsed_ms = static_cast<uint64_t>((end_ ? ended_ : monotonic_ms()) - began_);
        if (!end_) {
            outcome.state = State::running;
            outcome.quiet = look_at_quiet();
        } else if (!*end_) {
            outcome.state = end_->error() == "CancelledBeforeExecution" ? State::stopped : State::lost;
            report.failure = end_->error();
        } else {
            const CommandEnd& end = **end_;
            outcome.end = end.end;
            outcome.incomplete = end.output_incomplete;
            const bool stopped = end.timed_out || end.cancelled;
            // Without an end it may never have begun, or nobody knows.
            outcome.state = stopped && (end.end || !end.began) ? State::stopped
                            : end.end                          ? State::completed
                                                               : State::lost;
            if (end.timed_out) outcome.error = "TimeoutExpired";
        }
    }
    const auto kept = start_.terminal ? start_.terminal->record() : nullptr;
    const bool keeps = session && (keep_all || !shows_all(outcome));
    // take_output adds nothing to the replay of a terminal with a record, so it's read from there.
    // This has to come before told_ moves on, which it does even if nothing is kept.
    if (keeps && kept) replay = printed_there(session, outcome.stdout_bytes);
    if (kept) told_ = kept->output_cursor;
    if (keeps) {
        report.replay = replay.save(*session);
        outcome.full_output_handle = report.replay.handle;
        outcome.notice = replay.loss();
    }
    return report;
}

Jobs::~Jobs() {
    // All are asked first, so they end side by side; the joins follow when the list is destroyed.
    for (const auto& job : jobs_) job->end();
}

Result<std::shared_ptr<Job>> Jobs::start(Job::Start start, sessions::OpenSession* session) {
    // `oldest` lives outside the block so that the dropped job's destructor, which joins a thread,
    // runs without the lock.
    std::shared_ptr<Job> job, oldest;
    {
        std::lock_guard lock(mutex_);
        auto ended = std::ranges::count_if(jobs_, [](const auto& each) { return each->ended(); });
        if (jobs_.size() - static_cast<size_t>(ended) >= kMostRunning)
            return fail("ExecutionCapacityExceeded");
        if (static_cast<size_t>(ended) >= kMostEnded) {
            auto first = std::ranges::find_if(jobs_, [](const auto& each) { return each->ended(); });
            oldest = std::move(*first);
            jobs_.erase(first);
        }
        std::string id = start.terminal ? start.terminal->id() : "shell-" + std::to_string(next_++);
        job = std::make_shared<Job>(std::move(id), std::move(start));
        // Listed before it begins, it already counts as running, so starts at the same time can't
        // pass the limit together.
        jobs_.push_back(job);
    }
    auto begun = job->begin(session);
    if (begun) return job;
    forget(job);
    return std::unexpected(begun.error());
}

void Jobs::change_session() {
    std::lock_guard lock(mutex_);
    for (const auto& job : jobs_) job->belong_to_no_turn();
}

void Jobs::end_terminals(uint64_t turn) {
    std::vector<std::shared_ptr<Job>> ended;
    {
        std::lock_guard lock(mutex_);
        for (const auto& job : jobs_)
            if (job->terminal() && job->turn() == turn) ended.push_back(job);
    }
    // Stopped outside the lock; the copied pointers keep the jobs alive even if one is forgotten
    // meanwhile.
    for (const auto& job : ended) job->stop(false);
}

std::vector<Jobs::Running> Jobs::running() const {
    std::lock_guard lock(mutex_);
    std::vector<Running> found;
    for (const auto& job : jobs_)
        if (!job->ended()) found.push_back({job->command(), job->age_ms()});
    return found;
}

std::shared_ptr<Job> Jobs::find(std::string_view id) const {
    std::lock_guard lock(mutex_);
    auto found = std::ranges::find(jobs_, id, [](const auto& job) { return std::string_view(job->id()); });
    return found == jobs_.end() ? nullptr : *found;
}

void Jobs::forget(const std::shared_ptr<Job>& job) {
    std::lock_guard lock(mutex_);
    // The caller's pointer keeps the job alive here, so no destructor waits for a thread under the
    // lock.
    std::erase(jobs_, job);
}

}  // namespace zelk::tools::shell

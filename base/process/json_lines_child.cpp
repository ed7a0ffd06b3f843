/*
 * Runs a child process and exchanges JSON messages with it, one per line, over pipes. One thread,
 * in work(), does the reading and writing; the public methods leave text or wishes in State under
 * `mutex` and wake it through an eventfd. Text goes from `outgoing` to `sending` to the pipe. What
 * comes back is cut into lines, and take() gives a message to the ask() that waits for its id, or
 * else to a hook. Stopping goes in steps, each with its own time: close the input, SIGTERM,
 * SIGKILL.
 */
#include "base/process/json_lines_child.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>

#include <array>
#include <cerrno>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>

#include "base/sync/thread.h"
#include "base/trace/trace.h"

namespace zelk {

using std::chrono::milliseconds;

struct JsonLinesChild::State {
    State(Child started, Hooks its_hooks, Limits its_limits)
        : child(std::move(started)),
          hooks(std::move(its_hooks)),
          limits(its_limits),
          wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

    Child child;
    // Called on the thread with `mutex` free, so a hook may call send(). From a hook, ask() and
    // stop() would wait for the very thread they run on.
    const Hooks hooks;
    const Limits limits;
    Fd wake;  // written when there is something to send, or to stop

    std::mutex mutex;
    std::condition_variable changed;
    std::string outgoing;
    // A map, since ask() keeps its iterator while the lock is free and others add or remove their
    // places.
    std::map<uint64_t, std::optional<json::Document>> replies;  // a place for each who waits
    uint64_t last_id = 0;
    bool stopping = false, ended = false, input_ends = false;
    milliseconds before_term{}, before_kill{};

    // The thread's own from here on.
    std::string sending, line, error_line;
    size_t written = 0;  // of `sending`
    size_t scanned = 0;  // of `line`: holds no line feed
    enum class Step { running, input_closed, terminated, killed } step{};
    Deadline next_step;
    std::string reason;

    Thread thread;  // last: it uses all of the above

    void work();
    void write();
    void read_messages();
    void read_errors();
    void take(std::string text);
    void kill(std::string why);
    void advance();
};

void JsonLinesChild::State::work() {
    bool gone = false;
    while (!gone || child.out() || child.err()) {
        {
            std::lock_guard lock(mutex);
            // Taken only when the last batch is done, so the order holds, and write() can use
            // `sending` without the lock.
            if (sending.empty()) sending.swap(outgoing);
            if (stopping && step == Step::running && sending.empty()) {
                child.in().reset();
                step = Step::input_closed;
                next_step = Deadline::in(before_term);
            } else if (stopping && step == Step::running && next_step.never()) {
                // If the rest is written after all, the branch above starts this wait anew.
                next_step = Deadline::in(before_term);  // it may never read the rest
            } else if (input_ends && sending.empty()) {
                child.in().reset();
            }
        }
        // poll skips a negative descriptor. An idle pipe is writable at once and the pid_fd of an
        // ended child stays readable, so either would keep the loop spinning.
        std::array<pollfd, 5> waits{{{sending.empty() ? -1 : child.in().get(), POLLOUT, 0},
                                     {child.out().get(), POLLIN, 0},
                                     {child.err().get(), POLLIN, 0},
                                     {gone ? -1 : child.pid_fd(), POLLIN, 0},
                                     {wake.get(), POLLIN, 0}}};
        if (poll(waits.data(), waits.size(), next_step.poll_ms()) < 0) continue;
        if (waits[0].revents) write();
        if (waits[1].revents) read_messages();
        if (waits[2].revents) read_errors();
        if (waits[4].revents) {
            eventfd_t ignored;
            eventfd_read(wake.get(), &ignored);
        }
        if (gone && next_step.passed()) break;  // someone else holds its pipes
        if (!gone && waits[3].revents) {
            gone = true;
            next_step = Deadline::in_ms(250);  // for its last lines
        } else if (!gone && next_step.passed()) {
            advance();
        }
    }
    ChildEnd end = child.stop(milliseconds(0));
    {
        std::lock_guard lock(mutex);
        // Set before the hook runs; each ask() still without a reply wakes and returns
        // EndOfStream.
        ended = true;
        changed.notify_all();
    }
    if (hooks.ended) hooks.ended(end, reason);
}

void JsonLinesChild::State::write() {
    const ssize_t count = ::write(child.in().get(), sending.data() + written, sending.size() - written);
    if (count > 0) written += static_cast<size_t>(count);
    const bool broken = count < 0 && errno != EINTR && errno != EAGAIN;
    if (broken || written == sending.size()) {
        sending.clear();
        written = 0;
    }
    if (broken) {
        child.in().reset();
        std::lock_guard lock(mutex);
        // After end_input() the child may close its side early without being killed for it.
        if (step == Step::running && !input_ends) kill("it closed its input");
    }
}

void JsonLinesChild::State::read_messages() {
    char buffer[64 << 10];
    ssize_t got = ::read(child.out().get(), buffer, sizeof buffer);
    if (got < 0 && errno == EINTR) return;
    if (got <= 0) return child.out().reset();
    line.append(buffer, got);
    size_t start = 0;
    // Bytes before `scanned` were searched after an earlier read: with 100 of them kept, the
    // search goes on at 100, not at the line's start.
    for (size_t end; (end = line.find('\n', std::max(start, scanned))) != std::string::npos; start = end + 1)
        take(line.substr(start, end - start));
    line.erase(0, start);
    scanned = line.size();
    // Only the unfinished rest is measured. Without this, a child that sends no line feed would
    // fill the memory.
    if (line.size() <= limits.line) return;
    line.clear();
    child.out().reset();
    kill(std::string(kLineTooLong));
}

void JsonLinesChild::State::take(std::string text) {
    if (text.find_first_not_of(" \t\r") == std::string::npos) return;
    auto message = json::Document::parse(hooks.other_line ? text : std::move(text));
    if (!message) {
        trace("json_lines", "process {} sent no JSON: {}", child.pid(), message.error().text);
        if (hooks.other_line) hooks.other_line(std::move(text));
        return;
    }
    auto id = (*message)["id"].unsigned_();
    // A message with `method` is the child's own, even if its id equals one that is waited for. A
    // reply that nobody waits for any more goes to the hook, too.
    if (id && !(*message)["method"]) {
        std::lock_guard lock(mutex);
        if (auto waiting = replies.find(*id); waiting != replies.end()) {
            waiting->second = std::move(*message);
            changed.notify_all();
            return;
        }
    }
    if (hooks.message) hooks.message(std::move(*message));
}

void JsonLinesChild::State::read_errors() {
    char buffer[4096];
    ssize_t got = ::read(child.err().get(), buffer, sizeof buffer);
    if (got < 0 && errno == EINTR) return;
    for (char c : std::string_view(buffer, std::max<ssize_t>(got, 0))) {
        if (c != '\n') {
            // The excess of a long line is dropped; the line is still reported at its line feed.
            if (error_line.size() < limits.error_line) error_line += c;
            continue;
        }
        if (hooks.error_line) hooks.error_line(error_line);
        error_line.clear();
    }
    if (got > 0) return;
    if (hooks.error_line && !error_line.empty()) hooks.error_line(error_line);
    child.err().reset();
}

void JsonLinesChild::State::kill(std::string why) {
    reason = std::move(why);
    child.signal_group(SIGKILL);
    step = Step::killed;
    next_step = {};
}

void JsonLinesChild::State::advance() {
    // Called when the time of a step is over: the first time leads to SIGTERM, the next to
    // SIGKILL.
    if (step == Step::terminated) return kill("it did not stop when asked");
    sending.clear();
    written = 0;
    child.in().reset();
    child.signal_group(SIGTERM);
    // A stopped process acts on SIGTERM only once it continues.
    child.signal_group(SIGCONT);
    step = Step::terminated;
    std::lock_guard lock(mutex);
    next_step = Deadline::in(before_kill);
}

Result<std::unique_ptr<JsonLinesChild>> JsonLinesChild::start(Command command, Hooks hooks, Limits limits) {
    command.in = command.out = Command::Stream::pipe;
    Child child = TRY(Child::start(command));
    // The same thread reads: if a write blocked while the child waited for its output to be read,
    // both would hang.
    fcntl(child.in().get(), F_SETFL, O_NONBLOCK);
    auto state = std::make_unique<State>(std::move(child), std::move(hooks), limits);
    if (!state->wake) return fail_errno(errno);
    // The thread keeps this bare pointer. It stays right when the unique_ptr moves, since State
    // itself doesn't.
    state->thread = TRY(Thread::start("json-lines", [work = state.get()] { work->work(); }));
    return std::unique_ptr<JsonLinesChild>(new JsonLinesChild(std::move(state)));
}

JsonLinesChild::JsonLinesChild(std::unique_ptr<State> state) : state_(std::move(state)) {}
JsonLinesChild::~JsonLinesChild() { stop(); }

Result<void> JsonLinesChild::send(std::string_view message) {
    {
        std::lock_guard lock(state_->mutex);
        if (state_->ended || state_->stopping || state_->input_ends) return fail("EndOfStream");
        // One message is taken whatever its size; more only while the child keeps reading.
        size_t queued = state_->outgoing.size();
        // With a limit of 100 and 60 bytes queued, 39 more and the line feed fit, but 40 get
        // WouldBlock. What is already in `sending` doesn't count.
        if (queued != 0 && queued + message.size() + 1 > state_->limits.line) return fail("WouldBlock");
        state_->outgoing += message;
        state_->outgoing += '\n';
    }
    eventfd_write(state_->wake.get(), 1);
    return {};
}

Result<json::Document> JsonLinesChild::ask(uint64_t id, std::string_view request, Deadline deadline,
                                           const Cancel& cancel) {
    std::unique_lock lock(state_->mutex);
    // Made before sending: the reply may arrive before the lock is held again, and without a place
    // take() would give it to the hook.
    auto place = state_->replies.try_emplace(id).first;
    lock.unlock();
    Result<void> sent = send(request);
    lock.lock();
    if (sent) {
        sent = wait_until(lock, state_->changed, deadline, cancel,
                          [&] { return place->second || state_->ended; });
    }
    auto reply = std::move(place->second);
    state_->replies.erase(place);
    // A reply that is there counts, even if the deadline passed meanwhile.
    if (reply) return std::move(*reply);
    if (!sent) return std::unexpected(sent.error());
    return fail("EndOfStream");
}

uint64_t JsonLinesChild::next_id() {
    std::lock_guard lock(state_->mutex);
    return ++state_->last_id;
}

void JsonLinesChild::end_input() {
    {
        std::lock_guard lock(state_->mutex);
        // What is queued is still written before the input closes, and output is read as before.
        state_->input_ends = true;
    }
    eventfd_write(state_->wake.get(), 1);
}

ChildEnd JsonLinesChild::stop(milliseconds before_term, milliseconds before_kill) {
    {
        std::lock_guard lock(state_->mutex);
        // The times of the first call hold; a later one, such as the destructor's, doesn't change
        // them.
        if (!state_->stopping) {
            state_->stopping = true;
            state_->before_term = before_term;
            state_->before_kill = before_kill;
        }
    }
    eventfd_write(state_->wake.get(), 1);
    state_->thread.join();
    return *state_->child.ended();
}

pid_t JsonLinesChild::pid() const { return state_->child.pid(); }

}  // namespace zelk

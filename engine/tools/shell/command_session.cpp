/*
 * Runs one command in a helper process, which is this program started anew with the command's
 * words, and reports how it ended. run_in_session prepares that start and hands the child to a
 * Session, whose finish is called once. One poll loop there sends the order through stdin, passes
 * output to the hooks and watches for the child's end, cancellation and deadlines. The first byte
 * on stderr must be the ready sign; a failure mark may follow it in place of the command's words.
 * What is still in the pipes is drained after the end.
 */
#include "engine/tools/shell/command_session.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/wait.h>

#include <algorithm>
#include <cerrno>

#include "base/crypto/random.h"
#include "base/process/tree.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/tools/shell/session_protocol.h"

namespace zelk::tools::shell {
namespace {

using std::chrono::milliseconds;

constexpr milliseconds kSetupLimit{5000};   // until the session says that it is ready
constexpr milliseconds kSettleLimit{5000};  // from the first signal until we give up on it
constexpr milliseconds kDrainQuiet{500};

class Session {
public:
    Session(Child child, terminal::LiveTerminal* terminal, std::string token, std::string order,
            const CommandLimits& limits, const CommandHooks& hooks)
        : child_(std::move(child)),
          terminal_(terminal),
          hears_terminal_(terminal != nullptr),
          order_(std::move(order)),
          unsent_(order_),
          mark_(std::string(kFailureMark) + token + ":"),
          limits_(limits),
          hooks_(hooks),
          settle_(std::max(kSettleLimit, limits.grace + milliseconds(1000))),
          setup_(Deadline::in(kSetupLimit)),
          deadline_(limits.time ? Deadline::in(*limits.time) : Deadline()) {
        // A blocking write of a long order could stall the loop while the child waits for its
        // output to be read.
        fcntl(child_.in().get(), F_SETFL, O_NONBLOCK);
    }

    // The child's end is looked at before the deadline, so a command that finishes in the round in
    // which its time runs out isn't reported as timed out. The failure mark is judged after
    // draining, because the name behind it may still be in the pipe.
    Result<CommandEnd> finish() {
        for (bool ended = false; !ended;) {
            enum { in, out, err, end, cancel, force, typed };
            // These names index the slots below and must keep their order. poll skips a slot whose
            // descriptor is -1; cancel is left out once stopping began, or a descriptor that stays
            // readable would keep waking the loop.
            pollfd waits[]{{unsent_.empty() ? -1 : child_.in().get(), POLLOUT, 0},
                           wait_for_output(),
                           {child_.err().get(), POLLIN, 0},
                           {child_.pid_fd(), POLLIN, 0},
                           {stopping() ? -1 : limits_.cancel.fd(), POLLIN, 0},
                           {stopping() && !forced_ ? limits_.force.fd() : -1, POLLIN, 0},
                           {terminal_ ? terminal_->news() : -1, POLLIN, 0}};
            if (poll(waits, std::size(waits), next_event().poll_ms()) < 0) continue;
            if (waits[in].revents) send_order();
            if (waits[typed].revents || waits[out].revents & POLLOUT) terminal_->serve();
            read_streams(waits[out].revents & ~POLLOUT, waits[err].revents);
            ended = waits[end].revents != 0;
            if (!ended && !stop_where_due()) break;
            if (!ready_ && (ended || setup_.passed() || !child_.err() || !setup_error_.empty()))
                return give_up();
        }
        // This has to be asked before child_.stop() collects the end. An end that stop_where_due
        // has already set to lost skips both steps.
        const bool left_alone = !result_.end && was_killed() && end_rest();
        if (!result_.end) result_.end = child_.stop(milliseconds(0));
        if (left_alone) {
            trace("shell", "the command's session was killed under it");
            result_.end = ChildEnd{ChildEnd::Kind::lost, 0};
        }
        if (result_.end->kind == ChildEnd::Kind::lost) result_.end.reset();
        drain();
        // Mark and exit code must agree, so a command that merely exits with kNotRun keeps its own
        // result. The name runs to the first line break; an empty one or one over 64 bytes becomes
        // CommandLaunchFailed.
        if (marked_ && result_.end && result_.end->kind == ChildEnd::Kind::exited &&
            result_.end->value == kNotRun) {
            std::string name = held_.substr(0, held_.find('\n'));
            trace("shell", "the command could not start: {}", name);
            return std::unexpected(name.empty() || name.size() > 64 ? Error{"CommandLaunchFailed", {}}
                                                                    : error_named(name));
        }
        // Stderr that ended while it still looked like the start of the mark was the command's own
        // after all.
        if (!marked_ && !held_.empty()) hooks_.output(true, held_);
        return std::move(result_);
    }

private:
    bool stopping() const { return stop_began_.has_value(); }

    // The session ends as its command did; but when it was killed itself, the command runs on.
    bool was_killed() const {
        siginfo_t info{};
        return waitid(P_PID, static_cast<id_t>(child_.pid()), &info, WEXITED | WNOHANG | WNOWAIT) == 0 &&
               (info.si_code == CLD_KILLED || info.si_code == CLD_DUMPED);
    }

    // With pipes the child leads the session itself; with a terminal the leader is asked from the
    // terminal, and if that fails nothing is ended.
    bool end_rest() const {
        pid_t leader = 0;
        return terminal_ ? ioctl(terminal_->fd(), TIOCGSID, &leader) == 0 && end_led_session(leader, true)
                         : end_led_session(child_.pid());
    }

    pollfd wait_for_output() {
        if (!terminal_) return {child_.out().get(), POLLIN, 0};
        return {hears_terminal_ ? terminal_->fd() : -1, terminal_->awaited(), 0};
    }

    // Output may have come, and an error after it, since `poll` looked for output.
    void read_streams(int out, int err) {
        if (err && !out) {
            pollfd again = wait_for_output();
            // Room for writing, which a terminal may also await, mustn't count as output here.
            again.events = POLLIN;
            out = poll(&again, 1, 0) > 0;
        }
        if (out) read_output();
        if (err) read(child_.err(), true);
    }

    void read_output() {
        if (!terminal_) return read(child_.out(), false);
        const auto heard = terminal_->read(printed_);
        hears_terminal_ = heard != terminal::LiveTerminal::Heard::end;
        if (heard == terminal::LiveTerminal::Heard::something) hooks_.output(false, printed_);
    }

    // With a grace of 2000 ms the loop wakes 2100 ms after the first signal to use force, and 5000
    // ms after that same signal to give up.
    Deadline next_event() const {
        if (!stopping()) return ready_ ? deadline_ : setup_.or_earlier(deadline_);
        return Deadline(*stop_began_ + (forced_ ? settle_ : limits_.grace + milliseconds(100)));
    }

    // False when the session reacts to nothing any more.
    bool stop_where_due() {
        // A call moves at most one stage: SIGTERM, then SIGUSR1 when force is requested or the
        // grace is over, then SIGKILL. As settle_ exceeds the grace by at least a second, SIGUSR1
        // goes out before the last stage even if poll woke late. Cancellation wins over a deadline
        // passed in the same round, and only it can begin with force.
        auto now = Deadline::Clock::now();
        if (!stopping()) {
            result_.cancelled = limits_.cancel.requested();
            result_.timed_out = !result_.cancelled && deadline_.passed();
            if (!result_.cancelled && !result_.timed_out) return true;
            stop_began_ = now;
            forced_ = result_.cancelled && limits_.force.requested();
            child_.signal_group(forced_ ? SIGUSR1 : SIGTERM);
        } else if (!forced_ &&
                   (limits_.force.requested() || now - *stop_began_ >= limits_.grace + milliseconds(100))) {
            trace("shell", "{}", limits_.force.requested() ? "force_cancel" : "termination_grace_expired");
            forced_ = true;
            child_.signal_group(SIGUSR1);
        } else if (now - *stop_began_ >= settle_) {
            trace("shell", "termination_settle_deadline");
            // The tree has to be found while the child is still there, since its children get
            // another parent once it has died.
            ProcessTree tree(child_.pid());
            (void)tree.look();
            tree.freeze("command");
            tree.signal(SIGKILL);
            child_.stop(milliseconds(0));
            result_.end = ChildEnd{ChildEnd::Kind::lost, 0};
            return false;
        }
        return true;
    }

    // The command never began.
    Result<CommandEnd> give_up() {
        // A stop during setup is no failure: the result goes back with cancelled or timed_out set.
        if (stopping()) {
            result_.end = child_.stop(milliseconds(0));
            return std::move(result_);
        }
        std::string_view error = !setup_error_.empty() ? setup_error_
                                 : setup_.passed()     ? "ForegroundSessionSetupTimedOut"
                                                       : "ForegroundSessionSetupFailed";
        child_.stop(milliseconds(0));
        return fail(error);
    }

    void send_order() {
        ssize_t sent = ::write(child_.in().get(), unsent_.data(), unsent_.size());
        // A full pipe is tried again when poll reports room. After another failure the rest is
        // dropped, so that the loop no longer waits to write.
        if (sent < 0 && (errno == EINTR || errno == EAGAIN)) return;
        // Its end stays open: the session takes that it closes for our death.
        unsent_.remove_prefix(sent > 0 ? static_cast<size_t>(sent) : unsent_.size());
    }

    // Does one read of at most 64 KiB and closes the descriptor at the end of the stream or on an
    // error. The ready byte may come together with the first words: 10 bytes then leave 9 for
    // add_errors.
    void read(Fd& from, bool to_stderr) {
        ssize_t got = ::read(from.get(), buffer_, sizeof buffer_);
        if (got < 0 && errno == EINTR) return;
        if (got <= 0) return from.reset();
        std::string_view bytes(buffer_, static_cast<size_t>(got));
        if (to_stderr && !ready_) {
            if (bytes[0] != kReady) {
                setup_error_ = "InvalidForegroundSessionReady";
                return;
            }
            ready_ = true;
            bytes.remove_prefix(1);
        }
        if (bytes.empty()) return;
        to_stderr ? add_errors(bytes) : hooks_.output(false, bytes);
    }

    // The first words may say that there is no command whose words could follow.
    void add_errors(std::string_view bytes) {
        if (marked_) {
            if (held_.size() < 128) held_ += bytes;
            return;
        }
        // Bytes are kept back while they match the mark so far. With a mark of 40 bytes, 3
        // matching ones wait; if the next read differs, all go out in one piece and later ones
        // pass straight through.
        if (!mark_possible_) return hooks_.output(true, bytes);
        held_ += bytes;
        size_t common = std::min(held_.size(), mark_.size());
        mark_possible_ =
            std::string_view(held_).substr(0, common) == std::string_view(mark_).substr(0, common);
        if (!mark_possible_) {
            hooks_.output(true, held_);
            held_.clear();
        } else if (held_.size() >= mark_.size()) {
            marked_ = true;
            held_.erase(0, mark_.size());
        }
    }

    // What was written is still in the pipes; and somebody who left the session may go on writing.
    void drain() {
        // Silence of 500 ms ends the draining, and limit bounds the whole. With a drain of 2000
        // ms, a last word at 300 ms ends it near 800 ms as complete; a writer heard every 200 ms
        // runs into the limit and sets output_incomplete.
        Deadline limit = Deadline::in(stopping() ? kDrainQuiet : limits_.drain);
        bool heard = false;
        while (child_.out() || hears_terminal_ || child_.err()) {
            Deadline quiet = Deadline::in(kDrainQuiet);
            pollfd waits[]{wait_for_output(),
                           {child_.err().get(), POLLIN, 0},
                           {stopping() ? -1 : limits_.cancel.fd(), POLLIN, 0}};
            waits[0].events = POLLIN;
            int ready = poll(waits, std::size(waits), quiet.or_earlier(limit).poll_ms());
            if (ready < 0) continue;
            if (ready == 0 && (quiet.passed() || !heard)) {
                trace("core", "captured command output drain stopped after natural completion reason=quiet");
                return;
            }
            heard = true;
            read_streams(waits[0].revents, waits[1].revents);
            if (limit.passed() || waits[2].revents) {
                result_.output_incomplete = true;
                trace("core", "captured command output drain stopped after natural completion reason={}",
                      limit.passed() ? "wait_limit" : "cancelled");
                return;
            }
        }
    }

    Child child_;
    terminal::LiveTerminal* terminal_;
    bool hears_terminal_;
    std::string printed_;
    std::string order_;
    // A view into order_, so order_ must be declared first and the object must stay where it was
    // built.
    std::string_view unsent_;
    std::string mark_, held_;
    bool mark_possible_ = true, marked_ = false, ready_ = false, forced_ = false;
    std::string_view setup_error_;
    const CommandLimits& limits_;
    const CommandHooks& hooks_;
    // A grace of 10000 ms gives 11000, so force used at 10100 still has 900 ms to work; a short
    // grace keeps the 5000.
    const milliseconds settle_;
    Deadline setup_, deadline_;
    std::optional<Deadline::Clock::time_point> stop_began_;
    CommandEnd result_;
    char buffer_[64 << 10];
};

}  // namespace

Result<CommandEnd> run_in_session(const CommandStart& command, const CommandLimits& limits,
                                  const CommandHooks& hooks) {
    if (limits.cancel.requested()) return fail("CancelledBeforeExecution");
    // The session ends the command itself when we can't any more: a little later than we would.
    std::string limit = "none";
    // At wall time 5000 with a limit of 1000 and a grace of 2000 this gives 6200:2000:graceful.
    // With ends_others a gentle text replaces it, which without a time reads none:2000:gentle.
    if (limits.time)
        limit = fmt::format("{}:{}:graceful", wall_ms() + limits.time->count() + 200, limits.grace.count());
    if (limits.ends_others)
        limit = fmt::format("{}:{}:gentle",
                            limits.time ? std::to_string(wall_ms() + limits.time->count() + 200) : "none",
                            limits.grace.count());
    // Drawn anew for each command, so that its own words don't match the failure mark by chance.
    std::string token = random_hex(kTokenSize / 2);
    Command session{.argv = {"/proc/self/exe", std::string(kSessionForm), std::move(limit)},
                    .cwd = command.cwd,
                    .environment = command.environment,
                    .in = Command::Stream::pipe,
                    .new_session = true,
                    .at_exit = limits.ends_others ? AtExit::leave : AtExit::signal_usr1};
    session.argv.insert(session.argv.end(), command.argv.begin(), command.argv.end());
    terminal::LiveTerminal* terminal = command.terminal.get();
    // Ends the terminal on every way out, also when the start fails.
    struct Served {
        terminal::LiveTerminal* terminal;
        ~Served() {
            if (terminal) terminal->end();
        }
    } served{terminal};
    Fd slave;
    if (terminal) {
        slave = terminal->take_slave();
        session.out = Command::Stream::inherit;
        session.extra_fds = {{slave.get(), 1}};
    }
    Child child = TRY(Child::start(session));
    slave.reset();  // or nobody would see that its last program has gone
    if (hooks.started) hooks.started(child.pid());
    if (terminal) terminal->runs(child.pid());
    // The order takes the token before it is moved away; Session builds the mark it looks for from
    // the same one.
    std::string order = make_order(token, command.script, terminal ? kTerminalOrder : kOrderKind);
    return Session(std::move(child), terminal, std::move(token), std::move(order), limits, hooks).finish();
}

}  // namespace zelk::tools::shell

/*
 * Connects one serving thread with any number of others around a pseudoterminal. The serving
 * thread reads what the program prints, feeds the screen and the keeper, and writes back answers
 * and keys. Others put a pointer to a request on their own stack into a queue under mutex_, write
 * to the eventfd to wake the serving thread, and sleep on changed_ until it is done. The order is
 * open(), keep(), runs(), then read() and serve() in turn, then end() and at last ended(); after
 * end() requests are refused or run on the caller's thread.
 */
#include "engine/terminal/session/live_terminal.h"

#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "base/process/tree.h"
#include "engine/terminal/session/journal.h"
#include "engine/terminal/session/keeper.h"

namespace zelk::terminal {
namespace {

// The same limit as kLongestSide in record.cpp: with a larger side the record wouldn't pass
// check_record().
constexpr int kMostSide = 4096;
constexpr size_t kMostAnswers = 64 << 10;  // a program that asks on and on, and never reads
constexpr size_t kBatch = 64 << 10;

}  // namespace

bool is_terminal_size(int columns, int rows) {
    return columns > 0 && rows > 0 && columns <= kMostSide && rows <= kMostSide &&
           VtScreen::is_size(columns, rows);
}

// heard_at_ begins at the opening, so that a wait for quiet has a moment to count from.
LiveTerminal::LiveTerminal(std::string id, Pty pty, Fd news, int columns, int rows)
    : id_(std::move(id)),
      pty_(std::move(pty)),
      news_(std::move(news)),
      screen_({.columns = columns, .rows = rows, .line_feed_returns = false}),
      heard_at_(monotonic_ms()) {}

// Defined here because the header only declares Keeper, and destroying the unique_ptr needs the
// whole type.
LiveTerminal::~LiveTerminal() = default;

Result<std::shared_ptr<LiveTerminal>> LiveTerminal::open(std::string id, int columns, int rows) {
    if (!is_terminal_size(columns, rows)) return fail("InvalidDimensions");
    Pty pty = TRY(open_pty(columns, rows));
    // Nonblocking, as serve() reads it without knowing whether anybody wrote.
    Fd news(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
    if (!news) return fail_errno(errno);
    return std::shared_ptr<LiveTerminal>(
        new LiveTerminal(std::move(id), std::move(pty), std::move(news), columns, rows));
}

// Takes no lock, so it has to come before other threads use the terminal.
void LiveTerminal::keep(std::unique_ptr<Keeper> keeper) { keeper_ = std::move(keeper); }

std::shared_ptr<const TerminalRecord> LiveTerminal::record() const {
    return keeper_ ? keeper_->record() : nullptr;
}

const Folder* LiveTerminal::state() const { return keeper_ ? &keeper_->state() : nullptr; }

Result<size_t> LiveTerminal::type(std::string_view keys, Deadline deadline, const Cancel& cancel) {
    Typed typed{.rest = keys};
    std::unique_lock lock(mutex_);
    if (!served_) return fail("InvalidLifecycle");
    if (keys.empty()) return 0;
    // Points to this call's stack, so it must be out of the queue before the return: serve() and
    // end() take out what they finish, and the erase below what they didn't.
    typed_.push_back(&typed);
    (void)eventfd_write(news_.get(), 1);
    auto waited = wait_until(lock, changed_, deadline, cancel, [&] { return typed.done; });
    if (!typed.done) std::erase(typed_, &typed);
    if (typed.failed) return fail("InvalidLifecycle");
    // A timeout is no error here: of 10 bytes with 4 taken by then, the answer is 4. A cancelled
    // call returns the error even if some bytes went through.
    if (!typed.done && waited.error() != "Timeout") return std::unexpected(waited.error());
    return keys.size() - typed.rest.size();
}

// Runs it on the serving thread, or here when there is none any more; under the lock.
Result<void> LiveTerminal::ask(const std::function<Result<void>()>& run, Deadline deadline,
                               const Cancel& cancel) {
    Call call{.run = run};
    std::unique_lock lock(mutex_);
    // Either way the function runs with mutex_ held, so it must not lock it again.
    if (!served_) return run();
    calls_.push_back(&call);
    (void)eventfd_write(news_.get(), 1);
    auto waited = wait_until(lock, changed_, deadline, cancel, [&] { return call.result.has_value(); });
    // Looked at before the wait's own outcome: a call that has run reports its result even if the
    // deadline passed meanwhile.
    if (call.result) return *call.result;
    std::erase(calls_, &call);
    return waited;
}

Result<void> LiveTerminal::resize(int columns, int rows, Deadline deadline, const Cancel& cancel) {
    if (!is_terminal_size(columns, rows)) return fail("InvalidDimensions");
    return ask(
        [&]() -> Result<void> {
            // Needed inside the function, as ask() also runs it when nobody serves. The pty comes
            // first; if it refuses, screen and record keep the old size.
            if (!served_) return fail("InvalidLifecycle");
            TRY(resize_pty(pty_.master.get(), columns, rows));
            screen_.resize(columns, rows);
            if (keeper_) keeper_->resized(screen_);
            return {};
        },
        deadline, cancel);
}

Result<void> LiveTerminal::change(const std::function<Result<void>(TerminalRecord&)>& apply,
                                  Deadline deadline, const Cancel& cancel) {
    if (!keeper_) return fail("InvalidLifecycle");
    // Unlike resize(), this still works after end(), since it needs the keeper and not the pty.
    return ask([&] { return keeper_->change(apply); }, deadline, cancel);
}

bool LiveTerminal::signal(int signal) const {
    pid_t leader = 0;
    {
        // end() closes the master under this lock, so the descriptor stays valid for the ioctl.
        // The walk through the processes happens without it and doesn't hold up the serving
        // thread.
        std::lock_guard lock(mutex_);
        if (!served_ || ioctl(pty_.master.get(), TIOCGSID, &leader) != 0 || leader < 2) return false;
    }
    ProcessTree tree(leader);
    if (!tree.look()) return false;
    if (signal == SIGKILL) tree.freeze("terminal");
    return tree.signal(signal).signalled > 0;
}

bool LiveTerminal::asks() const {
    std::lock_guard lock(mutex_);
    termios how{};
    // A failed query counts as line mode. Then only the cursor tells: after "Name: " it stands at
    // column 6 and the program seems to ask, unless it repaints that line.
    const bool by_line = tcgetattr(pty_.master.get(), &how) != 0 || (how.c_lflag & ICANON) != 0;
    return !by_line || (screen_.cursor().column > 0 && !repaints_);
}

LiveTerminal::Picture LiveTerminal::Picture::of(const VtScreen& screen) {
    Picture picture{.text = screen.text(),
                    .rows_gone = screen.rows_gone(),
                    .columns = screen.columns(),
                    .rows = screen.rows(),
                    .cursor = screen.cursor()};
    // A text of line breaks only gives npos, and npos + 1 is 0, so it becomes empty.
    picture.text.resize(picture.text.find_last_not_of('\n') + 1);
    return picture;
}

LiveTerminal::Picture LiveTerminal::picture() const {
    std::lock_guard lock(mutex_);
    return Picture::of(screen_);
}

Result<bool> LiveTerminal::wait(const Condition& condition, Deadline deadline, const Cancel& cancel) {
    using Kind = Condition::Kind;
    bool found = false;
    if (condition.kind == Kind::text && keeper_) {
        // What comes from then on is looked at as it comes, and what came before is kept by then. The text
        // may lie across.
        const auto begin = [&]() -> Result<void> {
            wanted_ = condition.text;
            found_ = false;
            const auto now = keeper_->record();
            RawCursor from = now->output_cursor;
            // For "done" at offset 1000 the tail starts at 997, so that "don" printed before and
            // "e" printed after still make a match.
            from.offset -= std::min<uint64_t>(from.offset, wanted_.size() - 1);
            tail_ = read_output(keeper_->state(), *now, from).value_or(OutputPiece()).data;
            return {};
        };
        // Runs where read() runs, so no output slips in between setting wanted_ and filling the
        // tail. The record taken next reaches at least that far, and the search of the kept output
        // covers the rest.
        TRY(ask(begin, deadline, cancel));
        const auto now = keeper_->record();
        found = output_has(keeper_->state(), *now, condition.text, now->available_from).value_or(false);
    }
    std::unique_lock lock(mutex_);
    for (;;) {
        // Once it is over, only a wait for the end succeeds; all other kinds return false.
        if (over_ || condition.kind == Kind::ended) {
            if (over_) return condition.kind == Kind::ended;
        } else if (runs_) {
            const int64_t quiet = monotonic_ms() - heard_at_;
            if (condition.kind == Kind::runs || found || (condition.kind == Kind::text && found_))
                return true;
            if (condition.kind == Kind::quiet && quiet >= static_cast<int64_t>(condition.quiet_ms))
                return true;
        }
        // Wakes at the caller's deadline or when the quiet would be complete, whichever is
        // earlier: with 500 ms wanted and the last output 200 ms ago, in 300 ms.
        Deadline next = deadline;
        if (condition.kind == Kind::quiet && runs_)
            next = next.or_earlier(
                Deadline::in_ms(heard_at_ + static_cast<int64_t>(condition.quiet_ms) - monotonic_ms()));
        // Taken under the lock, so that the wait ends only for a change since the checks above.
        const int64_t heard = heard_at_;
        const bool ran = runs_, had = found_;
        auto waited = wait_until(lock, changed_, next, cancel, [&] {
            return over_ || ran != runs_ || had != found_ ||
                   (condition.kind == Kind::quiet && heard != heard_at_);
        });
        // A timeout before the caller's own deadline means that the quiet may be complete, so the
        // loop checks again.
        if (!waited && (waited.error() != "Timeout" || deadline.passed()))
            return std::unexpected(waited.error());
    }
}

// --- the serving thread ---

void LiveTerminal::runs(pid_t pid) {
    // Comes before runs_ is set, so that whoever waited for the program finds a record that says
    // it runs.
    if (keeper_) keeper_->runs(pid);
    std::lock_guard lock(mutex_);
    runs_ = true;
    changed_.notify_all();
}

short LiveTerminal::awaited() const {
    std::lock_guard lock(mutex_);
    // POLLOUT only while something waits to be written; a writable terminal would otherwise wake
    // the poll again and again.
    return static_cast<short>(answers_.empty() && typed_.empty() ? POLLIN : POLLIN | POLLOUT);
}

LiveTerminal::Heard LiveTerminal::read(std::string& bytes) {
    bytes.resize(kBatch);
    size_t size = 0;
    // The kernel hands over a page at most.
    while (size < kBatch) {
        const ssize_t got = ::read(pty_.master.get(), bytes.data() + size, kBatch - size);
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) {
            const bool waits = got < 0 && errno == EAGAIN;
            bytes.resize(size);
            // An end met after some bytes isn't reported yet: those are handled first, and the
            // next read() meets it again.
            if (size == 0) return waits ? Heard::nothing : Heard::end;
            break;
        }
        size += static_cast<size_t>(got);
    }
    bytes.resize(size);
    {
        std::lock_guard lock(mutex_);
        screen_.feed(bytes);
        const std::string answers = screen_.take_replies();
        // Answers that don't fit are left out whole, so the program never gets half of one because
        // of the limit.
        if (answers_.size() + answers.size() <= kMostAnswers) answers_ += answers;
        // A flood comes in thousands of pieces a second: who waits is woken once for each millisecond.
        const int64_t before = std::exchange(heard_at_, monotonic_ms());
        const bool had = found_;
        const size_t line = bytes.rfind('\n') + 1;  // 0: it began before
        // Only the unfinished line counts. "50%\r51%" repaints, "ok\r\nName: " doesn't, as its
        // return lies before the line break. A piece without a line break keeps what was known of
        // the line.
        repaints_ = (repaints_ && line == 0) || bytes.find('\r', line) != bytes.npos;
        if (!wanted_.empty() && !found_) {
            tail_ += bytes;
            found_ = tail_.contains(wanted_);
            // Keeps as many bytes as the wanted text has, enough to find it across two pieces.
            tail_.erase(0, tail_.size() - std::min(tail_.size(), wanted_.size()));
        }
        if (heard_at_ != before || found_ != had) changed_.notify_all();
    }
    // Needs no lock to read the screen, as no other thread changes it while this one serves. It
    // comes after feed(), because a checkpoint must include these bytes.
    if (keeper_) keeper_->printed(bytes, screen_);
    return Heard::something;
}

void LiveTerminal::serve() {
    // Emptied before the queues are looked at: a request that comes later leaves the descriptor
    // readable, and so isn't missed.
    eventfd_t count = 0;
    (void)eventfd_read(news_.get(), &count);
    std::lock_guard lock(mutex_);
    for (Call* call : std::exchange(calls_, {})) call->result = call->run(), changed_.notify_all();
    // It never blocks: what the terminal doesn't take now waits for POLLOUT.
    while (!answers_.empty() || !typed_.empty()) {
        // Answers go ahead of keys.
        const std::string_view next = answers_.empty() ? typed_.front()->rest : std::string_view(answers_);
        const ssize_t sent = ::write(pty_.master.get(), next.data(), next.size());
        if (sent < 0 && errno == EINTR) continue;
        // What is left stays queued, and awaited() then asks for POLLOUT.
        if (sent <= 0) return;
        if (!answers_.empty()) {
            answers_.erase(0, static_cast<size_t>(sent));
            continue;
        }
        Typed& typed = *typed_.front();
        typed.rest.remove_prefix(static_cast<size_t>(sent));
        if (!typed.rest.empty()) continue;
        // The request lies on the stack of a waiting type(), which can't return before this thread
        // gives up the lock.
        typed.done = true;
        typed_.pop_front();
        changed_.notify_all();
    }
}

void LiveTerminal::end() {
    std::lock_guard lock(mutex_);
    for (Typed* typed : typed_) typed->done = typed->failed = true;
    typed_.clear();
    // Set before the waiting calls run: a resize among them then fails, while a change of the
    // record still goes through. The master is closed only after them.
    served_ = false;
    for (Call* call : std::exchange(calls_, {})) call->result = call->run();
    pty_.master.reset();
    changed_.notify_all();
}

void LiveTerminal::ended(std::optional<Termination> how, bool timed_out) {
    std::lock_guard lock(mutex_);
    // Under the lock, as other threads may now run change() themselves. over_ follows, so that
    // those who wait for the end find the final record.
    if (keeper_) keeper_->ended(how, timed_out, screen_);
    over_ = true;
    changed_.notify_all();
}

}  // namespace zelk::terminal

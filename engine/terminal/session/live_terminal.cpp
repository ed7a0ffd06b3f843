#include "engine/terminal/session/live_terminal.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace zelk::terminal {
namespace {

constexpr int kMostSide = 4096;
constexpr size_t kMostAnswers = 64 << 10;  // a program that asks on and on, and never reads
constexpr size_t kBatch = 64 << 10;

}  // namespace

bool is_terminal_size(int columns, int rows) {
    return columns > 0 && rows > 0 && columns <= kMostSide && rows <= kMostSide &&
           VtScreen::is_size(columns, rows);
}

LiveTerminal::LiveTerminal(std::string id, Pty pty, Fd news, int columns, int rows)
    : id_(std::move(id)),
      pty_(std::move(pty)),
      news_(std::move(news)),
      screen_({.columns = columns, .rows = rows, .line_feed_returns = false}) {}

Result<std::shared_ptr<LiveTerminal>> LiveTerminal::open(std::string id, int columns, int rows) {
    if (!is_terminal_size(columns, rows)) return fail("InvalidDimensions");
    Pty pty = TRY(open_pty(columns, rows));
    Fd news(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
    if (!news) return fail_errno(errno);
    return std::shared_ptr<LiveTerminal>(
        new LiveTerminal(std::move(id), std::move(pty), std::move(news), columns, rows));
}

Result<void> LiveTerminal::type(std::string_view keys, Deadline deadline, const Cancel& cancel) {
    Typed typed{.rest = keys};
    std::unique_lock lock(mutex_);
    if (ended_) return fail("InvalidLifecycle");
    if (keys.empty()) return {};
    typed_.push_back(&typed);
    (void)eventfd_write(news_.get(), 1);
    auto waited = wait_until(lock, changed_, deadline, cancel, [&] { return typed.done; });
    if (!typed.done) std::erase(typed_, &typed);
    if (typed.failed) return fail("InvalidLifecycle");
    return typed.done ? Result<void>() : waited;
}

Result<void> LiveTerminal::resize(int columns, int rows) {
    if (!is_terminal_size(columns, rows)) return fail("InvalidDimensions");
    std::lock_guard lock(mutex_);
    if (ended_) return fail("InvalidLifecycle");
    TRY(resize_pty(pty_.master.get(), columns, rows));
    screen_.resize(columns, rows);
    return {};
}

LiveTerminal::Picture LiveTerminal::picture() const {
    std::lock_guard lock(mutex_);
    Picture picture{.text = screen_.text(),
                    .rows_gone = screen_.rows_gone(),
                    .columns = screen_.columns(),
                    .rows = screen_.rows(),
                    .cursor = screen_.cursor()};
    picture.text.resize(picture.text.find_last_not_of('\n') + 1);
    return picture;
}

short LiveTerminal::awaited() const {
    std::lock_guard lock(mutex_);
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
            if (size == 0) return waits ? Heard::nothing : Heard::end;
            break;
        }
        size += static_cast<size_t>(got);
    }
    bytes.resize(size);
    std::lock_guard lock(mutex_);
    screen_.feed(bytes);
    const std::string answers = screen_.take_replies();
    if (answers_.size() + answers.size() <= kMostAnswers) answers_ += answers;
    return Heard::something;
}

void LiveTerminal::write() {
    eventfd_t count = 0;
    (void)eventfd_read(news_.get(), &count);
    std::lock_guard lock(mutex_);
    // It never blocks: what the terminal doesn't take now waits for POLLOUT.
    while (!answers_.empty() || !typed_.empty()) {
        const std::string_view next = answers_.empty() ? typed_.front()->rest : std::string_view(answers_);
        const ssize_t sent = ::write(pty_.master.get(), next.data(), next.size());
        if (sent < 0 && errno == EINTR) continue;
        if (sent <= 0) return;
        if (!answers_.empty()) {
            answers_.erase(0, static_cast<size_t>(sent));
            continue;
        }
        Typed& typed = *typed_.front();
        typed.rest.remove_prefix(static_cast<size_t>(sent));
        if (!typed.rest.empty()) continue;
        typed.done = true;
        typed_.pop_front();
        changed_.notify_all();
    }
}

void LiveTerminal::end() {
    std::lock_guard lock(mutex_);
    ended_ = true;
    for (Typed* typed : typed_) typed->done = typed->failed = true;
    typed_.clear();
    pty_.master.reset();
    changed_.notify_all();
}

}  // namespace zelk::terminal

/*
 * Sends and receives texts over one connection, each as a four-byte length and then its bytes.
 * FramePipe runs a thread for each direction: send() puts a text in outbox_, write() takes it out
 * and writes it, and read() hands arriving texts to the hooks. mutex_ guards the outbox and its
 * byte count, and stop_ ends both threads, whichever side fails first.
 */
#include "engine/extensions/mcp/owner/frame_pipe.h"

#include "base/trace/trace.h"

namespace zelk::extensions::mcp {
namespace {

// Twice kMostFrameBytes, so two of the largest frames may wait together.
constexpr size_t kMostWaitingBytes = (64 << 20) + (128 << 10);
constexpr size_t kHeadBytes = 4;

// Highest byte first, whatever the machine's own order: a size of 258 gives 0, 0, 1, 2.
std::string head_of(size_t size) {
    std::string head(kHeadBytes, '\0');
    for (size_t i = 0; i < kHeadBytes; ++i) head[i] = static_cast<char>(size >> (8 * (kHeadBytes - 1 - i)));
    return head;
}

Result<void> read_all(Connection& from, char* into, size_t size, Deadline deadline, const Cancel& cancel) {
    while (size > 0) {
        const size_t got = TRY(from.read(into, size, deadline, cancel));
        // A read of nothing means the peer has closed, even in the middle of a frame.
        if (got == 0) return fail("EndOfStream");
        into += got;
        size -= got;
    }
    return {};
}

}  // namespace

Result<void> write_frame(Connection& to, std::string_view text, Deadline deadline, const Cancel& cancel) {
    if (text.size() > kMostFrameBytes) return fail("StreamTooLong");
    return to.write(head_of(text.size()), text, {}, deadline, cancel);
}

Result<std::string> read_frame(Connection& from, size_t most, Deadline deadline, const Cancel& cancel) {
    char head[kHeadBytes];
    TRY(read_all(from, head, sizeof head, deadline, cancel));
    size_t size = 0;
    // Without the cast a byte above 127 could be negative and would set the higher bits of the
    // size.
    for (const char byte : head) size = size << 8 | static_cast<unsigned char>(byte);
    // Checked before the string is made, so a peer's length can't make us reserve more than
    // `most`.
    if (size > most) return fail("StreamTooLong");
    std::string text(size, '\0');
    TRY(read_all(from, text.data(), size, deadline, cancel));
    return text;
}

Result<std::unique_ptr<FramePipe>> FramePipe::start(Connection connection, Hooks hooks) {
    std::unique_ptr<FramePipe> pipe(new FramePipe(std::move(connection), std::move(hooks)));
    pipe->writer_ = TRY(Thread::start("mcp-write", [raw = pipe.get()] { raw->write(); }));
    pipe->reader_ = TRY(Thread::start("mcp-read", [raw = pipe.get()] { raw->read(); }));
    return pipe;
}

FramePipe::~FramePipe() { stop(); }

void FramePipe::stop() {
    stop_.request();
    {
        std::lock_guard lock(mutex_);  // the writer waits, or will see it
    }
    changed_.notify_all();
}

void FramePipe::send(std::string text) {
    {
        std::lock_guard lock(mutex_);
        // This also counts the text that is being written now, as write() subtracts it afterwards.
        waiting_bytes_ += text.size();
        if (text.size() > kMostFrameBytes || waiting_bytes_ > kMostWaitingBytes) {
            trace("mcp", "a peer doesn't read: {} bytes wait", waiting_bytes_);
            stop_.request();
        } else {
            outbox_.push_back(std::move(text));
        }
    }
    changed_.notify_one();
}

void FramePipe::write() {
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [this] { return stop_.requested() || !outbox_.empty(); });
        if (stop_.requested()) return;
        const std::string text = std::move(outbox_.front());
        outbox_.pop_front();
        // Unlocked for the write, so that send() never waits for the socket.
        lock.unlock();
        const bool written = write_frame(connection_, text, {}, stop_).has_value();
        lock.lock();
        waiting_bytes_ -= text.size();
        if (!written) return stop_.request();  // the reader ends, and says so
    }
}

void FramePipe::read() {
    for (;;) {
        auto text = read_frame(connection_, kMostFrameBytes, {}, stop_);
        if (!text) break;
        hooks_.frame(*std::move(text));
    }
    // The writer is told to end before the hook hears of it.
    stop();
    hooks_.ended();
}

}  // namespace zelk::extensions::mcp

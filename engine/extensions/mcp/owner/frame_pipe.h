#pragma once
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/net/connection.h"
#include "base/sync/thread.h"

namespace zelk::extensions::mcp {

// Texts over a connected socket, each behind its length in four bytes.
constexpr size_t kMostFrameBytes = (32 << 20) + (64 << 10);

Result<void> write_frame(Connection& to, std::string_view text, Deadline deadline, const Cancel& cancel);
// EndOfStream, StreamTooLong.
Result<std::string> read_frame(Connection& from, size_t most, Deadline deadline, const Cancel& cancel);

// Both ways at once. Sending never waits; a peer that doesn't read what it is sent loses the connection.
class FramePipe {
public:
    struct Hooks {                               // on a thread of the pipe, which they may hold up
        std::function<void(std::string)> frame;  // in order
        std::function<void()> ended;             // last, once
    };
    static Result<std::unique_ptr<FramePipe>> start(Connection connection, Hooks hooks);
    ~FramePipe();  // at once

    void send(std::string text);  // any thread; what is too long for a frame ends the connection

private:
    FramePipe(Connection connection, Hooks hooks)
        : connection_(std::move(connection)), hooks_(std::move(hooks)) {}
    void read();
    void write();
    void stop();

    Connection connection_;
    Hooks hooks_;
    Cancel stop_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<std::string> outbox_;
    size_t waiting_bytes_ = 0;
    Thread writer_, reader_;
};

}  // namespace zelk::extensions::mcp

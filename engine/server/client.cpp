/*
 * Writes JSON-RPC lines to the client and pairs its answers with our requests. ask() registers a
 * number, writes the request and waits until deliver(), called from another thread, brings the
 * answer. Writes take turns under one lock, and the first that fails marks the client as gone,
 * after which every write fails at once.
 */
#include "engine/server/client.h"

#include <poll.h>
#include <unistd.h>

#include <cerrno>
#include <climits>

#include "base/json/writer.h"
#include "base/trace/trace.h"

namespace zelk::server {
namespace {

constexpr int kMostOpenRequests = 32;
constexpr int64_t kLastWordsMs = 2000;

}  // namespace

// The update is inserted as it is and must already be valid JSON; only the session id is quoted
// here.
std::string update_params(std::string_view session_id, std::string_view update) {
    std::string params = R"({"sessionId":)" + json::quoted(session_id) + R"(,"update":)";
    params.append(update) += '}';
    return params;
}

// A pipe that has room takes this much without waiting: a client that doesn't read can hold up a write, but
// not the end of the process.
Result<void> Client::write(std::string_view bytes) {
    const std::lock_guard lock(writing_);
    if (gone_.requested()) return fail("OutputReaderGone");
    while (!bytes.empty()) {
        auto ready = wait_for_fd(output_, POLLOUT, {}, input_ended_);
        // Once input has ended, its signal would cancel each wait immediately, so the second wait
        // ignores it and gives the client up to 2000 ms per round to make room.
        if (!ready && ready.error() == "Cancelled")
            ready = wait_for_fd(output_, POLLOUT, Deadline::in_ms(kLastWordsMs), Cancel::never());
        ssize_t written =
            ready ? ::write(output_, bytes.data(), std::min<size_t>(bytes.size(), PIPE_BUF)) : -1;
        if (ready && written < 0 && (errno == EINTR || errno == EAGAIN)) continue;
        if (written < 0) {
            trace("acp", "the client doesn't read any more");
            gone_.request();
            return fail("OutputReaderGone");
        }
        bytes.remove_prefix(static_cast<size_t>(written));
    }
    return {};
}

Result<void> Client::reply(const rpc::Id& id, std::string_view result) {
    return write(rpc::result_line(id, result));
}

Result<void> Client::refuse(const rpc::Id& id, const rpc::ErrorBody& error) {
    return write(rpc::error_line(id, error));
}

Result<void> Client::update(std::string_view session_id, std::string_view update) {
    return write(rpc::notification_line("session/update", update_params(session_id, update)));
}

void Client::fail_request(const rpc::Id& id, const rpc::ErrorBody& why) {
    if (auto answer = rpc::read_frame(rpc::error_line(id, why))) deliver(std::move(*answer));
}

Result<rpc::Frame> Client::ask(std::string_view method, const Params& params, const Cancel& cancel,
                               Deadline until, Late late) {
    // Counts the request from here to whichever return is taken. The number before the increase
    // decides: with 32 open, the next is refused.
    struct Place {
        std::atomic<int>& open;
        const int before = open.fetch_add(1);
        ~Place() { --open; }
    } place{open_};
    if (place.before >= kMostOpenRequests) return fail("TooManyRequests");
    // Registered before it is written, since the answer may arrive before the wait begins.
    const int64_t id = calls_.open();
    if (auto sent = write(rpc::request_line(id, method, params(id))); !sent) {
        Cancel now;
        now.request();
        (void)calls_.wait(id, {}, now);  // forgets it
        return std::unexpected(sent.error());
    }
    auto answer = calls_.wait(id, until, cancel);
    if (!answer && (answer.error() == "Cancelled" || answer.error() == "Timeout")) {
        if (late) {
            // The handler is stored before the client is told to cancel, so that an answer to that
            // notice finds it.
            std::lock_guard lock(late_mutex_);
            late_.emplace(id, std::move(late));
            if (late_.size() > size_t{kMostOpenRequests}) late_.erase(late_.begin());  // some never answer
        }
        (void)write(
            rpc::notification_line("$/cancel_request", R"({"requestId":)" + std::to_string(id) + "}"));
    }
    return answer;
}

void Client::deliver(rpc::Frame answer) {
    std::unique_lock lock(late_mutex_);
    if (const auto late = late_.extract(answer.id.number)) {
        // Unlocked first, so a handler may use ask() without meeting its own lock.
        lock.unlock();
        return late.mapped()(answer);
    }
    lock.unlock();
    (void)calls_.deliver(std::move(answer));
}

}  // namespace zelk::server

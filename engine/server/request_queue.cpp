/*
 * Passes the client's input from a reader thread to the thread that calls next(), through items_
 * under mutex_. read() sorts each line: answers go straight to the client object, requests and
 * notifications are queued, and an unreadable line queues an error line where one is due, so that
 * it goes out in turn. A cancel acts on the request in hand, or on a kept one, as soon as it is
 * read, and is then queued like other notifications.
 */
#include "engine/server/request_queue.h"

#include "base/trace/trace.h"
#include "engine/server/errors.h"

namespace zelk::server {
namespace {

// 32 << 20 is 33,554,432 bytes, or 32 MiB. push() looks at the total before it adds a line, so the
// last line may carry it over the limit.
constexpr size_t kMostWaitingBytes = 32 << 20;

}  // namespace

rpc::Id request_id(json::Value value) {
    if (auto number = value.integer()) return rpc::Id(*number);
    if (auto text = value.string()) return rpc::Id(std::string(*text));
    rpc::Id id;
    if (value.is(json::Kind::null)) id.kind = rpc::Id::Kind::null;
    return id;
}

RequestQueue::~RequestQueue() { end(); }

void RequestQueue::end() {
    stop_.request();
    // Declared outside the lock's scope, so that the dropped items are destroyed after the mutex
    // is released.
    decltype(items_) dropped;
    {
        std::lock_guard lock(mutex_);
        ended_ = true;
        dropped.swap(items_);
        if (handled_.cancel) handled_.cancel->request();
    }
    changed_.notify_all();
}

Result<void> RequestQueue::start() {
    reader_ = TRY(Thread::start("acp-input", [this] { read(); }));
    return {};
}

void RequestQueue::push(Item item, size_t bytes) {
    std::unique_lock lock(mutex_);
    // end() empties items_ but leaves bytes_ as it is, so without ended_ here a reader that waits
    // for room would not get past this line.
    changed_.wait(lock, [&] { return ended_ || bytes_ < kMostWaitingBytes; });
    bytes_ += bytes;
    items_.emplace_back(std::move(item), bytes);
    changed_.notify_all();
}

void RequestQueue::post(std::function<void()> work) {
    std::lock_guard lock(mutex_);
    items_.emplace_back(std::move(work), 0);
    changed_.notify_all();
}

void RequestQueue::read() {
    Cancel::Callback on_gone(client_.gone(), [this] { stop_.request(); });
    rpc::LineReader lines(input_);
    for (;;) {
        auto line = lines.next({}, stop_);
        if (!line && line.error() != "LineTooLong") break;
        if (!line) {
            const rpc::Salvaged passed_over = rpc::salvage(lines.passed_over());
            // A line that asks for something, or whose id is absent, gets an error line. Otherwise
            // it is taken as the answer to a request of ours, which is failed so that nobody waits
            // on for it.
            if (passed_over.asks || passed_over.id.kind == rpc::Id::Kind::absent)
                push(rpc::error_line(passed_over.id, errors::frame_too_large), 0);
            else
                client_.fail_request(passed_over.id, errors::frame_too_large);
            continue;
        }
        const size_t bytes = line->size();
        auto frame = rpc::read_frame(std::move(*line));
        if (!frame) {
            if (const rpc::Salvaged& salvaged = frame.error().salvaged; !salvaged.asks)
                client_.fail_request(salvaged.id, errors::invalid_answer);
            if (!frame.error().answer.empty()) push(std::move(frame.error().answer), 0);
        } else if (frame->is_answer()) {
            client_.deliver(std::move(*frame));
        } else {
            // Comes before push(), which may wait for room while a long request is in hand; the
            // cancel has to reach that request without waiting.
            if (!frame->is_request()) take_back(*frame);
            push(std::move(*frame), bytes);
        }
    }
    client_.input_ended();
    std::lock_guard lock(mutex_);
    // What was read before the end stays queued: next() hands it out before it returns nothing.
    ended_ = true;
    changed_.notify_all();
}

// The notification is handled in its turn as well: what it names may be a prompt that runs by then.
void RequestQueue::take_back(const rpc::Frame& notification) {
    const bool by_id = notification.method == "$/cancel_request";
    if (!by_id && notification.method != "session/cancel") return;
    const rpc::Id id = request_id(notification.params["requestId"]);
    const std::string_view session_id = notification.params["sessionId"].text();
    std::vector<Cancel> meant;
    auto look = [&](const Handled& request) {
        if (request.cancel &&
            (by_id ? request.id == id : !session_id.empty() && request.session_id == session_id))
            meant.push_back(*request.cancel);
    };
    {
        std::lock_guard lock(mutex_);
        look(handled_);
        for (const auto& [session, request] : kept_) look(request);
    }
    for (const Cancel& cancel : meant) cancel.request();
}

void RequestQueue::keep() {
    std::lock_guard lock(mutex_);
    kept_[handled_.session_id] = handled_;
}

std::optional<RequestQueue::Incoming> RequestQueue::next() {
    for (;;) {
        std::unique_lock lock(mutex_);
        handled_ = {};
        changed_.wait(lock, [&] { return ended_ || !items_.empty(); });
        if (items_.empty()) return std::nullopt;
        auto [item, bytes] = std::move(items_.front());
        items_.pop_front();
        bytes_ -= bytes;
        changed_.notify_all();
        if (auto* frame = std::get_if<rpc::Frame>(&item)) {
            Incoming incoming{.frame = std::move(*frame), .cancel = Cancel()};
            if (incoming.frame.is_request()) {
                handled_.id = incoming.frame.id;
                std::string_view method = incoming.frame.method;
                // Other requests keep an empty session id, so session/cancel can't hit them;
                // $/cancel_request goes by the request's id and can.
                if (method == "session/load" || method == "session/resume" || method == "session/prompt")
                    handled_.session_id = incoming.frame.params["sessionId"].text();
                handled_.cancel = incoming.cancel;
            }
            return incoming;
        }
        // Writing and posted work run unlocked: work that calls post() would otherwise lock the
        // same mutex a second time.
        lock.unlock();
        if (auto* answer = std::get_if<std::string>(&item))
            (void)client_.write(*answer);
        else
            std::get<std::function<void()>>(item)();
    }
}

}  // namespace zelk::server

/*
 * Speaks JSON-RPC, one message a line, with an engine that runs as a child process. What the child
 * sends goes one of two ways: requests and notifications become events, and answers go by their
 * number to the callback that waits for them. A callback is taken out of the waiting map under the
 * mutex and called after the mutex is released, whether its answer came, the sending failed or the
 * child ended. Whoever takes it out is the one that calls it, so it runs once.
 */
#include "background/engine/connection.h"

#include <fmt/format.h>

#include <condition_variable>
#include <utility>

#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/interface_language.h"

namespace zelk::background {
namespace {

constexpr size_t kMostLineBytes = 64 << 20;  // a reopened session may come with pictures

// A message without an error, or with a null one, is passed on whole. Otherwise the details under
// data choose the error's name: a holder of the session counts before an unrecorded prompt, and
// anything else is a refusal.
EngineConnection::Reply read_reply(json::Document message) {
    json::Value error = message["error"];
    if (!error || error.is(json::Kind::null)) return message;
    std::string_view text = error["message"].text();
    const json::Value about = error["data"]["_meta"]["zelk"];
    return fail(about["holderPid"]                     ? "SessionBusy"  // another process has it
                : about["recorded"].boolean() == false ? "PromptNotRecorded"
                                                       : "EngineRefused",
                std::string(text.empty() ? "Request failed" : text));
}

// Counts from 1 within this process, and is atomic as connections may be made on several threads.
uint64_t next_connection_id() {
    static std::atomic<uint64_t> last = 0;
    return ++last;
}

}  // namespace

EngineConnection::EngineConnection(Events events) : id_(next_connection_id()), events_(std::move(events)) {}

Result<std::unique_ptr<EngineConnection>> EngineConnection::start(Command command, Events events) {
    std::unique_ptr<EngineConnection> made(new EngineConnection(std::move(events)));
    // The hooks keep this plain pointer. It stays right when the unique_ptr is moved to the
    // caller, since the object itself doesn't move.
    EngineConnection* self = made.get();
    JsonLinesChild::Hooks hooks{
        .message = [self](json::Document message) { self->take(std::move(message)); },
        .error_line =
            [self](std::string_view line) {
                // A blank line doesn't replace the last one that said something, which may have to
                // explain a failed start.
                if (line.find_first_not_of(" \t\r") == std::string_view::npos) return;
                std::lock_guard lock(self->mutex_);
                self->last_error_line_ = line;
            },
        .ended = [self](ChildEnd, std::string) { self->end(); },
    };
    auto child = JsonLinesChild::start(std::move(command), std::move(hooks), {.line = kMostLineBytes});
    if (!child) {
        const Error& error = child.error();
        return fail(error.name, fmt::format("Couldn't start a session: {}",
                                            error.text.empty() ? error.name : std::string_view(error.text)));
    }
    made->child_ = *std::move(child);
    return made;
}

// The hooks point to this object, so the child is stopped while the members still exist.
EngineConnection::~EngineConnection() { shut_down(); }

void EngineConnection::shut_down() {
    using std::chrono::milliseconds;
    if (child_) child_->stop(milliseconds(1500), milliseconds(100));
}

// An engine that ended without a single message never really started, and its last error line is
// then the best reason to show. Both callers hold the mutex, which guards that line.
std::unexpected<Error> EngineConnection::disconnected() const {
    if (heard_ || last_error_line_.empty())
        return fail("EngineDisconnected", "Session disconnected. Send again to reconnect."_t);
    return fail("EngineNotStarted", "Couldn't start a session: " + last_error_line_);
}

void EngineConnection::take(json::Document message) {
    heard_ = true;
    json::Value id = message["id"];
    // A null id counts as none, so a method that comes with one is a notification and gets no
    // answer.
    const bool has_id = id && !id.is(json::Kind::null);
    if (message["method"].string()) {
        events_(
            *this,
            {has_id ? EngineEvent::Kind::request : EngineEvent::Kind::notification, std::move(message), {}});
        return;
    }
    auto number = id.unsigned_();
    if (!number) return;
    std::function<void(Reply)> done;
    {
        std::lock_guard lock(mutex_);
        auto found = waiting_.find(*number);
        if (found == waiting_.end()) return;
        // Moved out under the lock but called without it, since the callback may make another
        // request, which takes the same mutex.
        done = std::move(found->second);
        waiting_.erase(found);
    }
    done(read_reply(std::move(message)));
}

void EngineConnection::end() {
    std::string reason;
    Error why;
    std::unordered_map<uint64_t, std::function<void(Reply)>> left;
    {
        std::lock_guard lock(mutex_);
        // Set under the same lock as the swap: a request is either in the map by now and gets its
        // error below, or finds the connection ended and is turned down at once.
        ended_ = true;
        reason = last_error_line_;
        why = disconnected().error();
        left.swap(waiting_);
    }
    // First, so that who waits for a turn's end learns why there is none.
    events_(*this, {EngineEvent::Kind::exited, {}, std::move(reason)});
    for (auto& [id, done] : left) done(std::unexpected(why));
}

void EngineConnection::request(std::string_view method, std::string_view params,
                               std::function<void(Reply)> done) {
    const uint64_t id = child_->next_id();
    {
        std::unique_lock lock(mutex_);
        if (ended_) {
            const auto why = disconnected();
            lock.unlock();
            return done(why);
        }
        // Entered before the message is sent, as the answer may come on another thread before send
        // returns.
        waiting_[id] = std::move(done);
    }
    // The method is quoted here, but params goes in as it is and has to be valid JSON already.
    auto sent = child_->send(fmt::format(R"({{"jsonrpc":"2.0","id":{},"method":{},"params":{}}})", id,
                                         json::quoted(method), params));
    if (sent) return;
    std::unique_lock lock(mutex_);
    auto found = waiting_.find(id);
    if (found == waiting_.end()) return;  // it ended meanwhile and said so
    done = std::move(found->second);
    waiting_.erase(found);
    lock.unlock();
    done(fail("EngineDisconnected", "Engine disconnected before the request was sent."));
}

EngineConnection::Reply EngineConnection::ask(std::string_view method, std::string_view params,
                                              const Cancel& cancel, const std::function<void()>& meanwhile) {
    struct Slot {
        std::mutex mutex;
        std::condition_variable filled;
        std::optional<Reply> reply;
    };
    // Shared with the callback: after a cancel this call returns, and a late answer still needs
    // somewhere to go.
    auto slot = std::make_shared<Slot>();
    request(method, params, [slot](Reply reply) {
        std::lock_guard lock(slot->mutex);
        slot->reply = std::move(reply);
        slot->filled.notify_all();
    });
    for (;;) {
        std::unique_lock lock(slot->mutex);
        // With something to do meanwhile, the wait ends each second with a timeout, which only
        // leads to the next round. Other errors, such as a cancel, end the call.
        const auto came = wait_until(lock, slot->filled, meanwhile ? Deadline::in_ms(1000) : Deadline(),
                                     cancel, [&] { return slot->reply.has_value(); });
        if (came) return *std::move(slot->reply);
        if (came.error() != "Timeout") return std::unexpected(came.error());
        // Released first, so that an answer can be stored while the caller's function runs.
        lock.unlock();
        meanwhile();
    }
}

void EngineConnection::notify(std::string_view method, std::string_view params) {
    (void)child_->send(
        fmt::format(R"({{"jsonrpc":"2.0","method":{},"params":{}}})", json::quoted(method), params));
}

// The id goes back as raw JSON, so one that is a string has to bring its quotes along.
void EngineConnection::answer(std::string_view request_id, std::string_view result) {
    (void)child_->send(fmt::format(R"({{"jsonrpc":"2.0","id":{},"result":{}}})", request_id, result));
}

void EngineConnection::refuse(std::string_view request_id) {
    (void)child_->send(fmt::format(
        R"({{"jsonrpc":"2.0","id":{},"error":{{"code":-32601,"message":"Method not found"}}}})", request_id));
}

}  // namespace zelk::background

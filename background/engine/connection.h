#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>

#include "base/error.h"
#include "base/json/json.h"
#include "base/process/json_lines_child.h"

namespace zelk::background {

// What an engine said that is no answer. Comes on the connection's own thread, in the engine's order.
struct EngineEvent {
    enum class Kind { notification, request, exited } kind{};
    json::Document message;  // of the first two: "method", "params", "id"
    std::string reason;      // of the last: what the engine wrote last to its standard error, may be empty
};

// One engine process that serves the agent protocol on its standard streams. Any thread may call.
class EngineConnection {
public:
    // The whole answer: what was asked for is its "result". The error's text is a sentence for people.
    using Reply = Result<json::Document>;
    using Events = std::function<void(EngineConnection& from, EngineEvent event)>;

    static Result<std::unique_ptr<EngineConnection>> start(Command command, Events events);
    ~EngineConnection();  // ends the engine: its input first, and by force after a second and a half

    uint64_t id() const { return id_; }  // another one for each connection of this process
    pid_t pid() const { return child_->pid(); }
    bool alive() const { return !ended_; }

    // Params, results and ids are JSON. `done` runs once, on the connection's thread or right here.
    void request(std::string_view method, std::string_view params, std::function<void(Reply)> done);
    // `meanwhile` is called each second until the answer comes.
    Reply ask(std::string_view method, std::string_view params, const Cancel& cancel = Cancel::never(),
              const std::function<void()>& meanwhile = {});
    void notify(std::string_view method, std::string_view params);
    void answer(std::string_view request_id, std::string_view result);
    void refuse(std::string_view request_id);  // a method that we don't have

    void shut_down();

    // What it was told at its start of the things that are remembered. Set before others know the connection.
    void set_memories(std::string text) { memories_ = std::move(text); }
    const std::string& memories() const { return memories_; }

private:
    explicit EngineConnection(Events events);
    void take(json::Document message);
    void end();
    // What who waits is told, under the lock. One that never said anything had a reason not to begin.
    std::unexpected<Error> disconnected() const;

    const uint64_t id_;
    std::string memories_;
    const Events events_;
    std::atomic<bool> ended_ = false, heard_ = false;
    std::mutex mutex_;
    std::unordered_map<uint64_t, std::function<void(Reply)>> waiting_;
    std::string last_error_line_;
    std::unique_ptr<JsonLinesChild> child_;  // last: its thread uses all of the above
};

}  // namespace zelk::background

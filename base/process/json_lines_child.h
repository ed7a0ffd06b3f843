#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "base/process/child.h"

namespace zelk {

// A child that speaks JSON, one message a line, on its standard streams: a tool server, an engine behind a
// window. One thread does its reading, writing and waiting; any thread may send and ask.
class JsonLinesChild {
public:
    // Run on that thread, so they may send but neither ask nor stop.
    struct Hooks {
        std::function<void(json::Document)> message;       // what nobody waits for
        std::function<void(std::string_view)> error_line;  // of standard error, cut at its limit
        // What isn't JSON, or is nested too deep.
        std::function<void(std::string)> other_line = {};
        std::function<void(ChildEnd, std::string)> ended;  // last, once; with the reason if it was our doing
    };
    struct Limits {
        size_t line = 16 << 20;  // a longer one ends the child; so do that many bytes that it doesn't read
        size_t error_line = 8192;
    };

    static constexpr std::string_view kLineTooLong = "it sent a line that is too long";  // an end's reason

    static Result<std::unique_ptr<JsonLinesChild>> start(Command command, Hooks hooks, Limits limits);
    ~JsonLinesChild();  // stops it

    // Puts the message on its way. EndOfStream when the child is gone or was told to go.
    Result<void> send(std::string_view message);

    // Sends a request and waits for the message that carries its id and no "method". Ids come from next_id.
    Result<json::Document> ask(uint64_t id, std::string_view request, Deadline deadline = {},
                               const Cancel& cancel = Cancel::never());
    uint64_t next_id();

    // For a child that works once it has read all: nothing more is sent, but for what was sent before. It may
    // leave some of that unread.
    void end_input();

    // Ends its input, then TERM, then KILL, each when the time before it has passed. What was sent before
    // still goes out.
    ChildEnd stop(std::chrono::milliseconds before_term = std::chrono::milliseconds(1500),
                  std::chrono::milliseconds before_kill = std::chrono::milliseconds(1500));

    pid_t pid() const;

private:
    struct State;
    explicit JsonLinesChild(std::unique_ptr<State> state);
    std::unique_ptr<State> state_;
};

}  // namespace zelk

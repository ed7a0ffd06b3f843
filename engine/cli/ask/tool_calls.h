#pragma once
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/cli/ask/output.h"
#include "engine/cli/ask/result.h"
#include "engine/tools/tool.h"

namespace zelk::cli {

// Follows a run's tool calls: tells people what goes on, and programs when each one starts and ends. Calls of
// a group report from threads of their own.
class ToolCalls {
public:
    ToolCalls(AskOutput& output, tools::ToolSet tools) : output_(output), tools_(std::move(tools)) {}

    void report(const agent::ToolActivity& activity);

    // The call needs a permission that nobody can give.
    void blocked(const policy::Action& action);

    // Every line that told of a start gets its end.
    void close_open(std::string_view status, std::string_view error);

    std::vector<CallSummary> take_finished();

private:
    struct Open {
        CallSummary summary;
        std::string shown;  // its line on standard error
        bool start_told{};
    };
    Open& open(const ToolCall& call);
    void show(Open& call, std::string_view text);
    void tell_start(Open& call, const ToolCall& of);
    std::string start_line(Open& call, const ToolCall& of) const;
    void end(const agent::ToolActivity& activity, std::string_view status);
    void tell_held(const agent::ToolActivity& activity);

    AskOutput& output_;
    const tools::ToolSet tools_;
    std::mutex mutex_;
    std::vector<Open> open_;
    // Lines of calls that were put off: their next try doesn't show them again.
    std::vector<std::string> shown_;
    std::vector<CallSummary> finished_;
    std::string blocked_;  // the call that ended the turn
};

// The call as the JSON result keeps it: outputs and arguments shortened, secrets masked.
CallSummary summarize_call(const ToolCall& call, const ToolResult* result, std::string_view category);

}  // namespace zelk::cli

#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/agent/events.h"
#include "engine/cli/ask/output.h"

// The lines of JSON that programs read of a run. Their members and their order stay as they are.
namespace zelk::cli {

// A finished tool call, short enough to be kept and safe to be shown.
struct CallSummary {
    std::string name, status, call_id;  // status: "success" or "error"
    std::string arguments;              // JSON; empty: not shown
    int64_t started_at{}, ended_at{};
    struct Preview {
        std::string text;
        uint64_t bytes{};  // of the whole output
    };
    std::optional<Preview> result;
    bool result_cut{};
    std::string action;                      // of a shell call: "run", "interact" or "stop"
    std::string error_category, error_code;  // of a shell call that failed
    std::string command_result;              // JSON
    std::string question;                    // the first one asked
    std::string web_search, web_fetch;       // JSON
};

struct SubagentUsage {
    std::string name, id;
    UsageRecord usage;
};

struct AskResult {
    std::string output, final_output;
    int exit_code{};
    std::string model, served_model, provider, session_id;
    uint64_t steps{};
    std::vector<CallSummary> tool_calls;
    UsageRecord usage;  // the main agent's
    std::vector<SubagentUsage> subagents;
    std::string error;  // a stable name, or a short text
    struct AuthFailure {
        std::string source;
        bool refresh_failed{};
        std::optional<uint32_t> http_status;
    };
    std::optional<AuthFailure> auth_failure;
    std::optional<agent::TurnState> recovery;
    bool partial{};                           // failed, with some text but no final answer
    std::vector<std::string> unseen_changes;  // files, for the agent that ordered the run
    std::vector<ResultNotice> notices;
    uint64_t notices_dropped{};
};

// All end with a line feed. `streamed`: among other lines, so with a type.
std::string result_line(const AskResult& result, bool streamed);
std::string turn_start_line(std::string_view session_id, std::string_view model, std::string_view provider);
std::string tool_start_line(const CallSummary& call, std::string_view target);
std::string tool_end_line(const CallSummary& call, std::string_view status, std::string_view error);

}  // namespace zelk::cli

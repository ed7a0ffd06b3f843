#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/agent/events.h"

// What the tools did last in this process, for reports about faults. In memory only, and without secrets.
namespace zelk::agent {

// The start and the end of a long text.
struct Excerpt {
    std::string head, tail;
    uint64_t bytes{};  // of the whole
};
Excerpt excerpt_of(std::string_view text);

enum class CallOutcome { succeeded, rejected, command_failed, tool_failed, runtime_failed };
struct NotedCall {
    std::string session, id, tool;
    int64_t at_ms{};
    uint32_t elapsed_ms{};
    CallOutcome outcome{};
};
struct RecentCall : NotedCall {
    std::string arguments, result;  // cut; empty for web_fetch
    uint64_t argument_bytes{}, result_bytes{};
};
struct TroubledCall : NotedCall {  // that didn't succeed
    std::string note, folder;      // folder: where a command ran
    Excerpt arguments, result;
};

struct EndedCall {
    const std::string &session, &workspace;
    const ToolCall& call;
    const ToolResult& result;
    ToolActivity::Stage end{};
    int64_t started_at_ms{};  // by the monotonic clock
    std::string_view note;    // what the person read on its card
};
void note_tool_call(const EndedCall& ended);

struct ToolHistory {
    std::vector<RecentCall> recent;      // the newest 64, the oldest first
    std::vector<TroubledCall> troubled;  // the newest 32
    std::array<uint64_t, 5> outcomes{};  // of all, by CallOutcome
    uint64_t calls{}, elapsed_ms{};
};
ToolHistory tool_history();

}  // namespace zelk::agent

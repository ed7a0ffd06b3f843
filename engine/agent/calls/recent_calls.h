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

struct RecentCall {
    std::string tool, arguments, result;  // cut; empty for web_fetch
    int64_t at_ms{};
    uint32_t elapsed_ms{};
    uint64_t argument_bytes{}, result_bytes{};
    ToolActivity::Stage end{};
    std::string session;
};
struct TroubledCall {  // that didn't complete
    std::string tool, note;
    int64_t at_ms{};
    uint32_t elapsed_ms{};
    ToolActivity::Stage end{};
    Excerpt arguments, result;
    std::string session;
};
// `note`: what the person read on its card.
void note_tool_call(const std::string& session, const ToolCall& call, std::string_view result,
                    ToolActivity::Stage end, int64_t started_at_ms, std::string_view note);

struct ToolHistory {
    std::vector<RecentCall> recent;      // the newest 64, the oldest first
    std::vector<TroubledCall> troubled;  // the newest 32
    std::array<uint64_t, 8> by_end{};    // how many ended so, by ToolActivity::Stage
    uint64_t calls{}, elapsed_ms{};
};
ToolHistory tool_history();

}  // namespace zelk::agent

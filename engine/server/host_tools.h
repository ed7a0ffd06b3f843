#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "engine/conversation/call_effect.h"
#include "engine/policy/access.h"
#include "engine/server/client.h"
#include "engine/tools/tool.h"

namespace zelk::server {

// A tool that the client brings along: the model calls it, the client runs it.
struct HostTool {
    ToolDefinition definition;
    bool read_only{};
    std::optional<std::vector<CallEffect>> effects;  // none: nobody can tell what a call does
    bool by_provider{};                              // web search as the model's provider does it
};

// Reads what the client declared. InvalidHostTool, InvalidHostToolName, DuplicateHostToolName,
// UnsupportedProviderTool, HostToolDescriptionTooLarge, HostToolSchemaTooLarge.
Result<std::vector<HostTool>> read_host_tools(json::Value declared);

// As an agent has them, but for those that the model's provider runs.
std::vector<tools::Tool> as_tools(const std::vector<HostTool>& host);

// Has the client run the call. What goes wrong at the client is a failed result for the model; an error ends
// the turn: Cancelled. Files that the client names as "readable", such as the picture that was asked for, may
// be read from then on. Those that it names as "changed", by agents that it started, nobody has seen.
Result<ToolResult> run_at_client(Client& client, std::string_view session_id, const ToolCall& call,
                                 std::string_view persons_words, uint64_t most_bytes,
                                 const std::shared_ptr<policy::Access>& access, const Cancel& cancel);

}  // namespace zelk::server

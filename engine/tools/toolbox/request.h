#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "engine/conversation/message.h"

namespace zelk::tools {

inline constexpr std::string_view kToolbox = "toolbox";

// What a call of "toolbox" wants: exactly one of three things.
struct ToolboxRequest {
    enum class Action : uint8_t { open, run, search } action{};
    std::string text;  // a name, or what is looked for
    // With open:
    enum class Kind : uint8_t { skill, mcp_server, tool };
    std::optional<Kind> kind;
    std::string resource;
    std::optional<uint64_t> offset;
    // With run:
    std::string arguments = "{}";
    // With search:
    std::string server, cursor;
    uint64_t limit = 5;
};
std::variant<ToolboxRequest, std::string> read_toolbox_request(const std::string& arguments_json);

// The call that a call of "toolbox" stands for, when it runs a tool: everybody judges, shows and records that
// one. Its id is the same.
std::optional<ToolCall> call_in_toolbox(const ToolCall& call);

}  // namespace zelk::tools

#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/providers/provider.h"

namespace zelk::providers::wire {

// One message as the given route may see it. Views into the request.
struct Item {
    enum class Kind { system, user, assistant, tool } kind{};
    std::string_view text;
    const std::vector<ImageAttachment>* images{};  // of a user
    std::span<const ToolCall> calls;               // of an assistant
    std::string_view replay;                       // of an assistant: JSON of the route's own format
    const ToolResult* result{};                    // of a tool
    const Effort* effort{};                        // of a user: changed from here on
    bool failed() const { return result && result->failed; }
};

// What every format wants of a request before its first byte is written.
struct Conversation {
    std::string system;  // the system texts, an empty line between them
    std::vector<Item> items;
    size_t bytes{};  // roughly what the body will take, without images
    bool has_replay{};
};
// An answer that came another way loses its provider's record; where it has a replacement text, a user says
// that instead. InvalidProviderPrompt for a system message that is not a note of its place.
Result<Conversation> conversation_for(const ModelRequest& request, const ProviderRef& route);

// Checks that hold for declared connections in any format: InvalidModel, UnsupportedProviderOption,
// UnsupportedResponseFormat, InvalidOutputLimit.
Result<void> check_request(const ModelRequest& request, bool knows_effort);

// Each call well formed, answered right behind its message, once and under its name: InvalidToolHistory and
// the names of what is wrong with a call.
Result<void> check_history(std::span<const Item> items);

// A name that every provider accepts: 1 to 128 letters, digits, "_", "-" and ".".
bool is_tool_name(std::string_view name);

// Whether the text is one JSON object, nested at most `max_depth` levels.
Result<void> check_object(std::string_view json, size_t max_depth, std::string_view error_name);

}  // namespace zelk::providers::wire

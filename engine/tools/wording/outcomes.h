#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "engine/policy/outcomes.h"

// How calls went, in words: for tools that are known by their name alone, and for results that a conversation
// holds from before.
namespace zelk::tools {

struct UsePhrase {
    std::string verb, object;  // "Couldn't use", "echo"
};
// `how`: "Failed", "Cancelled", or another word for why: "Busy".
UsePhrase failed_use(std::string_view tool, std::string_view how);

// Of a subagent's answer that isn't ok: "Busy", "Message not sent to", "Interrupted"; else "Failed".
std::string_view subagent_failure_word(const std::string& output);

// Why a call was held or denied, from what the model was told; nothing for any other result.
std::optional<policy::PermissionOutcome> recorded_refusal(const std::string& output);
// It never ran, as what it was prepared for had changed, or the turn was over.
bool was_not_executed(const ToolResult& result);
// Its turn ended while it ran. A command may have left what it had printed.
bool was_cancelled(const ToolResult& result);

}  // namespace zelk::tools

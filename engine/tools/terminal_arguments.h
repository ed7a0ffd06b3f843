#pragma once
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/json/json.h"

// What models get nearly right about a terminal's arguments, put right before the call is judged. Nothing
// where the arguments stay as they are, broken ones among them.
namespace zelk::tools {

// The request that all arguments are wrapped in, where its action is one of these.
std::optional<std::string> unwrap_terminal_request(std::string_view arguments_json,
                                                   std::span<const std::string_view> actions);

// A write as the terminal takes it: {"action":"write","write":{"kind":"keys","keys":…}}. `infer_action` names
// the action of a request that has none, or nothing.
using InferAction = std::function<std::string_view(json::Value request)>;
std::optional<std::string> repair_terminal_write(std::string_view arguments_json,
                                                 const InferAction& infer_action);

}  // namespace zelk::tools

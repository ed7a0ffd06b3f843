#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

namespace zelk::extensions {

// The moments of a session at which hooks run. Their numbers are stored nowhere; the names are.
enum class HookEvent : uint8_t {
    session_start,
    session_end,
    user_prompt_submit,
    instructions_loaded,
    pre_model_request,
    post_model_request,
    pre_tool_use,
    permission_request,
    permission_denied,
    post_tool_use,
    post_tool_use_failure,
    post_tool_batch,
    stop,
    stop_failure,
    interrupt,
    subagent_start,
    subagent_stop,
    pre_compact,
    post_compact,
    notification,
    config_change,
    pre_model_switch,
    post_model_switch,
    turn_end  // for listeners inside the process only
};
inline constexpr size_t kHookEvents = 24;

std::string_view event_name(HookEvent event);                     // "PreToolUse"
std::optional<HookEvent> find_hook_event(std::string_view name);  // those that hook files may name

// What an event takes of the hooks' answers, and what its matchers look at.
struct EventRules {
    bool allow{}, ask{}, deny{}, input{}, context{}, go_on{}, stop{}, output{}, retry{};
    enum class Subject : uint8_t { none, plain, tool } subject{};
};
const EventRules& rules_of(HookEvent event);  // deny: hooks can block it

}  // namespace zelk::extensions

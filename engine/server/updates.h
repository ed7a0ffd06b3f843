#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/net/json_rpc.h"
#include "engine/conversation/message.h"

// What clients are told of a session, each as the `update` of a session/update.
namespace zelk::server {

std::string new_message_id();

// Chunks of one message have its id in common. Thoughts have none.
std::string user_chunk(std::string_view message_id, std::string_view text);
std::string agent_chunk(std::string_view message_id, std::string_view text);
std::string thought_chunk(std::string_view text);
std::string image_chunk(std::string_view message_id, std::string_view media_type, std::string_view bytes);
// A message that came while a turn ran. `request`: the prompt that brought it; none: it is long ago.
std::string steering_chunk(std::string_view message_id, std::string_view text,
                           std::string_view request_json = "null");

std::string notice(std::string_view text, bool warning);
std::string session_info(std::string_view title, int64_t updated_at_ms);
std::string usage(uint64_t used, uint64_t size);
std::string config_options_changed(std::string_view options);
std::string mode_changed(std::string_view mode);

// Tool calls. A card is announced once, changes, and ends as completed or failed.
struct CallCard {
    std::string_view id, name, title;
    std::string_view arguments_json;
    bool internal{};                            // looks things up for the agent itself
    std::string_view server{}, servers_tool{};  // whose it is, and what it's called there; none: ours
};
std::string tool_call(const CallCard& card);
std::string_view tool_kind(std::string_view name);  // "read", "edit", "execute"…

// Those that somebody refused or stopped failed, to clients that know no more.
enum class CallStatus { in_progress, completed, failed, refused, stopped };
std::string tool_call_update(
    std::string_view id, std::optional<CallStatus> status, std::optional<std::string_view> text,
    std::string_view command_result = {},
    std::optional<bool> agent_works = {});  // a subagent, for the call; it may have ended
// A finished change of a file: as a difference, with its place. Paths are absolute.
std::string file_change(std::string_view id, const CommittedFilePresentation& file,
                        std::string_view workspace, std::string_view text);

}  // namespace zelk::server

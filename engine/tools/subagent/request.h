#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "engine/tools/tool.h"

namespace zelk::tools {

enum class ReportRule { final, every_turn, never };  // when a subagent reports back

// What an agent wants of its team. Read and checked once: names, limits and fields are as they should be.
struct SubagentRequest {
    enum class Action { message, wait, status, stop, close, approve, deny } action{};
    std::string agent;    // a subagent's name, or kParentAgent; empty: none was named
    Texts agents;         // to close, each once; empty: the one above
    std::string message;  // the task, or why something is denied
    std::string instructions, model, effort, profile;  // of a new one; empty: none given
    std::optional<ReportRule> report;                  // none: as before
    std::vector<ImageAttachment> images{};             // of the turn, that the message speaks of
    std::string call_id{};                             // by which it is wanted
};
inline constexpr std::string_view kParentAgent = "parent";

// What went wrong with a call, as its model is told.
struct SubagentRefusal {
    std::string_view code;
    std::string text;
};

std::string_view word(SubagentRequest::Action action);
std::string_view word(ReportRule rule);

bool is_agent_name(std::string_view name);    // 1 to 64 of a-z 0-9 _ -, the first a letter or digit
bool is_message_text(std::string_view text);  // 1 to 65536 bytes of UTF-8 without a NUL
bool is_profile_name(std::string_view name);

std::variant<SubagentRequest, SubagentRefusal> read_subagent_request(const std::string& arguments_json);
SubagentRequest message_to_parent(std::string text);

// What the model reads of a call: one JSON object.
ToolOutput subagent_answer(std::string_view result, bool queued = false);  // queued: for a turn that runs
ToolOutput subagent_answer(std::string_view result, const Texts& about);   // whom a call without a name means
Texts answered_about(std::string_view answer);                             // of such an answer: them
ToolOutput subagent_failure(const SubagentRefusal& refusal);

}  // namespace zelk::tools

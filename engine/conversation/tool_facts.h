#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "engine/conversation/turn.h"

namespace zelk::conversation {

// What kinds of calls there are for people. Of two kinds with as many calls, a header names the earlier
// first.
enum class CallKind : uint8_t {
    change,
    subagent,
    command,
    terminal,  // more of a command that runs already
    mcp,
    page,
    web_search,
    tool_opened,
    skill_opened,
    catalogue,
    read,
    more_output,
    search,
    other,
    question,
};
inline constexpr size_t kCallKinds = static_cast<size_t>(CallKind::question);

// What a built-in tool is to everybody who doesn't run it. Those that only older conversations have are
// known, too, and the searches that a provider runs itself.
struct ToolFacts {
    std::string_view name, subject;  // "read_file", and the argument that its calls are known by: "path"
    CallKind kind = CallKind::other;
    TurnFileEntry::Action file = TurnFileEntry::Action::unknown;  // what it does to the file at "path"
    std::string_view rule_word;                                   // in permission rules: "read"
    std::string_view protocol_kind = "other";                     // for editors: "read"
    std::string_view failed_verb = "run";                         // "Couldn't read"
    std::string_view foreign_names[2];                            // in other agents' hook files: "Read"
    bool movable{};               // the settings can keep it in the toolbox until the agent looks for it
    bool on_demand{};             // that's where it is when they say nothing
    std::string_view shown_as{};  // a provider's own search: "web_search"
};
std::span<const ToolFacts> tool_facts();
const ToolFacts* facts_of(std::string_view tool);  // null: not one of ours

// Every provider's search is web_search.
std::string_view shown_tool_name(std::string_view tool);

}  // namespace zelk::conversation

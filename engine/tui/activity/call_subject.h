#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "engine/conversation/message.h"

namespace zelk::tui {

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

// What a call is about, from its arguments; they may be missing while the model still writes them.
struct CallSubject {
    CallKind kind = CallKind::other;
    std::string text;     // the path, command, pattern, address or name
    std::string action;   // of a shell or subagent call
    std::string session;  // that a terminal call goes on with
    bool types{};         // it sends input there
    std::string source;   // whose output is read on, where that is known: a command, a path
};
CallSubject subject_of(const ToolCall& call);

bool is_web_search(std::string_view tool);

}  // namespace zelk::tui

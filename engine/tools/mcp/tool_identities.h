#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "engine/tools/tool.h"

namespace zelk::sessions {
class OpenSession;
}

namespace zelk::tools {

struct Workshop;

// Which server's tool a name stood for when a session used it: a shortened name can't be turned back, and the
// server may be gone when the session is shown again. Kept as the session stores it.
struct ToolIdentity {
    std::string server, tool, title;  // the last may be empty
    bool operator==(const ToolIdentity&) const = default;
};
// The text to store now; none when it says so already, or is full. ToolIdentityRecordFull. A stored text that
// can't be read counts as empty.
Result<std::optional<std::string>> remember_tool(std::string_view stored, std::string_view name,
                                                 const ToolIdentity& identity);

// For whoever shows a session: its own tools, and what it remembers of others, which can't run.
ToolSet with_remembered(const ToolSet& own, std::string_view stored);
// What it remembers of that name; nothing: it isn't a server's tool.
std::optional<ToolIdentity> remembered_tool(std::string_view stored, std::string_view name);

// Notes with the session what a call's name stands for, where that is a server's tool that is known.
void remember_call(const ToolCall& call, const Workshop& workshop, sessions::OpenSession* session);

}  // namespace zelk::tools

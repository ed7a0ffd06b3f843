#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/extensions/hooks/waiting.h"

// What a folder brings along that would start programs: a repository's hooks and MCP servers. Nothing of it
// runs before a person has seen it and said yes.
namespace zelk::extensions {

// Folders whose trust would reach far beyond one project.
enum class FolderRefusal : uint8_t { filesystem_root, holds_home, inside_profile };
// Which of them the workspace is, by the paths' texts alone, which may be empty where one isn't known.
std::optional<FolderRefusal> classify_folder_refusal(std::string_view workspace, std::string_view home,
                                                     std::string_view profile);

// The servers of the folder's .mcp.json. Its trust holds for those, too, that come or change there later.
struct ServersBrought {
    struct Server {
        std::string name, does;  // does: "runs: …", with all that it is given; printable
    };
    std::string file;             // its text
    std::vector<Server> servers;  // all that start with a yes
    bool wait{};                  // some of them, for that
};
struct FolderBrings {
    std::string workspace;
    std::optional<FolderRefusal> refused;  // only one thing after the other can be trusted there
    HookTrustRequest hooks;
    ServersBrought servers;

    bool waits() const { return hooks.waits() || servers.wait; }
    std::string fingerprint() const;  // differs once anything of it does
};
FolderBrings look_at_folder(const std::string& workspace, bool with_hooks = true);

// What the yes covers, whole: the hooks below their files, then the servers. Lines, printable.
std::string rows_of(const FolderBrings& brings);

// All that was seen, and nothing else. HooksChanged, ServersChanged: it is no longer what it was, and nothing
// is trusted; so with the other errors of trust_hooks. ServersNotTrusted: only the hooks are; its text names
// the reason.
Result<void> trust_folder(const FolderBrings& seen);

}  // namespace zelk::extensions

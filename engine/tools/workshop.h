#pragma once
#include <memory>
#include <string_view>
#include <variant>

#include "base/sync/cancel.h"
#include "engine/config/active_settings.h"
#include "engine/tools/tool.h"

namespace zelk::extensions {
class HookFiles;
class SkillCatalog;
}  // namespace zelk::extensions

namespace zelk::workspace {
class Captures;
}

namespace zelk::tools {

namespace shell {
class Jobs;
class LoginShell;
}  // namespace shell
namespace monitor {
class Monitors;
}
namespace remote {
class Places;
}
class CommandBridge;
class CommandCalls;
class FileChanges;
class FolderServers;
class LoadedTools;
class SeenFiles;
class WebPages;

// What an agent's calls find again, and front ends look into: running commands, the shell's environment. Each
// member guards itself, and a tool keeps those that it uses. What a feature shares between calls or agents is
// one more member here, made by make_workshop.
struct Workshop {
    std::shared_ptr<shell::LoginShell> login;                // the process's
    std::shared_ptr<const config::ActiveSettings> settings;  // the folder's, as the next
    std::shared_ptr<FolderServers> servers;                  // MCP's; null: none are looked for
    std::shared_ptr<extensions::HookFiles> hooks;            // null: none are looked for
    std::shared_ptr<LoadedTools> loaded;                     // of those servers, in each request; its own
    std::shared_ptr<WebPages> pages;                         // fetched lately: the process's
    std::shared_ptr<extensions::SkillCatalog> skills;        // null: none are looked for
    std::shared_ptr<workspace::Captures> captures;           // the process's
    std::shared_ptr<shell::Jobs> jobs;                       // the agent's own: they end with the last copy
    std::shared_ptr<FileChanges> changes;                    // the agent's own: what its person can take back
    std::shared_ptr<SeenFiles> seen;                         // the agent's own: what it knows of them
    std::shared_ptr<CommandCalls> calls;                     // that its commands make; null: none can
    std::shared_ptr<CommandBridge> bridge;                   // by which they reach the servers
    std::shared_ptr<remote::Places> places;                  // where its commands run: the process's
    std::shared_ptr<monitor::Monitors> monitors;             // the agent's own; null: it can have none
    bool slash_commands{};                                   // the person can be told to type one
    bool terminals{};                                        // commands may have one: the session is saved
};
// Shares what is the process's with `beside`, and what is the folder's if the settings are the same. Commands
// that are there go on in the new one.
Workshop make_workshop(std::shared_ptr<const config::ActiveSettings> settings, const Workshop& beside = {});

// The tools that come with the program, in the order in which the model sees them.
ToolSet built_in_tools(const Workshop& workshop);

// What a step offers: the agent's own tools, but for those that the rules deny whatever they are asked, and
// those that the settings keep in the toolbox.
// `last` itself when that is what it offered: a provider's cache wants the same tools each time.
ToolSet tools_of_step(const ToolSet& own, const Workshop& workshop, const policy::Permissions& permissions,
                      const ToolSet& last);

// One that the step didn't offer, for a model that calls it all the same, once the call's turn has come. It
// may have to wait until the tool is there. Null: nobody has it. An output: why it doesn't run. `through`:
// the tool by which it was chosen; without one the model would have guessed the arguments of a server's tool.
using LookedUp = std::variant<ToolRef, ToolOutput>;
Result<LookedUp> look_up_tool(const ToolSet& own, const Workshop& workshop, std::string_view name,
                              const Cancel& cancel, std::string_view through = {});
// Lets start what that call will need; returns at once.
void wake_tool(const Workshop& workshop, const ToolCall& call);

}  // namespace zelk::tools

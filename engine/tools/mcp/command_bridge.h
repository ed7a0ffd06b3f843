#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "engine/tools/command_calls.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tools/tool.h"

namespace zelk::tools {

// Whether that is a call which a command of the agent's makes, and not the model: nobody hears of its end.
bool is_commands_call(std::string_view call_id);

// Lets the commands that an agent's shell runs call the tools of MCP servers, by `zelk mcp call`, as long as
// they run: also between turns. Each call needs the leave that a call of the agent's own would.
class CommandBridge {
public:
    // `slash_commands`: the person can be told to type one.
    CommandBridge(std::shared_ptr<CommandCalls> leave, std::shared_ptr<FolderServers> servers,
                  bool slash_commands);
    ~CommandBridge();                          // ends what runs
    void set_own_tools(const ToolSet& tools);  // the agent's, which no command can call

    // A command's right to call. It ends with this, and so do the calls that it made.
    class Pass {
    public:
        ~Pass();
        std::string socket, token;  // for its environment

    private:
        friend class CommandBridge;
        struct Held;
        std::shared_ptr<Held> held_;
    };
    // `call`: the agent's that runs the command. Null: no server is configured, or nobody can listen.
    std::shared_ptr<const Pass> admit(std::string call);

private:
    struct State;
    const std::shared_ptr<State> state_;
};

}  // namespace zelk::tools

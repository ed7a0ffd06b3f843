#pragma once
#include <mutex>
#include <string>
#include <vector>

#include "engine/extensions/mcp/catalog/catalog.h"
#include "engine/policy/action.h"
#include "engine/tools/tool.h"

namespace zelk::tools {

struct Workshop;

// The tools of MCP servers that stand in each of an agent's requests, since an editor brought their servers
// along. The model finds all others in the toolbox. Any thread.
class LoadedTools {
public:
    // Ahead of a prompt: what is there by now joins in, as far as the limit for schemas allows. What a server
    // had stays in its place when the server goes, as each change of a request's tools costs its provider's
    // cache. Answers what the person should know of it.
    std::string look_again(const Workshop& workshop, const policy::Permissions& permissions);

    ToolSet tools() const;  // null: none

    // What stood in the requests. Whoever goes on with the same conversation has it from the first one on,
    // also while the servers start.
    struct Known {
        extensions::mcp::CatalogToolRef tool;
        ToolDefinition definition;  // with its server's instructions, which only a running one has
    };
    std::vector<Known> known() const;
    void go_on_with(std::vector<Known> known);

private:
    mutable std::mutex mutex_;
    std::vector<Known> known_;  // each in its place in tools_
    size_t without_room_ = 0;   // of the last look: it is told once
    ToolSet tools_;
};

}  // namespace zelk::tools

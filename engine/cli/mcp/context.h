#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "engine/cli/mcp/command.h"
#include "engine/extensions/mcp/runtime/servers.h"

namespace zelk::cli::mcp {

// The servers of the folder that the command runs in.
struct Context {
    std::string workspace;
    bool in_session{};
    std::vector<extensions::mcp::ServerEntry> entries;
    std::vector<extensions::mcp::ConfigProblem> problems;
    std::string project{};  // the text of its .mcp.json

    static Result<Context> load(const std::string& workspace, bool in_session);
    const extensions::mcp::ServerEntry* find(std::string_view name) const;
    std::string_view prefix() const { return in_session ? "/mcp" : "zelk mcp"; }
    extensions::mcp::Servers::Options options() const;
};

Result<int> run_list(const Context& context, bool json);
Result<int> run_show(const Context& context, const std::string& name, bool json);
Result<int> run_approval(const Context& context, const Words& words);
Result<int> run_add(const Context& context, const Words& words);
Result<int> run_remove(const Context& context, const Words& words);
Result<int> run_login(const Context& context, const std::string& name, bool open_browser);
Result<int> run_logout(const Context& context, const std::string& name);
Result<int> run_call(const Words& words);

// Whether a page that zelk opens would show where the person is.
bool may_open_browser();

}  // namespace zelk::cli::mcp

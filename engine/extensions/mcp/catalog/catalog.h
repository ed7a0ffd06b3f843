#pragma once
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/hash.h"
#include "engine/extensions/mcp/catalog/tool_entry.h"
#include "engine/extensions/mcp/catalog/tool_names.h"
#include "engine/extensions/mcp/runtime/servers.h"

namespace zelk::extensions::mcp {

// A tool that can be called, by the name that the model knows.
struct CatalogTool {
    std::string server, name;  // the second: the model's
    ToolEntry entry;
    std::vector<std::string> keywords;
    Digest fingerprint{};  // of all that the model may have read of it
};
using CatalogToolRef = std::shared_ptr<const CatalogTool>;

// The tools of all servers of a folder, as they are known. Any thread.
class Catalog {
public:
    // `reserved` are the names of the other tools that the model is offered.
    Catalog(std::shared_ptr<Servers> servers, std::vector<std::string> reserved);

    // A tool that is known already: null if not.
    CatalogToolRef find(std::string_view name);

    // The same, or after its server was asked, which may have to start first. Null: nobody has it.
    Result<CatalogToolRef> look_up(std::string_view name, Deadline deadline, const Cancel& cancel);

    // Lets the server that may have a tool of that name start; returns at once.
    void wake(std::string_view name);

    // All that is known, in the servers' order.
    std::vector<CatalogToolRef> tools();
    // Asks each server, side by side, until all have answered or the time is over.
    Result<void> refresh(std::string_view server, Deadline deadline, const Cancel& cancel);

    // Why there is no such tool, where a server can be blamed for it; else empty.
    std::string why_unavailable(std::string_view name, bool interactive);

    // For the person: tools that nobody can call, as others have their names. Each is told once.
    std::string take_left_out();

    Servers& servers() { return *servers_; }

private:
    struct Known {
        std::shared_ptr<const ToolList> list;  // that it was made of
        std::vector<CatalogToolRef> tools;
    };
    std::vector<std::string> candidates(std::string_view name) const;
    const Known& known(const std::string& server, const std::shared_ptr<const ToolList>& list,
                       const std::vector<std::string>& servers);

    void leave_out(const std::string& server, const std::string& tool);

    std::shared_ptr<Servers> servers_;
    std::set<std::string, std::less<>> reserved_;
    std::mutex mutex_;
    std::map<std::string, Known, std::less<>> known_;
    std::set<std::string> left_out_;  // their notices
    std::string untold_;
};

// For the model: "MCP server 'x' needs a login. Ask the user to …, then try again."
enum class SignInHint : uint8_t { slash_command, command, editor };
std::string login_needed(std::string_view server, SignInHint hint, std::string_view reason);
// What the person does about it, with what is known of the reason before: "It refused… Run /mcp login x".
std::string login_step(const ServerState& server, bool interactive);
// Why that server's tools can't be used; empty when nothing is known to be wrong.
std::string server_unavailable(const ServerState& server, bool interactive);

}  // namespace zelk::extensions::mcp

#pragma once
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "engine/extensions/mcp/owner/owner_link.h"
#include "engine/extensions/mcp/runtime/registry.h"

namespace zelk::extensions::mcp {

// Where each server of a process runs: here, or in the owner, which several engines share. Used as a Registry
// is, by one thread.
class Placement {
public:
    struct Server {
        Launch launch;
        bool shared{};
    };
    Placement(Registry::Options options, const std::string& state_folder, const Post& post,
              const std::function<void(RegistryEvent)>& tell);

    void set_servers(const std::vector<Server>& servers);  // these, and no others
    void want_tools(const std::string& server);
    void call(uint32_t number, const std::string& server, std::string tool, std::string arguments);
    void cancel(uint32_t number);
    void answer(uint64_t question, std::string action, std::string content);

    Registry& here() { return here_; }

private:
    void place();
    void take_back(const OwnerLink::Left& left);

    std::vector<Server> servers_;
    std::set<std::string> shared_;   // that the owner runs
    std::set<std::string> refused_;  // by it, or there is none
    Registry here_;
    OwnerLink owner_;
};

}  // namespace zelk::extensions::mcp

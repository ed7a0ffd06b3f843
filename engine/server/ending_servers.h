#pragma once
#include <atomic>
#include <memory>
#include <vector>

#include "base/sync/thread.h"
#include "engine/tools/mcp/folder_servers.h"

namespace zelk::server {

// The MCP servers of sessions that ended. Some take seconds to go, and the client needn't wait for that.
class EndingServers {
public:
    // Whoever hands them over has let go of all else that uses them.
    void wait_for(std::shared_ptr<tools::FolderServers> servers) {
        std::erase_if(all_, [](const auto& one) { return one->over.load(); });
        auto one = std::make_unique<One>();
        one->servers = std::move(servers);
        auto thread = Thread::start("mcp-end", [here = one.get()] {
            here->servers.reset();
            here->over = true;
        });
        if (!thread) return;  // then here
        one->thread = std::move(*thread);
        all_.push_back(std::move(one));
    }

private:
    struct One {
        std::shared_ptr<tools::FolderServers> servers;
        std::atomic<bool> over = false;
        Thread thread;
    };
    std::vector<std::unique_ptr<One>> all_;
};

}  // namespace zelk::server

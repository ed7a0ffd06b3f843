#pragma once
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "engine/extensions/mcp/catalog/catalog.h"

namespace zelk::tools {

// The MCP servers that the files of a folder and the person's own name, for all agents there. Any thread.
class FolderServers {
public:
    explicit FolderServers(std::string workspace) : workspace_(std::move(workspace)) {}

    // Takes up what has changed in the files since the last time. Servers that stayed as they were go on.
    // Answers what the person should know of it.
    std::string refresh();

    std::shared_ptr<extensions::mcp::Catalog> catalog() const;  // null: nothing is configured

private:
    const std::string workspace_;
    mutable std::mutex mutex_;
    std::shared_ptr<extensions::mcp::Catalog> catalog_;
    std::optional<uint64_t> seen_;  // how the files were
};

}  // namespace zelk::tools

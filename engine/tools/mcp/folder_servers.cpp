#include "engine/tools/mcp/folder_servers.h"

#include "base/trace/trace.h"
#include "engine/extensions/mcp/config/config_words.h"

namespace zelk::tools {

using namespace extensions::mcp;

std::string FolderServers::refresh() {
    const ConfigTexts texts = ConfigTexts::read(workspace_);
    std::lock_guard lock(mutex_);
    const bool first = !seen_;
    if (seen_ == texts.fingerprint()) return {};
    seen_ = texts.fingerprint();

    auto set = load_servers(texts);
    if (!set) {
        trace("mcp", "the configuration can't be used: {}", set.error().name);
        const std::string why = words_for_config_error(set.error().name);
        return first ? "zelk couldn't load the MCP config: " + why + "."
                     : "The MCP config changed, but zelk couldn't load it: " + why +
                           ". Your current servers are still active.";
    }
    std::vector<ServerEntry> entries = resolve_servers(set->servers, workspace_);
    if (catalog_) {
        catalog_->servers().replace(std::move(entries));
    } else if (!entries.empty()) {
        auto servers = Servers::start(std::move(entries), {});
        if (!servers) return "zelk couldn't start its MCP client.";
        catalog_ = std::make_shared<Catalog>(*std::move(servers), std::vector<std::string>());
    }
    return {};
}

std::shared_ptr<Catalog> FolderServers::catalog() const {
    std::lock_guard lock(mutex_);
    return catalog_;
}

}  // namespace zelk::tools

#pragma once
#include <atomic>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "engine/conversation/choices.h"
#include "engine/extensions/mcp/catalog/catalog.h"

namespace zelk::tools {

// What an editor wants of the servers in the folder of its session.
struct EditorsServers {
    std::vector<extensions::mcp::ServerConfig> own;  // that it brings along: they hide others of their names
    bool persons = false;                            // the person's own count, too, and those of mods
    bool forms = false, links = false;               // what servers may ask the person there
};

// The MCP servers that the files of a folder and the person's own name, for all agents there. Any thread.
class FolderServers {
public:
    explicit FolderServers(std::string workspace) : workspace_(std::move(workspace)) {}

    // Counts from the next refresh() on, which exchanges what is different.
    void choose(EditorsServers of_editor);
    // Its own connections to those that the list of an agent's profile names.
    std::shared_ptr<FolderServers> narrowed(conversation::Texts names) const;

    // Takes up what has changed in the files since the last time. Servers that stayed as they were go on.
    // Answers what the person should know of it.
    std::string refresh();

    std::shared_ptr<extensions::mcp::Catalog> catalog() const;  // null: nothing is configured
    extensions::mcp::ServerStates states() const;               // of all that are configured
    // That the files had, but for those that keep zelk from reading them.
    size_t problems() const { return problems_; }

    // Runs after each change of a state, on any thread, as long as the answer lives. It must not wait.
    std::shared_ptr<void> watch(std::function<void()> changed);

private:
    struct Watches {
        std::mutex mutex;
        std::list<std::function<void()>> all;
        void tell();
    };
    const std::string workspace_;
    std::vector<conversation::Texts> narrowed_to_;  // each of them names all that there are
    const std::shared_ptr<Watches> watches_ = std::make_shared<Watches>();
    std::atomic<size_t> problems_ = 0;

    std::mutex refreshing_;  // held for a whole refresh(), of the next two; taken before `mutex_`
    uint64_t mods_seen_ = 0;
    bool old_mods_ = false;  // versions that were in use here, which nobody could remove

    mutable std::mutex mutex_;  // of what others look at, who wait for no file and no server
    std::optional<EditorsServers> of_editor_;
    std::shared_ptr<extensions::mcp::Catalog> catalog_;
    std::optional<uint64_t> seen_;  // how the files were
};

}  // namespace zelk::tools

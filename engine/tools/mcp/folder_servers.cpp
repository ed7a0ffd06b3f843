/*
 * Keeps the connections to a folder's MCP servers in step with its configuration. refresh() reads
 * the files, loads and filters the servers they name, and hands them to the running client, or
 * starts one if there is none yet; choose() and narrowed() start nothing and only set what a later
 * refresh() works with. `refreshing_` lets one refresh run at a time, while `mutex_` is held just
 * to copy or exchange what other threads look at. The watches are shared with the client, so they
 * can outlive the object.
 */
#include "engine/tools/mcp/folder_servers.h"

#include <utility>

#include "base/contains.h"
#include "base/files/home.h"
#include "base/trace/trace.h"
#include "engine/config/mods/installed.h"
#include "engine/config/profiles/profile.h"
#include "engine/extensions/mcp/config/approvals.h"
#include "engine/extensions/mcp/config/config_words.h"
#include "engine/extensions/mods/store.h"

namespace zelk::tools {

using namespace extensions::mcp;

namespace {

// Of a folder that is trusted as a whole, the servers that have come or changed since: whoever is there sees
// what starts. Indented so that it stays as it is where this is read as Markdown.
std::string news_of_trusted(const std::string& workspace, const ConfigTexts& texts,
                            const std::vector<ServerConfig>& servers) {
    if (!texts.choices || !texts.choices->enable_all || !texts.project || !*texts.project) return {};
    std::vector<std::string> names;
    for (const ServerConfig& server : servers)
        if (server.source == Source::project && server.approval == Approval::approved && server.enabled)
            names.push_back(server.name);
    const std::vector<std::string> unseen = take_unseen(workspace, **texts.project, names);
    if (unseen.empty()) return {};
    // This ends in a newline and each entry begins with one, so a blank line comes before the
    // first: Markdown needs it to take the indented lines as a block.
    std::string text = "You trust this folder, so servers of its .mcp.json that are new or changed start:\n";
    for (const ServerEntry& server : servers_as_written(**texts.project, workspace))
        if (contains(unseen, server.name)) text += "\n    " + server.name + " " + what_it_does(server);
    return text;
}

}  // namespace

// The new object has no catalog, no fingerprint and no watches yet, so it connects only once its
// own refresh() runs. The lists add up: narrowing what is already narrowed keeps the earlier lists
// too.
std::shared_ptr<FolderServers> FolderServers::narrowed(conversation::Texts names) const {
    auto some = std::make_shared<FolderServers>(workspace_);
    std::lock_guard lock(mutex_);
    some->of_editor_ = of_editor_;
    some->narrowed_to_ = narrowed_to_;
    some->narrowed_to_.push_back(std::move(names));
    return some;
}

void FolderServers::choose(EditorsServers of_editor) {
    std::lock_guard lock(mutex_);
    of_editor_ = std::move(of_editor);
    // Without a fingerprint the next refresh() loads even if no file changed, and counts as a
    // first one.
    seen_.reset();
}

std::string FolderServers::refresh() {
    std::lock_guard one(refreshing_);
    ConfigTexts texts = ConfigTexts::read(workspace_);
    std::unique_lock lock(mutex_);
    const std::optional<EditorsServers> of_editor = of_editor_;
    // Only refresh() writes `catalog_`, and `refreshing_` is held, so this copy stays current
    // after the unlock.
    const std::shared_ptr<Catalog> before = catalog_;
    const std::optional<std::string> none;
    // Dropped before the fingerprint is taken, so that changes to them don't reload a session that
    // leaves them out.
    if (of_editor && !of_editor->persons) {
        texts.user = none;
        texts.mods = nullptr;
    }
    // Exchanged before loading: a configuration that can't be used is reported once, and not again
    // until something changes.
    const std::optional<uint64_t> seen = std::exchange(seen_, texts.fingerprint());
    const bool first = !seen, same = seen == seen_;
    lock.unlock();
    if (same) {
        // Waits for a refresh that finds nothing new, which is at the earliest the one after the
        // servers were exchanged.
        if (std::exchange(old_mods_, false)) extensions::mods::sweep_store(config::mods::mods_folder());
        return {};
    }
    const uint64_t mods = texts.mods ? texts.mods->fingerprint : 0;
    const bool other_mods = std::exchange(mods_seen_, mods) != mods;

    std::string notice;
    const std::vector<ServerConfig> of_client = of_editor ? of_editor->own : std::vector<ServerConfig>();
    auto set = load_servers(texts, of_client);
    if (!set) {
        trace("mcp", "the configuration can't be used: {}", set.error().name);
        const std::string why = words_for_config_error(set.error());
        notice = first ? "zelk couldn't load the MCP config: " + why + "."
                       : "The MCP config changed, but zelk couldn't load it: " + why +
                             ". Your current servers are still active.";
        if (!first || !of_editor) return notice;
        texts.user = none;  // an editor's session has the others all the same
        set = load_servers(texts, of_client);
        if (!set) return notice;
    }
    problems_ = set->problems.size();
    // A server has to pass every list, so a second narrowing can't bring back what the first took
    // out.
    for (const conversation::Texts& names : narrowed_to_)
        std::erase_if(set->servers, [&](auto& server) { return !config::is_listed(names, server.name); });
    if (const std::string news = news_of_trusted(workspace_, texts, set->servers); !news.empty())
        notice += (notice.empty() ? "" : "\n") + news;
    std::vector<ServerEntry> entries = resolve_servers(set->servers, workspace_);
    if (before) {
        before->servers().replace(std::move(entries));
    } else if (!entries.empty()) {
        // With neither a catalog nor entries nothing starts, and catalog() stays null. The
        // callback holds the watches themselves, not `this`.
        auto servers = Servers::start(std::move(entries), {.forms = !of_editor || of_editor->forms,
                                                           .links = !of_editor || of_editor->links,
                                                           .state_folder = state_folder(),
                                                           .changed = [all = watches_] { all->tell(); }});
        if (!servers) return "zelk couldn't start its MCP client.";
        auto catalog = std::make_shared<Catalog>(*std::move(servers), std::vector<std::string>());
        // Locked only now, so that nobody who asks for the catalog waits while the client starts.
        lock.lock();
        catalog_ = std::move(catalog);
    }
    if (other_mods && !first) old_mods_ = true;
    return notice;
}

std::shared_ptr<Catalog> FolderServers::catalog() const {
    std::lock_guard lock(mutex_);
    return catalog_;
}

ServerStates FolderServers::states() const {
    const auto all = catalog();
    return all ? all->servers().states() : ServerStates();
}

// The mutex is held while the callbacks run. So none of them may call watch() or let go of its own
// handle, which would lock it again; in return, no callback runs once its handle is gone.
void FolderServers::Watches::tell() {
    std::lock_guard lock(mutex);
    for (const std::function<void()>& changed : all) changed();
}

std::shared_ptr<void> FolderServers::watch(std::function<void()> changed) {
    std::lock_guard lock(watches_->mutex);
    const auto place = watches_->all.insert(watches_->all.end(), std::move(changed));
    // The deleter runs although the pointer is null, so the handle works but tests as false. List
    // iterators stay valid while other watches come and go, which lets `place` be kept until then.
    return {nullptr, [all = watches_, place](void*) {
                std::lock_guard end(all->mutex);
                all->all.erase(place);
            }};
}

}  // namespace zelk::tools

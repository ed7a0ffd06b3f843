/*
 * Works out which MCP tools stand in an agent's requests from the start, and keeps their order
 * steady from prompt to prompt. look_again() merges the catalog's tools of the always loaded
 * servers into those known before, builds them until the limit for schemas is used up, and stores
 * the list and the set together under the mutex. tools() and known() hand out what it left there.
 * go_on_with() only puts in a list; the next look_again() makes tools of it.
 */
#include "engine/tools/mcp/loaded_tools.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <utility>

#include "engine/config/active_settings.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tools/mcp/mcp_tool.h"
#include "engine/tools/offering.h"
#include "engine/tools/workshop.h"

namespace zelk::tools {
namespace {

using namespace extensions::mcp;

constexpr uint64_t kMostSchemaBytes = 64 << 20;

// These three parts are what define_mcp_tool() measures too. The description already holds the
// server's instructions where they stand with the tool.
size_t size_of(const Tool& tool) {
    const ToolDefinition& definition = tool.definition;
    return definition.name.size() + definition.description.size() + definition.parameters.size();
}

// In the order of the last time, then those that are new.
std::vector<CatalogToolRef> in_place(std::vector<CatalogToolRef> before, std::vector<CatalogToolRef> now,
                                     const std::set<std::string>& servers) {
    // With a, b before and c, a changed b and a now, the outcome is a, the changed b, c. An entry
    // with the same fingerprint keeps its old reference, so that look_again() can tell by
    // comparing the lists that nothing changed.
    std::erase_if(before, [&](const CatalogToolRef& tool) { return !servers.contains(tool->server); });
    for (CatalogToolRef& tool : now) {
        if (!servers.contains(tool->server)) continue;
        auto place = std::ranges::find(before, tool->name, [](const auto& old) { return old->name; });
        if (place == before.end())
            before.push_back(std::move(tool));
        else if ((*place)->fingerprint != tool->fingerprint)
            *place = std::move(tool);
    }
    return before;
}

}  // namespace

// look_again() puts a new set in place of the old one and doesn't alter it, so a caller can go on
// with the set it got.
ToolSet LoadedTools::tools() const {
    std::lock_guard lock(mutex_);
    return tools_;
}

std::vector<LoadedTools::Known> LoadedTools::known() const {
    std::lock_guard lock(mutex_);
    return known_;
}

void LoadedTools::go_on_with(std::vector<Known> known) {
    std::lock_guard lock(mutex_);
    known_ = std::move(known);
}

std::string LoadedTools::look_again(const Workshop& workshop, const policy::Permissions& permissions) {
    const auto catalog = workshop.servers ? workshop.servers->catalog() : nullptr;
    std::set<std::string> servers;
    if (catalog)
        for (const ServerState& server : catalog->servers().states())
            if (server.entry.always_loaded) servers.insert(server.entry.name);
    std::lock_guard lock(mutex_);
    if (servers.empty() && known_.empty()) return {};
    std::vector<CatalogToolRef> before;
    for (const Known& one : known_) before.push_back(one.tool);
    const std::vector<CatalogToolRef> all =
        in_place(before, catalog ? catalog->tools() : std::vector<CatalogToolRef>(), servers);
    // A list from go_on_with() has no tools_ yet, so it is built even when nothing in it changed.
    // Tools left out for lack of room aren't in known_, so they make the lists differ and get
    // another try.
    if (all == before && (tools_ || before.empty())) return {};

    const auto limit = config::context_limit(workshop.settings->now()->settings.context_limits,
                                             config::ContextLimitName::mcp_selected_schema_bytes);
    uint64_t left = limit.most(kMostSchemaBytes);
    size_t without_room = 0;
    std::set<std::string_view> told;  // whose instructions stand with an earlier tool
    std::vector<Known> known;
    auto tools = std::make_shared<std::vector<Tool>>();
    for (const CatalogToolRef& entry : all) {
        const bool first = told.insert(entry->server).second;
        // After the first that doesn't fit, none is tried, however small. With 100 bytes left and
        // sizes of 60, 50 and 10, the first goes in and the other two are counted as without room.
        if (!without_room) {
            Tool tool = mcp_tool(entry, workshop, {}, first);
            // Without a running server mcp_tool() has no instructions to add, so the earlier
            // definition keeps the request's text as it was. The catalog can't be null here:
            // without one no server is wanted, and `all` is empty.
            if (const auto old = std::ranges::find(known_, entry, &Known::tool);
                old != known_.end() && !catalog->servers().known_tools(entry->server))
                tool.definition = old->definition;
            if (is_denied(tool, permissions.rules, permissions.mode)) continue;
            if (const size_t size = size_of(tool); size <= left) {
                left -= size;
                known.push_back({entry, tool.definition});
                tools->push_back(std::move(tool));
                continue;
            }
        }
        ++without_room;
    }
    // This has to be compared before known_ is overwritten. Equal lists keep the set that is
    // there.
    const bool same = tools_ && std::ranges::equal(known, known_, {}, &Known::tool, &Known::tool);
    known_ = std::move(known);
    if (!same) tools_ = tools->empty() ? nullptr : ToolSet(std::move(tools));
    // The exchange stores the new count and gives back the old one, so a count is told when it
    // differs from the last and isn't zero: 3, 3, 0, 3 is told at the first and the last.
    if (std::exchange(without_room_, without_room) == without_room || !without_room) return {};
    const bool one = without_room == 1;
    return fmt::format(
        "{} MCP tool{} that load{} at start didn't fit the mcp_selected_schema_bytes limit; the model can "
        "still find and use {}",
        without_room, one ? "" : "s", one ? "s" : "", one ? "it" : "them");
}

}  // namespace zelk::tools

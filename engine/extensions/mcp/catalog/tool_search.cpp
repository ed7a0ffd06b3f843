/*
 * Searches the tools of one server or of all, and says what stands in the way when a server can't
 * be searched. search_tools() refreshes the catalog before it takes the states, so that they show
 * how the refresh went. It stops at a named server in trouble, else drops the tools that don't
 * belong and hands the rest to search_catalog(). The page that comes back holds places in the list
 * of tools, so candidates and tools must keep the same order.
 */
#include "engine/extensions/mcp/catalog/tool_search.h"

#include <algorithm>

#include "base/text/utf8.h"
#include "engine/extensions/mcp/runtime/failure_words.h"

namespace zelk::extensions::mcp {
namespace {

using Trouble = ToolsFound::Trouble;

constexpr size_t kMostText = 2048, kMostSchema = 4096;

// What stands in the way at a server that was named.
bool find_trouble(const ServerState& server, bool by_name_alone, bool interactive, ToolsFound& found) {
    found.server = server.entry.name;
    if (server.status.is_locked()) {
        found.trouble = Trouble::needs_login;
        found.why = server_unavailable(server, interactive);
        found.next_step = login_step(server, interactive);
    } else if (server.entry.held == Held::missing_variable) {
        found.trouble = Trouble::needs_variable;
        found.why = server.entry.variable;
    } else if (by_name_alone && !server.status.list_failure.empty()) {
        found.trouble = Trouble::failed;
        found.why =
            "MCP server '" + server.entry.name + "' is unavailable: " + describe_unavailable(server.status);
    }
    return found.trouble != Trouble::none;
}

}  // namespace

Result<ToolsFound> search_tools(Catalog& catalog, const ToolSearch& search, const Cancel& cancel) {
    const std::string_view server = search.words.server;
    ToolsFound found;
    auto is_named = [&](const ServerState& state) { return state.entry.name == server; };
    // An unknown name is answered before the refresh, so no server is started for it.
    if (!server.empty() && std::ranges::none_of(catalog.servers().states(), is_named)) {
        found.trouble = Trouble::no_such_server;
        return found;
    }
    TRY(catalog.refresh(server, search.until, cancel));
    const ServerStates states = catalog.servers().states();
    for (const ServerState& state : *states) {
        // Without a server given, one counts as named when the search words mention it. The first
        // of them in trouble ends the search, and no tools are returned.
        const bool named = server.empty() ? mentions(search.words.text, state.entry.name) : is_named(state);
        if (named && find_trouble(state, !server.empty(), search.interactive, found)) return found;
    }

    std::vector<CatalogToolRef> tools = catalog.tools();
    // Tools are filtered before the search, so hidden ones take no places on the page. An empty
    // `visible` lets all through.
    std::erase_if(tools, [&](const CatalogToolRef& tool) {
        return (!server.empty() && tool->server != server) || (search.visible && !search.visible(*tool));
    });
    // The view points into `states`, which must therefore live until the search is done.
    auto instructions = [&](const std::string& name) -> std::string_view {
        for (const ServerState& state : *states)
            if (state.entry.name == name && state.status.tools) return state.status.tools->instructions;
        return {};
    };
    std::vector<SearchCandidate> candidates;
    for (const CatalogToolRef& tool : tools) {
        // These are views as well: the entries behind `tools` must stay alive as long as the
        // candidates.
        std::vector<std::string_view> names{tool->server, tool->entry.name, tool->name, tool->entry.title};
        names.insert(names.end(), tool->keywords.begin(), tool->keywords.end());
        // Long texts are searched only in their first 2048 bytes, schemas in their first 4096,
        // which bounds the work for each tool.
        candidates.push_back({.name = tool->entry.name,
                              .other_name = tool->name,
                              .sort_key = tool->name,
                              .names = std::move(names),
                              .texts = {utf8_prefix(tool->entry.description, kMostText),
                                        utf8_prefix(tool->entry.input_schema, kMostSchema),
                                        utf8_prefix(instructions(tool->server), kMostText)}});
    }
    found.page = TRY(search_catalog(candidates, search.words));
    // Each place is an index into `tools`, which hasn't been reordered since the candidates were
    // built.
    for (size_t place : found.page.found) found.tools.push_back(tools[place]);
    // Only an empty result for all servers needs this: the tool that was looked for may belong to
    // one that couldn't be reached. Servers without a reason are left out.
    if (found.tools.empty() && server.empty())
        for (const ServerState& state : *states)
            if (std::string why = server_unavailable(state, search.interactive); !why.empty())
                found.unavailable.push_back(std::move(why));
    return found;
}

}  // namespace zelk::extensions::mcp

#pragma once
#include <functional>
#include <string>
#include <vector>

#include "engine/extensions/catalog_search.h"
#include "engine/extensions/mcp/catalog/catalog.h"

namespace zelk::extensions::mcp {

struct ToolsFound {
    std::vector<CatalogToolRef> tools;  // a page, the best first
    SearchPage page;
    // A server that was named and can't be searched: then there are no tools.
    enum class Trouble : uint8_t { none, no_such_server, failed, needs_login, needs_variable } trouble{};
    std::string server, why;  // the second: the variable's name, or words
    std::string next_step;    // where a login is missing: "Run /mcp login docs"
    std::vector<std::string>
        unavailable;  // when nothing was found: whose tools couldn't be looked at, and why
};

struct ToolSearch {
    SearchWords words;
    bool interactive{};  // people have slash commands
    std::function<bool(const CatalogTool&)> visible = {};
    Deadline until;
};
// Starts the servers that are looked through. Cancelled, and the errors of search_catalog().
Result<ToolsFound> search_tools(Catalog& catalog, const ToolSearch& search, const Cancel& cancel);

}  // namespace zelk::extensions::mcp

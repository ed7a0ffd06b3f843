#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "app/extensions/server_definition.h"
#include "base/json/json.h"
#include "base/sync/cancel.h"

// Catalogues of MCP servers and skills on the web.
namespace zelk::app {

enum class MarketKind : uint8_t { servers, skills };

struct MarketItem {
    std::string id, name, author, description, category, rating_text, stars, icon_url, github_url, page_url;
    std::optional<std::string> deployment_url{};
    float rating = 0;
    bool featured = false;
    bool built_in = false;       // a skill that comes with us
    bool from_registry = false;  // that is searched, not read page by page
};

// A page of the listing, and an answer of the registry, as they came. What isn't whole is left out.
std::vector<MarketItem> read_listing(std::string_view html, MarketKind kind);
std::vector<MarketItem> read_registry(json::Value answer);
std::vector<MarketItem> starter_skills();

// None: it couldn't be reached.
std::optional<std::vector<MarketItem>> fetch_listing(MarketKind kind, size_t page, const Cancel& stop);
std::optional<std::vector<MarketItem>> search_registry(std::string_view query, const Cancel& stop);
// How the server is started or reached. The error's text is a sentence.
Result<NamedServer> find_server(const MarketItem& item, const Cancel& stop);

std::string market_icon_path(std::string_view url);  // where it is kept
void fetch_market_icons(const std::vector<std::string>& urls, const Cancel& stop);

}  // namespace zelk::app

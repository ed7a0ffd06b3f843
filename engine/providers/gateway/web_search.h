#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/providers/provider.h"

namespace zelk::providers {

// The gateway searches the web itself, when a model asks for it: a small one does so for every search.
struct WebSearchQuery {
    std::string text;
    Texts allowed_domains, blocked_domains;  // one of them, or none
};
struct WebSource {
    std::string title, url;
};
struct WebSearchReport {
    struct Item {
        enum class Kind {
            sources,    // `label`: who found them
            error,      // `text`: what went wrong
            incomplete  // `label`: why
        } kind{};
        std::string label, text;
        std::vector<WebSource> sources;
    };
    std::vector<Item> items;
    size_t found() const;  // sources in all
};

// ZELK_WEB_SEARCH_BACKEND chooses who searches. Errors: InvalidWebSearchBackend, ConflictingDomainFilters,
// WebSearchRequestTooLarge, MissingGatewaySearchConfiguration, GatewayRequestFailed, Timeout, Cancelled. An
// odd answer is no error: the report says what was odd.
Result<WebSearchReport> search_web(Provider& gateway, const ResolvedCredential& credential,
                                   const WebSearchQuery& query, const Cancel& cancel);

// What a search found, in whatever shape its backend tells it: at most so many.
Result<std::vector<WebSource>> read_web_sources(std::string_view payload, size_t most);

}  // namespace zelk::providers

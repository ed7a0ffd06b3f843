/*
 * Feeds arbitrary bytes to the readers of catalogues and of typed servers and aborts when a result
 * breaks a rule that other code builds on. The sources themselves are included, so that names in
 * their unnamed namespaces, such as kMostItems, can be used here.
 */
#include <cstdlib>

#include "app/extensions/market.cpp"
#include "app/extensions/server_definition.cpp"

using namespace zelk::app;

static void check(const std::vector<MarketItem>& items) {
    if (items.size() > kMostItems) std::abort();
    for (const MarketItem& item : items) {
        if (item.name.empty() || item.id.empty()) std::abort();
        if (!item.icon_url.empty() && !item.icon_url.starts_with("https://")) std::abort();
    }
}

// What catalogues say, and what people type of a server. The first byte chooses the reader.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    // The readers expect valid UTF-8; fetch_listing refuses a page that isn't.
    const std::string text = zelk::to_valid_utf8({reinterpret_cast<const char*>(data) + 1, size - 1});
    if (data[0] % 3 == 0) {
        for (const MarketKind kind : {MarketKind::servers, MarketKind::skills})
            check(read_listing(text, kind));
    } else if (data[0] % 3 == 1) {
        const auto document = zelk::json::Document::parse(text);
        if (!document) return 0;
        check(read_registry(document->root()));
        const auto found = find_definition(document->root());
        // Equal means both empty or both filled: a definition has either an address or a command.
        if (found && found->url.empty() == found->command.empty()) std::abort();
    } else if (const auto server = read_typed_server(text)) {
        if (server->definition.url.empty() == server->definition.command.empty()) std::abort();
        (void)words_to_add(server->name, server->definition);
    }
    return 0;
}

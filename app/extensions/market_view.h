#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "app/extensions/market.h"
#include "app/parts/main_window.h"
#include "base/text/interface_language.h"
#include "ui/input/text_input.h"

namespace zelk::app {

// What the catalogues show, for servers and for skills.
struct MarketMemory {
    struct List {
        std::vector<MarketItem> items;
        size_t pages = 0;  // that were read
        bool loading = false;
        bool shows_installed = false;
        std::string tag = "All", selected;  // an item's id
    } lists[2];
    std::vector<MarketItem> results;  // of the registry's last search
    bool registry = false, searching = false, searched = false;
    std::string installing;
    ui::Entity<ui::TextInput> search = ui::make_text_input({.placeholder = "Search"_t}),
                              quick = ui::make_text_input(
                                  {.placeholder = "https://…, owner/name or a command"_t});
    ui::Task looking;
};

// The switch between what there is and what is installed, with the search.
ui::Element market_header(MainWindow& window, Cx& cx, MarketKind kind, size_t installed);
bool shows_market(const MainWindow& window, MarketKind kind);
ui::Element market_view(MainWindow& window, Cx& cx, MarketKind kind);
// Its next page. `asked`: by a click, so that it tells what goes wrong.
void load_market(MainWindow& window, Cx& cx, MarketKind kind, bool asked = false);

void install_skill(MainWindow& window, Cx& cx, const std::string& source);  // a git address, or "owner/name"
void write_starter_skill(MainWindow& window, Cx& cx, const MarketItem& item);
bool has_skill(const MainWindow& window, std::string_view name);

}  // namespace zelk::app

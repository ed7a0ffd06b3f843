#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

struct PaletteItem {
    std::string label;     // translated
    std::string keywords;  // searched as well
    std::string icon;
    std::function<void(MainWindow&, Cx&)> run;
    std::string prompt{};  // a saved one, which can be removed here
};
// Those that hold each word of the query, the best first; all where it is blank.
std::vector<PaletteItem> matching(std::vector<PaletteItem> items, std::string_view query);

void toggle_palette(MainWindow& window, Cx& cx, PaletteMode mode);
void connect_palette(MainWindow& window, Cx& cx);  // once

std::optional<ui::Element> palette(MainWindow& window, Cx& cx);  // while it is open

}  // namespace zelk::app

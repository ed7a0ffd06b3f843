#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "ui/element.h"
#include "ui/state/cx.h"
#include "ui/theme.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

struct TabHead {
    std::string label;  // as it shows
    std::string_view icon{};
    uint64_t badge = 0;  // a number behind the label; 0: none
};

// A kind of tab of the panel beside the conversation. A new one is a row of the table in
// app/window/panel_tabs.cpp, with a folder of its own for what it shows. `part` tells tabs of one kind apart,
// as a file's path; most are only there once, and have none.
struct PanelTab {
    std::string_view word;  // "review"
    bool offered = true;    // by the menu that adds tabs; others open by themselves
    TabHead (*head)(MainWindow&, Cx&,
                    std::string_view part) = nullptr;  // asked in each frame, also behind others
    ui::Element (*view)(MainWindow&, Cx&, std::string_view part) = nullptr;
    // It was chosen, or the panel opened on it; none: nothing has to be looked up.
    void (*shown)(MainWindow&, Cx&, std::string_view part) = nullptr;
    void (*refresh)(MainWindow&, Cx&, std::string_view part) = nullptr;
    // App::panel_wish asks for it: an agent, a link. None: the tab comes to the front.
    void (*open)(MainWindow&, Cx&, const std::string& thing) = nullptr;
    bool (*may_close)(MainWindow&, Cx&, std::string_view part) = nullptr;  // none: always
    std::vector<ui::Element> (*menu_rows)(MainWindow&, Cx&) = nullptr;     // more of the menu that adds tabs
    void (*menu_opens)(MainWindow&, Cx&) = nullptr;                        // what is looked up for them
};
std::span<const PanelTab> panel_tabs();  // as the menu lists them
const PanelTab& panel_tab(std::string_view word);

// A row of the menu that adds tabs.
ui::Element menu_line(std::string_view icon, std::string label, const ui::Theme& theme);

// What a tab says while it has nothing to show.
ui::Element empty_tab(std::string id, std::string_view icon, std::string words, const ui::Theme& theme);

}  // namespace zelk::app

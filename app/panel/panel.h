#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/panel/tabs.h"
#include "ui/widgets/motion.h"

namespace zelk::app {

struct OpenTab {
    std::string word, part;  // of a row of panel_tabs(), and which of them
    bool operator==(const OpenTab&) const = default;
};

// The panel at the right of the conversation: tabs with what the task changes, writes and does.
struct PanelMemory {
    ui::Slide slide{false};
    std::vector<OpenTab> tabs;  // as they were opened; none yet: the one that shows stands alone
    OpenTab shown;
    std::optional<float> width;  // as the person wants it; a narrow window gives less
    bool sidebar_was_open = true;
    bool sidebar_gave_way = false;  // to the panel; it comes back when there is room again
    ui::Scroll strip, menu;
    uint64_t acts = 0;  // of the task, when its folder was looked at last
};

void toggle_panel(MainWindow& window, Cx& cx);
void show_panel_tab(MainWindow& window, Cx& cx, OpenTab tab);  // opens the panel too
void close_panel_tab(MainWindow& window, Cx& cx, const OpenTab& tab);
bool panel_shows(const MainWindow& window, std::string_view word);  // a tab of that kind, right now

float panel_width(MainWindow& window, Cx& cx);  // when it is all there

// How much of it is there in this frame, 0 to 1. In a window that has no room for sidebar and panel beside a
// usable conversation, the one that was opened last stays.
float panel_share(MainWindow& window, Cx& cx);
ui::Element panel_view(MainWindow& window, Cx& cx, float share);

}  // namespace zelk::app

#pragma once
#include <span>
#include <string_view>

#include "app/parts/main_window.h"
#include "app/state/page.h"
#include "ui/element.h"

namespace zelk::app {

// What the middle of the window can show. The table is in window/pages.cpp.
struct PageRow {
    Page::Kind kind;
    ui::Element (*view)(MainWindow&, Cx&);
    void (*open)(MainWindow&, Cx&) = nullptr;     // none: the task, which lies under all others
    void (*connect)(MainWindow&, Cx&) = nullptr;  // once, when the window opens

    // In the sidebar, what a click on opens the page, and the preference without which it isn't offered
    // there.
    ui::Element (*sidebar_link)(MainWindow&, Cx&) = nullptr;
    std::string_view preference = {};
    bool link_at_foot = false;
    // What stands there beside the page: a list in place of the tasks, a button above it.
    ui::Element (*sidebar_list)(MainWindow&, Cx&) = nullptr;
    ui::Element (*sidebar_button)(Cx&) = nullptr;
};
std::span<const PageRow> pages();  // as the sidebar lists them
const PageRow& page_of(Page::Kind kind);

}  // namespace zelk::app

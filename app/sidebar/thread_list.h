#pragma once
#include "app/parts/main_window.h"
#include "base/text/interface_language.h"
#include "ui/element.h"

namespace zelk::app {

// The projects with their threads, and the switch to those that were archived.
ui::Element thread_list(MainWindow& window, Cx& cx);

// The uppermost one that the search leaves there; null: none.
const SidebarThread* first_found_thread(const MainWindow& window);

// A row of the sidebar's menus.
ui::Element menu_item(std::string id, std::string_view icon, Phrase label, const ui::Theme& theme);

void save_project_name(MainWindow& window);

// A row's menu, or its question whether to delete. It belongs to the list as it was when it opened, and goes
// with any key and any change.
bool row_menu_is_open(const MainWindow& window);

}  // namespace zelk::app

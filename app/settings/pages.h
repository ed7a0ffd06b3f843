#pragma once
#include <span>
#include <string_view>

#include "base/text/interface_language.h"
#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// One page of the settings: a new one is a row in window/settings_pages.cpp and a file of its own.
struct SettingsPage {
    std::string_view word;  // Page::part
    Phrase label;
    std::string_view icon;
    Phrase group;
    ui::Element (*view)(MainWindow&, Cx&);
    void (*entered)(MainWindow&) = nullptr;  // looks anew at what others may have changed
    Phrase holds[3]{};                       // beside preferences: the search finds it by that, too
    std::string_view badge = {};             // in the list, under the pointer
};
std::span<const SettingsPage> settings_pages();  // in the order of the list

ui::Element settings_view(MainWindow& window, Cx& cx);  // the page that shows
ui::Element settings_list(MainWindow& window, Cx& cx);  // of all pages, in place of the sidebar's tasks

void connect_settings(MainWindow& window, Cx& cx);  // once

// The pages without a header of their own.
ui::Element general_page(MainWindow& window, Cx& cx);
ui::Element appearance_page(MainWindow& window, Cx& cx);
ui::Element extras_page(MainWindow& window, Cx& cx);
ui::Element shortcuts_page(MainWindow& window, Cx& cx);
ui::Element runtime_page(MainWindow& window, Cx& cx);
ui::Element usage_page(MainWindow& window, Cx& cx);
ui::Element about_page(MainWindow& window, Cx& cx);
void enter_general(MainWindow& window);
void enter_usage_page(MainWindow& window);

}  // namespace zelk::app

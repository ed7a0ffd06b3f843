#pragma once
#include <string>
#include <string_view>

#include "app/browser/local_servers.h"
#include "app/browser/task_pages.h"
#include "app/panel/tabs.h"
#include "base/text/interface_language.h"
#include "ui/input/text_input.h"

namespace zelk::app {

// The page beside the conversation: live, to click in it, to point at what is wrong, to read its console.
struct BrowserMemory {
    ui::Entity<ui::TextInput> address = ui::make_text_input({.placeholder = "Enter URL or localhost port"_t});
    std::string written;  // the task and the address that the field was last given
    bool console = false;
    bool wants_focus = false;  // the address, once it shows
    ui::Focus page;            // a click in the page takes the keys from whatever was written in
    ui::Scroll lines, list;
    LocalServers servers;
    std::string entry, entry_of;  // a page among the project's own files, and the folder that was looked in
};

TabHead browser_head(MainWindow& window, Cx& cx, std::string_view part);
ui::Element browser_tab(MainWindow& window, Cx& cx, std::string_view part);
void browser_shown(MainWindow& window, Cx& cx, std::string_view part);
void refresh_browser(MainWindow& window, Cx& cx, std::string_view part);
void connect_browser(MainWindow& window, Cx& cx);  // once

// Opens the panel on that address, or on what the task's page shows, or on what there is to see of the task.
// An address that our browser doesn't reach goes to the system's, and the panel stays as it is.
void open_in_browser(MainWindow& window, Cx& cx, const std::string& address);
// The server that the task started, or the project's own first page; empty: there is none.
std::string entry_address(MainWindow& window);

}  // namespace zelk::app

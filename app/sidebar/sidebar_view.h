#pragma once
#include <set>
#include <string>

#include "base/text/interface_language.h"
#include "ui/element.h"
#include "ui/input/text_input.h"
#include "ui/state/cx.h"
#include "ui/widgets/motion.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// What the sidebar's view remembers.
struct SidebarMemory {
    ui::Slide panel{true};
    ui::Scroll scroll;
    bool searching = false;
    ui::Entity<ui::TextInput> search = ui::make_text_input({.placeholder = "Search tasks"_t});
    std::string said;                // what conversations are searched for; empty: too short for that
    std::set<std::string> say_that;  // the threads that do
    ui::Task looking;
    bool projects_folded = false, show_archived = false;
    std::set<std::string> whole_projects;  // whose threads are all shown, not only the newest
    std::set<std::string> folded_threads;  // whose helpers' threads don't show
    std::string hovered;                   // the thread under the pointer
    ui::Point menu_at;                     // where a menu was asked for with the right button
    std::string menu_of;                   // the row's menu that was open in the last frame…
    size_t menu_list = 0;                  // …and the list that it belongs to
    bool menu_deletes = false;             // its "Delete" was clicked once
    std::string renaming;                  // the project whose name is being written
    ui::Entity<ui::TextInput> name = ui::make_text_input({.placeholder = "Project name"_t});
};

// New task, search, the threads by project, and the way to the settings; there, the list of its pages.
// `share` of it shows.
ui::Element sidebar_view(MainWindow& window, Cx& cx, float share);
constexpr float kSidebarWidth = 260;

// A row that leads somewhere.
ui::Element nav_row(std::string_view id, std::string_view icon, Phrase label, const ui::Theme& theme,
                    PhraseArguments arguments = {});

// Back and forward, between the places that were shown.
ui::Element navigation_buttons(MainWindow& window, Cx& cx);

void search_threads(MainWindow& window, Cx& cx);  // opens the field
void ask_for_project(Cx& cx);                     // a folder that is there
void ask_for_new_project(Cx& cx);                 // one that is made

void connect_sidebar(MainWindow& window, Cx& cx);  // once

}  // namespace zelk::app

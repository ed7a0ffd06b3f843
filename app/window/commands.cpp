/*
 * Pairs each action name with the function that carries it out, in one constant table, with keys,
 * a label and an icon where the action has them. The rows hold no state: a function is handed the
 * window and its context at each call, and acts on that window's state or on the application as a
 * whole. The palette reads the table through commands(), leaves out what is_offered refuses, and
 * copies label, icon and function into rows of its own.
 */
#include "app/parts/commands.h"

#include "app/chat/export_task.h"
#include "app/chat/find_bar.h"
#include "app/panel/panel.h"
#include "app/review/review_tab.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/page.h"
#include "app/state/threads.h"
#include "app/state/turn.h"
#include "app/window/palette.h"
#include "base/text/interface_language.h"
#include "ui/application.h"

namespace zelk::app {
namespace {

// Forks the thread that is open, and does nothing where there is none. as_const asks for it
// read-only, since just its id goes on to fork_thread.
void fork(MainWindow& window, Cx&) {
    if (const ThreadState* thread = current_thread(std::as_const(window.app)))
        fork_thread(window.app, thread->id);
}

void toggle_sidebar(MainWindow& window, Cx&) {
    // The Slide itself knows whether the sidebar is open, so there is no second flag to keep in
    // step with it.
    ui::Slide& panel = window.memory.of<SidebarMemory>().panel;
    panel.open(!panel.is_open());
}

// A tab of the panel, which isn't there beside the settings.
void show_beside(MainWindow& window, Cx& cx, std::string tab) {
    // The settings have to make way first, or the tab would be opened where the panel can't be
    // seen. Other pages stay as they are. The tab is named by its word in kTabs of panel_tabs.cpp,
    // such as "memory" or "review", so the two must be changed together.
    if (window.app.page_over.kind == Page::Kind::settings) show_task_again(window.app);
    show_panel_tab(window, cx, {std::move(tab), {}});
}

// Runs act on each window the application has, whichever one the command came from. Minimize and
// Zoom use it, and so leave their MainWindow argument alone.
template <typename Act>
void with_windows(Act act) {
    for (const auto& shown : ui::Application::current().windows()) act(*shown);
}

// The order counts: with a blank query the palette lists the commands as they stand here, and
// between equally good matches the earlier row wins. The lambdas capture nothing and take what
// they need from their two arguments, which lets the table be constexpr. Each action under
// zelk_extras:: names its extra, and those under zelk:: name none. A row that leaves a field out
// takes the default of Command; going back and going forward, for instance, have keys but no
// label.
constexpr Command kCommands[] = {
    {.action = "zelk::NewThread",
     .keys = "ctrl-n",
     .label = "New task"_t,
     .icon = "compose",
     .offered = Command::always,
     .run = [](MainWindow& window, Cx&) { open_new_task(window.app); }},
    {.action = "zelk::StopTask",
     .keys = "ctrl-.",
     .label = "Stop task"_t,
     .icon = "stop",
     .offered = Command::while_running,
     .run = [](MainWindow& window, Cx&) { stop_current_task(window.app); }},
    {.action = "zelk_extras::FindInTask",
     .keys = "ctrl-f",
     .label = "Find in conversation"_t,
     .icon = "search",
     .offered = Command::with_messages,
     .extra = "find",
     .run = open_find_bar},
    {.action = "zelk_extras::RetryWithModel",
     .label = "Try again with another model"_t,
     .icon = "retry",
     .offered = Command::with_messages,
     .extra = "retry",
     .run = [](MainWindow& window, Cx& cx) { toggle_palette(window, cx, PaletteMode::models); }},
    {.action = "zelk_extras::ExportTask",
     .label = "Export to Markdown"_t,
     .icon = "download",
     .offered = Command::with_messages,
     .extra = "export",
     .run = export_task},
    {.action = "zelk::ForkTask",
     .label = "Fork task"_t,
     .icon = "fork",
     .offered = Command::with_messages,
     .run = fork},
    {.action = "zelk_extras::SavedPrompts",
     .keys = "ctrl-shift-s",
     .label = "Saved prompts"_t,
     .icon = "chat",
     .offered = Command::always,
     .extra = "prompts",
     .run = [](MainWindow& window, Cx& cx) { toggle_palette(window, cx, PaletteMode::prompts); }},
    {.action = "zelk::ShowMemory",
     .label = "What Zelk has learned"_t,
     .icon = "mem-leaf",
     .offered = Command::always,
     .run = [](MainWindow& window, Cx& cx) { show_beside(window, cx, "memory"); }},
    {.action = "zelk::ReviewChanges",
     .label = "Review changes"_t,
     .icon = "tab-review",
     .offered = Command::always,
     .run = [](MainWindow& window, Cx& cx) { show_beside(window, cx, "review"); }},
    {.action = "zelk::BrowseFiles",
     .label = "Browse files"_t,
     .icon = "tab-files",
     .offered = Command::always,
     .run = [](MainWindow& window, Cx& cx) { show_beside(window, cx, "files"); }},
    {.action = "zelk::OpenFolder",
     .keys = "ctrl-o",
     .label = "Open folder"_t,
     .icon = "folder-open",
     .offered = Command::always,
     .run = [](MainWindow&, Cx& cx) { ask_for_project(cx); }},
    {.action = "zelk::ToggleSidebar",
     .keys = "ctrl-b",
     .label = "Toggle sidebar"_t,
     .icon = "sidebar",
     .offered = Command::when_searched,
     .run = toggle_sidebar},
    {.action = "zelk::ToggleRightPanel",
     .keys = "ctrl-j",
     .label = "Toggle side panel"_t,
     .icon = "panel",
     .offered = Command::when_searched,
     .run = toggle_panel},
    {.action = "zelk_extras::CommandPalette",
     .keys = "ctrl-shift-p",
     .label = "Command palette"_t,
     .extra = "palette",
     .run = [](MainWindow& window, Cx& cx) { toggle_palette(window, cx, PaletteMode::commands); }},
    {.action = "zelk::SearchThreads", .keys = "ctrl-k", .label = "Search tasks"_t, .run = search_threads},
    {.action = "zelk::OpenSettings",
     .keys = "ctrl-,",
     .label = "Settings"_t,
     .run = [](MainWindow& window, Cx&) { show_settings(window.app); }},
    {.action = "zelk::ShowAbout",
     .label = "About Zelk"_t,
     .run = [](MainWindow& window, Cx&) { show_page(window.app, {Page::Kind::settings, "about"}); }},
    {.action = "zelk::FocusComposer",
     .keys = "ctrl-l",
     .label = "Focus message box"_t,
     .run = [](MainWindow& window, Cx&) { show_task_again(window.app); }},
    {.action = "zelk::ShowShortcuts",
     .keys = "ctrl-/",
     .label = "Keyboard shortcuts"_t,
     .run = [](MainWindow& window, Cx&) { window.shortcuts_open = !window.shortcuts_open; }},
    {.action = "zelk::GoBack",
     .keys = "ctrl-[",
     .run = [](MainWindow& window, Cx&) { navigate_back(window.app); }},
    {.action = "zelk::GoForward",
     .keys = "ctrl-]",
     .run = [](MainWindow& window, Cx&) { navigate_forward(window.app); }},
    {.action = "zelk::Minimize",
     .label = "Minimize"_t,
     .of_desktop = true,
     .run = [](MainWindow&, Cx&) { with_windows([](ui::Window& shown) { shown.minimise(); }); }},
    {.action = "zelk::Zoom",
     .label = "Zoom"_t,
     .of_desktop = true,
     .run = [](MainWindow&, Cx&) { with_windows([](ui::Window& shown) { shown.toggle_maximised(); }); }},
    {.action = "zelk::Quit",
     .keys = "ctrl-q",
     .label = "Quit Zelk"_t,
     .of_desktop = true,
     .run = [](MainWindow&, Cx&) { ui::Application::current().quit(); }},
};

}  // namespace

// The span points into a static table, so it stays valid for as long as the program runs.
std::span<const Command> commands() { return kCommands; }

}  // namespace zelk::app

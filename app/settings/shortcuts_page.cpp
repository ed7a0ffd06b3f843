/*
 * Builds the settings page that lists what the keyboard can do. Rows for commands look up the
 * command by its action name on every build and show the keys that shown_keys gives for it, so a
 * changed binding needs no edit here. Enter and the slash have no command behind them in this
 * list, so their text is written by hand. Rows stand in the order they are added.
 */
#include "app/parts/blocks.h"
#include "app/parts/commands.h"
#include "app/settings/pages.h"
#include "base/text/interface_language.h"

namespace zelk::app {

ui::Element shortcuts_page(MainWindow& window, Cx& cx) {
    const ui::Theme& theme = cx.theme();
    std::vector<ui::Element> rows;
    auto add = [&](std::string keys, Phrase what) {
        rows.push_back(settings_row(
            translate(what), {}, ui::text(std::move(keys)).text_size(12.5f).colour(theme.text_muted), theme));
    };
    auto add_command = [&](std::string_view action, Phrase what) {
        add(shown_keys(command_of(action)), what);
    };
    add_command("zelk::NewThread", "New task"_t);
    add_command("zelk::SearchThreads", "Search tasks"_t);
    add_command("zelk::OpenFolder", "Open folder"_t);
    add_command("zelk::FocusComposer", "Focus the composer"_t);
    add_command("zelk::StopTask", "Stop the running task"_t);
    add_command("zelk::ToggleSidebar", "Show or hide the sidebar"_t);
    add_command("zelk::ToggleRightPanel", "Show or hide the right panel"_t);
    add_command("zelk::OpenSettings", "Settings"_t);
    add("Enter", "Send"_t);
    add("/", "Commands"_t);
    add_command("zelk::Quit", "Quit"_t);
    // Extras are listed only while is_switched_on agrees for this window's store, and they bring
    // their own label.
    for (std::string_view action :
         {"zelk_extras::CommandPalette", "zelk_extras::FindInTask", "zelk_extras::SavedPrompts"})
        if (const Command& command = command_of(action); is_switched_on(*window.store, command))
            add(shown_keys(command), command.label);
    return ui::column()
        .child(settings_header("Shortcuts"_t, "Everything you can do without the mouse."_t, theme))
        .child(settings_section("Keyboard"_t, std::move(rows), theme));
}

}  // namespace zelk::app

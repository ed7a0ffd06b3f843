#include "app/parts/blocks.h"
#include "app/parts/commands.h"
#include "app/settings/pages.h"
#include "base/text/interface_language.h"

namespace zelk::app {

ui::Element shortcuts_page(MainWindow& window, Cx& cx) {
    const ui::Theme& theme = cx.theme();
    std::vector<ui::Element> rows;
    auto add = [&](std::string keys, std::string_view what) {
        rows.push_back(settings_row(
            translate(what), {}, ui::text(std::move(keys)).text_size(12.5f).colour(theme.text_muted), theme));
    };
    auto add_command = [&](std::string_view action, std::string_view what) {
        add(shown_keys(command_of(action)), what);
    };
    add_command("zelk::NewThread", "New task");
    add_command("zelk::SearchThreads", "Search tasks");
    add_command("zelk::OpenFolder", "Open folder");
    add_command("zelk::FocusComposer", "Focus the composer");
    add_command("zelk::StopTask", "Stop the running task");
    add_command("zelk::ToggleSidebar", "Show or hide the sidebar");
    add_command("zelk::ToggleRightPanel", "Show or hide the right panel");
    add_command("zelk::OpenSettings", "Settings");
    add("Enter", "Send");
    add("/", "Commands");
    add_command("zelk::Quit", "Quit");
    for (std::string_view action :
         {"zelk_extras::CommandPalette", "zelk_extras::FindInTask", "zelk_extras::SavedPrompts"})
        if (const Command& command = command_of(action); is_switched_on(*window.store, command))
            add(shown_keys(command), command.label);
    return ui::column()
        .child(settings_header("Shortcuts", "Everything you can do without the mouse.", theme))
        .child(settings_section("Keyboard", std::move(rows), theme));
}

}  // namespace zelk::app

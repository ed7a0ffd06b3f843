#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "app/parts/main_window.h"
#include "base/text/interface_language.h"
#include "ui/window/focus.h"

namespace zelk::app {

// What the window can be told to do. Its keys, its menus, the palette and the lists of shortcuts all read
// one table: a new command is a row of app/window/commands.cpp.
struct Command {
    std::string_view action;  // "zelk::NewThread"
    std::string_view keys{};  // "ctrl-n"; none: it has no key
    Phrase label{};
    std::string_view icon{};  // in the palette
    enum Offer : uint8_t {
        never,
        always,
        when_searched,  // once something is typed
        with_messages,  // of a task that shows
        while_running
    } offered = never;         // by the palette
    std::string_view extra{};  // the word of a feature that can be switched off
    bool of_desktop = false;   // it's about the window itself, whatever that shows
    void (*run)(MainWindow&, Cx&) = nullptr;
};
std::span<const Command> commands();  // in the order of the palette
const Command& command_of(std::string_view action);

bool is_switched_on(const background::AppStore& store, const Command& command);
bool is_offered(const MainWindow& window, const Command& command, bool searched);

// In the window that shows it: actions know none. Gives the place that had it.
ui::Focus take_focus(ui::Focus place);

std::string shown_keys(const Command& command);  // "Ctrl+Shift+P"

}  // namespace zelk::app

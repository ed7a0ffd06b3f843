/*
 * Looks commands up in their table and decides which the palette offers. Whether a command's
 * feature is switched on comes first; after that its kind of offer is checked, where needed,
 * against the current thread and page.
 */
#include "app/parts/commands.h"

#include <algorithm>

#include "app/state/threads.h"
#include "app/state/transcript.h"
#include "base/text/cut.h"
#include "base/text/letters.h"
#include "ui/application.h"
#include "ui/window/window.h"

namespace zelk::app {

// The action must stand in the table; there is no fallback row.
const Command& command_of(std::string_view action) {
    return *std::ranges::find(commands(), action, &Command::action);
}

bool is_switched_on(const background::AppStore& store, const Command& command) {
    return command.extra.empty() || store.flag("extra_" + std::string(command.extra));
}

bool is_offered(const MainWindow& window, const Command& command, bool searched) {
    if (!is_switched_on(*window.store, command)) return false;
    const ThreadState* thread = current_thread(window.app);
    switch (command.offered) {
        case Command::never: return false;
        case Command::always: return true;
        case Command::when_searched: return searched;
        case Command::while_running: return thread && thread->running;
        case Command::with_messages: break;
    }
    // Only with_messages gets here.
    return window.app.page_over.kind == Page::Kind::task && thread && has_messages(*thread);
}

ui::Focus take_focus(ui::Focus place) {
    ui::Focus before = ui::Focus::none();
    for (const auto& shown : ui::Application::current().windows()) {
        // Read before focus() changes it; the first window that had a focused place decides what
        // is given back.
        if (!before) before = shown->focused();
        shown->focus(place);
    }
    return before;
}

std::string shown_keys(const Command& command) {
    std::vector<std::string> words;
    for (std::string_view key : split(command.keys, '-')) words.push_back(capitalized(key));
    return join(words, "+");
}

}  // namespace zelk::app

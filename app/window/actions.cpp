/*
 * Ties the table of commands to the application: each command gets a handler under its action's
 * name, and its keys if it has any. The menus name actions too, so a key and a menu entry for the
 * same command end in the same handler. The handler decides at the moment of use whether the
 * command may run.
 */
#include "app/window/actions.h"

#include <vector>

#include "app/onboarding/onboarding.h"
#include "app/parts/commands.h"
#include "base/text/interface_language.h"
#include "ui/application.h"
#include "ui/input/text_input.h"

namespace zelk::app {
namespace {

// A command under the name that it has everywhere, or under its own.
ui::MenuItem item(std::string_view action, Phrase label = {}) {
    // Without a label the action has to be one that `command_of` knows; those of the text input
    // bring their own.
    return {translate(label.empty() ? command_of(action).label : label), std::string(action)};
}

}  // namespace

void install_actions(ui::Application& application, const ui::Entity<MainWindow>& window) {
    application.bind(ui::text_input_keys());
    std::vector<ui::Binding> keys;
    for (const Command& command : commands()) {
        // A command without keys still gets its handler below, for the menus.
        if (!command.keys.empty()) keys.push_back({command.keys, command.action, {}});
        // The handler refers to the command and outlives this loop, so the table behind
        // `commands()` must stay where it is. The window is held weakly, so the handler doesn't
        // keep it alive.
        application.on_action(std::string(command.action),
                              [weak = window.weak(), &command](ui::ActionEvent&) {
                                  weak.update([&](MainWindow& in, Cx& cx) {
                                      // Asked with each use, so switching a command on or off
                                      // needs no new binding.
                                      if (!is_switched_on(*in.store, command)) return;
                                      // During onboarding only the commands marked `of_desktop`
                                      // run.
                                      if (shows_onboarding(in) && !command.of_desktop) return;
                                      command.run(in, cx);
                                      cx.notify();
                                  });
                              });
    }
    application.bind(keys);

    // Labels are translated here once, so the menus keep this language until they are set again.
    application.set_menus(
        {{"Zelk", {item("zelk::ShowAbout"), {}, item("zelk::OpenSettings"), {}, item("zelk::Quit")}},
         {translate("File"), {item("zelk::NewThread"), item("zelk::OpenFolder"), {}, item("zelk::StopTask")}},
         {translate("Edit"),
          {item("text_input::Cut", "Cut"_t), item("text_input::Copy", "Copy"_t),
           item("text_input::Paste", "Paste"_t), item("text_input::SelectAll", "Select all"_t)}},
         {translate("View"),
          {item("zelk::ToggleSidebar"), item("zelk::ToggleRightPanel"),
           item("zelk::SearchThreads", "Search"_t), item("zelk::FocusComposer"),
           item("zelk::ShowShortcuts")}},
         {translate("Window"), {item("zelk::Minimize"), item("zelk::Zoom")}}});
}

}  // namespace zelk::app

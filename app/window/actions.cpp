#include "app/window/actions.h"

#include "app/sidebar/sidebar_view.h"
#include "app/state/page.h"
#include "app/state/threads.h"
#include "app/state/turn.h"
#include "base/text/interface_language.h"
#include "ui/application.h"

namespace zelk::app {
namespace {

constexpr ui::Binding kKeys[] = {
    {"ctrl-q", "zelk::Quit"},          {"ctrl-n", "zelk::NewThread"},     {"ctrl-[", "zelk::GoBack"},
    {"ctrl-]", "zelk::GoForward"},     {"ctrl-b", "zelk::ToggleSidebar"}, {"ctrl-,", "zelk::OpenSettings"},
    {"ctrl-k", "zelk::SearchThreads"}, {"ctrl-o", "zelk::OpenFolder"},    {"ctrl-.", "zelk::StopTask"},
    {"ctrl-l", "zelk::FocusComposer"}, {"ctrl-/", "zelk::ShowShortcuts"},
};

}  // namespace

void install_actions(ui::Application& application, const ui::Entity<MainWindow>& window) {
    application.bind(ui::text_input_keys());
    application.bind(kKeys);
    auto with = [&](std::string name, std::function<void(MainWindow&, Cx&)> act) {
        application.on_action(std::move(name),
                              [weak = window.weak(), act = std::move(act)](ui::ActionEvent&) {
                                  weak.update([&](MainWindow& in, Cx& cx) {
                                      act(in, cx);
                                      cx.notify();
                                  });
                              });
    };
    auto on = [&](std::string name, std::function<void(MainWindow&)> act) {
        with(std::move(name), [act = std::move(act)](MainWindow& in, Cx&) { act(in); });
    };
    on("zelk::Quit", [](MainWindow&) { ui::Application::current().quit(); });
    on("zelk::NewThread", [](MainWindow& in) {
        open_new_task(in.app);
        in.app.focus_composer = true;
    });
    on("zelk::GoBack", [](MainWindow& in) { navigate_back(in.app); });
    on("zelk::GoForward", [](MainWindow& in) { navigate_forward(in.app); });
    on("zelk::ToggleSidebar", [](MainWindow& in) {
        in.memory.of<SidebarMemory>().panel.open(!in.memory.of<SidebarMemory>().panel.is_open());
    });
    on("zelk::OpenSettings",
       [](MainWindow& in) { show_page(in.app, {Page::Kind::settings, std::string(kProvidersPage)}); });
    with("zelk::SearchThreads", search_threads);
    with("zelk::OpenFolder", [](MainWindow&, Cx& cx) { ask_for_project(cx); });
    on("zelk::StopTask", [](MainWindow& in) { stop_current_task(in.app); });
    on("zelk::FocusComposer", [](MainWindow& in) {
        in.app.page_over = {};
        in.app.focus_composer = true;
    });
    on("zelk::ShowShortcuts", [](MainWindow& in) { in.shortcuts_open = !in.shortcuts_open; });
    on("zelk::Minimize", [](MainWindow&) {
        for (const auto& shown : ui::Application::current().windows()) shown->minimise();
    });
    on("zelk::Zoom", [](MainWindow&) {
        for (const auto& shown : ui::Application::current().windows()) shown->toggle_maximised();
    });

    auto item = [](std::string_view label, std::string action) {
        return ui::MenuItem{translate(label), std::move(action)};
    };
    application.set_menus(
        {{"Zelk", {item("Settings", "zelk::OpenSettings"), {}, item("Quit Zelk", "zelk::Quit")}},
         {translate("File"),
          {item("New task", "zelk::NewThread"),
           item("Open folder", "zelk::OpenFolder"),
           {},
           item("Stop task", "zelk::StopTask")}},
         {translate("Edit"),
          {item("Cut", "text_input::Cut"), item("Copy", "text_input::Copy"),
           item("Paste", "text_input::Paste"), item("Select all", "text_input::SelectAll")}},
         {translate("View"),
          {item("Toggle sidebar", "zelk::ToggleSidebar"), item("Search", "zelk::SearchThreads"),
           item("Focus message box", "zelk::FocusComposer"),
           item("Keyboard shortcuts", "zelk::ShowShortcuts")}},
         {translate("Window"), {item("Minimize", "zelk::Minimize"), item("Zoom", "zelk::Zoom")}}});
}

}  // namespace zelk::app

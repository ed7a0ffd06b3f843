#include "app/sidebar/sidebar_view.h"

#include "app/config/language.h"
#include "app/sidebar/thread_list.h"
#include "app/state/history.h"
#include "app/state/threads.h"
#include "app/window/main_window.h"
#include "ui/application.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

Element nav_row(std::string_view id, std::string_view icon, std::string_view label, const Theme& theme) {
    return ui::row()
        .id("nav-" + std::string(id))
        .height(30)
        .rigid()
        .padding(8, 0)
        .gap(9)
        .align(ui::Align::center)
        .radius(9)
        .cursor(ui::Cursor::hand)
        .text_size(13)
        .colour(theme.text_soft)
        .hover({.fill = theme.tint_faint, .text = theme.text})
        .child(ui::row().size(18, 18).rigid().centred().child(ui::icon(icon, 17)))
        .child(ui::text(translate(label)).ellipsis());
}

void stop_searching(MainWindow& window) {
    window.sidebar.searching = false;
    window.sidebar.search.cell().value.clear();
}

Element search_field(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    return ui::row()
        .height(32)
        .rigid()
        .margin(ui::Edges{0, 1, 0, 1})
        .padding(ui::Edges{10, 0, 6, 0})
        .gap(8)
        .align(ui::Align::center)
        .radius(ui::kRound)
        .fill(theme.surface_raised)
        .child(ui::icon("search", 14, theme.text_faint))
        .child(ui::text_input(window.sidebar.search, cx))
        .child(ui::icon_button("search-close", "close", 12, theme)
                   .size(20, 20)
                   .radius(ui::kRound)
                   .on_click(cx.listen([](MainWindow& in, Cx& now) {
                       stop_searching(in);
                       now.notify();
                   })))
        .on_key(cx.listen([](MainWindow& in, Cx& now, ui::KeyEvent& event) {
            if (event.key != "escape") return;
            event.stop();
            stop_searching(in);
            in.app.focus_composer = true;
            now.notify();
        }));
}

Element top_bar(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    auto navigate = [&](std::string_view id, std::string_view icon, bool can, void (*go)(App&)) {
        Element button = ui::icon_button(id, icon, 16, theme);
        if (!can) return std::move(button).opacity(0.35f).cursor(ui::Cursor::arrow);
        return std::move(button).on_click(cx.listen([go](MainWindow& in, Cx& now) {
            go(in.app);
            now.notify();
        }));
    };
    return ui::row()
        .height(46)
        .rigid()
        .padding(ui::Edges{16, 0, 10, 0})
        .align(ui::Align::center)
        .drags_window()
        .child(ui::text("Zelk").text_size(15).weight(ui::Weight::semibold).colour(theme.text))
        .child(ui::row().fill_rest())
        .child(navigate("nav-back", "arrow-left", can_go_back(window.app), navigate_back))
        .child(navigate("nav-fwd", "arrow-right", !window.app.forward_history.empty(), navigate_forward))
        .child(
            ui::icon_button("collapse", "sidebar", 17, theme).on_click(cx.listen([](MainWindow& in, Cx& now) {
                in.sidebar.open = false;
                now.notify();
            })));
}

void open_folder(Cx& cx) {
    ui::Application::current().ask_for_files({.kind = ui::FileQuestion::open_folder},
                                             [self = cx.weak()](std::vector<std::string> chosen) {
                                                 if (chosen.empty()) return;
                                                 self.update([&](MainWindow& in, Cx& now) {
                                                     open_project_folder(in.app, chosen[0]);
                                                     in.app.focus_composer = true;
                                                     now.notify();
                                                 });
                                             });
}

Element projects_header(Cx& cx) {
    const Theme& theme = cx.theme();
    return ui::row()
        .rigid()
        .align(ui::Align::center)
        .padding(ui::Edges{16, 14, 10, 0})
        .child(ui::text(translate("Projects")).text_size(12).colour(theme.text_faint).fill_rest())
        .child(ui::icon_button("addproj", "folder-add", 16, theme)
                   .size(24, 24)
                   .radius(7)
                   .tooltip(translate("Open folder"))
                   .on_click(cx.listen([](MainWindow&, Cx& now) { open_folder(now); })));
}

}  // namespace

void connect_sidebar(MainWindow& window, Cx& cx) {
    window.subscriptions.push_back(
        cx.observe(window.sidebar.search, [](MainWindow&, Cx& now) { now.notify(); }));
    window.subscriptions.push_back(
        cx.subscribe<ui::Submitted>(window.sidebar.name, [](MainWindow& in, Cx& now, const ui::Submitted&) {
            save_project_name(in);
            now.notify();
        }));
}

Element sidebar_view(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    Element top = ui::column().rigid().gap(1).padding(8, 0);
    top.add(nav_row("new", "compose", "New task", theme).on_click(cx.listen([](MainWindow& in, Cx& now) {
        open_new_task(in.app);
        in.app.focus_composer = true;
        now.notify();
    })));
    if (window.sidebar.searching)
        top.add(search_field(window, cx));
    else
        top.add(nav_row("search", "search", "Search", theme).on_click(cx.listen([](MainWindow& in, Cx& now) {
            in.sidebar.searching = true;
            if (auto on = now.window()) on->focus(in.sidebar.search->focus);
            now.notify();
        })));
    return ui::column()
        .id("sidebar")
        .width(260)
        .rigid()
        .fill(theme.panel)
        .child(top_bar(window, cx))
        .child(std::move(top))
        .child(projects_header(cx))
        .child(ui::column()
                   .id("threads")
                   .fill_rest()
                   .padding(8, 0)
                   .scroll_y(window.sidebar.scroll)
                   .child(thread_list(window, cx).rigid()))
        .child(ui::column().rigid().padding(8).child(nav_row("settings", "settings", "Settings", theme)
                                                         .on_click(cx.listen([](MainWindow& in, Cx& now) {
                                                             open_settings_page(in.app, 0);
                                                             now.notify();
                                                         }))));
}

}  // namespace zelk::app

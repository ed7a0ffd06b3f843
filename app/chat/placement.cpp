#include "app/chat/placement.h"

#include "app/chat/branch_picker.h"
#include "app/sidebar/projects.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/folder_state.h"
#include "app/state/threads.h"
#include "base/files/home.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

auto act(Cx& cx, std::function<void(MainWindow&)> what) {
    return cx.listen([what = std::move(what)](MainWindow& window, Cx& now) {
        window.open_menu.clear();
        what(window);
        now.notify();
    });
}

void begin_in(MainWindow& window, const std::string& folder) {
    remember_project(*window.store, folder);
    window.app.working_folder = folder;
    open_new_task(window.app);
    window.app.focus_composer = true;
}

// A chip that opens a menu under it, and the rows of that while it is open.
Element chip(MainWindow& window, Cx& cx, const std::string& key, std::string label,
             const std::function<std::vector<Element>()>& rows) {
    const bool open = window.open_menu == key;
    Element pill = ui::dropdown_pill("chip-" + key, std::move(label), open, cx.theme())
                       .on_click(cx.listen([key](MainWindow& in, Cx& now) {
                           in.open_menu = in.open_menu == key ? "" : key;
                           now.notify();
                       }));
    if (open)
        pill.add(ui::menu_popover(key, rows(), cx.theme(), window.menu_scroll, act(cx, [](MainWindow&) {})));
    return pill;
}

}  // namespace

Element placement_bar(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const App& app = window.app;
    const std::string home = home_folder(), &folder = app.working_folder;
    const bool anywhere = project_key(folder) == project_key(home);

    auto projects = [&] {
        std::vector<Element> rows;
        if (!home.empty())
            rows.push_back(ui::menu_row("pm-dynamic", translate("Dynamic (anywhere)"), anywhere, theme)
                               .on_click(act(cx, [home](MainWindow& in) { begin_in(in, home); })));
        for (const SidebarProject& project : app.projects)
            rows.push_back(
                ui::menu_row("pm-" + project.path, project.name, project.path == folder, theme)
                    .on_click(act(cx, [path = project.path](MainWindow& in) { begin_in(in, path); })));
        rows.push_back(ui::menu_row("pm-open", translate("Open folder…"), false, theme)
                           .on_click(cx.listen([](MainWindow& in, Cx& now) {
                               in.open_menu.clear();
                               ask_for_project(now);
                               now.notify();
                           })));
        return rows;
    };
    std::string name = anywhere         ? translate("Dynamic")
                       : folder.empty() ? ""
                                        : project_display_name(*window.store, folder);
    Element bar =
        ui::row().gap(2).padding(8, 0).align(ui::Align::center).text_size(12.5f).colour(theme.text_muted);
    bar.add(ui::row()
                .height(26)
                .padding(7, 0)
                .gap(6)
                .align(ui::Align::center)
                .child(ui::icon("laptop", 13))
                .child(ui::text(translate("Local"))));
    bar.add(ui::icon("folder", 13).margin(ui::Edges{8, 0, 0, 0}));
    bar.add(chip(window, cx, "project", std::move(name), projects));
    if (!app.git.branch.empty() && app.git_folder == folder) {
        bar.add(ui::row().fill_rest());
        if (auto picker = branch_picker(window, cx)) bar.add(*std::move(picker));
    }
    return bar;
}

}  // namespace zelk::app

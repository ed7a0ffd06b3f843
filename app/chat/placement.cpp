/*
 * Builds the bar under a new task's composer: a chip for the place, a chip for the project, a note
 * on the worktree and, for a git folder, the branch picker. The two chips share one helper that
 * builds the menu's rows only while open_menu holds its key. A click closes the menu, changes the
 * window's state and notifies, and the next draw shows the result. What is known of the folder
 * comes from a probe, which counts only while it belongs to the working folder.
 */
#include "app/chat/placement.h"

#include <optional>

#include "app/chat/branch_picker.h"
#include "app/parts/open_menu.h"
#include "app/parts/settings_memory.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/folder_state.h"
#include "app/state/page.h"
#include "app/state/projects.h"
#include "app/state/threads.h"
#include "app/state/worktrees/start_task.h"
#include "base/files/home.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// The menu closes before the work is done, and the redraw is asked for after it, so it shows what
// the work changed. With an empty function this is just the handler that closes a menu.
auto act(Cx& cx, std::function<void(MainWindow&)> what) {
    return cx.listen([what = std::move(what)](MainWindow& window, Cx& now) {
        window.open_menu.clear();
        what(window);
        now.notify();
    });
}

void begin_in(MainWindow& window, const std::string& folder) {
    remember_project(*window.store, folder);
    // The folder is in place before the new task opens.
    window.app.working_folder = folder;
    open_new_task(window.app);
}

// A chip that opens a menu under it, and the rows of that while it is open.
Element chip(MainWindow& window, Cx& cx, const std::string& key, std::string_view icon, std::string label,
             const std::function<std::vector<Element>()>& rows) {
    const bool open = window.open_menu == key;
    Element pill =
        ui::dropdown_pill("chip-" + key, std::move(label), open, cx.theme()).on_click(toggle_menu(cx, key));
    pill.children.insert(pill.children.begin(), ui::icon(icon, 13).margin(ui::Edges{0, 0, 3, 0}));
    if (open)
        pill.add(ui::menu_popover(key, rows(), cx.theme(), window.menu_scroll, act(cx, [](MainWindow&) {})));
    return pill;
}

// A choice with a line about what it means; without a click where it can't be made.
Element place_row(std::string id, std::string label, std::string words, bool selected, bool blocked,
                  const Theme& theme) {
    // Unsets the height, so that the row can grow to two lines.
    Element row = ui::menu_row(std::move(id), std::move(label), selected, theme).height({}).padding(9, 5);
    // Wraps the label, the row's first child, in a column with the words below it; other children
    // stay where they were.
    row.children[0] = ui::column()
                          .fill_rest()
                          .child(std::move(row.children[0]))
                          .child(ui::text(std::move(words)).text_size(11.5f, 16).colour(theme.text_faint));
    // Takes away what invites a click; the caller leaves out the handler itself.
    if (blocked) row = std::move(row).colour(theme.text_faint).cursor(ui::Cursor::arrow).hover({});
    return row;
}

std::vector<Element> places(const App& app, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto& probe = app.worktrees.probe;
    // A probe of another folder says nothing about this one, so it can't block.
    const bool in_worktree = wants_new_worktree(app),
               blocked = probe && probe->folder == app.working_folder && probe->block;
    auto choose = [&](bool worktree) {
        return act(cx, [worktree](MainWindow& in) {
            in.app.worktrees.for_new_tasks = worktree;
            in.app.focus_composer = true;
            // Going for a worktree has the folder looked at again; going back to local doesn't.
            if (worktree) refresh_folder(in.app);
        });
    };
    std::vector<Element> rows;
    rows.push_back(
        ui::menu_row("inst-local", translate("Local"), !in_worktree, theme).on_click(choose(false)));
    rows.push_back(place_row(
        "inst-worktree", translate("New worktree"),
        translate(blocked ? words_of(*probe->block) : "Runs beside your other tasks on its own branch."_t),
        in_worktree, blocked, theme));
    if (!blocked) rows.back() = std::move(rows.back()).on_click(choose(true));
    rows.push_back(ui::menu_row("inst-manage", translate("Remote server & tunnels…"), false, theme)
                       .on_click(act(cx, [](MainWindow& in) {
                           in.memory.of<SettingsMemory>().sought = "remote";
                           show_page(in.app, {Page::Kind::settings, "general"});
                       })));
    return rows;
}

// What there is to know of the next worktree, or of the one that is being made.
std::optional<Element> worktree_status(const App& app, const Theme& theme) {
    const auto& probe = app.worktrees.probe;
    Element line = ui::row()
                       .id("wt-creating")
                       .margin(ui::Edges{8, 0, 0, 0})
                       .gap(6)
                       .align(ui::Align::center)
                       .text_size(12)
                       .colour(theme.text_faint);
    // Moves the line away, so it can serve one call; each use returns at once.
    const auto say = [&](Phrase words) {
        return std::move(line).child(ui::text(translate(words)).ellipsis());
    };
    // A worktree in the making comes before what the probe knows, and shows even when new tasks
    // are set to run locally.
    if (app.worktrees.starting > 0) {
        line.add(ui::pulse(ui::icon("loading", 12), "wt-creating-spin", 0.35f, 0.9f));
        return say("Creating worktree…"_t);
    }
    if (!wants_new_worktree(app) || !probe || probe->folder != app.working_folder) return {};
    // One note at a time: uncommitted changes win over submodules.
    if (probe->is_dirty) return say("Uncommitted changes won't be included"_t);
    if (probe->has_submodules) return say("Submodules start empty"_t);
    return {};
}

}  // namespace

Element placement_bar(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const App& app = window.app;
    const std::string home = home_folder(), &folder = app.working_folder;
    const bool anywhere = project_key(folder) == project_key(home);

    // Captures by reference, which holds because chip calls it before this function returns. The
    // click handlers inside run later and so carry copies of the paths.
    auto projects = [&] {
        std::vector<Element> rows;
        if (!home.empty())
            rows.push_back(ui::menu_row("pm-dynamic", translate("Dynamic (anywhere)"), anywhere, theme)
                               .on_click(act(cx, [home](MainWindow& in) { begin_in(in, home); })));
        for (const SidebarProject& project : app.projects) {
            if (project.gone) continue;
            rows.push_back(
                ui::menu_row("pm-" + project.path, project.name, project.path == folder, theme)
                    .on_click(act(cx, [path = project.path](MainWindow& in) { begin_in(in, path); })));
        }
        // Doesn't go through act, as ask_for_project needs the context and not the window.
        rows.push_back(ui::menu_row("pm-open", translate("Open folder…"), false, theme)
                           .on_click(cx.listen([](MainWindow& in, Cx& now) {
                               in.open_menu.clear();
                               ask_for_project(now);
                               now.notify();
                           })));
        return rows;
    };
    // The home folder reads Dynamic, no folder leaves the label empty, and another takes its
    // project's name.
    std::string name = anywhere         ? translate("Dynamic")
                       : folder.empty() ? ""
                                        : project_display_name(*window.store, folder);
    Element bar =
        ui::row().gap(2).padding(8, 0).align(ui::Align::center).text_size(12.5f).colour(theme.text_muted);
    const bool in_worktree = wants_new_worktree(app);
    bar.add(chip(window, cx, "instance", in_worktree ? "worktree" : "laptop",
                 translate(in_worktree ? "New worktree"_t : "Local"_t), [&] { return places(app, cx); }));
    bar.add(chip(window, cx, "project", "folder", std::move(name), projects));
    if (auto status = worktree_status(app, theme)) bar.add(*std::move(status));
    // The branch in app.git may still belong to another folder; then no picker is drawn. The
    // filling row pushes it to the far end.
    if (!app.git.branch.empty() && app.git_folder == folder) {
        bar.add(ui::row().fill_rest());
        if (auto picker = branch_picker(window, cx)) bar.add(*std::move(picker));
    }
    return bar;
}

}  // namespace zelk::app

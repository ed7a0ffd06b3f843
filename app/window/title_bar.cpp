/*
 * Builds the bar over the main area from left to right: buttons that stand in for a closed
 * sidebar, the title, then what is offered for the task, the panel's button and the window's own
 * buttons. title_bar decides from the page and the current task what appears, and the buttons of
 * the task come from the toolbar. Besides drawing it clears a worktree menu whose button is gone,
 * so it has to run before others read open_menu in the same frame.
 */
#include "app/window/title_bar.h"

#include "app/chat/worktree_menu.h"
#include "app/panel/panel.h"
#include "app/parts/commands.h"
#include "app/parts/window_buttons.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/projects.h"
#include "app/state/threads.h"
#include "app/state/transcript.h"
#include "app/window/toolbar.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// No task, or one without a title yet, reads "New task" in the interface language.
std::string current_thread_title(const App& app) {
    const ThreadState* thread = current_thread(app);
    return thread && !thread->title.empty() ? thread->title : translate("New task");
}

Element title(MainWindow& window, Cx& cx, const ThreadState& thread) {
    const Theme& theme = cx.theme();
    // The project's folder is found from the task's folder and the worktree records, and it may
    // come out empty, in which case only the title shows.
    const std::string name = current_thread_title(window.app),
                      folder = resolve_project_root(window.app.worktrees.records, thread.folder);
    Element line = ui::row().gap(7).align(ui::Align::center).padding(8, 0).text_size(13.5f);
    if (thread.running) line.add(ui::pulse(ui::icon("loading", 13, theme.accent), "hdr-run", 0.35f, 0.9f));
    // The project's name is the first thing to go when the bar gets tight; the title stays and is
    // shortened.
    if (window.store && !folder.empty() && !is_title_bar_tight(window, cx)) {
        line.add(ui::row()
                     .id("hdr-project")
                     .rigid()
                     .padding(6, 3)
                     .margin(ui::Edges{0, 0, -6, 0})
                     .radius(7)
                     .cursor(ui::Cursor::hand)
                     .colour(theme.text_muted)
                     .hover({.fill = theme.tint_faint, .text = theme.text})
                     .on_click(cx.listen([folder](MainWindow& in, Cx& now) {
                         // The folder is set before the new task is opened, so that the task
                         // begins in this project.
                         remember_project(*in.store, folder);
                         in.app.working_folder = folder;
                         open_new_task(in.app);
                         now.notify();
                     }))
                     .child(ui::text(project_display_name(*window.store, folder))));
        line.add(ui::text("/").colour(theme.text_faint).rigid());
    }
    line.add(ui::text(name).ellipsis().weight(ui::Weight::medium).colour(theme.text));
    // The name is part of the key of the fade, so a task with another title has a fade of its own.
    return ui::fade_in(std::move(line), "hdr-" + name, 4).fill_rest();
}

}  // namespace

Element title_bar(MainWindow& window, Cx& cx, bool at_edge) {
    const Theme& theme = cx.theme();
    const ThreadState* thread = current_thread(std::as_const(window.app));
    // A title shows only on the task page and once the task has begun. The pointer is tested
    // before it is followed, and later lines rely on `shown` to use it.
    const bool shown = window.app.page_over.kind == Page::Kind::task && thread && has_begun(*thread);
    Element bar = ui::row().height(46).rigid().padding(12, 0).gap(2).align(ui::Align::center).drags_window();
    // An open sidebar leaves these out; closed, it can be brought back from here.
    if (!window.memory.of<SidebarMemory>().panel.is_open()) {
        bar.add(ui::icon_button("expand", "sidebar", 17, theme)
                    .tooltip(translate("Toggle sidebar"))
                    .on_click(cx.listen([](MainWindow& in, Cx& now) {
                        in.memory.of<SidebarMemory>().panel.open(true);
                        now.notify();
                    })));
        bar.add(ui::icon_button("new2", "compose", 17, theme)
                    .tooltip(translate("New task"))
                    .on_click(cx.listen([](MainWindow& in, Cx& now) {
                        open_new_task(in.app);
                        now.notify();
                    })));
        bar.add(navigation_buttons(window, cx));
    }
    // Without a title an empty row takes up the rest, which keeps the buttons after it on the
    // right.
    bar.add(shown ? title(window, cx, *thread) : ui::row().fill_rest());
    // Null where the task shows no worktree that still exists.
    const WorktreeRecord* worktree =
        shown ? find_live_worktree(window.app.worktrees.records, thread->folder) : nullptr;
    if (worktree)
        bar.add(worktree_button(window, cx, *worktree, is_title_bar_tight(window, cx)));
    else if (window.open_menu == kWorktreeMenu)
        window.open_menu.clear();  // it went with the worktree
    if (is_offered(window, command_of("zelk::ForkTask"), false))
        bar.add(ui::icon_button("tb-fork", "fork", 16, theme)
                    .tooltip(translate("Fork"))
                    .once()
                    .on_click(cx.listen([id = thread->id](MainWindow& in, Cx& now) {
                        // The id was copied when the bar was built, so the click forks the task
                        // that stood there then.
                        fork_thread(in.app, id);
                        now.notify();
                    })));
    if (shown)
        if (auto button = more_button(window, cx)) bar.add(*std::move(button));
    // On other pages the task's browser and changes aren't offered, even though the task lives on
    // behind them.
    if (window.app.page_over.kind == Page::Kind::task) {
        if (auto button = browser_button(window, cx)) bar.add(*std::move(button));
        if (auto button = changes_button(window, cx)) bar.add(*std::move(button));
    }
    if (window.app.page_over.kind != Page::Kind::settings)
        bar.add(ui::icon_button("tb-panel", "panel", 18, theme)
                    .tooltip(translate("Toggle side panel"))
                    .on_click(cx.listen(toggle_panel)));
    // While the panel shows, the bar ends before the window's edge and goes without these.
    if (at_edge) bar.add(window_buttons(theme, cx).margin(ui::Edges{8, 0, 0, 0}));
    return bar;
}

}  // namespace zelk::app

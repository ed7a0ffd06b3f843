#include "app/sidebar/sidebar_view.h"

#include "app/config/language.h"
#include "app/sidebar/projects.h"
#include "app/state/threads.h"
#include "app/window/main_window.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

Element thread_row(MainWindow& window, Cx& cx, const SidebarThread& thread) {
    const Theme& theme = cx.theme();
    const bool shown = window.app.current_thread_id == thread.id;
    const auto open = window.app.threads.find(thread.id);
    const bool running = open != window.app.threads.end() && open->second.running;
    const bool unread = window.app.unread_threads.contains(thread.id);
    Element row =
        ui::row()
            .id("thread", thread.id)
            .height(30)
            .padding(9, 0)
            .gap(8)
            .align(ui::Align::center)
            .radius(9)
            .fill(shown ? theme.tint_soft : ui::Colour{})
            .hover({.fill = shown ? theme.tint_soft : theme.tint_faint})
            .cursor(ui::Cursor::hand)
            .text_size(13)
            .colour(shown || unread ? theme.text : theme.text_secondary)
            .on_click(cx.listen([thread](MainWindow& in, Cx& now) {
                select_thread(in.app, thread);
                now.notify();
            }))
            .child(
                ui::text(thread.title.empty() ? translate("New task") : thread.title).ellipsis().fill_rest());
    if (running || unread)
        return std::move(row).child(ui::row().size(6, 6).rigid().radius(ui::kRound).fill(theme.accent));
    return std::move(row).child(
        ui::text(relative_age(thread.updated_ms)).text_size(11.5f).colour(theme.text_faint).rigid());
}

}  // namespace

Element sidebar_view(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    Element list = ui::column().id("threads").fill_rest().gap(1).scroll_y(window.sidebar.scroll);
    for (const SidebarProject& project : window.app.projects) {
        list.add(ui::menu_section_label(project.name, theme));
        for (const SidebarThread& thread : project.threads) list.add(thread_row(window, cx, thread).rigid());
    }
    return ui::column()
        .id("sidebar")
        .width(260)
        .rigid()
        .padding(ui::Edges{8, 10, 8, 8})
        .gap(8)
        .fill(theme.panel)
        .child(ui::row()
                   .id("new-task")
                   .height(32)
                   .padding(9, 0)
                   .gap(8)
                   .rigid()
                   .align(ui::Align::center)
                   .radius(9)
                   .cursor(ui::Cursor::hand)
                   .hover({.fill = theme.tint_faint})
                   .on_click(cx.listen([](MainWindow& in, Cx& now) {
                       open_new_task(in.app);
                       in.app.focus_composer = true;
                       now.notify();
                   }))
                   .child(ui::icon("edit", 15, theme.text_muted))
                   .child(ui::text(translate("New task")).text_size(13)))
        .child(std::move(list));
}

}  // namespace zelk::app

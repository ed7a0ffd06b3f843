#include "app/window/toolbar.h"

#include <algorithm>

#include "app/state/changed_files.h"
#include "app/state/folder_state.h"
#include "app/window/commands.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "ui/input/text_input.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr std::string_view kExtras = "extras", kChanges = "changes";
constexpr ui::Overlay kBelow{.of = ui::Overlay::bottom_right, .own = ui::Overlay::top_right, .shift = {0, 4}};

struct ToolbarMemory {
    TouchedFiles touched;
    ui::Entity<ui::TextInput> message = ui::make_text_input({.placeholder = "Commit message"});
    uint64_t commits = 0;  // whose message the field has let go of
    ui::Scroll files;
};

auto toggle(Cx& cx, std::string_view menu) {
    return cx.listen([menu](MainWindow& window, Cx& now) {
        if (window.open_menu != menu && menu == kChanges) return show_changes(window, now);
        window.open_menu = window.open_menu == menu ? "" : menu;
        now.notify();
    });
}

auto close(Cx& cx) {
    return cx.listen([](MainWindow& window, Cx& now) {
        window.open_menu.clear();
        now.notify();
    });
}

void commit(MainWindow& window, Cx& cx) {
    commit_changes(window.app, window.memory.of<ToolbarMemory>().message->text());
    cx.notify();
}

Element counts(const LineTotals& lines, const Theme& theme) {
    return ui::row()
        .gap(4)
        .rigid()
        .text_size(11.5f)
        .child(ui::text("+" + std::to_string(lines.added)).colour(theme.green()))
        .child(ui::text("-" + std::to_string(lines.removed)).colour(theme.red));
}

Element file_row(const ChangedFile& file, const Theme& theme) {
    const size_t name = file.path.rfind('/') + 1;
    const std::string path = printable(file.path);
    return ui::row()
        .height(26)
        .rigid()
        .padding(9, 0)
        .gap(8)
        .align(ui::Align::center)
        .text_size(12.5f)
        .child(ui::text(file.status == "??" ? "+" : file.status)
                   .mono()
                   .text_size(11.5f)
                   .colour(file.status == "??"         ? theme.green()
                           : file.status.contains('D') ? theme.red
                                                       : theme.text_muted)
                   .width(18)
                   .rigid())
        .child(ui::text(printable(std::string_view(file.path).substr(name))).colour(theme.text_soft).rigid())
        .child(ui::text(printable(std::string_view(file.path).substr(0, name)))
                   .ellipsis()
                   .fill_rest()
                   .text_size(12)
                   .colour(theme.text_faint))
        .child(counts({file.added, file.removed}, theme))
        .tooltip(path);
}

Element changes_menu(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const App& app = window.app;
    auto& memory = window.memory.of<ToolbarMemory>();
    Element box = ui::popover_surface(theme).id("changes-menu").width(400).on_press_outside(close(cx));
    if (app.git.files.empty())
        box.add(ui::text(translate(app.git.branch.empty() ? "This folder is in no Git repository."
                                                          : "Everything here is committed."))
                    .text_size(12.5f, 18)
                    .colour(theme.text_muted)
                    .padding(10, 8));
    Element files = ui::column().id("changes-files").max_height(300).padding(0, 4).scroll_y(memory.files);
    for (const ChangedFile& file : app.git.files) files.add(file_row(file, theme));
    if (!app.git.files.empty()) box.add(std::move(files));
    if (!app.git.files.empty())
        box.add(
            ui::row()
                .padding(6)
                .gap(6)
                .align(ui::Align::center)
                .child(ui::text_field_box(ui::text_input(memory.message, cx), theme).height(32).fill_rest())
                .child(ui::text_button("commit-all", translate("Commit"), true, theme)
                           .on_click(cx.listen(commit))));
    if (!app.commit_status.empty())
        box.add(ui::text(printable(app.commit_status))
                    .id("commit-status")
                    .text_size(12, 17)
                    .colour(theme.text_muted)
                    .padding(ui::Edges{10, 0, 10, 6}));
    return std::move(box).overlay(kBelow);
}

}  // namespace

void show_changes(MainWindow& window, Cx& cx) {
    window.open_menu = kChanges;
    window.app.focus_composer = false;
    refresh_folder(window.app);
    take_focus(window.memory.of<ToolbarMemory>().message->focus);
    cx.notify();
}

void connect_toolbar(MainWindow& window, Cx& cx) {
    const auto& message = window.memory.of<ToolbarMemory>().message;
    window.subscriptions.push_back(
        cx.subscribe<ui::TextChanged>(message, [](MainWindow& in, Cx& now, const ui::TextChanged&) {
            in.app.commit_status.clear();
            now.notify();
        }));
    window.subscriptions.push_back(cx.subscribe<ui::Submitted>(
        message, [](MainWindow& in, Cx& now, const ui::Submitted&) { commit(in, now); }));
}

std::optional<Element> more_button(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    std::vector<Element> rows;
    for (std::string_view action : {"zelk_extras::FindInTask", "zelk_extras::SavedPrompts",
                                    "zelk_extras::RetryWithModel", "zelk_extras::ExportTask"}) {
        const Command& command = command_of(action);
        if (!is_offered(window, command, true)) continue;
        Element row = ui::menu_row("ex-" + std::string(command.extra), translate(command.label), false, theme)
                          .on_click(cx.listen([&command](MainWindow& in, Cx& now) {
                              in.open_menu.clear();
                              command.run(in, now);
                              now.notify();
                          }));
        if (!command.keys.empty())
            row.add(ui::text(shown_keys(command)).text_size(12).colour(theme.text_muted).rigid());
        rows.push_back(std::move(row));
    }
    if (rows.empty()) return std::nullopt;
    Element button = ui::icon_button("tb-more", "more", 16, theme)
                         .tooltip(translate("More"))
                         .on_click(toggle(cx, kExtras));
    if (window.open_menu == kExtras)
        button.add(
            ui::menu_popover("extras-menu", std::move(rows), theme, window.menu_scroll, close(cx), kBelow));
    return button;
}

std::optional<Element> changes_button(MainWindow& window, Cx& cx) {
    const ThreadState* thread = current_thread(std::as_const(window.app));
    auto& memory = window.memory.of<ToolbarMemory>();
    if (!thread) return std::nullopt;
    if (std::exchange(memory.commits, window.app.commits) != window.app.commits)
        memory.message.cell().value.clear();
    const std::vector<TouchedFile>& touched = memory.touched.of(*thread);
    const size_t files = std::max(window.app.git.files.size(), touched.size());
    const bool open = window.open_menu == kChanges;
    if (files == 0 && !open) return std::nullopt;
    LineTotals lines;
    for (const TouchedFile& file : touched) {
        lines.added += file.lines.added;
        lines.removed += file.lines.removed;
    }
    const Theme& theme = cx.theme();
    Element button = ui::row()
                         .id("tb-changes")
                         .height(28)
                         .rigid()
                         .padding(8, 0)
                         .gap(6)
                         .align(ui::Align::center)
                         .radius(9)
                         .text_size(12.5f)
                         .cursor(ui::Cursor::hand)
                         .colour(open ? theme.text : theme.text_muted)
                         .fill(open ? theme.tint_faint : ui::Colour{})
                         .hover({.fill = theme.tint_faint, .text = theme.text})
                         .tooltip(translate("Changed files"))
                         .on_click(toggle(cx, kChanges))
                         .child(ui::icon("file-edit", 15))
                         .child(ui::text(std::to_string(files)));
    if (lines.added + lines.removed > 0) button.add(counts(lines, theme));
    if (open) button.add(changes_menu(window, cx));
    return button;
}

}  // namespace zelk::app

/*
 * Shows the current Git branch as a chip and, when that is clicked, a list to switch branches and
 * a field to create one. The window's `open_menu` says whether the list is open, while the typed
 * name, the scroll position and the branch being waited for live in the window's memory between
 * drawings. Choosing a branch closes the list at once. Creating one leaves it open until the
 * folder's state reports the new branch, so that an error can be read beside the typed name.
 * connect_branches has to run once for the field to react to typing and to Enter.
 */
#include "app/chat/branch_picker.h"

#include <utility>

#include "app/state/folder_state.h"
#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "ui/input/text_input.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// The value of `open_menu` while this list is open. There is one such text for the window, so
// opening another menu closes this one.
constexpr std::string_view kMenu = "branch";

struct BranchMemory {
    ui::Entity<ui::TextInput> name = ui::make_text_input({.placeholder = "New branch name..."_t});
    std::string begun;  // that git is asked for: the list goes once it is there
    ui::Scroll scroll;
};

// Shared by the rows, the chip and a press outside, so each of them gives the keyboard back to the
// composer.
void close(MainWindow& window, Cx& cx) {
    window.open_menu.clear();
    window.app.focus_composer = true;
    cx.notify();
}

// Reached from the button and from Enter in the field. The list stays open here; branch_picker
// closes it when the branch is there.
void create(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<BranchMemory>();
    const std::string typed(trim(memory.name->text()));
    // The button can be clicked while it looks disabled, and Enter works at any time, so blanks
    // have to be turned away here.
    if (typed.empty()) return;
    // Keeps the name as branch_name makes it, not as typed, because it is later compared with the
    // branch that the folder reports.
    memory.begun = branch_name(typed);
    begin_branch(window.app, typed);
    cx.notify();
}

// The id and the click use the branch's real name; printable is for the eye alone, and its result
// might not name the same branch.
Element branch_row(Cx& cx, const std::string& branch, bool current) {
    const Theme& theme = cx.theme();
    return ui::row()
        .id("br-" + branch)
        .height(28)
        .rigid()
        .padding(9, 0)
        .gap(8)
        .align(ui::Align::center)
        .radius(10)
        .cursor(ui::Cursor::hand)
        .fill(current ? theme.tint_soft : ui::Colour{})
        .hover({.fill = current ? theme.tint_soft : theme.tint_faint})
        .on_click(cx.listen([branch](MainWindow& in, Cx& now) {
            // Closed first, so an error from the switch has its place beside the chip, where it is
            // shown while the list is closed.
            close(in, now);
            choose_branch(in.app, branch);
        }))
        .child(ui::icon("branch", 12, current ? theme.accent : theme.text_muted))
        .child(ui::text(printable(branch))
                   .ellipsis()
                   .fill_rest()
                   .text_size(12.5f)
                   .colour(current ? theme.text : theme.text_soft));
}

Element new_branch(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto& name = window.memory.of<BranchMemory>().name;
    // Decides just how the button looks; create makes the same test itself.
    const bool ready = !trim(name->text()).empty();
    Element button = ui::row()
                         .id("branch-create-btn")
                         .height(28)
                         .rigid()
                         .padding(11, 0)
                         .centred()
                         .radius(ui::kRound)
                         .text_size(12)
                         .weight(ui::Weight::medium)
                         .fill(ready ? theme.accent_strong : theme.tint_soft)
                         .colour(ready ? theme.on_accent : theme.text_faint)
                         .on_click(cx.listen(create))
                         .child(ui::text(translate("Create")));
    if (ready) button = std::move(button).cursor(ui::Cursor::hand).hover({.opacity = 0.88f});
    Element all = ui::column().padding(8).gap(6);
    all.add(ui::text(translate("New zelk/ branch"))
                .text_size(11.5f)
                .weight(ui::Weight::medium)
                .colour(theme.text_faint)
                .padding(4, 0));
    all.add(ui::row()
                .gap(6)
                .align(ui::Align::center)
                .child(ui::row()
                           .fill_rest()
                           .height(28)
                           .padding(10, 0)
                           .align(ui::Align::center)
                           .radius(ui::kRound)
                           .fill(theme.tint_faint)
                           .text_size(12.5f)
                           .child(ui::text_input(name, cx)))
                .child(std::move(button)));
    // While the list is open the error stands here, otherwise beside the chip, so it is never
    // shown twice.
    if (!window.app.branch_error.empty())
        all.add(ui::text(printable(window.app.branch_error))
                    .text_size(11.5f, 16)
                    .colour(theme.red)
                    .padding(4, 0));
    return all;
}

Element popover(MainWindow& window, Cx& cx) {
    const App& app = window.app;
    auto& memory = window.memory.of<BranchMemory>();
    Element list = ui::column().id("branch-list").max_height(210).padding(5).scroll_y(memory.scroll);
    // The list may lack the current branch. It is then put on top, so that there is always a
    // marked row: with "a" and "b" listed and "c" current, the rows are c, a, b.
    if (!contains(app.git.branches, app.git.branch)) list.add(branch_row(cx, app.git.branch, true));
    for (const std::string& branch : app.git.branches)
        list.add(branch_row(cx, branch, branch == app.git.branch));
    Element box =
        ui::popover_surface(cx.theme())
            .id("branch-pop")
            .width(330)
            .on_press_outside(cx.listen(close))
            .child(std::move(list))
            .child(ui::row().height(1).rigid().margin(ui::Edges{8, 0, 8, 0}).fill(cx.theme().tint_faint))
            .child(new_branch(window, cx));
    // The box's lower right corner sits on the chip's upper right one, moved up by 8, so the list
    // opens upwards.
    return ui::fade_in(
        std::move(box).overlay(
            {.of = ui::Overlay::top_right, .own = ui::Overlay::bottom_right, .shift = {0, -8}}),
        "pop-branch", 4);
}

}  // namespace

// A second call would add a second handler, and one Enter would then ask for the branch twice.
void connect_branches(MainWindow& window, Cx& cx) {
    const auto& name = window.memory.of<BranchMemory>().name;
    // Typing changes the field, not the window. Without this the Create button would keep its old
    // look until something else redraws.
    window.subscriptions.push_back(cx.observe(name, [](MainWindow&, Cx& now) { now.notify(); }));
    window.subscriptions.push_back(cx.subscribe<ui::Submitted>(
        name, [](MainWindow& in, Cx& now, const ui::Submitted&) { create(in, now); }));
}

std::optional<Element> branch_picker(MainWindow& window, Cx& cx) {
    const App& app = window.app;
    if (app.git.branch.empty()) return std::nullopt;
    const Theme& theme = cx.theme();
    auto& memory = window.memory.of<BranchMemory>();
    // The folder now is on the branch that was asked for, so the wait is over. When creating
    // fails, this never matches, and the list stays open with its error.
    if (!memory.begun.empty() && app.git.branch == memory.begun) {
        memory.begun.clear();
        // Another menu may have been opened during the wait, and that one must stay. The focus
        // isn't moved either, unlike in close.
        if (window.open_menu == kMenu) window.open_menu.clear();
    }
    // Read after the step above, so the drawing in which the branch arrives already leaves the
    // list out.
    const bool open = window.open_menu == kMenu;
    Element all = ui::row().gap(6).align(ui::Align::center);
    if (!open && !app.branch_error.empty())
        all.add(ui::text(printable(app.branch_error))
                    .ellipsis()
                    .id("branch-status-err")
                    .max_width(220)
                    .text_size(11.5f)
                    .colour(theme.red)
                    .cursor(ui::Cursor::hand)
                    .tooltip(printable(app.branch_error))
                    .on_click(cx.listen([](MainWindow& in, Cx& now) {
                        // A click on the error puts it away; its full text is in the tooltip, as
                        // the line may be cut short.
                        in.app.branch_error.clear();
                        now.notify();
                    })));
    Element chip = ui::row()
                       .id("chip-branch")
                       .height(26)
                       .rigid()
                       .padding(8, 0)
                       .gap(5)
                       .align(ui::Align::center)
                       .radius(ui::kRound)
                       .text_size(12)
                       .cursor(ui::Cursor::hand)
                       .colour(open ? theme.text : theme.text_muted)
                       .fill(open ? theme.tint_faint : ui::Colour{})
                       .hover({.fill = theme.tint_faint, .text = theme.text})
                       .on_click(cx.listen([](MainWindow& in, Cx& now) {
                           // The chip is a switch: a second click closes what the first one
                           // opened.
                           if (in.open_menu == kMenu) return close(in, now);
                           auto& opened = in.memory.of<BranchMemory>();
                           in.open_menu = kMenu;
                           in.app.branch_error.clear();
                           // Each opening starts afresh. A wait left from before would shut the
                           // list under the user's hands when that branch arrives.
                           opened.begun.clear();
                           opened.name.cell().value.clear();
                           // The field gets the keyboard at once, so a name can be typed without
                           // another click.
                           if (auto on = now.window()) on->focus(opened.name->focus);
                           now.notify();
                       }))
                       .child(ui::icon("branch", 12.5f))
                       .child(ui::text(printable(app.git.branch)).ellipsis().max_width(160));
    // Added to the chip itself, since the list is placed by the chip's corner.
    if (open) chip.add(popover(window, cx));
    return std::move(all).child(std::move(chip));
}

}  // namespace zelk::app

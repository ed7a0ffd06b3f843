/*
 * Draws the branch button of the title bar and, while it is open, the menu hanging from it. Each
 * build reads the app's state afresh: the notice and the status filed under the worktree's root
 * decide what the menu says. A notice that asks for confirmation replaces the usual actions with a
 * question. Clicks only start work through functions of the app state or change open_menu, then
 * ask for a redraw, and the next build shows what came of it.
 */
#include "app/chat/worktree_menu.h"

#include <algorithm>

#include "app/state/turn.h"
#include "app/state/worktrees/worktrees.h"
#include "base/process/opener.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element;
using Kind = WorktreeNotice::Kind;
using Paths = std::vector<std::string>;

// How many paths a list names before it counts the rest: eight paths give six lines and "and 2
// more".
constexpr size_t kNamed = 6;
constexpr float kWidth = 320;

// Either part may be missing. Two changed files and one commit give "2 uncommitted changes, 1
// commit to merge". Detached commits and ignored files are not counted here; they come up only
// when removal is asked about.
std::string summary(const RemovalReport& report) {
    Paths parts;
    if (!report.changed.empty())
        parts.push_back(
            translate_count(report.changed.size(), "1 uncommitted change"_t, "{n} uncommitted changes"_t));
    if (report.unique_commits > 0)
        parts.push_back(
            translate_count(report.unique_commits, "1 commit to merge"_t, "{n} commits to merge"_t));
    return parts.empty() ? translate("Nothing to merge") : join(parts, ", ");
}

// Lives for a single build and holds references into the window's state. Click handlers run after
// it is gone, so they must capture copies of the record, paths or report and never this object.
class Menu {
public:
    Menu(MainWindow& window, Cx& cx, const WorktreeRecord& record)
        : app_(window.app),
          cx_(cx),
          theme_(cx.theme()),
          record_(record),
          runs_(is_task_running_in(app_, record.root)),
          busy_(is_worktree_busy(app_, record)) {
        const auto notice = app_.worktrees.notices.find(record.root);
        if (notice != app_.worktrees.notices.end()) notice_ = &notice->second;
    }

    // The menu is a child of the button that opens it, so presses and clicks inside are stopped
    // here. Otherwise a click on an empty spot would go on to the button and close the menu.
    Element build() {
        Element menu =
            ui::popover_surface(theme_)
                .id("menu-worktree")
                .width(kWidth)
                .padding(ui::Edges{6, 10, 6, 6})
                .gap(2)
                .text_size(13)
                .cursor(ui::Cursor::arrow)
                .on_click([](ui::PointerEvent& event) { event.stop(); })
                .on_press([](ui::PointerEvent& event) { event.stop(); })
                .on_press_outside(act([](MainWindow& in) { in.open_menu.clear(); }))
                .overlay({.of = ui::Overlay::bottom_right, .own = ui::Overlay::top_right, .shift = {0, 6}});
        Element head = ui::column().gap(3).padding(ui::Edges{8, 0, 8, 6});
        head.add(ui::text(printable(record_.branch)).weight(ui::Weight::medium).colour(theme_.text));
        // While removal is being confirmed, the head leaves out the summary, as the question below
        // lists the same work in more detail. A running task is mentioned in either case and takes
        // the place of the counts.
        const bool asks = notice_ && notice_->kind == Kind::confirm_removal;
        const auto status = app_.worktrees.status.find(record_.root);
        if (runs_)
            head.add(line(translate("The task is still running."), theme_.text_muted));
        else if (status != app_.worktrees.status.end() && !asks)
            head.add(line(summary(status->second), theme_.text_muted));
        menu.add(std::move(head));
        // Merging and opening the folder are not offered while the question stands; it is answered
        // by one of its own two buttons.
        if (asks) {
            add_confirmation(menu, notice_->report);
        } else {
            if (notice_) add_notice(menu, *notice_);
            add_actions(menu);
        }
        return ui::fade_in(std::move(menu), "pop-worktree", -4);
    }

private:
    // Wraps an action for a click: the event is stopped first, then the action runs, then a redraw
    // is asked for. The action gets the window as it is at the time of the click, so it need not
    // capture one.
    std::function<void(ui::PointerEvent&)> act(std::function<void(MainWindow&)> what) {
        return cx_.listen([what = std::move(what)](MainWindow& window, Cx& now, ui::PointerEvent& event) {
            event.stop();
            what(window);
            now.notify();
        });
    }

    static Element line(std::string words, ui::Colour colour) {
        return ui::text(std::move(words)).text_size(12.5f, 18).colour(colour);
    }

    // Taking the smaller of the two sizes keeps the end iterator inside a list shorter than
    // kNamed; an empty list gives an empty column.
    Element files(const Paths& paths) const {
        Paths first(paths.begin(), paths.begin() + static_cast<ptrdiff_t>(std::min(paths.size(), kNamed)));
        Element list = ui::column();
        for (const std::string& path : first)
            list.add(ui::text(printable(path)).ellipsis().mono().text_size(12, 18).colour(theme_.text));
        if (paths.size() > kNamed)
            list.add(ui::text(translate("and {n} more", {{"n", std::to_string(paths.size() - kNamed)}}))
                         .text_size(12, 18)
                         .colour(theme_.text_muted));
        return list;
    }

    // Turns a notice into one box above the actions. The texts of progress, success and failure
    // are shown as they were filed, while the two refusals to merge get their wording here and
    // bring their files along.
    void add_notice(Element& menu, const WorktreeNotice& notice) {
        Element box = ui::column().gap(6).padding(ui::Edges{8, 2, 8, 8});
        switch (notice.kind) {
            case Kind::progress: box.add(line(notice.text, theme_.text_muted)); break;
            case Kind::success: box.add(line(notice.text, theme_.green())); break;
            case Kind::failure: box.add(line(printable(notice.text, Keep::lines), theme_.red)); break;
            case Kind::main_folder_dirty:
                box.add(line(translate("Not merged. The main folder has uncommitted changes in the same "
                                       "files. Commit or move them first:"),
                             theme_.red));
                box.add(files(notice.files));
                break;
            case Kind::conflicts:
                box.add(line(translate("Not merged. These files conflict with {base}, which is unchanged:",
                                       {{"base", record_.base}}),
                             theme_.red));
                box.add(files(notice.files));
                // Only conflicts get this button; with a dirty main folder the user is told to
                // commit or move the files instead.
                box.add(resolve_button(notice.files));
                break;
            // Build sends this kind to add_confirmation, so nothing is added for it here. The case
            // keeps the switch complete over the kinds.
            case Kind::confirm_removal: return;
        }
        menu.add(std::move(box));
    }

    // A busy worktree gets the button dimmed and without a click handler, so it cannot start a
    // second job. Otherwise the menu closes before the agent is asked.
    Element resolve_button(const Paths& paths) {
        Element button = ui::text_button("wt-resolve", translate("Ask the agent to resolve"), true, theme_);
        if (busy_) {
            button.look.opacity = 0.5f;
            return std::move(button).cursor(ui::Cursor::arrow);
        }
        return std::move(button).on_click(act([record = record_, paths](MainWindow& in) {
            in.open_menu.clear();
            ask_agent_to_resolve(in.app, record, paths);
        }));
    }

    // One row of the menu. A disabled one keeps its place but gets a faint colour and neither
    // hover, hand cursor nor handler, so what is dropped unused.
    void add_action(Element& menu, std::string id, std::string_view icon, std::string label, bool disabled,
                    std::function<void(MainWindow&)> what) {
        Element button = ui::row()
                             .id(std::move(id))
                             .height(30)
                             .padding(9, 0)
                             .gap(9)
                             .align(ui::Align::center)
                             .radius(9)
                             .colour(disabled ? theme_.text_faint : theme_.text_soft)
                             .child(ui::icon(icon, 15))
                             .child(ui::text(std::move(label)).ellipsis());
        if (!disabled)
            button = std::move(button)
                         .cursor(ui::Cursor::hand)
                         .hover({.fill = theme_.tint_faint, .text = theme_.text})
                         .on_click(act(std::move(what)));
        menu.add(std::move(button));
    }

    // Merge and remove are disabled while the worktree is busy; opening the folder never is. Those
    // two leave open_menu alone, so the notice that follows shows up in this same menu.
    void add_actions(Element& menu) {
        add_action(menu, "wt-merge", "git-merge", translate("Merge into {base}", {{"base", record_.base}}),
                   busy_, [record = record_](MainWindow& in) { merge_worktree(in.app, record); });
        // Opens the record's cwd, which is a field apart from the root that notices and status are
        // filed under.
        add_action(menu, "wt-folder", "folder-open", translate("Open folder"), false,
                   [folder = record_.cwd](MainWindow& in) {
                       in.open_menu.clear();
                       open_with_system(folder);
                   });
        // Deletes nothing yet: it starts a check, and removal goes on from the confirmation that
        // the menu then shows.
        add_action(menu, "wt-remove", "trash", translate("Remove worktree"), busy_,
                   [record = record_](MainWindow& in) { start_worktree_check(in.app, record, true); });
    }

    // Sorts what removal touches by how much is lost: work found nowhere else in red, then what
    // stays on the branch or goes along in softer colours. Sections with nothing to tell are left
    // out, but the line on the conversation and the buttons are always there.
    void add_confirmation(Element& menu, const RemovalReport& report) {
        Element box = ui::column().gap(8).padding(ui::Edges{8, 2, 8, 6});
        // The same test picks the label of the red button below, so the warning and "Delete work
        // and remove" appear together or not at all.
        if (report.has_unique_work()) {
            box.add(line(translate("Removing deletes work that exists nowhere else:"), theme_.red));
            if (!report.changed.empty()) box.add(files(report.changed));
            if (report.detached_commits > 0)
                box.add(line(translate("{n} commits that are on no branch",
                                       {{"n", std::to_string(report.detached_commits)}}),
                             theme_.text));
        }
        // These commits outlive the worktree because the branch is kept, which is why they stand
        // outside the red part.
        if (report.unique_commits > 0)
            box.add(line(translate("Commits not in {base}: {n}. They stay on {branch}.",
                                   {{"base", record_.base},
                                    {"n", std::to_string(report.unique_commits)},
                                    {"branch", record_.branch}}),
                         theme_.text_soft));
        if (report.has_submodules)
            box.add(
                line(translate("Submodules and nested repositories inside it go too, with any work in them."),
                     theme_.text_soft));
        if (!report.ignored.empty()) {
            box.add(line(translate("Ignored files go too:"), theme_.text_soft));
            box.add(files(report.ignored));
        }
        box.add(
            line(translate("The conversation stays and continues in the main folder."), theme_.text_muted));
        // Cancel needs only the root, by which the notice is found. The other button needs the
        // whole record and the report.
        box.add(ui::row()
                    .gap(8)
                    .margin(ui::Edges{0, 4, 0, 0})
                    .child(ui::text_button("wt-keep", translate("Cancel"), false, theme_)
                               .on_click(act(
                                   [root = record_.root](MainWindow& in) { cancel_removal(in.app, root); })))
                    .child(ui::text_button("wt-remove-yes",
                                           translate(report.has_unique_work() ? "Delete work and remove"_t
                                                                              : "Remove worktree"_t),
                                           false, theme_)
                               .fill(theme_.red.faded(0.14f))
                               .colour(theme_.red)
                               .hover({.fill = theme_.red.faded(0.22f)})
                               .on_click(act([record = record_, report](MainWindow& in) {
                                   // Passes on the very report this question was drawn from, so
                                   // the removal knows what the user agreed to lose.
                                   remove_confirmed_worktree(in.app, record, report);
                               }))));
        menu.add(std::move(box));
    }

    const App& app_;
    Cx& cx_;
    const ui::Theme& theme_;
    // Belongs to the caller and is read only during the build.
    const WorktreeRecord& record_;
    // Both are worked out once in the constructor, so all rows of one menu agree. busy_ disables
    // actions, while runs_ only changes the line in the head.
    const bool runs_, busy_;
    // Null if there is no notice. It points into the app's map of notices, so nothing may erase
    // that entry during the build.
    const WorktreeNotice* notice_ = nullptr;
};

// Strips the prefix as often as it is repeated: both "zelk/fix" and "zelk/zelk/fix" become "fix".
// The menu's head shows the branch in full.
std::string short_name(std::string_view branch) {
    constexpr std::string_view kOurs = "zelk/";
    while (branch.starts_with(kOurs)) branch.remove_prefix(kOurs.size());
    return printable(branch);
}

}  // namespace

// The handler captures the record by value, since it may run long after this call. The menu is
// built only while open and added as the button's child, so that its overlay is placed against the
// button.
Element worktree_button(MainWindow& window, Cx& cx, const WorktreeRecord& record, bool is_small) {
    const ui::Theme& theme = cx.theme();
    // A request to show the menu counts once. It is cleared as it is read, or the menu would open
    // again at each build after the user closed it.
    if (std::exchange(window.app.worktrees.show_menu, false)) window.open_menu = kWorktreeMenu;
    const bool open = window.open_menu == kWorktreeMenu;
    const auto notice = window.app.worktrees.notices.find(record.root);
    const bool works = notice != window.app.worktrees.notices.end() && notice->second.kind == Kind::progress;
    Element button =
        ui::row()
            .id("tb-worktree")
            .height(28)
            .rigid()
            .padding(8, 0)
            .margin(ui::Edges{0, 0, 2, 0})
            .gap(6)
            .align(ui::Align::center)
            .radius(9)
            .cursor(ui::Cursor::hand)
            .text_size(12.5f)
            .colour(open ? theme.text : theme.text_muted)
            .fill(open ? theme.tint_faint : ui::Colour{})
            .hover({.fill = theme.tint_faint, .text = theme.text})
            .on_press([](ui::PointerEvent& event) { event.stop(); })  // the bar would move the window
            .on_click(cx.listen([record](MainWindow& in, Cx& now) {
                // The same click opens and closes. worktree_menu_opens is called only on the way
                // to open; a menu opened through show_menu above does not pass here.
                in.open_menu = in.open_menu == kWorktreeMenu ? "" : kWorktreeMenu;
                if (!in.open_menu.empty()) worktree_menu_opens(in.app, record);
                now.notify();
            }));
    // Work under way hides the merged mark: the spinner comes first, then the green branch, then
    // the plain one.
    if (works)
        button.add(ui::pulse(ui::icon("loading", 13), "tb-wt-spin", 0.35f, 0.9f));
    else if (record.merged)
        button.add(ui::icon("branch", 14.5f, theme.green()));
    else
        button.add(ui::icon("branch", 14.5f));
    if (!is_small) button.add(ui::text(short_name(record.branch)).ellipsis().max_width(150));
    if (open) button.add(Menu(window, cx, record).build());
    return button;
}

}  // namespace zelk::app

/*
 * Makes the buttons that the title bar shows for a task: a menu of extras, the browser and the
 * changed files. Each maker returns nothing when it has nothing to offer, so the caller adds just
 * what it gets. All read the state of the window afresh in each frame, and is_title_bar_tight
 * tells them when to leave the words out and keep the icon.
 */
#include "app/window/toolbar.h"

#include "app/browser/browser_tab.h"
#include "app/chat/tool_card.h"
#include "app/panel/panel.h"
#include "app/parts/commands.h"
#include "app/parts/open_menu.h"
#include "app/review/review_tab.h"
#include "app/state/composer.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// The value of open_menu while this menu is open. One string serves all menus, so opening one
// closes another.
constexpr std::string_view kExtras = "extras";
// The menu's upper right corner goes to the button's lower right, 4 further down.
constexpr ui::Overlay kBelow{.of = ui::Overlay::bottom_right, .own = ui::Overlay::top_right, .shift = {0, 4}};

}  // namespace

bool is_title_bar_tight(MainWindow& window, Cx& cx) {
    constexpr float kLeastForAll = 520;
    const auto screen = cx.window();
    // The panel counts with its full width as soon as it is set to open, even while it still
    // slides in.
    const float panel = window.memory.of<PanelMemory>().slide.is_open() ? panel_width(window, cx) : 0;
    // A window of 900 with a panel of 400 leaves 500 and is tight; one of 1000 leaves 600 and
    // isn't. Without a window nothing is called tight.
    return screen && screen->width() - panel < kLeastForAll;
}

std::optional<Element> more_button(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    std::vector<Element> rows;
    for (std::string_view action : {"zelk_extras::FindInTask", "zelk_extras::SavedPrompts",
                                    "zelk_extras::RetryWithModel", "zelk_extras::ExportTask"}) {
        // The click handler below holds on to this reference, so the command has to outlive the
        // frame.
        const Command& command = command_of(action);
        // Asked anew in each frame, so a row comes and goes with what the window shows.
        if (!is_offered(window, command, true)) continue;
        Element row = ui::menu_row("ex-" + std::string(command.extra), translate(command.label), false, theme)
                          .on_click(cx.listen([&command](MainWindow& in, Cx& now) {
                              // Closed before the command runs, so that a menu the command opens
                              // itself stays open.
                              in.open_menu.clear();
                              command.run(in, now);
                              now.notify();
                          }));
        if (!command.keys.empty())
            row.add(ui::text(shown_keys(command)).text_size(12).colour(theme.text_muted).rigid());
        rows.push_back(std::move(row));
    }
    // No row, no button: an empty menu can't be opened.
    if (rows.empty()) return std::nullopt;
    Element button = ui::icon_button("tb-more", "more", 16, theme)
                         .tooltip(translate("More"))
                         .on_click(toggle_menu(cx, kExtras));
    // The menu hangs on the button as its child and takes the rows over; while it is closed they
    // are dropped.
    if (window.open_menu == kExtras)
        button.add(ui::menu_popover("extras-menu", std::move(rows), theme, window.menu_scroll, close_menu(cx),
                                    kBelow));
    return button;
}

std::optional<Element> browser_button(MainWindow& window, Cx& cx) {
    // Before any page is asked for, be it by an agent.
    if (const auto screen = cx.window()) Browser::of_window().set_scale(screen->scale());
    // The scale has been passed on by now, whether or not there is an address and thus a button.
    if (entry_address(window).empty()) return std::nullopt;
    const Theme& theme = cx.theme();
    Element button = ui::row()
                         .id("tb-preview")
                         .height(28)
                         .rigid()
                         .padding(8, 0)
                         .gap(5)
                         .align(ui::Align::center)
                         .radius(9)
                         .text_size(12.5f)
                         .cursor(ui::Cursor::hand)
                         .colour(panel_shows(window, "browser") ? theme.text : theme.text_muted)
                         .hover({.fill = theme.tint_faint, .text = theme.text})
                         .on_click(cx.listen([](MainWindow& in, Cx& now) { open_in_browser(in, now, {}); }))
                         .tooltip(translate("Browser"))
                         .child(ui::icon("globe", 15.5f));
    // In a tight bar the globe stands alone, and its tooltip still names it.
    if (!is_title_bar_tight(window, cx)) button.add(ui::text(translate("Browser")));
    return button;
}

std::optional<Element> changes_button(MainWindow& window, Cx& cx) {
    const App& app = window.app;
    auto& changes = window.memory.of<ReviewMemory>().entries;
    // Brings the remembered entries up to the current task, git state and folder. It has to come
    // before files() and lines(), which read from them.
    changes.of(current_thread(app), app.git, current_folder(app));
    const size_t files = changes.files();
    // A task that changed nothing has no button.
    if (files == 0) return std::nullopt;
    const Theme& theme = cx.theme();
    const bool open = panel_shows(window, "review");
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
                         .hover({.fill = theme.tint_faint, .text = theme.text})
                         .tooltip(translate("Changed files"))
                         .on_click(cx.listen(show_changes))
                         .child(ui::icon("file-edit", 15))
                         .child(ui::text(std::to_string(files)));
    const LineTotals& lines = changes.lines();
    // The counts of lines are left out where both are 0, and in a tight bar, which keeps the
    // number of files.
    if (lines.added + lines.removed > 0 && !is_title_bar_tight(window, cx))
        button.add(line_counts(lines, theme).text_size(11.5f));
    return button;
}

}  // namespace zelk::app

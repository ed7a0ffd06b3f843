/*
 * Shows the settings: a searchable list of pages at the side and the chosen page with its outcome
 * message. The page in view is derived from window.app.page_over.part, which clicks and the
 * search's Enter key change through open_page; the next settings_view notices the new word and
 * resets the scroll, the message and the page's own state. List and Enter key use the same
 * matching, so Enter opens the first page listed for a non-empty search. SettingsMemory carries
 * the scroll and the sought preference between the two sides, and connect_settings must have run
 * for typing and Enter to take effect.
 */
#include "app/settings/pages.h"

#include <algorithm>
#include <vector>

#include "app/parts/main_window.h"
#include "app/parts/outcome.h"
#include "app/parts/settings_memory.h"
#include "app/settings/providers_page.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/page.h"
#include "background/store/preferences.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "ui/widgets/motion.h"

namespace zelk::app {
namespace {

using background::Preference;
using ui::Element, ui::Theme;

constexpr float kNoticeFrom = 40;  // further down, the page's first line can't be seen

// Falls back to the first page when the word in the app's state names none, so callers get a page
// in any case. The table must not be empty, as front() needs an element.
const SettingsPage& page_shown(const MainWindow& window) {
    const std::span<const SettingsPage> pages = settings_pages();
    const auto found = std::ranges::find(pages, window.app.page_over.part, &SettingsPage::word);
    return found == pages.end() ? pages.front() : *found;
}

struct SettingsListMemory {
    ui::Entity<ui::TextInput> search = ui::make_text_input({.placeholder = "Search settings"_t});
    ui::Scroll scroll;
};

// Looks in the English label as well as the translated one, so either finds the page in a
// translated interface. The words must already be in lower letters, since just the labels are
// lowered here. Empty words are contained in any label, which is how an empty search lists all
// pages.
bool has_words(Phrase label, std::string_view words) {
    return lower_letters(label.english).contains(words) || lower_letters(translate(label)).contains(words);
}

bool is_named(const SettingsPage& page, std::string_view words) {
    return has_words(page.label, words) ||
           std::ranges::any_of(page.holds, [&](Phrase held) { return has_words(held, words); });
}

// What stands on the page under a name that was searched for.
std::vector<const Preference*> found_on(const SettingsPage& page, std::string_view words) {
    std::vector<const Preference*> found;
    // Empty words find nothing here, unlike in has_words; otherwise an empty search would put each
    // preference under its page. The pointers lead into the table behind preferences(), which must
    // stay in place while they are used.
    for (const Preference& each : background::preferences())
        if (!words.empty() && each.page == page.word && has_words(each.label, words)) found.push_back(&each);
    return found;
}

// Goes to a page and, if sought isn't empty, to the preference with that key. The scroll request
// here serves a page that is already open, for which settings_view resets nothing. If the page
// changes, settings_view wipes the scroll and repeats the request from memory.sought.
void open_page(MainWindow& window, std::string_view word, std::string_view sought) {
    auto& memory = window.memory.of<SettingsMemory>();
    memory.sought = sought;
    window.open_menu.clear();
    show_page(window.app, {Page::Kind::settings, std::string(word)});
    if (!sought.empty()) memory.scroll.to_element("pref/" + memory.sought);
}

// The first that the search found.
void open_found(MainWindow& window, Cx& cx, const ui::Submitted&) {
    const std::string words = lower_letters(trim(window.memory.of<SettingsListMemory>().search->text()));
    for (const SettingsPage& page : settings_pages()) {
        const std::vector<const Preference*> found = found_on(page, words);
        // Enter in an empty search does nothing, though the list then shows all pages. Otherwise
        // this is the test by which settings_list leaves out a page.
        if (words.empty() || (found.empty() && !is_named(page, words))) continue;
        // The page opens without a target if its own label matches or no preference does. Say a
        // page "Appearance" holds a preference "Theme": "appear" opens the page as a whole,
        // "theme" goes to the preference. When whole is false, found has at least one entry, so
        // found[0] exists.
        const bool whole = found.empty() || has_words(page.label, words);
        open_page(window, page.word, whole ? std::string_view() : found[0]->key);
        return cx.notify();
    }
}

Element page_row(MainWindow& window, Cx& cx, const SettingsPage& page) {
    const Theme& theme = cx.theme();
    Element row = nav_row("s-" + std::string(page.word), page.icon, page.label, theme);
    // Compares addresses, not words. This works as long as settings_pages() gives the same storage
    // at each call and page is a reference into it, not a copy.
    if (&page == &page_shown(window)) row = std::move(row).fill(theme.tint_soft).colour(theme.text);
    if (!page.badge.empty()) {
        const std::string group = "nav-badge-" + std::string(page.word);
        Element badge = ui::text(std::string(page.badge)).text_size(11).colour(theme.text_faint).rigid();
        // Hidden by default and shown through the group: the pointer anywhere on the row reveals
        // the badge, not just over the badge itself.
        badge.look.visible = false;
        row = std::move(row)
                  .group(group)
                  .child(ui::row().fill_rest())
                  .child(std::move(badge).group_hover(group, {.visible = true}));
    }
    // The handler keeps a view of the word, whose characters must outlive this draw. The empty
    // last argument also clears a preference sought earlier, so the page doesn't scroll to it.
    return std::move(row).on_click(cx.listen([word = page.word](MainWindow& in, Cx& now) {
        open_page(in, word, {});
        now.notify();
    }));
}

Element found_row(Cx& cx, const Preference& found) {
    const Theme& theme = cx.theme();
    return ui::row()
        .id("found", found.key)
        .height(26)
        .rigid()
        .padding(ui::Edges{35, 0, 8, 0})
        .align(ui::Align::center)
        .radius(9)
        .cursor(ui::Cursor::hand)
        .text_size(12.5f)
        .colour(theme.text_muted)
        .hover({.fill = theme.tint_faint, .text = theme.text})
        .on_click(cx.listen([&found](MainWindow& in, Cx& now) {
            // found is captured by reference and read at the click, long after the draw, so it
            // must be an entry of the lasting preferences table and never a local copy.
            open_page(in, found.page, found.key);
            now.notify();
        }))
        .child(ui::text(translate(found.label)).ellipsis());
}

Element outcome_line(const SettingsOutcome& outcome, const Theme& theme) {
    const ui::Colour colour = outcome.failed ? theme.red : theme.green();
    return ui::row()
        .id("settings-notice")
        .gap(8)
        .align(ui::Align::center)
        .text_size(12.5f, 18)
        .colour(theme.text_secondary)
        .child(ui::icon(outcome.failed ? "alert" : "info", 14, colour))
        .child(ui::text(outcome.text).shrink(1).min_width(0));
}

// Over the page, for who has scrolled away from its top.
Element floating_outcome(const SettingsOutcome& outcome, const Theme& theme) {
    Element pill = outcome_line(outcome, theme)
                       .max_width(520)
                       .padding(14, 9)
                       .radius(12)
                       .fill(theme.surface_high)
                       .border(1, theme.tint_soft)
                       .shadow({.y = 8, .blur = 24, .colour = ui::kBlack.faded(theme.dark ? 0.4f : 0.12f)});
    return ui::row()
        .absolute(24, {}, 24, 20)
        .justify(ui::Justify::center)
        .child(ui::fade_in(std::move(pill), "outcome-" + outcome.text, 6));
}

}  // namespace

// Each call adds another pair of subscriptions, so a second one would handle Enter twice. The
// first redraws on changes to the search text, which settings_list filters by; the second opens
// the first match.
void connect_settings(MainWindow& window, Cx& cx) {
    connect_providers(window, cx);
    const auto& search = window.memory.of<SettingsListMemory>().search;
    window.subscriptions.push_back(cx.observe(search, [](MainWindow&, Cx& now) { now.notify(); }));
    window.subscriptions.push_back(cx.subscribe<ui::Submitted>(search, open_found));
}

Element settings_view(MainWindow& window, Cx& cx) {
    const SettingsPage& page = page_shown(window);
    auto& settings = window.memory.of<SettingsMemory>();
    ui::Scroll& scroll = settings.scroll;
    // Remembers the word of the page last drawn, so this block runs when a page first appears and
    // not at each redraw. The stored view needs characters that outlive the draw.
    if (auto& shown = cx.state<std::string_view>("settings-shown"); shown != page.word) {
        shown = page.word;
        scroll = {};
        // Must follow the reset above, which would otherwise drop the request.
        if (!settings.sought.empty()) scroll.to_element("pref/" + settings.sought);
        // Brings the page's row into sight in the list, which scrolls by itself. The name has to
        // match the row that page_row makes from "s-" and the same word.
        window.memory.of<SettingsListMemory>().scroll.to_element("nav-s-" + std::string(page.word));
        window.memory.of<SidebarMemory>().panel.open(true);  // where the other pages are
        // Removes the message of the page just left. It comes before entered, so an outcome that
        // entered reports isn't wiped, and entered comes before view, so the page is drawn from
        // what it has refreshed.
        clear_outcome(window);
        if (page.entered) page.entered(window);
    }
    const auto& outcome = shown_outcome(window);
    // Decides between the two places for the message. At an offset of 40 it still stands in the
    // line at the top; at 41 it floats over the page.
    const bool scrolled = outcome && scroll.offset().y > kNoticeFrom;  // else no need to ask
    Element content =
        ui::column().width(ui::percent(100)).max_width(680).rigid().padding(ui::Edges{32, 0, 32, 48});
    // In the room above the page, which thus stays under the pointer.
    Element top =
        ui::column().min_height(40).rigid().padding(ui::Edges{0, 4, 0, 14}).justify(ui::Justify::end);
    if (outcome && !scrolled) top.add(outcome_line(*outcome, cx.theme()));
    content.add(std::move(top));
    content.add(ui::fade_in(page.view(window, cx), "set-" + std::string(page.word), 6));
    Element view = ui::column()
                       .id("settings-page")
                       .fill_rest()
                       .align(ui::Align::center)
                       .scroll_y(scroll)
                       .child(std::move(content));
    if (!outcome || !scrolled) return view;
    // The message is a sibling of the scrolling column, not a child, so it keeps its place while
    // the page moves beneath it.
    return ui::column().fill_rest().child(std::move(view)).child(floating_outcome(*outcome, cx.theme()));
}

Element settings_list(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    auto& memory = window.memory.of<SettingsListMemory>();
    const std::string words = lower_letters(trim(memory.search->text()));
    Element list = ui::column().id("settings-list").fill_rest().gap(2).padding(8, 4).scroll_y(memory.scroll);
    list.add(nav_row("back-app", "arrow-left", "Back to app"_t, theme)
                 .on_click(cx.listen([](MainWindow& in, Cx& now) {
                     show_task_again(in.app);
                     now.notify();
                 })));
    list.add(ui::row()
                 .id("settings-search")
                 .height(34)
                 .rigid()
                 .margin(ui::Edges{2, 0, 2, 10})
                 .padding(12, 0)
                 .gap(8)
                 .align(ui::Align::center)
                 .radius(ui::kRound)
                 .fill(theme.surface_raised)
                 .child(ui::icon("search", 13, theme.text_faint))
                 .child(ui::text_input(memory.search, cx))
                 .on_key(cx.listen([](MainWindow& in, Cx& now, ui::KeyEvent& event) {
                     auto& sought = in.memory.of<SettingsListMemory>().search;
                     // Escape is taken here just while there is text to clear. With an empty
                     // search it passes on unstopped, so a second press can reach whatever else
                     // listens for it.
                     if (event.key != "escape" || sought->text().empty()) return;
                     event.stop();
                     sought.cell().value.clear();
                     now.notify();
                 })));
    Phrase group;
    bool any = false;
    for (const SettingsPage& page : settings_pages()) {
        const std::vector<const Preference*> found = found_on(page, words);
        // A page stays if one of its preferences matches or if its label or one of its held
        // phrases does.
        if (found.empty() && !is_named(page, words)) continue;
        if (page.group.empty())
            list.add(ui::row().height(8).rigid());
        else if (page.group.english != group.english)
            list.add(ui::text(translate(page.group))
                         .text_size(12, 16)
                         .weight(ui::Weight::medium)
                         .colour(theme.text_faint)
                         .padding(ui::Edges{8, 10, 8, 4}));
        // Set for listed pages only, so a heading isn't lost with a page that was filtered out.
        // With groups A, A, B and the first page left out, the second still gets heading A. Pages
        // of one group must be neighbours in the table, or the heading appears again.
        group = page.group;
        any = true;
        list.add(page_row(window, cx, page));
        for (const Preference* each : found) list.add(found_row(cx, *each));
    }
    // As empty words match each page, this line appears only for a search that finds nothing.
    if (!any)
        list.add(
            ui::text(translate("No matches")).text_size(12.5f, 18).colour(theme.text_faint).padding(8, 6));
    return list;
}

}  // namespace zelk::app

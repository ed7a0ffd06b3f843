/*
 * Builds the row for one Tide: its name, its schedule and state in words, a line of details with
 * chips, and the buttons that run, stop, pause or remove it. Clicks don't edit the stored Tide
 * here; they hand a request to run_tide_operation, and the row changes once the list has been read
 * again. The handlers capture copies of ids and values, not the Tide reference, since every read
 * replaces the list that the reference points into. The removal question is shared by all rows
 * through one id in TidesMemory.
 */
#include <algorithm>

#include "app/state/backstage.h"
#include "app/state/project_list.h"
#include "app/state/threads.h"
#include "app/tides/tide_words.h"
#include "app/tides/tides_page.h"
#include "background/store/project_folder.h"
#include "background/tides/run.h"
#include "base/sync/deadline.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

using background::Tide, background::TidesRequest;
using ui::Element, ui::Theme;

// Goes round in a circle: read, edit, full, then read again. An unknown level also leads to read,
// the lowest one. The returned view points at a literal, so it stays valid.
std::string_view next_access_level(std::string_view access) {
    return access == "read" ? "edit" : access == "edit" ? "full" : "read";
}

// Drops the operation's own result and passes on just its error, which run_tide_operation then
// shows. The clock is read when the work runs, not when the click happens.
void change_tide(Cx& cx, TidesRequest request) {
    run_tide_operation(cx, [request = std::move(request)](const background::AppStore&) -> Result<void> {
        TRY(background::run_tides_operation(request, wall_ms()));
        return {};
    });
}

// A first click stores the id, and a second on the same Tide while it is still stored removes it.
// As there is one id for the page, a click on another row's button moves the question there
// instead of removing anything.
void ask_or_remove(MainWindow& window, Cx& cx, const std::string& id) {
    auto& memory = window.memory.of<TidesMemory>();
    if (memory.asks_removal == id) {
        memory.asks_removal.clear();
        change_tide(cx, {.op = "remove", .id = id});
    } else {
        memory.asks_removal = id;
        // Takes the question back after three seconds, so a much later click counts as a first one
        // again.
        memory.removal_ends = cx.after(std::chrono::seconds(3), [](MainWindow& in, Cx& now) {
            in.memory.of<TidesMemory>().asks_removal.clear();
            now.notify();
        });
    }
    cx.notify();
}

// The common look of the row's buttons. Callers add the click handler, and may override the fill,
// colour and hover on the returned element.
Element action(std::string id, std::string label, const Theme& theme) {
    return ui::row()
        .id(std::move(id))
        .height(26)
        .padding(9, 0)
        .align(ui::Align::center)
        .radius(7)
        .text_size(12)
        .colour(theme.text_muted)
        .hover({.fill = theme.tint_soft, .text = theme.text})
        .cursor(ui::Cursor::hand)
        .once()
        .child(ui::text(std::move(label)));
}

Element details(MainWindow& window, Cx& cx, const Tide& tide) {
    const Theme& theme = cx.theme();
    Element line =
        ui::row().gap(8).wrap().align(ui::Align::center).text_size(12, 18).colour(theme.text_faint);
    if (const std::string_view folder = background::folder_name(tide.workspace); !folder.empty())
        line.add(ui::text(printable(folder)).ellipsis());
    // The label shows the present level while the click asks for the next: "Can edit files"
    // requests full.
    line.add(
        tide_chip("tide-acc-" + tide.id, tide_access_label(tide.access), theme.text_muted, theme.text)
            .rigid()
            .on_click(cx.listen([id = tide.id, next = next_access_level(tide.access)](MainWindow&, Cx& now) {
                change_tide(now, {.op = "access", .id = id, .access = std::string(next)});
            })));
    if (std::string last = tide_last_run_text(tide, wall_ms()); !last.empty())
        line.add(ui::text(std::move(last)).ellipsis());
    // Offered just while the session is found among the sidebar's threads, because the click
    // selects it there.
    if (!tide.last_session.empty() && find_sidebar_thread(window.app, tide.last_session))
        line.add(tide_chip("tide-open-" + tide.id, translate("Open last run"), theme.accent, theme.text)
                     .rigid()
                     .on_click(cx.listen([session = tide.last_session](MainWindow& in, Cx& now) {
                         select_thread(in.app, session);
                         now.notify();
                     })));
    return line;
}

}  // namespace

Element tide_chip(std::string id, std::string label, ui::Colour text, ui::Colour hover) {
    return ui::text(std::move(label))
        .id(std::move(id))
        .padding(6, 3)
        .radius(7)
        .text_size(12.5f, 18)
        .colour(text)
        .hover({.text = hover})
        .cursor(ui::Cursor::hand);
}

Element tide_row(MainWindow& window, Cx& cx, const Tide& tide) {
    const Theme& theme = cx.theme();
    std::string summary = schedule_description(tide.every);
    // Without a status the separator is left out too, so a Tide with nothing planned shows its
    // schedule alone.
    if (const std::string status = tide_status_text(tide, wall_ms()); !status.empty())
        summary += "  ·  " + status;
    Element words =
        ui::column()
            .fill_rest()
            .gap(3)
            .child(ui::text(printable(tide.label))
                       .text_size(13.5f, 20)
                       .weight(ui::Weight::medium)
                       .colour(tide.paused ? theme.text_muted : theme.text)
                       .ellipsis())
            .child(ui::text(std::move(summary)).text_size(12, 18).colour(theme.text_muted).ellipsis())
            .child(details(window, cx, tide));
    Element actions = ui::row().gap(4).rigid().align(ui::Align::center);
    if (tide.last_status != "running")
        actions.add(action("tide-run-" + tide.id, translate("Run now"), theme)
                        .fill(theme.tint_soft)
                        .colour(theme.text_soft)
                        .on_click(cx.listen([id = tide.id](MainWindow& in, Cx& now) {
                            // Marks the shown copy at once, so that the next draw offers Stop
                            // without waiting for the store. The Tide is looked up by id because
                            // the list may have been replaced since the row was drawn; the next
                            // read overwrites this mark.
                            for (Tide& shown : in.memory.of<TidesMemory>().tides)
                                if (shown.id == id) shown.last_status = "running";
                            run_tide_operation(now, [id](const background::AppStore& store) {
                                return background::run_tide_in_child(store, id, Cancel::never());
                            });
                            now.notify();
                        })));
    else
        actions.add(action("tide-stop-" + tide.id, translate("Stop"), theme)
                        .on_click(cx.listen([id = tide.id](MainWindow&, Cx& now) {
                            change_tide(now, {.op = "stop", .id = id});
                        })));
    // The request follows the state that was drawn, so a click does what its label said even if
    // the Tide has changed since.
    actions.add(action("tide-pause-" + tide.id, translate(tide.paused ? "Resume"_t : "Pause"_t), theme)
                    .on_click(cx.listen([id = tide.id, paused = tide.paused](MainWindow&, Cx& now) {
                        change_tide(now, {.op = paused ? "resume" : "pause", .id = id});
                    })));
    const bool asks = window.memory.of<TidesMemory>().asks_removal == tide.id;
    Element remove = action("tide-del-" + tide.id, translate(asks ? "Delete?"_t : "Delete"_t), theme);
    // The hover colour has to be set again as well: the one from action() would turn the red text
    // plain under the pointer.
    if (asks)
        remove = std::move(remove).colour(theme.red).hover({.fill = theme.tint_soft, .text = theme.red});
    actions.add(std::move(remove).on_click(
        cx.listen([id = tide.id](MainWindow& in, Cx& now) { ask_or_remove(in, now, id); })));
    return ui::row()
        .id("tide-" + tide.id)
        .padding(16, 12)
        .gap(12)
        .align(ui::Align::center)
        .radius(12)
        .fill(theme.tint_faint)
        .child(std::move(words))
        .child(std::move(actions));
}

}  // namespace zelk::app

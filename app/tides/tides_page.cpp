/*
 * Draws the Tides page and carries out what is clicked on it. TidesMemory holds the state that the
 * parts share: the last list read, the open tab, the form, the error and the dismissed event.
 * Handlers change that memory and ask for a redraw, or pass work to run_tide_operation, whose
 * completion on the window stores the error and reads the list again. The list is also read when
 * the page first shows, every five seconds after that, and when the count of agents' changes
 * moves.
 */
#include "app/tides/tides_page.h"

#include <fmt/format.h>

#include "app/characters/sprite.h"
#include "app/parts/outcome.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/backstage.h"
#include "app/state/page.h"
#include "app/state/project_list.h"
#include "app/state/turn.h"
#include "app/tides/tide_words.h"
#include "background/tides/service.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using background::Tide;
using ui::Element, ui::Theme;

void read_tides(MainWindow& window, Cx& cx);

// As long as the page shows.
struct Refreshing {
    ui::Task again;
};

// Receives the result of read_tides and swaps the whole list, so marks made only in memory, like a
// row's early "running", last until here.
void take_tides(MainWindow& window, Cx& cx, std::vector<Tide> tides) {
    window.memory.of<TidesMemory>().tides = std::move(tides);
    reload_projects(window.app);  // a run is a task of its own
    cx.notify();
}

// A read that fails counts as an empty list. The unused window parameter gives it the shape that
// cx.every calls in tides_page.
void read_tides(MainWindow&, Cx& cx) {
    cx.run([](const Cancel&) { return background::list_tides().value_or(std::vector<Tide>()); }, take_tides)
        .detach();
}

struct LastEvent {
    std::string name;
    bool ok{};
    // Also serves as the event's identity: dismissing the banner stores this time.
    int64_t at_ms{};
    std::string refused;  // what it wasn't allowed to do
};

// Gives the last finished run if it is worth a banner. A file that is missing or can't be parsed,
// a blank id, a missing name, outcome or time, an event already dismissed and one that is too old
// all give nothing. It runs on each draw of the page, so a banner goes away by itself at the first
// draw after its time is up.
std::optional<LastEvent> last_event(int64_t dismissed) {
    // Ten minutes; an event of exactly that age still shows.
    constexpr int64_t kShownMs = 600'000;
    auto text = read_file(state_path("monitors/last_event.json"), 1 << 16);
    auto event = text ? json::Document::parse(*std::move(text)) : fail("FileNotFound");
    // The id has to be there but isn't kept.
    if (!event || trim((*event)["id"].text()).empty() || !(*event)["name"].string()) return std::nullopt;
    const auto ok = (*event)["ok"].boolean();
    const int64_t at = (*event)["ts"].integer().value_or(0);
    if (!ok || at <= 0 || at == dismissed || wall_ms() - at > kShownMs) return std::nullopt;
    return LastEvent{std::string((*event)["name"].text()), *ok, at, std::string((*event)["refused"].text())};
}

Element event_banner(Cx& cx, const LastEvent& event) {
    const Theme& theme = cx.theme();
    const ui::Colour colour = event.ok ? theme.green() : theme.red;
    Element words = ui::column().fill_rest().child(
        ui::text(translate(event.ok ? "Tide completed: {name}"_t : "Tide failed: {name}"_t,
                           {{"name", printable(event.name)}}))
            .ellipsis());
    // Shown for a completed run as well, since a run can succeed although some of its actions were
    // refused.
    if (!event.refused.empty())
        words.add(ui::text(translate("Not allowed: {actions}", {{"actions", printable(event.refused)}}))
                      .colour(theme.text_muted));
    return ui::row()
        .id("tide-event")
        .padding(16, 9)
        .gap(9)
        .align(ui::Align::center)
        .radius(12)
        .fill(theme.tint_faint)
        .text_size(13, 19)
        .colour(colour)
        .child(ui::icon(event.ok ? "check" : "alert", 14, colour))
        .child(std::move(words))
        .child(ui::icon_button("tide-event-dismiss", "close", 11, theme)
                   .size(22, 22)
                   .on_click(cx.listen([at = event.at_ms](MainWindow& in, Cx& now) {
                       // Hides this event alone: a later one has another time and passes the check
                       // in last_event. The value is kept in the window's memory, not written to
                       // the file.
                       in.memory.of<TidesMemory>().dismissed_event = at;
                       now.notify();
                   })));
}

Element header(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    Element line = ui::row()
                       .align(ui::Align::center)
                       .child(ui::text(translate("Tides"))
                                  .text_size(24, 32)
                                  .weight(ui::Weight::medium)
                                  .colour(theme.text)
                                  .fill_rest());
    // While the form is open the button is gone, so a click can't overwrite what was typed with
    // the defaults.
    if (!window.memory.of<TidesMemory>().form_open)
        line.add(ui::text_button("tide-new", translate("+ New Tide"), true, theme)
                     .on_click(cx.listen([](MainWindow& in, Cx& now) {
                         // The form opens on the first tab with a blank prompt and daily at 08:00
                         // filled in, and the cursor goes to the prompt so that typing can start
                         // at once.
                         in.memory.of<TidesMemory>().tab = TidesMemory::all;
                         open_tide_form(in, "", {TideTimes::daily, "08:00"});
                         if (auto on = now.window()) on->focus(in.memory.of<TidesMemory>().prompt->focus);
                         now.notify();
                     })));
    return ui::column()
        .gap(5)
        .child(std::move(line))
        .child(
            ui::text(
                translate("Start agent work automatically on a schedule and review every run in one place."))
                .text_size(13, 19)
                .colour(theme.text_muted));
}

// A title and what it means, with a switch.
Element switch_row(std::string id, Phrase title, Phrase about, Element control, const Theme& theme) {
    return ui::row()
        .id(std::move(id))
        .padding(16, 12)
        .gap(14)
        .align(ui::Align::center)
        .radius(14)
        .fill(theme.tint_faint)
        .child(ui::column()
                   .fill_rest()
                   .gap(2)
                   .child(ui::text(translate(title))
                              .text_size(13.5f, 20)
                              .weight(ui::Weight::medium)
                              .colour(theme.text))
                   .child(ui::text(translate(about)).text_size(12.5f, 18).colour(theme.text_muted)))
        .child(std::move(control).rigid());
}

// The click stores the opposite of what was drawn. A successful save also clears an older error
// from the page.
Element awake_row(MainWindow& window, Cx& cx) {
    const bool on = window.store->flag("keep_awake");
    return switch_row(
        "tide-awake-row", "Keep this device awake"_t,
        "Prevent system sleep, but only while a task of this window works"_t,
        ui::toggle_switch("tide-awake", on, cx.theme()).on_click(cx.listen([on](MainWindow& in, Cx& now) {
            const auto saved = in.store->set_flag("keep_awake", !on);
            in.memory.of<TidesMemory>().error = saved ? std::string() : outcome_sentence(saved.error());
            // Comes after the write, so that the new setting is already stored when this runs.
            update_keep_awake(in.app);
            now.notify();
        })),
        cx.theme());
}

// The switch keeps no state of its own: each draw asks whether the service is there. After
// installing or removing, the redraw from run_tide_operation shows what really happened, so a
// failed attempt leaves the switch where it was.
Element background_row(Cx& cx) {
    const bool on = background::has_tides_service();
    return switch_row("tide-background", "Run Tides when Zelk is closed"_t,
                      "A computer that was asleep runs missed Tides when it wakes"_t,
                      ui::toggle_switch("tide-background-toggle", on, cx.theme())
                          .on_click(cx.listen([on](MainWindow&, Cx& now) {
                              run_tide_operation(now, [on](const background::AppStore&) {
                                  return on ? background::remove_tides_service()
                                            : background::install_tides_service();
                              });
                          })),
                      cx.theme());
}

Element tabs(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    Element strip = ui::row().gap(18).padding(ui::Edges{2, 4, 2, 0});
    // The order must match TidesMemory::Tab, because the index is stored as the tab: 1 is
    // templates in both.
    constexpr Phrase kTabs[] = {"Tides"_t, "Templates"_t, "Run history"_t};
    for (size_t i = 0; i < std::size(kTabs); ++i) {
        const bool active = i == window.memory.of<TidesMemory>().tab;
        strip.add(ui::text(translate(kTabs[i]))
                      .id("tide-tab", i)
                      .text_size(14, 20)
                      .weight(active ? ui::Weight::semibold : ui::Weight::normal)
                      .colour(active ? theme.text : theme.text_muted)
                      .hover({.text = theme.text})
                      .cursor(ui::Cursor::hand)
                      .on_click(cx.listen([i](MainWindow& in, Cx& now) {
                          in.memory.of<TidesMemory>().tab = i;
                          now.notify();
                      })));
    }
    return strip;
}

Element empty_state(Element figure, Phrase title, Phrase about, const Theme& theme) {
    return ui::column()
        .align(ui::Align::center)
        .gap(6)
        .padding(0, 18)
        .child(std::move(figure))
        .child(ui::text(translate(title)).text_size(15, 21).weight(ui::Weight::medium).colour(theme.text))
        .child(ui::text(translate(about)).text_size(13, 19).colour(theme.text_muted));
}

// Captures the index and looks the template up again on the click. The card only hands the prompt
// and times to open_tide_form; it stores no Tide.
Element template_card(Cx& cx, size_t i) {
    const Theme& theme = cx.theme();
    const StarterTemplate& row = starter_templates()[i];
    // The value's meaning hangs on this: "08:00" reads "Daily at 08:00", while "2" for any other
    // kind reads "Every 2h".
    const bool daily = row.when.times == TideTimes::daily;
    return ui::row()
        .id("tide-starter", i)
        .padding(16, 12)
        .gap(14)
        .align(ui::Align::center)
        .radius(12)
        .fill(theme.tint_faint)
        .hover({.fill = theme.tint_soft})
        .cursor(ui::Cursor::hand)
        .on_click(cx.listen([i](MainWindow& in, Cx& now) {
            in.memory.of<TidesMemory>().tab = TidesMemory::all;
            open_tide_form(in, translate(starter_templates()[i].prompt), starter_templates()[i].when);
            now.notify();
        }))
        .child(
            ui::column()
                .fill_rest()
                .gap(3)
                .child(ui::text(translate(row.name))
                           .text_size(13.5f, 20)
                           .weight(ui::Weight::medium)
                           .colour(theme.text))
                .child(
                    ui::text(translate(row.prompt)).text_size(12.5f, 18).colour(theme.text_muted).ellipsis()))
        .child(
            ui::text(translate(daily ? "Daily at {time}"_t : "Every {time}h"_t, {{"time", row.when.value}}))
                .text_size(12, 18)
                .colour(theme.text_faint)
                .rigid());
}

// Templates have a list of their own; the other two tabs share the Tides and their rows.
Element tab_content(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<TidesMemory>();
    Element list = ui::column().gap(8);
    if (memory.tab == TidesMemory::templates) {
        for (size_t i = 0; i < starter_templates().size(); ++i) list.add(template_card(cx, i));
        return list;
    }
    const bool history = memory.tab == TidesMemory::history;
    // History keeps the Tides whose last run has words, the same test that the row uses for its
    // details. One that is running now therefore drops out until it ends.
    for (const Tide& tide : memory.tides)
        if (!history || !tide_last_run_text(tide, wall_ms()).empty()) list.add(tide_row(window, cx, tide));
    if (!list.children.empty()) return list;
    if (history)
        return empty_state(ui::icon("clock", 26, theme.text_faint), "No runs yet"_t,
                           "Completed Tide runs will appear here."_t, theme);
    // With the form open, an empty list stays blank instead of telling the person to open the
    // form.
    if (memory.form_open) return list;
    return empty_state(sprite({.id = "tides-zelk", .name = "zelk-idle", .then = {}, .size = 130}, cx),
                       "No Tides yet"_t, "Use New Tide in the header or pick a template to start."_t, theme)
        .child(ui::text_button("tide-browse-tpl", translate("Browse templates"), false, theme)
                   .margin(ui::Edges{0, 8, 0, 0})
                   .on_click(cx.listen([](MainWindow& in, Cx& now) {
                       in.memory.of<TidesMemory>().tab = TidesMemory::templates;
                       now.notify();
                   })));
}

}  // namespace

// Clears a pending "Delete?" first, so that coming back to the page never starts one click away
// from a removal.
void open_tides_page(MainWindow& window, Cx& cx) {
    window.memory.of<TidesMemory>().asks_removal.clear();
    window.memory.of<SidebarMemory>().panel.open(true);
    show_page(window.app, {Page::Kind::tides, {}});
    cx.notify();
}

// The common path for changes to Tides. The work gets the store and must not touch the window,
// which the completion below receives instead.
void run_tide_operation(Cx& cx, std::function<Result<void>(const background::AppStore&)> work, bool creates) {
    const ui::Weak<MainWindow> self = cx.weak();
    // The window may already be gone; then nothing is started. Its store is copied into the task,
    // so the work doesn't have to reach through the window for it.
    const ui::Entity<MainWindow> window = self.lock();
    if (!window) return;
    cx.run([work = std::move(work), store = window->store](const Cancel&) { return work(*store); },
           [creates](MainWindow& in, Cx& now, const Result<void>& done) {
               auto& memory = in.memory.of<TidesMemory>();
               // Only a creating operation ends the creating state. A pause that finishes while a
               // Tide is being made leaves the flag as it is.
               memory.creating &= !creates;
               memory.error = done ? "" : translated_notice(done.error());
               // Closes the form when creates and done are both true. After a failure it stays
               // open with its input, and other operations don't affect it.
               memory.form_open &= !(creates && done);
               // Read after a failure too, which also takes back a row's early "running" if the
               // run didn't start.
               read_tides(in, now);
               now.notify();
           })
        .detach();
}

// Completes a request that arrives with its prompt and schedule: model, access level and folder
// come from the window. It checks nothing itself; errors come back through the operation.
void create_tide(MainWindow& window, Cx& cx, background::TidesRequest tide) {
    auto& memory = window.memory.of<TidesMemory>();
    // The first option that is a model by category or id wins. If there is none, the request keeps
    // the model it came with.
    for (const ConfigOption& option : shown_options(window.app)) {
        if (option.category != "model" && option.id != "model") continue;
        tide.model = option.current_value;
        break;
    }
    // Indexed by the form's choice, so the order matters: 0 is read, 1 is edit, 2 is full, and
    // nothing above 2 is allowed.
    constexpr std::string_view kAccess[] = {"read", "edit", "full"};
    tide.op = "create";
    tide.access = kAccess[memory.access];
    tide.folder = memory.folder.empty() ? window.app.working_folder : memory.folder;
    // Set before the work starts; the true passed as the last argument lets the completion reset
    // it.
    memory.creating = true;
    memory.error.clear();
    // The server is captured by reference, so the backstage has to live until the work ends.
    run_tide_operation(
        cx,
        [tide = std::move(tide),
         &server = window.app.backstage->tides_server](const background::AppStore& store) -> Result<void> {
            // If storing fails, this returns early and the server isn't started. On success the
            // Tide is already stored when ensure runs.
            TRY(background::run_tides_operation(tide, wall_ms()));
            server.ensure(store);
            return {};
        },
        true);
}

Element tides_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    auto& memory = window.memory.of<TidesMemory>();
    // An empty task marks the first draw: it reads at once and then sets the timer, so later draws
    // don't add more timers.
    if (auto& refreshing = cx.state<Refreshing>("tides"); !refreshing.again) {
        read_tides(window, cx);
        refreshing.again = cx.every(std::chrono::seconds(5), read_tides);
    }
    // exchange stores the new count while comparing the old one, so one change by an agent leads
    // to one extra read and not one on each draw.
    if (std::exchange(memory.heard, window.app.attention_changes) != window.app.attention_changes)
        read_tides(window, cx);
    Element page = ui::column()
                       .width(ui::percent(100))
                       .max_width(820)
                       .rigid()
                       .gap(16)
                       .padding(ui::Edges{32, 24, 32, 48});
    page.add(header(window, cx));
    if (const auto event = last_event(memory.dismissed_event)) page.add(event_banner(cx, *event));
    page.add(tide_sentence(window, cx));
    page.add(awake_row(window, cx));
    page.add(tabs(window, cx));
    Element body = ui::column().gap(14);
    // The page's own error line is left out while the form is open, so the same message isn't
    // placed twice.
    if (memory.form_open)
        body.add(tide_form(window, cx));
    else if (!memory.error.empty())
        body.add(ui::text(memory.error).id("tide-error").text_size(12.5f, 18).colour(theme.red));
    body.add(tab_content(window, cx));
    body.add(background_row(cx));
    page.add(ui::fade_in(std::move(body), "tides-body", 6));
    // The outer column fills the width and scrolls, while the page inside stays centred and at
    // most 820 wide.
    return ui::column()
        .id("tides")
        .fill_rest()
        .align(ui::Align::center)
        .scroll_y(memory.scroll)
        .child(std::move(page));
}

}  // namespace zelk::app

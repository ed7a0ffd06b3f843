/*
 * Draws the page of the relay that is running or open, or an invitation to begin one. relay_view()
 * puts a header, the stage, a line of actions, the legs and the composer below each other, and
 * rebuilds them from the crew's memory at each drawing. A null relay means that none is shown, and
 * the header has words for that case. Clicks change only the memory or call the functions that run
 * relays, and then ask for a new drawing. What is unfolded or saved is remembered by the leg's
 * index in `relay.legs`.
 */
#include <fmt/format.h>

#include "app/chat/rows.h"
#include "app/crew/crew_files.h"
#include "app/crew/crew_page.h"
#include "app/crew/crew_words.h"
#include "app/crew/relay_run.h"
#include "background/crew/words.h"
#include "background/notes/memories.h"
#include "base/error_words.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using background::CrewRelay, background::LegVerdict, background::RelayLeg, background::RelayMate;
using ui::Element, ui::Theme;
using State = CrewRelay::State;
using std::chrono::milliseconds;

// How many steps and files of a leg are shown until the person asks for all.
constexpr size_t kFewSteps = 4, kFewFiles = 4;

// Finished legs carry their own time, and the current one is added only while the relay runs. Legs
// of 60000 and 30000 ms with 5000 ms on the clock give 95000.
uint64_t time_of(const CrewMemory& crew, const CrewRelay& relay) {
    uint64_t ms = 0;
    for (const RelayLeg& leg : relay.legs) ms += leg.ms;
    if (relay.state == State::running) ms += running_leg_ms(crew);
    return ms;
}

std::string step_text(const CrewMemory::Step& step, const CrewRelay& relay) {
    return tool_step_text(step.name, step.target, relay.cwd);
}

// Header

std::string subtitle_of(const CrewMemory& crew, const CrewRelay* relay) {
    // The cases go from no relay over stopped and done to running, so the lines on `crew.leg` at
    // the end are reached only for a relay that runs.
    if (!relay) return translate("Each teammate runs one leg, then passes the baton.");
    if (relay->state == State::stopped) return relay->reason;
    if (relay->state == State::done) {
        std::string text = background::changed_files_words(relay_changed_files(*relay).size());
        // Goes from the newest leg back and adds the problem of the first one found without a
        // verdict. If there is none, the count of changed files stands alone.
        for (size_t i = relay->legs.size(); i-- > 0;)
            if (const RelayLeg& leg = relay->legs[i]; leg.state == LegVerdict::no_verdict)
                return text + " " + relay->mates[leg.mate].name + ": " + leg.problem;
        return text;
    }
    // A requested stop is told before a wait for the folder, and both before the latest step,
    // since a leg can have steps and be stopping at once.
    if (crew.leg.stop.requested()) return translate("Stopping");
    if (crew.leg.waits_for_folder) return translate("Waiting for another run to finish in this folder");
    return crew.leg.steps.empty() ? translate("Reading the baton") : step_text(crew.leg.steps.back(), *relay);
}

// A relay can be stopped with no step left to name a mate, so `step` is checked before it is used
// for the title.
std::string title_of(const CrewMemory& crew, const CrewRelay* relay) {
    if (!relay) return translate("Give the crew one goal");
    if (relay->state == State::running) return mate_doing_text(*relay);
    if (relay->state == State::done)
        return translate("Finished in {time}", {{"time", crew_duration(time_of(crew, *relay))}});
    if (!relay->step) return translate("Stopped");
    return translate("Stopped at {name}", {{"name", relay->mates[relay->step->mate].name}});
}

Element header(const CrewMemory& crew, Cx& cx, bool compact) {
    const Theme& theme = cx.theme();
    const CrewRelay* relay = crew.shown_relay();
    const std::string title = title_of(crew, relay);
    const float size = compact ? 24 : 34;
    Element block = ui::column()
                        .id("crew-head")
                        .align(ui::Align::center)
                        .gap(compact ? 4 : 8)
                        .padding(28, 0)
                        .child(ui::text(title)
                                   .text_size(size, 1.2f * size)
                                   .weight(ui::Weight::medium)
                                   .colour(theme.text)
                                   .ellipsis())
                        .child(ui::text(background::clip_chars(subtitle_of(crew, relay), 260))
                                   .max_width(640)
                                   .text_size(14, 20)
                                   .colour(theme.text_muted)
                                   .max_lines(3));
    // The title is part of the fade's id, so a new title is faded in under an id of its own, while
    // a changing subtitle keeps the same one.
    return ui::column().rigid().child(ui::fade_in(std::move(block), "crew-head-" + title, 10));
}

// Under the stage

Element actions(MainWindow& window, Cx& cx) {
    // There are three cases: nothing runs, so a folder can be chosen and a stopped leg repeated;
    // another relay than the open one runs, so there is a way to it; or the running relay is on
    // screen, with its title, time and a stop button.
    const Theme& theme = cx.theme();
    const CrewMemory& crew = crew_of(window);
    Element line =
        ui::row().rigid().gap(10).padding(28, 0).centred().text_size(13, 19).colour(theme.text_muted);
    if (!crew.running) {
        // The same conditions as in run_stopped_leg(), so the button isn't offered where a click
        // would do nothing.
        if (crew.open && crew.open->state == State::stopped && crew.open->step)
            line.add(ui::text_button("crew-again", translate("Run this leg again"), true, theme)
                         .on_click(cx.listen(run_stopped_leg)));
        line.add(project_chooser(window, cx));
    } else if (crew.open) {
        line.add(ui::text(translate("Another relay is running")));
        line.add(ui::text_button("crew-back", translate("Show it"), false, theme)
                     .on_click(cx.listen(show_relay_view)));
    } else {
        line.add(ui::text(background::relay_summary(*crew.running).title).max_width(420).ellipsis());
        line.add(ui::text(crew_duration(time_of(crew, *crew.running))).rigid());
        line.add(
            ui::text_button("crew-stop", translate("Stop"), false, theme).on_click(cx.listen(stop_relay)));
    }
    return line;
}

// Legs

// Who ran, and a few words on it; the rest of the leg follows to the right.
Element mate_line(const RelayMate& mate, std::string detail, const Theme& theme) {
    // The left column has a fixed width, so what the callers add as the next child starts at the
    // same place in each leg. The detail is indented by 26, which is the 18 of the colour bar and
    // the gap of 8, to stand under the name.
    return ui::row()
        .width(ui::percent(100))
        .gap(18)
        .rigid()
        .child(
            ui::column()
                .width(118)
                .rigid()
                .child(
                    ui::row()
                        .gap(8)
                        .align(ui::Align::center)
                        .child(ui::row().size(18, 6).rigid().radius(ui::kRound).fill(role_colour(mate.kind)))
                        .child(ui::text(mate.name)
                                   .text_size(14, 21)
                                   .weight(ui::Weight::semibold)
                                   .colour(theme.text)
                                   .ellipsis()))
                .child(ui::text(std::move(detail))
                           .padding(ui::Edges{26, 0, 0, 0})
                           .text_size(12, 17)
                           .colour(theme.text_muted)));
}

Element paragraph(std::string words, ui::Colour colour) {
    return ui::text(std::move(words)).text_size(13.5f, 20).colour(colour);
}

// `relay.step` must be set, as it names the mate; legs() checks that before it calls this.
Element running_leg(MainWindow& window, Cx& cx, const CrewRelay& relay) {
    using Step = CrewMemory::Step;
    const Theme& theme = cx.theme();
    const CrewMemory& crew = crew_of(window);
    Element said = ui::column().fill_rest().gap(5);
    // What the previous mate handed over comes first. For a pass that asks for a fix that is the
    // problem, otherwise the note.
    if (const auto& baton = relay.handoff)
        said.add(paragraph(
            baton->from + ": " + (baton->pass == background::RelayPass::fix ? baton->problem : baton->note),
            theme.text_soft));
    const auto& steps = crew.leg.steps;
    // Of 7 steps the first shown is number 3 counted from 0, which leaves the last 4. The newest
    // are the ones worth seeing while the leg runs.
    const size_t first = crew.all_steps || steps.size() <= kFewSteps ? 0 : steps.size() - kFewSteps;
    for (size_t i = first; i < steps.size(); ++i)
        said.add(ui::text(step_text(steps[i], relay))
                     .text_size(13, 19)
                     .colour(steps[i].state == Step::runs     ? theme.text
                             : steps[i].state == Step::failed ? theme.red
                                                              : theme.text_muted)
                     .ellipsis());
    // The link depends on the number of steps and not on `all_steps`, so it is there for folding
    // the list again too.
    if (steps.size() > kFewSteps)
        said.add(crew_link("crew-tools",
                           crew.all_steps
                               ? translate("Show less")
                               : translate("Show all {n} steps", {{"n", std::to_string(steps.size())}}),
                           theme)
                     .on_click(cx.listen([](MainWindow& in, Cx& now) {
                         crew_of(in).all_steps = !crew_of(in).all_steps;
                         now.notify();
                     })));
    return mate_line(relay.mates[relay.step->mate], crew_duration(running_leg_ms(crew)), theme)
        .id("crew-live")
        .child(std::move(said));
}

Element verdict(const RelayLeg& leg, const Theme& theme) {
    // Indexed by the value of LegVerdict, so the labels must keep the order of that enum.
    constexpr Phrase kLabels[] = {"Passed"_t, "No verdict"_t, "Found a problem"_t, "Failed"_t, "Stopped"_t};
    const bool bad = leg.state == LegVerdict::blocked || leg.state == LegVerdict::failed;
    // Only a fix pass that went through reads "Fixed". One that was blocked or failed keeps its
    // usual label and the red colour.
    const bool fixed = leg.pass == background::RelayPass::fix && leg.state == LegVerdict::passed;
    return ui::text(translate(fixed ? "Fixed"_t : kLabels[static_cast<size_t>(leg.state)]))
        .text_size(12.5f, 21)
        .weight(ui::Weight::medium)
        .colour(bad ? theme.red : theme.text_muted);
}

void add_files(Element& said, const RelayLeg& leg, bool whole, const Theme& theme) {
    // With 6 files and a folded leg 4 are listed and "and 2 more" follows; an unfolded leg lists
    // them all without that line.
    const size_t shown = whole ? leg.files.size() : std::min(leg.files.size(), kFewFiles);
    for (size_t i = 0; i < shown; ++i)
        said.add(ui::text(leg.files[i]).mono().text_size(12.5f, 18).colour(theme.text_soft).ellipsis());
    if (shown < leg.files.size())
        said.add(ui::text(translate("and {n} more", {{"n", std::to_string(leg.files.size() - shown)}}))
                     .text_size(12.5f, 18)
                     .colour(theme.text_muted));
}

void remember_note(MainWindow& window, Cx& cx, size_t index) {
    const CrewRelay* relay = crew_of(window).shown_relay();
    // The click may come after another relay took the place of the one it was drawn for, so the
    // relay is looked up again and the index checked.
    if (!relay || index >= relay->legs.size()) return;
    // The work gets copies of the folder and the note, because the relay can change or go while
    // the database is busy. The task is detached, as nothing here holds on to it.
    cx.run(
          [store = window.store, folder = relay->cwd, note = relay->legs[index].note](const Cancel&) {
              return store->in_database([&](background::Database& database) {
                  return background::add_memory(database, {.scope = "project",
                                                           .folder = folder,
                                                           .category = "note",
                                                           .content = note,
                                                           .tags = {}});
              });
          },
          [index](MainWindow& in, Cx& now, const Result<background::MemoryRecord>& kept) {
              CrewMemory& crew = crew_of(in);
              // Once the index is in `kept_legs`, the next drawing shows "Saved to memory" in
              // place of the link. After a failure the link stays, so the person can try again.
              if (kept)
                  crew.kept_legs.insert(index);
              else
                  crew.error = translated_notice(kept.error());
              now.notify();
          })
        .detach();
}

void add_memory_link(Element& said, MainWindow& window, Cx& cx, const CrewRelay& relay, size_t index) {
    const Theme& theme = cx.theme();
    const RelayLeg& leg = relay.legs[index];
    // Only a keeper's leg that passed and left a note can be saved, and only with memory switched
    // on.
    if (relay.mates[leg.mate].kind != background::RoleKind::keeper || leg.state != LegVerdict::passed ||
        leg.note.empty() || !window.store->flag("memory_enabled"))
        return;
    if (crew_of(window).kept_legs.contains(index))
        said.add(ui::text(translate("Saved to memory")).text_size(12.5f, 18).colour(theme.text_muted));
    else
        said.add(
            crew_link("crew-keep/" + std::to_string(index), translate("Save to project memory"), theme)
                .on_click(cx.listen([index](MainWindow& in, Cx& now) { remember_note(in, now, index); })));
}

// Shows a leg's verdict, problem and note at once, and its full result and tools only when
// unfolded. `index` is the leg's place in `relay.legs` and also its key for unfolding and saving.
Element finished_leg(MainWindow& window, Cx& cx, const CrewRelay& relay, size_t index) {
    const Theme& theme = cx.theme();
    const RelayLeg& leg = relay.legs[index];
    const bool whole = crew_of(window).whole_legs.contains(index);
    std::string detail = crew_duration(leg.ms);
    // Without any counted tokens the line is left out, so that no "0 tokens" is shown.
    if (const uint64_t tokens = leg.tokens_in + leg.tokens_out; tokens > 0)
        detail += "\n" + translate("{n} tokens", {{"n", compact_count(tokens)}});
    Element said = ui::column().fill_rest().gap(5).child(verdict(leg, theme));
    if (!leg.problem.empty()) said.add(paragraph(leg.problem, theme.text));
    // A note that only repeats the problem isn't shown twice.
    if (!leg.note.empty() && leg.note != leg.problem) said.add(paragraph(leg.note, theme.text));
    // Files are listed only for roles that may write.
    if (background::role_of(relay.mates[leg.mate].kind).writes) add_files(said, leg, whole, theme);
    if (whole) {
        if (!leg.result.empty())
            said.add(
                markdown_text(window, cx, leg.result, "crew-result-" + std::to_string(index), relay.cwd));
        for (const background::RunToolStep& tool : leg.tools)
            said.add(ui::text(tool_step_text(tool.name, tool.detail, relay.cwd))
                         .text_size(13, 19)
                         .colour(tool.ok ? theme.text_muted : theme.red)
                         .ellipsis());
    }
    // With neither a result nor tools there is nothing to unfold, so there is no link.
    if (!leg.result.empty() || !leg.tools.empty())
        said.add(crew_link("crew-leg/" + std::to_string(index),
                           translate(whole ? "Show less"_t : "Show full result"_t), theme)
                     .on_click(cx.listen([index](MainWindow& in, Cx& now) {
                         auto& open = crew_of(in).whole_legs;
                         // erase() returns 0 when the leg wasn't unfolded, and only then is it
                         // added; so each click switches to the other state.
                         if (!open.erase(index)) open.insert(index);
                         now.notify();
                     })));
    add_memory_link(said, window, cx, relay, index);
    return mate_line(relay.mates[leg.mate], std::move(detail), theme).child(std::move(said));
}

Element goal_and_tokens(const CrewRelay& relay, const Theme& theme) {
    uint64_t in = 0, out = 0;
    // Input and output are summed apart here, while finished_leg() shows them as one number.
    for (const RelayLeg& leg : relay.legs) in += leg.tokens_in, out += leg.tokens_out;
    Element end = ui::column()
                      .rigid()
                      .gap(6)
                      .padding(ui::Edges{0, 14, 0, 0})
                      .border(ui::Edges{0, 1, 0, 0}, theme.tint_faint)
                      .child(paragraph(relay.goal, theme.text_muted));
    if (in + out > 0)
        end.add(ui::text(translate("{input} tokens in, {output} out",
                                   {{"input", compact_count(in)}, {"output", compact_count(out)}}))
                    .text_size(12, 17)
                    .colour(theme.text_faint));
    return end;
}

Element legs(MainWindow& window, Cx& cx, const CrewRelay& relay) {
    CrewMemory& crew = crew_of(window);
    Element list = ui::column()
                       .width(ui::percent(100))
                       .max_width(720)
                       .rigid()
                       .gap(20)
                       .padding(ui::Edges{28, 12, 28, 44});
    // The running leg stands on top and the finished ones follow from newest to oldest, so the
    // latest is seen without scrolling.
    if (relay.state == State::running && relay.step) list.add(running_leg(window, cx, relay));
    // The test comes before the decrement: 3 legs give 2, 1, 0, and with none the loop doesn't
    // start. A plain `i >= 0` would always hold for an unsigned index.
    for (size_t i = relay.legs.size(); i-- > 0;) list.add(finished_leg(window, cx, relay, i));
    // The goal and the totals close the list only when the relay no longer runs, as the sums cover
    // finished legs alone.
    if (relay.state != State::running) list.add(goal_and_tokens(relay, cx.theme()));
    return ui::column()
        .id("crew-legs")
        .fill_rest()
        .align(ui::Align::center)
        .scroll_y(crew.legs)
        .child(std::move(list));
}

}  // namespace

// With a relay the legs fill the rest of the page; without one, empty rows above and below take up
// the free height and keep the content away from the edges.
Element relay_view(MainWindow& window, Cx& cx, CrewRoom room) {
    const CrewMemory& crew = crew_of(window);
    const CrewRelay* relay = crew.shown_relay();
    // A shown relay needs the height for its legs, so the page is compact then even in a large
    // room. A room of 800 by 600 is compact as well, for its height.
    const bool compact = relay || room.width < 700 || room.height < 640;
    // Keeps the times in the header and the legs moving, and does nothing when no relay runs.
    tick_while_running(window, cx);
    Element page = ui::column().fill_rest();
    if (!relay) page.add(ui::row().grow());
    page.add(header(crew, cx, compact).margin(ui::Edges{0, compact ? 10.f : 0, 0, compact ? 8.f : 26}));
    page.add(crew_stage(window, cx, room));
    page.add(actions(window, cx).margin(ui::Edges{0, compact ? 8.f : 18, 0, compact ? 8.f : 18}));
    page.add(relay ? legs(window, cx, *relay) : ui::row().grow(1.6f));
    // The last argument is true when a relay runs and no other is open in front of it, the same
    // case in which actions() offers to stop it.
    page.add(crew_composer(window, cx, {}, crew.running && !crew.open));
    return page;
}

}  // namespace zelk::app

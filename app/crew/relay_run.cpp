/*
 * Runs a relay leg by leg and keeps the crew's memory in step with it. start_relay() checks the
 * goal and builds the relay, start_relay_leg() works on one leg beside the UI thread, and
 * take_leg() receives the outcome and starts the next leg or ends the relay. Changes to the memory
 * are made on the UI thread; the leg's thread posts them there. The leg's number tells late news
 * of an earlier leg from that of the current one. A relay is in `running` while it runs, and in
 * `open` when it is shown without running here.
 */
#include "app/crew/relay_run.h"

#include <fmt/format.h>

#include <algorithm>

#include "app/crew/crew_chat.h"
#include "app/crew/crew_files.h"
#include "app/state/app_state.h"
#include "app/state/desktop.h"
#include "background/crew/relay_leg.h"
#include "base/contains.h"
#include "base/files/file.h"
#include "base/sync/deadline.h"
#include "base/text/characters.h"
#include "base/text/interface_language.h"
#include "engine/sessions/working_folders.h"

namespace zelk::app {
namespace {

using background::CrewRelay, background::CrewTeammate, background::RelayLeg, background::RelayMate;
using State = CrewRelay::State;

constexpr size_t kMostGoal = 4000;  // characters

// A character goes into the relay without a role text; its personality is passed on in `extra` as
// for the others.
RelayMate mate_of(const CrewTeammate& teammate) {
    return {.id = teammate.id,
            .name = teammate.name,
            .kind = role_kind(teammate),
            .role = is_character(teammate) ? "" : teammate.role,
            .extra = teammate.personality,
            .model = teammate.model};
}

// The job holds its own copy, since the relay goes on changing while the file is written.
void save(MainWindow& window, Cx& cx, const CrewRelay& relay) {
    save_crew(window, cx, [relay] { return background::save_relay(relay); });
}

void take_activity(CrewMemory::Leg& leg, const background::ToolActivity& activity) {
    using Step = CrewMemory::Step;
    std::erase_if(leg.steps, [](const Step& step) { return step.name.empty(); });  // it waits no longer
    if (!activity.ended)
        return leg.steps.push_back({activity.call_id, activity.name, activity.target, Step::runs});
    // Searched from the newest back and only among running steps, so a call id that occurs twice
    // ends the later one. An end without a matching start changes nothing.
    const auto step = std::find_if(leg.steps.rbegin(), leg.steps.rend(), [&](const Step& one) {
        return one.call_id == activity.call_id && one.state == Step::runs;
    });
    if (step != leg.steps.rend()) step->state = activity.completed ? Step::done : Step::failed;
}

void end_relay(MainWindow& window, Cx& cx, CrewRelay relay) {
    CrewMemory& crew = crew_of(window);
    save(window, cx, relay);
    list_relay(crew, relay);
    if (relay.state == State::done && window.store->flag("sound")) play_completion_sound();
    if (auto ending = background::relay_ending(relay)) crew.notices.push_back(*std::move(ending));
    // If another relay is open on screen it stays there, and this one is only listed and
    // announced.
    if (!crew.open) {
        crew.open = std::move(relay);
        turn_stage(crew, true);
    }
    tell_next_notice(window, cx);
    cx.notify();
}

void take_leg(MainWindow& window, Cx& cx, size_t number, RelayLeg leg) {
    CrewMemory& crew = crew_of(window);
    // An outcome counts only for the leg that is current, and only while a relay runs.
    if (!crew.running || crew.leg.number != number) return;
    // Taken out of `running` first: start_relay_leg() puts the relay back for the next leg, and
    // end_relay() leaves the place empty.
    CrewRelay relay = *std::exchange(crew.running, std::nullopt);
    crew.leg.steps.clear();
    // A stop that was asked for outweighs whatever verdict the leg came back with.
    if (crew.leg.stop.requested()) leg.state = background::LegVerdict::stopped;
    apply_leg(relay, std::move(leg));
    const RelayLeg& last = relay.legs.back();
    if (std::string words = background::leg_report(last); !words.empty()) {
        auto message = background::new_crew_message(relay.mates[last.mate].id, std::move(words));
        message.about = relay.id;
        record_crew_message(window, cx, std::move(message));
    }
    if (relay.state == State::running)
        start_relay_leg(window, cx, std::move(relay));
    else
        end_relay(window, cx, std::move(relay));
}

}  // namespace

std::string usual_model(const MainWindow& window) {
    const ConfigOption* model = find_option(shown_options(window.app), "model");
    return model ? model->current_value : std::string();
}

uint64_t running_leg_ms(const CrewMemory& crew) {
    if (!crew.running) return 0;
    const auto time =
        std::chrono::duration_cast<std::chrono::milliseconds>(CrewMemory::Clock::now() - crew.leg.began);
    // A negative span would turn into a huge unsigned number, so it counts as 0.
    return static_cast<uint64_t>(std::max<int64_t>(time.count(), 0));
}

void tick_while_running(MainWindow& window, Cx& cx) {
    if (!crew_of(window).running) return;
    struct Ticking {
        ui::Task next;
    };
    // Pages call this each time they are built, but one timer at a time is enough. When it fires
    // it clears itself and asks for a new drawing, which sets the next one.
    if (auto& ticking = cx.state<Ticking>("crew-page"); !ticking.next)
        ticking.next = cx.after(std::chrono::seconds(1), [](MainWindow&, Cx& now) {
            now.state<Ticking>("crew-page").next = {};
            now.notify();
        });
}

void start_relay_leg(MainWindow& window, Cx& cx, CrewRelay relay) {
    CrewMemory& crew = crew_of(window);
    save(window, cx, relay);
    // Leg 5 follows leg 4, and news still on its way from leg 4 no longer matches and is dropped.
    const size_t number = crew.leg.number + 1;
    crew.leg = {.number = number, .stop = {}, .began = CrewMemory::Clock::now()};
    crew.all_steps = false;
    list_relay(crew, relay);

    // What the leg's own thread tells. It counts as long as this leg runs.
    auto tell = [self = cx.weak(), number](std::function<void(CrewMemory::Leg&)> change) {
        ui::post([self, number, change = std::move(change)] {
            self.update([&](MainWindow& in, Cx& now) {
                if (crew_of(in).leg.number != number || !crew_of(in).running) return;
                change(crew_of(in).leg);
                now.notify();
            });
        });
    };
    crew.leg.work = cx.run(
        [relay, tell, stop = crew.leg.stop, model = usual_model(window),
         store = window.store](const Cancel& end) {
            // When the task itself is cancelled, that is passed on to the leg's own stop, so
            // run_relay_leg() has a single thing to watch.
            const Cancel::Callback with_window(end, [stop] { stop.request(); });
            const sessions::BusyFolder busy(relay.cwd, {});  // nobody may remove a worktree under them
            return run_relay_leg(
                relay, model, *store, background::FolderClaims::of_process(), stop,
                {.waits_for_folder =
                     [&](bool waits) {
                         tell([waits](CrewMemory::Leg& leg) { leg.waits_for_folder = waits; });
                     },
                 .activity =
                     [&](const background::ToolActivity& activity) {
                         tell([activity](CrewMemory::Leg& leg) { take_activity(leg, activity); });
                     }});
        },
        [number](MainWindow& in, Cx& now, RelayLeg leg) { take_leg(in, now, number, std::move(leg)); });
    // Moved only now: the work above has taken its copy, and before that the relay was still
    // needed for saving and listing.
    crew.running = std::move(relay);
    turn_stage(crew, true);
    cx.notify();
}

bool start_relay(MainWindow& window, Cx& cx, std::string_view goal, std::vector<std::string> files,
                 const std::string& source) {
    CrewMemory& crew = crew_of(window);
    auto refuse = [&](std::string why) {
        crew.error = std::move(why);
        cx.notify();
        return false;
    };
    // A goal of 4100 characters is refused as 100 too long. Nothing of the relay shown so far has
    // been touched at this point.
    if (const size_t length = count_characters(goal); length > kMostGoal)
        return refuse(
            translate("The goal is {n} characters too long. Put the details in a file and attach it.",
                      {{"n", std::to_string(length - kMostGoal)}}));
    const std::string& folder = crew.files.choices.project;
    if (folder.empty() || !is_folder(folder)) return refuse(translate("Choose the project folder first."));
    close_teammate_editor(window, cx);

    CrewRelay relay{.goal = std::string(goal), .cwd = folder, .attached = files};
    for (const CrewTeammate& teammate : crew.files.roster)
        if (contains(crew.files.lineup, teammate.id)) relay.mates.push_back(mate_of(teammate));
    if (relay.mates.empty()) return false;
    // Mates run in the order of their kinds; the stable sort keeps those of one kind in the
    // roster's order.
    std::ranges::stable_sort(relay.mates, {}, &RelayMate::kind);
    relay.created_ms = static_cast<uint64_t>(wall_ms());
    relay.id = fmt::format("relay-{}", relay.created_ms);
    relay.step = background::RelayStep{};
    // The first mate has the current step and the others wait: with three mates `ahead` holds 1
    // and 2.
    for (size_t mate = 1; mate < relay.mates.size(); ++mate) relay.ahead.push_back({mate, {}});

    crew.error.clear();
    crew.open.reset();
    crew.whole_legs.clear();
    crew.kept_legs.clear();
    auto message = background::new_crew_message(std::nullopt, relay.goal);
    message.files = std::move(files);
    if (!source.empty()) message.reply_to = source;
    message.about = relay.id;
    // The goal goes into the chat before the leg starts, so that reports of the mates come after
    // it.
    record_crew_message(window, cx, std::move(message));
    start_relay_leg(window, cx, std::move(relay));
    return true;
}

void stop_relay(MainWindow& window, Cx& cx) {
    if (crew_of(window).running) crew_of(window).leg.stop.request();
    cx.notify();
}

void run_stopped_leg(MainWindow& window, Cx& cx) {
    CrewMemory& crew = crew_of(window);
    // The stopped step must still be there, as it is what runs again. The legs that ended before
    // it are kept.
    if (crew.running || !crew.open || crew.open->state != State::stopped || !crew.open->step) return;
    // Emptying `open` matters: an open relay beside a running one is treated as a different one.
    CrewRelay relay = *std::exchange(crew.open, std::nullopt);
    relay.state = State::running;
    relay.reason.clear();
    relay.interrupted = false;
    start_relay_leg(window, cx, std::move(relay));
}

void show_relay_view(MainWindow& window, Cx& cx) {
    CrewMemory& crew = crew_of(window);
    crew.relay_view = true;
    crew.open.reset();
    crew.error.clear();
    crew.whole_legs.clear();
    crew.kept_legs.clear();
    turn_stage(crew, false);
    window.app.focus_composer = true;
    refresh_focused_teammate(window);
    cx.notify();
}

void open_relay(MainWindow& window, Cx& cx, const std::string& id) {
    close_teammate_editor(window, cx);
    show_relay_view(window, cx);
    CrewMemory& crew = crew_of(window);
    if (crew.running && crew.running->id == id) return;
    // After what is being saved: it may be this one.
    crew.queue.add(cx, [id]() -> CrewFileQueue::Then {
        // Back on the UI thread the person may have left the relay view or opened something else,
        // and then the loaded relay is dropped.
        return [id, relay = background::load_relay(id)](MainWindow& in, Cx& now) {
            CrewMemory& then = crew_of(in);
            if (!then.relay_view || then.open) return;
            if (relay && relay->state == State::running)  // in another window
                then.error = translate("Another relay is running");
            else if (relay)
                then.open = relay;
            else
                then.error = translate("This relay can't be opened. Its file is missing or damaged.");
            turn_stage(then, false);
            now.notify();
        };
    });
}

void list_relay(CrewMemory& crew, const CrewRelay& relay) {
    // A relay that is already listed is updated where it stands; a new one goes to the front.
    const auto known = std::ranges::find(crew.relays, relay.id, &background::RelaySummary::id);
    if (known != crew.relays.end())
        *known = relay_summary(relay);
    else
        crew.relays.insert(crew.relays.begin(), relay_summary(relay));
}

}  // namespace zelk::app

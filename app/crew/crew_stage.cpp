/*
 * Draws the crew as a row of figures on a track, with Zelk at the right end and a baton that
 * travels between places. On each draw, measure() turns the room and the crew's state into a
 * Stage, and the other functions place their elements from it, so that figures, labels, track and
 * baton agree. The baton's way is kept as two places, focus_before and focus, and the time it set
 * off; while it travels, measure() asks for further frames. The same row serves two purposes: with
 * a relay shown it tells how that went, without one it lets the person choose the line-up.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "app/characters/sprite.h"
#include "app/crew/crew_files.h"
#include "app/crew/crew_page.h"
#include "app/crew/relay_run.h"
#include "base/contains.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"

// Where the crew stands in a row, and the baton goes from hand to hand.
namespace zelk::app {
namespace {

using background::CrewRelay, background::CrewTeammate, background::RelayLeg;
using ui::Element, ui::Theme;

constexpr float kRoomForWords = 104;  // under each name: else it stands alone

// The measures of one draw. It holds a reference to the crew and a pointer to its relay, so it
// must not be kept beyond that.
struct Stage {
    const CrewMemory& crew;
    const CrewRelay* relay;
    size_t count;  // of teammates; Zelk's place is the last
    // Slot is the width of a place, figure the full size of one; floor and track are heights
    // measured from the top of the box.
    float slot, figure, floor, track;
    float moved = 1, eased = 1;  // how far the baton is on its way
    // The middle of a place: with slots of 100, place 2 is at 250.
    float x(size_t place) const { return (static_cast<float>(place) + 0.5f) * slot; }
    // From place 0 to place 2, half eased with slots of 100, the baton is at 50 + 200 * 0.5 = 150.
    // It works to the left as well, when a relay goes back.
    float runner() const { return x(crew.focus_before) + (x(crew.focus) - x(crew.focus_before)) * eased; }
};

Stage measure(const CrewMemory& crew, Cx& cx, CrewRoom room) {
    constexpr float kSeconds = 0.26f;
    const size_t count = crew.files.roster.size();
    // The extra place is Zelk's, which also keeps the divisor above zero for an empty roster. A
    // width of 804 and five teammates give 780 / 6 = 130. Below 66 the places stop shrinking and
    // the row scrolls.
    const float slot = std::clamp((room.width - 24) / static_cast<float>(count + 1), 66.f, 156.f);
    // Bound by the place, a fixed limit and the height of the room: a slot of 130 and a height of
    // 400 give the least of 150.8, 148 and 108.
    const float figure = std::min({1.16f * slot, 148.f, std::max(0.27f * room.height, 76.f)});
    const float floor = 14 + 0.9f * figure;
    Stage stage{crew, crew.shown_relay(), count, slot, figure, floor, floor + 9};
    // Without motion, or before the baton has ever moved, the defaults of 1 put it straight at its
    // goal.
    if (crew.focus_moved && cx.motion()) {
        const std::chrono::duration<float> since = CrewMemory::Clock::now() - *crew.focus_moved;
        stage.moved = std::min(since.count() / kSeconds, 1.f);
        stage.eased = ui::ease_out_cubic(stage.moved);
        // Asks for another frame until the way is done, then stops, so a resting stage doesn't
        // keep redrawing.
        if (stage.moved < 1) cx.next_frame();
    }
    return stage;
}

// A relay has its own list of mates, so changing the line-up later doesn't change who stands out
// in a relay that is shown.
bool runs(const Stage& stage, const CrewTeammate& teammate) {
    return stage.relay ? contains(stage.relay->mates, teammate.id, &background::RelayMate::id)
                       : contains(stage.crew.files.lineup, teammate.id);
}

// Lays a pale bar from the first runner to Zelk, then colours the stretches behind the baton. The
// path follows the roster's order, and those who don't run are passed over.
void add_track(Element& box, const Stage& stage, const Theme& theme) {
    const auto& roster = stage.crew.files.roster;
    std::vector<size_t> path;
    for (size_t i = 0; i < roster.size(); ++i)
        if (runs(stage, roster[i])) path.push_back(i);
    // Zelk's place is always the end, so path[0] exists even if nobody runs.
    path.push_back(stage.count);
    auto bar = [&](float left, float width, ui::Colour colour) {
        box.add(ui::row()
                    .absolute(left, stage.track)
                    .size(std::max(width, 0.f), 4)
                    .radius(ui::kRound)
                    .fill(colour));
    };
    bar(stage.x(path[0]), stage.x(stage.count) - stage.x(path[0]), theme.tint_soft);
    if (!stage.relay) return;
    // Stretches that start left of the focus are coloured. When the baton goes back, those beyond
    // the new focus lose their colour at once.
    for (size_t i = 0; i + 1 < path.size() && path[i] < stage.crew.focus; ++i) {
        const float start = stage.x(path[i]);
        float length = stage.x(path[i + 1]) - start;
        // These stretches belong to the present move and grow with the baton. From 0 to 2 with
        // slots of 100 and the baton at 180, the stretch from 50 to 150 is full and the one from
        // 150 to 250 has 30.
        if (path[i] >= stage.crew.focus_before)
            length *= std::clamp((stage.runner() - start) / length, 0.f, 1.f);
        bar(start, length, role_colour(role_kind(roster[path[i]])));
    }
}

// The words under a name, by precedence: running now, then the verdict of the latest leg, then the
// role.
std::string status_of(const Stage& stage, const CrewTeammate& teammate, bool working) {
    if (working) return translate("Running");
    if (stage.relay)
        for (size_t i = stage.relay->legs.size(); i-- > 0;) {
            // Searched from the end, since a teammate may have several legs: a Critic who first
            // blocked and then passed shows "Passed".
            const RelayLeg& leg = stage.relay->legs[i];
            if (stage.relay->mates[leg.mate].id != teammate.id) continue;
            // Indexed by the leg's state, so the order must stay that of the enum, and a new state
            // needs its words here.
            constexpr Phrase kVerdicts[] = {"Passed"_t, "No verdict"_t, "Found a problem"_t, "Failed"_t,
                                            "Stopped"_t};
            return translate(kVerdicts[static_cast<size_t>(leg.state)]);
        }
    // A character's line comes from its role. Otherwise the text is the teammate's own, and is
    // translated if it is a known phrase.
    return is_character(teammate) ? translate(background::role_of(role_kind(teammate)).line)
                                  : translate_if_known(teammate.role);
}

// Without a relay a click changes the line-up. With one it folds or unfolds details: all steps for
// whoever is running now, else the teammate's latest leg.
void click_figure(MainWindow& window, Cx& cx, const std::string& id) {
    CrewMemory& crew = crew_of(window);
    const CrewRelay* relay = crew.shown_relay();
    if (!relay) return toggle_in_lineup(window, cx, id);
    if (!crew.open && relay->step && relay->mates[relay->step->mate].id == id) {
        crew.all_steps = !crew.all_steps;
    } else {
        for (size_t i = relay->legs.size(); i-- > 0;) {
            if (relay->mates[relay->legs[i].mate].id != id) continue;
            // erase returns 0 if the leg wasn't in the set, so a click takes it out or puts it in.
            if (!crew.whole_legs.erase(i)) crew.whole_legs.insert(i);
            break;
        }
    }
    cx.notify();
}

// As wide as the place and starting at its left edge, which centres it under the figure.
Element label(const Stage& stage, size_t place, Element name, std::string under, const Theme& theme) {
    return ui::column()
        .absolute(static_cast<float>(place) * stage.slot, stage.track + 13)
        .width(stage.slot)
        .align(ui::Align::center)
        .child(std::move(name).max_width(stage.slot))
        .when(stage.slot >= kRoomForWords, [&] {
            return ui::text({.text = std::move(under), .align = ui::Align::center})
                .max_width(stage.slot)
                .padding(4, 0)
                .text_size(11.5f, 16)
                .colour(theme.text_muted)
                .max_lines(2);
        });
}

void add_teammate(Element& box, MainWindow& window, Cx& cx, const Stage& stage, size_t place) {
    const Theme& theme = cx.theme();
    const CrewTeammate& teammate = stage.crew.files.roster[place];
    const bool in_line = runs(stage, teammate);
    // With a past relay open nobody is shown at work, even if another one runs meanwhile.
    const bool working = place == stage.crew.focus && stage.crew.running && !stage.crew.open;
    // How far a teammate is in the light: it goes up for the one who gets the baton as it goes
    // down for the one who gave it. The focus is checked first, so a baton that stays where it is
    // leaves its holder fully lit.
    float light = 0;
    if (stage.relay && place == stage.crew.focus)
        light = stage.eased;
    else if (stage.relay && place == stage.crew.focus_before)
        light = 1 - stage.eased;
    const float size = (0.9f + 0.1f * light) * stage.figure;
    Element figure =
        ui::row()
            .id("run-" + teammate.id)
            .absolute(stage.x(place) - size / 2, stage.floor - 0.88f * size + 7 * light)
            .opacity(in_line ? 1 : 0.3f)
            .cursor(ui::Cursor::hand)
            .on_click(cx.listen([id = teammate.id](MainWindow& in, Cx& now) { click_figure(in, now, id); }))
            .child(teammate_figure(window, cx, teammate, working ? FigurePose::working : FigurePose::idle,
                                   "crew-" + teammate.id, size));
    // The brighter look on hover promises that a click brings the teammate in, which holds just
    // while no relay is shown.
    if (!in_line && !stage.relay) figure = std::move(figure).hover({.opacity = 0.65f});
    box.add(std::move(figure));
    Element name = ui::text(teammate.name)
                       .id("name-" + teammate.id)
                       .height(22)
                       .padding(7, 1)
                       .radius(7)
                       .text_size(13, 20)
                       .weight(ui::Weight::semibold)
                       .colour(in_line ? theme.text : theme.text_muted)
                       .hover({.fill = theme.tint_soft})
                       .cursor(ui::Cursor::hand)
                       .ellipsis()
                       .on_click(cx.listen([id = teammate.id](MainWindow& in, Cx& now) {
                           open_teammate_editor(in, now, id);
                       }));
    box.add(label(stage, place, std::move(name), status_of(stage, teammate, working), theme));
}

void add_zelk(Element& box, MainWindow& window, Cx& cx, const Stage& stage) {
    const Theme& theme = cx.theme();
    const bool done = stage.relay && stage.relay->state == CrewRelay::State::done;
    const float size = (done ? 1 : 0.9f) * stage.figure;
    // With the flag off the figure is left out, but the place and its label stay.
    if (window.store->flag("crew_pets"))
        box.add(
            sprite({.id = "crew-zelk", .name = done ? "zelk-happy" : "zelk-idle", .then = {}, .size = size},
                   cx)
                .id("crew-zelk")  // scrolled to
                .absolute(stage.x(stage.count) - size / 2, stage.floor - 0.88f * size));
    box.add(label(stage, stage.count,
                  ui::text(as_written("Zelk"))
                      .height(22)
                      .padding(0, 1)
                      .text_size(13, 20)
                      .weight(ui::Weight::semibold)
                      .colour(theme.text),
                  translate("Brings you the result"), theme));
}

// Changes colour halfway, when it passes from one hand to the other. At Zelk's place there is no
// role, so it takes the text colour.
Element baton(const Stage& stage, const Theme& theme) {
    const size_t holder = stage.moved < 0.5f ? stage.crew.focus_before : stage.crew.focus;
    const auto& roster = stage.crew.files.roster;
    return ui::row()
        .id("crew-baton")
        .absolute(stage.runner() - 15,
                  stage.track - 3 - 16 * std::sin(std::numbers::pi_v<float> * stage.moved))
        .size(30, 10)
        .radius(ui::kRound)
        .fill(holder < roster.size() ? role_colour(role_kind(roster[holder])) : theme.text);
}

}  // namespace

Element crew_stage(MainWindow& window, Cx& cx, CrewRoom room) {
    const Theme& theme = cx.theme();
    const Stage stage = measure(crew_of(window), cx, room);
    // Must hold what label() draws: 13 of space, 22 for the name and two lines of 16 make 67;
    // without the words, 35.
    const float labels = stage.slot >= kRoomForWords ? 70 : 38;
    Element box =
        ui::row().size(static_cast<float>(stage.count + 1) * stage.slot, stage.track + labels).rigid();
    add_track(box, stage, theme);
    for (size_t i = 0; i < stage.count; ++i) add_teammate(box, window, cx, stage, i);
    add_zelk(box, window, cx, stage);
    box.add(baton(stage, theme));
    // Too many places for the width start at the left, so that scrolling reaches the first one;
    // centred, it could be cut off. In 400, six teammates need 7 * 66 = 462.
    const bool fits = static_cast<float>(stage.count + 1) * stage.slot <= room.width;
    return ui::row()
        .id("crew-stage")
        .rigid()
        .width(ui::percent(100))
        .padding(fits ? 0 : 6, 0)  // figures are a little wider than their places
        .justify(fits ? ui::Justify::center : ui::Justify::start)
        .scroll_x(stage.crew.stage)
        .child(std::move(box));
}

}  // namespace zelk::app

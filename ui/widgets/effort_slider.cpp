/*
 * Builds a slider as a header with the chosen level's name above a track with ticks, a thumb and a
 * glow. Each call makes the elements anew from the caller's value and a SliderState kept under the
 * slider's id; the pointer handlers write to that state and ask for a redraw, so the next call
 * shows the change. A press and the drag after it go through follow(), the release through
 * settle(), and only then does the owner hear of the value. Painting feeds back too: it stores the
 * track's box, which the handlers need to turn a pointer position into a level.
 */
#include "ui/widgets/effort_slider.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <memory>
#include <numbers>
#include <optional>

#include "base/text/cut.h"
#include "base/text/letters.h"
#include "ui/paint/canvas.h"
#include "ui/widgets/motion.h"

namespace zelk::ui {
namespace {

using Clock = std::chrono::steady_clock;

constexpr float kHeight = 16, kEnd = 6;  // of the track, and how far its first level is from the edge
constexpr float kSettles = 0.28f, kPulses = 0.72f;  // seconds

// Callers pass as `never` a time at which their movement is over, so an unset start looks like one
// that has finished.
float since(const std::optional<Clock::time_point>& start, float never) {
    return start ? std::chrono::duration<float>(Clock::now() - *start).count() : never;
}
float unit(float x) { return std::clamp(x, 0.f, 1.f); }
float smooth(float x) { return x * x * (3 - 2 * x); }
// The same seed gives the same value between 0 and 1, so a dot keeps its character from frame to
// frame without being stored.
float noise(float seed) {
    float x = std::sin(seed * 12.9898f) * 43758.547f;
    return x - std::floor(x);
}

// The three numbers are opacities that `ink` is faded to, for ticks and track.
struct Colours {
    Colour ink, energy, spark;
    float marked_tick, tick, track;
};
Colours colours(bool dark) {
    if (dark) return {kWhite, rgb(0x54FB86), rgb(0xFFFFFF), 0.44f, 0.24f, 0.08f};
    return {kBlack, rgb(0x19F362), rgb(0xC9BDFF), 0.42f, 0.22f, 0.075f};
}

// `pending` and `drag` are set together by follow() and cleared together by settle(). While they
// are set they outrank the owner's value.
struct SliderState {
    std::optional<int> pending;
    std::optional<float> drag;  // in levels
    // When the spring set off, when the pointer last reached the highest level, and since when
    // that level glows.
    std::optional<Clock::time_point> settling, pulse, top;
    int changes = 0;
    float from = 0, to = 0, direction = 1;
    bool dragging = false, fresh = true;
    // Where the track was last painted; pointer positions are measured against it.
    Box track;

    // The pointer holds the thumb there, perhaps between two levels. `before`: what was chosen until now.
    void follow(float at, int last, int before) {
        // The thumb stays exactly under the pointer while the choice snaps: at 1.4 the thumb
        // stands at 1.4 and level 1 is pending.
        const int index = static_cast<int>(std::lround(at));
        drag = at;
        pending = index;
        // Movement within one level ends here, so the name doesn't roll again and the pulse
        // doesn't restart.
        if (index == before) return;
        ++changes;
        direction = index > before ? 1.f : -1.f;
        if (index == last && last > 0)
            pulse = top = Clock::now();
        else
            top.reset();
    }
    // The thumb goes to the level that it was let go at.
    void settle(int target, int last) {
        // Must be read before `drag` is cleared: let go at 2.3 with target 2, the spring runs from
        // 2.3 to 2.
        from = drag.value_or(static_cast<float>(target));
        to = static_cast<float>(target);
        settling = Clock::now();
        drag.reset();
        pending.reset();
        // A glow that began during the drag keeps its start, otherwise the trail would grow a
        // second time at the release.
        if (last == 0 || target != last)
            top.reset();
        else if (!top)
            top = Clock::now();
    }
    // Where the thumb stands, in levels: a spring that comes to rest.
    float level(int selected, int last) const {
        if (drag) return std::clamp(*drag, 0.f, static_cast<float>(last));
        const float settled = since(settling, kSettles), t = settled / kSettles;
        // From here on the owner's value decides, so if it didn't take the new level, the thumb
        // returns to the old one.
        if (settled >= kSettles) return static_cast<float>(selected);
        // At t = 0 this is `from`. Near t = 0.26 it overshoots by about 11% of the way, and at t =
        // 1 it is within 0.1% of `to`, so the change to the fixed value above doesn't show.
        return from + (to - from) * (1 - std::exp(-7.5f * t) * std::cos(9.5f * t));
    }
};

// What glows behind the thumb while the highest level is chosen: a trail, sparks on a grid of 3 pixels, and a
// flare as it is reached.
struct Energy {
    Box box;
    float thumb;       // its centre, from the left of the box
    float time;        // since the level was chosen
    float pulse = -1;  // since the pointer reached it; negative: over
    Colours colours;

    void paint(Canvas& canvas) const {
        // The glow ends 6 pixels left of the thumb's centre, half the width of a thumb at rest.
        float reach = thumb - 6;
        if (box.width <= 1 || box.height <= 1 || reach <= 2) return;
        float grown = ease_out_cubic(std::min(time / 0.45f, 1.f));
        trail(canvas, reach, grown);
        sparks(canvas, reach, grown);
        if (pulse >= 0 && pulse < 0.38f) flare(canvas);
    }

private:
    void trail(Canvas& canvas, float reach, float grown) const {
        // Eight strips side by side cover 78% of the box once grown: 19.5 pixels each in a box of
        // 200.
        float segment = 0.78f * box.width * grown / 8, fade = smooth(std::min(grown / 0.35f, 1.f));
        for (int k = 1; k <= 8; ++k) {
            // Falls with the square of the distance: at full fade the strip next to the thumb gets
            // 0.22, the seventh about 0.014.
            float weight = 0.22f * fade * std::pow(static_cast<float>(9 - k) / 8, 2.f);
            if (weight <= 0.005f) continue;
            float left = std::max(reach - static_cast<float>(k) * segment, 0.f);
            canvas.fill({box.x + left, box.y, segment + 1, box.height}, colours.energy.faded(weight));
        }
    }

    void sparks(Canvas& canvas, float reach, float grown) const {
        // A box of 200 by 16 gives 65 columns and 4 rows. The first dot then starts at 3.3 and
        // 2.8, which centres the grid; 0.7 is half a dot.
        int columns = static_cast<int>((box.width - 4) / 3), rows = static_cast<int>((box.height - 4) / 3);
        float left = (box.width - static_cast<float>(columns - 1) * 3) / 2 - 0.7f;
        float top = (box.height - static_cast<float>(rows - 1) * 3) / 2 - 0.7f;
        // Two waves run from the thumb to the left, in the units of `way` below. They wrap at 1.3
        // rather than 1, so each has left the visible part before it starts again.
        float front = std::fmod(0.48f * time, 1.3f), second = std::fmod(0.48f * time + 0.62f, 1.3f);
        float strike = pulse >= 0 ? std::exp(-4 * pulse) : 0, entered = smooth(unit((grown - 0.45f) / 0.55f));
        for (int j = 0; j < columns; ++j) {
            // 0 at the glow's right end, 1 where the trail ends; dots outside of that are skipped.
            float x = left + 3 * static_cast<float>(j), way = (reach - x - 0.7f) / (0.78f * box.width);
            if (way < 0 || way > 1) continue;
            auto hill = [way](float at) { return std::exp(-(way - at) * (way - at) / 0.004608f); };
            float wave = (1 - 0.35f * way) * std::min(hill(front) + hill(second), 1.f) * entered;
            // The share of dots that exist here: without wave or strike 0.88 beside the thumb,
            // down to 0.10 at the far end.
            float density = 0.28f * wave + 0.88f - 0.78f * std::pow(way, 0.85f) + 0.65f * strike;
            float edge = 1 - 0.6f * smooth(unit((way - 0.8f) / 0.2f));
            Colour colour = wave > 0.35f || strike > 0.35f ? colours.spark : colours.energy;
            for (int i = 0; i < rows; ++i) {
                // Depends on row and column alone. The different offsets below draw separate
                // values from it for presence, delay, phase and speed.
                float seed = 72 + 7 * static_cast<float>(i) + 31 * static_cast<float>(j);
                if (noise(seed - 71) > density) continue;
                // Dots near the thumb come first: at `way` 0 they start between 0 and 0.18 of the
                // growth, at `way` 0.5 between 0.41 and 0.59.
                float shown = unit((grown - (0.18f * noise(seed - 60) + 0.82f * way)) / 0.08f);
                if (shown <= 0.01f) continue;
                float phase = 2 * std::numbers::pi_v<float> * noise(seed - 34);
                float twinkle = std::sin((4.5f * noise(seed) + 2) * time + phase);
                float weight = shown * ((0.34f * twinkle + 0.66f) * (0.92f - 0.65f * way) + 0.55f * wave +
                                        0.5f * strike);
                weight = unit(weight * edge);
                if (weight < 0.03f) continue;
                canvas.fill({box.x + x, box.y + top + 3 * static_cast<float>(i), 1.4f, 1.4f},
                            colour.faded(weight));
            }
        }
    }

    void flare(Canvas& canvas) const {
        // The streak has its full length after 1 / 1.4 of the time, about 0.27 s, and goes on
        // thinning from 9 to 2.5 pixels while it fades.
        float share = pulse / 0.38f, rest = 1 - std::min(1.4f * share, 1.f);
        float left = std::max(thumb - 0.88f * box.width * (1 - rest * rest * rest), 0.f);
        float height = 6.5f * (1 - share) + 2.5f;
        canvas.fill({box.x + left, box.y + (box.height - height) / 2, std::max(thumb - left, 0.f), height},
                    colours.spark.faded((1 - share) * 0.5f));
    }
};

// It rolls in from the side that the thumb goes to.
Element rolling_name(const EffortSlider& slider, const SliderState& state, size_t selected, Colour colour) {
    std::string name;
    if (selected < slider.levels.size()) {
        const EffortLevel& shown = slider.levels[selected];
        name = effort_name(shown.label.empty() ? shown.value : shown.label);
    }
    // The count of changes is part of the animation's name, so each change starts a new run; with
    // a fixed name the roll would play only once.
    return text(std::move(name))
        .weight(Weight::semibold)
        .colour(colour)
        .animate({.name = "effort-roll-" + slider.id + "-" + std::to_string(state.changes),
                  .seconds = 0.165f,
                  .easing = ease_out_quint,
                  .change = [direction = state.direction](Look& look, float p) {
                      look.shift_y = (1 - p) * 6 * direction;
                      look.opacity = 0.25f + 0.75f * p;
                  }});
}

// `centre` is its place on a track of that width; `pulse` as since() tells it.
Element thumb_of(const SliderState& state, float centre, float width, float pulse) {
    // The bounce is over after 0.35 s, before the pulse is. Halfway through, the factor is 1.07,
    // which makes a dragged thumb about 11.2 wide.
    const float beat = unit(pulse / 0.35f);
    const float bounce =
        pulse < kPulses ? 1 + (1 - beat) * std::sin(std::numbers::pi_v<float> * beat) * 0.14f : 1;
    const float high = std::min((state.dragging ? 14.5f : 16.f) * (1 + (bounce - 1) * 0.5f), kHeight);
    const float wide = (state.dragging ? 10.5f : 12.f) * bounce;
    // The inner max keeps the upper bound from falling below 0 on a very narrow track, as
    // std::clamp needs ordered bounds.
    const float left = std::clamp(centre - wide / 2, 0.f, std::max(width - wide, 0.f));
    return row().absolute(left, (kHeight - high) / 2).size(wide, high).radius(4.5f).fill(kWhite);
}

}  // namespace

std::string effort_name(std::string_view label) {
    // Lower case first, so "MEDIUM" comes out with just one capital and " XHIGH " is still
    // recognised.
    const std::string name = lower_ascii(trim(label));
    if (name == "extra_high" || name == "extra high" || name == "xhigh") return "Extra";
    if (name == "ultracode" || name == "ultra") return "Ultracode";
    return capitalized(name);
}

Element effort_slider(EffortSlider slider, const Context& cx) {
    // Two sliders with the same id would share one state, and so move together.
    SliderState& state = cx.state<SliderState>("effort-slider-" + slider.id);
    const Theme theme = cx.theme();
    const Colours tones = colours(theme.dark);
    // 0 for one level and for none, so the code below has to check for an empty list before it
    // reads a level.
    const int last = std::max(static_cast<int>(slider.levels.size()) - 1, 0);
    auto index_of = [&](std::string_view value) {
        for (int i = 0; i <= last && !slider.levels.empty(); ++i)
            if (equal_ignoring_case(slider.levels[static_cast<size_t>(i)].value, value)) return i;
        return -1;
    };
    const int current = std::max(index_of(slider.current), 0);
    const int marked = slider.marked.empty() ? -1 : index_of(slider.marked);
    // The first build starts at rest on the current level. If that is the highest, the glow grows
    // in, but without the pulse, which belongs to the pointer.
    if (std::exchange(state.fresh, false)) {
        state.from = state.to = static_cast<float>(current);
        if (last > 0 && current == last) state.top = Clock::now();
    }
    // The limit matters when the list gets shorter during a drag.
    const int selected = std::min(state.pending.value_or(current), last);
    const bool at_top = last > 0 && selected == last;
    const float width = slider.width;
    auto place = [=](float level) {
        // With a width of 200 and five levels, level 1 is at 6 + 188 / 4 = 53. A single level sits
        // in the middle.
        return last > 0 ? kEnd + std::max(width - 2 * kEnd, 0.f) * level / static_cast<float>(last)
                        : width / 2;
    };

    const float pulse = since(state.pulse, kPulses);
    const bool settles = since(state.settling, kSettles) < kSettles, pulses = pulse < kPulses;
    const float centre = place(state.level(selected, last));
    if ((at_top || settles || pulses) && cx.motion()) cx.next_frame();

    // The handlers. `state` lives as long as this slider is drawn, and so do they.
    auto follow = [&state, last, current](const PointerEvent& event) {
        const float room = state.track.width - 2 * kEnd;
        // The inverse of `place`: 100 pixels into a track of 200 gives 94 / 188 = 0.5, level 2 of
        // 0 to 4. Beyond the ends the share stays at 0 or 1.
        const float share = last < 1 || room <= 0 ? 0 : unit((event.at.x - state.track.x - kEnd) / room);
        state.follow(share * static_cast<float>(last), last, state.pending.value_or(current));
        redraw();
    };
    // Levels and callback are captured as copies, because the handler runs after `slider` is gone.
    auto let_go = [&state, last, current, levels = slider.levels, tell = slider.on_change](PointerEvent&) {
        if (!std::exchange(state.dragging, false)) return;
        // Copied first, since settle() clears `pending`.
        const auto chosen = state.pending;
        state.settle(chosen.value_or(current), last);
        redraw();
        // Also runs when the level is the same as before. The size check covers an empty list,
        // where index 0 names nothing.
        if (chosen && tell && *chosen < static_cast<int>(levels.size()))
            tell(levels[static_cast<size_t>(*chosen)].value);
    };

    Element header = row().align(Align::center).gap(5).clip().text_size(11.5f);
    header.add(text(std::move(slider.caption)).colour(theme.text_muted));
    header.add(
        rolling_name(slider, state, static_cast<size_t>(selected), at_top ? tones.energy : theme.text));

    // An unset `top` counts as one second, past the 0.45 s of growth, so the trail is at full
    // length.
    Energy energy{{}, centre, since(state.top, 1), pulses ? pulse : -1, tones};
    Element track = row()
                        .id("effort-track-" + slider.id)
                        .size(width, kHeight)
                        .rigid()
                        .radius(6)
                        .clip()
                        .fill(tones.ink.faded(tones.track))
                        .cursor(Cursor::hand)
                        .on_press([&state, follow](PointerEvent& event) {
                            if (event.button != PointerEvent::left) return;
                            state.dragging = true;
                            follow(event);
                        })
                        .on_drag(
                            [&state, follow](PointerEvent& event) {
                                if (state.dragging) follow(event);
                            },
                            let_go);
    if (at_top) track = std::move(track).border(1, tones.energy.faded(0.6f));
    track.add(drawing({.measure = {},
                       .paint =
                           [&state, energy, at_top](Canvas& canvas, Box box, const TextStyle&) {
                               // Stored on every paint, glowing or not, because the next press
                               // needs it.
                               state.track = box;
                               Energy placed = energy;
                               placed.box = box;
                               if (at_top) placed.paint(canvas);
                           }})
                  .absolute(0, 0, 0, 0));
    for (int k = 0; k <= last; ++k) {
        bool tall = k == marked;
        float opacity = (tall ? tones.marked_tick : tones.tick) * (at_top ? 0.45f : 1.f);
        // Both heights are centred on the track: 4.25 + 7.5 / 2 and 5.75 + 4.5 / 2 are 8, half of
        // kHeight.
        track.add(row()
                      .absolute(place(static_cast<float>(k)) - 1, tall ? 4.25f : 5.75f)
                      .size(2, tall ? 7.5f : 4.5f)
                      .radius(1)
                      .fill(tones.ink.faded(opacity)));
    }
    Element thumb = thumb_of(state, centre, width, pulse);
    if (at_top)
        thumb = std::move(thumb).border(1, tones.energy.faded(0.6f));
    else if (!theme.dark)
        thumb = std::move(thumb).shadow({.y = 1, .blur = 3, .colour = kBlack.faded(0.25f)});
    track.add(std::move(thumb));

    return column()
        .gap(4)
        .width(width)
        .on_press([](PointerEvent& event) { event.stop(); })
        .child(std::move(header))
        .child(std::move(track));
}

}  // namespace zelk::ui

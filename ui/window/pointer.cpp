/*
 * Turns presses, moves, wheel turns, pinches and drops into calls to the listeners of the elements
 * below the pointer, and keeps what depends on its place: hover, tooltip, scroll bar and cursor.
 * An event is hit-tested into a path of spots, innermost first, and a listener can stop it on its
 * way along. A press records what it met; the moves and the release that follow read this record,
 * so they must come in that order. Elements are recorded by id and not by index into spots, as the
 * tree may be rebuilt in between. What needs drawing anew is marked in paint_due.
 */
#include <algorithm>

#include "base/contains.h"
#include "base/trace/trace.h"
#include "ui/window/contents.h"
#include "ui/window/layout.h"
#include "ui/window/overlays.h"
#include "ui/window/scene_inside.h"
#include "ui/window/scroll_bars.h"
#include "ui/window/scroll_place.h"

namespace zelk::ui {
namespace {

constexpr float kNotch = 42;  // pixels for a notch of the wheel

const Listeners* listeners(const Spot& spot) {
    return spot.element->more ? &spot.element->more->on : nullptr;
}

bool takes_clicks(const Spot& spot) {
    const Listeners* on = listeners(spot);
    return on && (on->click || on->press || on->drag || on->press_first || on->release);
}

// The clickable run of a text under the pointer, -1: none.
int run_at(const Spot& spot, Point at) {
    const Text* text = spot.element->shows<Text>();
    if (!text || !text->on_click) return -1;
    const ShownText shown = shown_text(*spot.element);
    // The text lies relative to the element's own box, but the pointer meets the spot's. With an
    // element box at y 100 and its spot at 60, shift.y is -40, and a pointer at 70 is looked up as
    // 110, less shown.at.y.
    const Point shift{spot.box.x - spot.element->box.x, spot.box.y - spot.element->box.y};
    const int run = shown.text->run_at({at.x - shown.at.x - shift.x, at.y - shown.at.y - shift.y});
    return run >= 0 && text->runs[static_cast<size_t>(run)].click ? run : -1;
}

}  // namespace

// inside is reckoned anew for the spot at hand, and the event goes by reference so that a
// listener's stop reaches the caller.
void Scene::Inside::tell(int spot, PointerListener listener, PointerEvent& event) {
    const Listeners* on = listeners(spots[spot]);
    if (!on || !(on->*listener)) return;
    event.inside = {event.at.x - spots[spot].box.x, event.at.y - spots[spot].box.y};
    (on->*listener)(event);
    // Where a listener forgot to ask for it, the click would look dead. One that follows the pointer asks
    // itself: few moves change anything.
    if (listener != &Listeners::move && listener != &Listeners::drag) changed();
}

// The order of path decides the direction: as it comes, from the innermost outwards, or reversed
// for press_first. An event that is already stopped reaches no listener.
bool Scene::Inside::bubble(const std::vector<int>& path, PointerListener listener, PointerEvent& event) {
    for (int spot : path) {
        if (event.stopped) break;
        tell(spot, listener, event);
    }
    return event.stopped;
}

std::vector<int> Scene::Inside::path_at(Point at) const { return spots.path(spots.hit(at), false); }

int Scene::Inside::taker(const std::vector<int>& path, Point at) const {
    const auto found = std::ranges::find_if(
        path, [&](int i) { return takes_clicks(spots[i]) || run_at(spots[i], at) >= 0; });
    return found == path.end() ? -1 : *found;
}

// Must run before release clears pressed, since a taker counts just when the press met it too. An
// element without a key is named by its nearest ancestor that has one.
void Scene::Inside::trace_click(const std::vector<int>& path, const PointerEvent& click) const {
    if (!trace_on("click")) return;
    auto name = [this](int spot) {
        const std::string& own = spots[spot].element->key;
        while (spot >= 0 && spots[spot].element->key.empty()) spot = spots[spot].parent;
        return own.empty() ? "something in " + (spot < 0 ? "the window" : spots[spot].element->key) : own;
    };
    const int taken_by = taker(path, click.at);
    const bool taken = taken_by >= 0 && contains(pressed, spots[taken_by].id);
    std::string below;
    for (int i = path.empty() ? -1 : spots.hit(click.at, path[0]); i >= 0; i = spots.hit(click.at, i))
        if (!spots[i].element->key.empty()) below += (below.empty() ? "" : ", ") + spots[i].element->key;
    zelk::trace("click", "{:.0f}, {:.0f}: {} took it; below lies {}", click.at.x, click.at.y,
                taken ? name(taken_by) : "nobody", below.empty() ? "nothing" : below);
}

// What opened an overlay is no outside of it: the press would close it, and the click open it again.
bool Scene::Inside::opened_by(int spot, const std::vector<int>& pressed_path) const {
    while (spot >= 0 && !spots[spot].overlay) spot = spots[spot].parent;
    if (spot < 0 || spots[spot].element->more->overlay->over_window) return false;
    const auto opener = std::ranges::find_if(pressed_path, [this](int i) { return takes_clicks(spots[i]); });
    if (opener == pressed_path.end()) return false;
    // The overlay hangs from its parent. Its opener is that parent, as with a button that holds
    // its menu, or a child beside it, as with a button and a menu in one row.
    const int anchor = spots[spot].parent;
    return *opener == anchor || spots[*opener].parent == anchor;
}

// Returns whether something took the press. The steps depend on their order: pointer_moved finds
// the bar that hold_bar grips, and listeners for presses outside run before the new press is
// recorded.
bool Scene::Inside::press(PointerEvent event) {
    const Dispatching keep(dispatching);
    pointer = event.at;
    menu_row = 0;
    pointer_moved();
    hide_tip();
    clicks = event.clicks;
    pressed_with = event.button;
    if (event.button == PointerEvent::left && hold_bar(event.at)) return true;

    const std::vector<int> path = path_at(event.at);
    for (size_t i = 0; i < spots.size(); ++i) {
        const int spot = static_cast<int>(i);
        const Listeners* on = listeners(spots[spot]);
        if (!on || !on->press_outside) continue;
        if (!path.empty() && (spots.inside(path[0], spot) || opened_by(spot, path))) continue;
        PointerEvent outside = event;
        tell(spot, &Listeners::press_outside, outside);
    }
    pressed.clear();
    dragging = 0;
    if (path.empty()) return false;
    pressed_run = run_at(spots[path[0]], event.at);
    for (int spot : path) pressed.push_back(spots[spot].id);
    // The second press of a double click is held against the path of the first. If the first click
    // closes a dialog and the second lands on a button with a key below it, that button isn't in
    // first_pressed, pressed is emptied and no click follows.
    if (event.clicks < 2) first_pressed = pressed;
    // What has come below the pointer since a double click began isn't meant.
    if (const int by = taker(path, event.at);
        by >= 0 && !spots[by].element->key.empty() && !contains(first_pressed, spots[by].id))
        pressed.clear();
    // The innermost element with a focus gets it, ahead of the press listeners, which can thus
    // still move it elsewhere.
    for (int spot : path)
        if (const Extras* more = spots[spot].element->more.get(); more && more->focus) {
            set_focus(more->focus);
            break;
        }
    for (int spot : path)
        if (const Listeners* on = listeners(spots[spot]); on && on->drag) {
            dragging = spots[spot].id;
            break;
        }
    // Outer elements get press_first before inner ones get press; if one stops it, no press
    // listener is called.
    const std::vector<int> inwards(path.rbegin(), path.rend());
    if (!bubble(inwards, &Listeners::press_first, event)) bubble(path, &Listeners::press, event);
    return event.stopped || pressed_run >= 0 ||
           std::ranges::any_of(path, [this](int i) { return takes_clicks(spots[i]); });
}

bool Scene::Inside::move(PointerEvent event) {
    const Dispatching keep(dispatching);
    if (!pointer || pointer->x != event.at.x || pointer->y != event.at.y) menu_row = 0;
    pointer = event.at;
    if (bar.held) return drag_bar(event.at), true;
    // The dragged element hears of moves wherever the pointer is, with the button and clicks of
    // the press. If it has gone, the move still counts as taken.
    if (dragging) {
        event.button = pressed_with;
        event.clicks = clicks;
        if (const int spot = spots.find(dragging); spot >= 0) tell(spot, &Listeners::drag, event);
        return true;
    }
    pointer_moved();
    bubble(std::vector(spots.hovered()), &Listeners::move, event);
    return event.stopped;
}

bool Scene::Inside::release(PointerEvent event) {
    const Dispatching keep(dispatching);
    pointer = event.at;
    event.clicks = clicks;
    // held is cleared first, or pointer_moved would keep the hover on the bar's element.
    if (std::exchange(bar.held, false)) return pointer_moved(), true;
    const std::vector<int> path = path_at(event.at);
    trace_click(path, event);
    // Kept from before the release listeners, so that one that stops the release doesn't keep
    // drag_end or the click from being told.
    const PointerEvent again = event;
    bubble(path, &Listeners::release, event);
    if (const int spot = dragging ? spots.find(dragging) : -1; spot >= 0) {
        PointerEvent end = again;
        tell(spot, &Listeners::drag_end, end);
    }
    dragging = 0;

    // A click is a press and a release on the same element; its tree may have been built anew between them.
    bool taken = event.stopped;
    if (event.button == PointerEvent::left && pressed_with == PointerEvent::left) {
        PointerEvent click = again;
        for (int spot : path) {
            if (click.stopped || !contains(pressed, spots[spot].id)) continue;
            // Press and release must meet the same run: pressing one link and letting go on
            // another in the same text calls neither. Unless on_click stops it, the click then
            // goes on to the element's own listener and outwards.
            if (const int run = run_at(spots[spot], event.at); run >= 0 && run == pressed_run) {
                click.inside = {click.at.x - spots[spot].box.x, click.at.y - spots[spot].box.y};
                spots[spot].element->shows<Text>()->on_click(static_cast<size_t>(run), click);
                changed();
                taken = true;
            }
            if (click.stopped) break;
            const Listeners* on = listeners(spots[spot]);
            taken = taken || (on && on->click);
            // With once, the second click of a double click ends here and reaches neither this
            // element nor those around it.
            if (clicks > 1 && on && spots[spot].element->more->once) break;
            tell(spot, &Listeners::click, click);
        }
    }
    pressed.clear();
    pressed_with = PointerEvent::none;
    pointer_moved();
    return taken;
}

// Returns whether the place moved, so that wheel can try the next scroller outwards when this one
// is at its end. The offset runs against way: at offset 100, a way of 42 leads to 58.
bool Scene::Inside::scroll(const Spot& spot, Point way, bool glides) {
    if (!spot.element->more || !spot.element->more->scroll) return false;
    Scroll::Place& place = spot.element->more->scroll->place();
    if (glides && common.motion) return place.notch(way, now) && (paint_due = true);
    const Point to = place.clamped({place.offset.x - way.x, place.offset.y - way.y});
    if (to.x == place.offset.x && to.y == place.offset.y) return false;
    place.turn_to(to, now);
    return paint_due = true;
}

bool Scene::Inside::wheel(WheelEvent event) {
    const Dispatching keep(dispatching);
    hide_tip();
    // Notches are turned into pixels and may glide: two lines become 84 pixels. Without notches
    // the event's own pixels are followed directly.
    const bool notches = event.lines.x != 0 || event.lines.y != 0;
    Point delta = notches ? Point{event.lines.x * kNotch, event.lines.y * kNotch} : event.pixels;
    if (event.with.shift && delta.x == 0) std::swap(delta.x, delta.y);
    // Each turn handles one layer, from the top down, with below as the spot beneath which to look
    // next.
    for (int below = -1;;) {
        const std::vector<int> path = spots.path(spots.hit(event.at, below), false);
        for (int i : path) {
            if (const Listeners* on = listeners(spots[i]); on && on->wheel) on->wheel(event);
            if (event.stopped) return true;
            if (scroll(spots[i], delta, notches)) return true;
        }
        // A strip of tabs turns with the wheel that most people have, where it could turn nothing else.
        if (delta.x == 0 && std::ranges::none_of(path, [&](int i) {
                return spots[i].element->more && spots[i].element->more->scroll_y;
            })) {
            // Sideways scrolling is tried with the vertical turn, then the swap is undone, as the
            // layer below may scroll vertically.
            std::swap(delta.x, delta.y);
            for (int i : path)
                if (scroll(spots[i], delta, notches)) return true;
            std::swap(delta.x, delta.y);
        }
        // Some overlays let the wheel turn what lies below them.
        if (path.empty() || !spots[path.back()].overlay) return false;
        if (spots[path.back()].element->more->overlay->blocks == Overlay::all) return false;
        below = path.back();
    }
}

bool Scene::Inside::pinch(PinchEvent event) {
    const Dispatching keep(dispatching);
    hide_tip();
    for (int i : path_at(event.at)) {
        if (const Listeners* on = listeners(spots[i]); on && on->pinch) on->pinch(event);
        if (event.stopped) break;
    }
    return event.stopped;
}

bool Scene::Inside::drag_over(const DropEvent& event) {
    uint64_t taker = 0;
    for (int spot : path_at(event.at))
        if (const Listeners* on = listeners(spots[spot]); on && on->drop) {
            taker = spots[spot].id;
            break;
        }
    if (std::exchange(dragged_over, taker) != taker) paint_due = true;
    return taker != 0;
}

bool Scene::Inside::drop(DropEvent event) {
    const Dispatching keep(dispatching);
    const bool taken = drag_over(event);
    dragged_over = 0;
    paint_due = true;
    for (int spot : path_at(event.at))
        if (const Listeners* on = listeners(spots[spot]); on && on->drop && !event.stopped) on->drop(event);
    return taken;
}

// What is dragged goes before menu_row, and menu_row before the pointer. A dragged element that
// has gone leaves an empty path, so nothing is hovered.
void Scene::Inside::update_hover() {
    std::vector<int> path;
    if (spots.find(menu_row) < 0) menu_row = 0;  // its menu has closed
    if (dragging || bar.held) {                  // what is dragged keeps its look
        if (const int spot = spots.find(dragging ? dragging : bar.element); spot >= 0)
            path = spots.path(spot, false);
    } else if (menu_row) {
        path = spots.path(spots.find(menu_row), false);
    } else if (pointer) {
        path = path_at(*pointer);
    }
    if (spots.hover(std::move(path))) paint_due = true;
}

void Scene::Inside::pointer_moved() {
    if (!root) return;
    update_hover();
    find_bar();
    uint64_t tipped = 0;
    for (int spot : pointer ? spots.hovered() : std::vector<int>())
        if (const Extras* more = spots[spot].element->more.get(); more && more->tooltip) {
            tipped = spots[spot].id;
            break;
        }
    if (tipped != tip_for) {
        // hide_tip sets rests_since to its maximum, so the new rest has to be noted after it.
        hide_tip();
        tip_for = tipped;
        rests_since = now;
    } else if (!tip && rests_since != Moment::max()) {
        // A move before the tip shows starts the wait again, so the pointer has to lie still for
        // kTipRest.
        rests_since = now;
    }
    // Left out while another dispatch encloses this one, so that changes aren't told from amid a
    // listener's call.
    if (dispatching <= 1) tell_changes();
}

// Leaves the element itself in place: tip_is_due is false from here on, and show_tip then drops
// it.
void Scene::Inside::hide_tip() {
    if (tip) paint_due = true;
    rests_since = Moment::max();  // until the pointer rests on another element
}

bool Scene::Inside::tip_is_due() const {
    // The test against the maximum comes before the sum, which would overflow with it.
    return tip_for && pointer && rests_since != Moment::max() && now >= rests_since + kTipRest;
}

// Builds the tooltip when its time has come, and anew after each run of the view.
void Scene::Inside::show_tip(bool view_ran) {
    const int owner = tip_is_due() ? spots.find(tip_for) : -1;
    const Extras* more = owner < 0 ? nullptr : spots[owner].element->more.get();
    if (!more || !more->tooltip) {
        tip.reset();
        return;
    }
    const TextStyle text = outermost_style(common.theme.text);
    if (!tip || view_ran) {
        // The place is noted once, so a tip built anew after the view has run stays where it was.
        // pointer is set here, as tip_is_due has tested it.
        if (!tip) tip_at = *pointer;
        tip = std::make_unique<Element>(more->tooltip());
        const Overlay beside{.blocks = Overlay::nothing};
        tip->extras().overlay = std::make_unique<Overlay>(beside);
        prepare(*tip, text);
        const Point own = own_size(*tip, size, size.x - 2 * kWindowMargin);
        const Point at = place_of(beside, {tip_at.x, tip_at.y - 4, 0, 24}, own, size);
        lay_out(*tip, {at.x, at.y, own.x, own.y});
    }
    std::vector<Spots::Hanging> none;
    layers.push_back(static_cast<int>(spots.size()));
    spots.add({tip.get(), -1, 2}, text, {0, 0, size.x, size.y}, {animations, now, common.motion}, none);
}

void Scene::Inside::find_bar() {
    if (bar.held) return;
    const uint64_t before = std::exchange(bar.element, 0);
    if (pointer && !dragging)
        for (int i : spots.hovered()) {
            if (!spots[i].element->more || !spots[i].element->more->scroll) continue;
            for (bool vertical : {true, false})
                if (!bar.element && near_bar(spots[i], vertical, *pointer))
                    bar.element = spots[i].id, bar.vertical = vertical;
        }
    if (bar.element == before) return;
    paint_due = true;
    if (const int left = before ? spots.find(before) : -1; left >= 0 && spots[left].element->more->scroll)
        spots[left].element->more->scroll->place().moved = now - kBarStays;  // it fades at once
}

bool Scene::Inside::hold_bar(Point at) {
    const int spot = bar.element ? spots.find(bar.element) : -1;
    if (spot < 0) return false;
    const Box thumb = thumb_of(spots[spot], bar.vertical);
    constexpr float kNear = 4;
    if (!Box{thumb.x - kNear, thumb.y - kNear, thumb.width + 2 * kNear, thumb.height + 2 * kNear}.contains(
            at))
        return false;
    // Keeps the thumb from jumping to the pointer: pressed at 130 on a thumb that starts at 110,
    // grip is 20, and a pointer at 150 asks for a start at 130.
    bar.grip = bar.vertical ? at.y - thumb.y : at.x - thumb.x;
    return bar.held = true;
}

void Scene::Inside::drag_bar(Point at) {
    const int spot = spots.find(bar.element);
    if (spot < 0 || !spots[spot].element->more || !spots[spot].element->more->scroll) return;
    pull_thumb(spots[spot], bar.vertical, (bar.vertical ? at.y : at.x) - bar.grip, now);
    paint_due = true;
}

Cursor Scene::Inside::cursor() const {
    const int dragged = dragging ? spots.find(dragging) : -1;
    if (dragged < 0 && (!pointer || bar.element)) return Cursor::arrow;
    for (int i : dragged >= 0 ? spots.path(dragged, false) : path_at(*pointer)) {
        if (dragged < 0 && run_at(spots[i], *pointer) >= 0) return Cursor::hand;
        if (const Extras* more = spots[i].element->more.get(); more && more->cursor != Cursor::inherited)
            return more->cursor;
    }
    return Cursor::arrow;
}

// Goes from the innermost outwards, so a button in a draggable title bar keeps its click, while a
// clickable element around the bar doesn't hinder the drag.
bool Scene::drags_window(Point at) const {
    if (!inside_->root) return false;
    for (int i : inside_->path_at(at)) {
        if (takes_clicks(inside_->spots[i])) return false;
        if (const Extras* more = inside_->spots[i].element->more.get(); more && more->window_drag)
            return true;
    }
    return false;
}

const Element* Scene::taker(Point at) const {
    const int spot = inside_->taker(inside_->path_at(at), at);
    return spot < 0 ? nullptr : inside_->spots[spot].element;
}

std::optional<Point> Scene::place_on(std::string_view id) const {
    const Spots& spots = inside_->spots;
    const int spot = spots.find(id);
    if (spot < 0) return {};
    const Box& seen = spots[spot].seen;
    // Tries 25 points, the centre first, as something may cover the middle. For a box from x 100
    // and 200 wide, the row at half height is tried at 200, 120, 280, 160 and 240.
    for (float down : {0.5f, 0.1f, 0.9f, 0.3f, 0.7f})
        for (float along : {0.5f, 0.1f, 0.9f, 0.3f, 0.7f}) {
            const Point at{seen.x + seen.width * along, seen.y + seen.height * down};
            if (const int hit = spots.hit(at); seen.contains(at) && hit >= 0 && spots.inside(hit, spot))
                return at;
        }
    return {};
}

}  // namespace zelk::ui

/*
 * Runs a window's view to get a tree of elements, gives them their boxes, and turns the tree into
 * spots for hit tests and commands for painting. `frame` leads through it: it lets scrolling glide
 * on, calls `build` if a view has to run or else `follow_scrolls` to move what is there, then
 * traces, updates hover, paints and tells listeners. Events land in the same `Inside` and mostly
 * leave flags behind, which the next `frame` reads. `scrolled`, `hung` and `spots` point into the
 * tree under `root`, so they have to be filled again whenever that is replaced.
 */
#include "ui/window/scene.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <unordered_set>

#include "ui/window/contents.h"
#include "ui/window/layout.h"
#include "ui/window/lists.h"
#include "ui/window/overlays.h"
#include "ui/window/scene_inside.h"
#include "ui/window/scroll_bars.h"
#include "ui/window/scroll_place.h"

namespace zelk::ui {
namespace {

constexpr int kMostRunsForPlaces = 3;

// Overlays inside aren't moved: they are hung anew.
void shift(Element& element, float x, float y) {
    element.box.x += x, element.box.y += y;
    for (Element& child : element.children)
        if (!child.more || !child.more->overlay) shift(child, x, y);
}

const Element* find_in(const Element& element, std::string_view key) {
    if (element.key == key) return &element;
    for (const Element& child : element.children)
        if (const Element* found = find_in(child, key)) return found;
    return nullptr;
}

bool same(Point a, Point b) { return a.x == b.x && a.y == b.y; }

// Counted across all windows, so that one number stands for one run of one view, even where two
// windows share a scroll place.
uint32_t runs = 0;  // of the views of all windows

}  // namespace

void Scene::Inside::build() {
    view_due = asked_while_building = places_changed = false;
    left_menu = 0;
    building = true;
    ++frames;
    const uint32_t outer = std::exchange(Scroll::Place::running_views, ++runs);
    // The old tree stays in `root` until the view is done, because the view may call `box_of`,
    // which reads spots that still point into it.
    auto fresh = std::make_unique<Element>(view(Context(window)));
    prepare(*fresh, outermost_style(common.theme.text));
    lay_out(*fresh, size.x, size.y);
    scrolled.clear();
    hung.clear();
    settle(*fresh);
    // By index, since `hang` settles the overlay, and overlays found inside that are appended to
    // `hung` during the loop.
    for (size_t i = 0; i < hung.size(); ++i) hang(*hung[i].element, *hung[i].anchor);
    Scroll::Place::running_views = outer;
    root = std::move(fresh);
    building = false;
    // A view that writes each time: its first run sets this, its second finds it set and clears
    // it, and so no third run follows.
    second_run = asked_while_building && !second_run;
    runs_for_places = places_changed ? runs_for_places + 1 : 0;
    // Three runs in a row that change places count 1, 2, 3. The first two ask for another run, the
    // third doesn't.
    view_due = second_run || moves_by_itself || (places_changed && runs_for_places < kMostRunsForPlaces);
    moves_by_itself = false;
}

void Scene::Inside::settle(Element& element) {
    if (element.more && element.more->scroll) {
        const Scroll::Place& place = element.more->scroll->place();
        // Copies, because `settle_scroll` writes to the place and the old values are compared with
        // the new ones below.
        const Point offset = place.offset, largest = place.largest;
        const Box box = place.view;
        settle_scroll(element);
        const bool watched = place.asked_by == runs;
        scrolled.push_back({&element, place.drawn(), watched});
        // The view was told where it stood before.
        if (watched && !(same(offset, place.offset) && same(largest, place.largest) && box == place.view))
            places_changed = true;
    }
    // The element's own scrolling was applied first, so a scroll area inside it takes its view
    // from a box that has already been moved.
    for (Element& child : element.children) {
        if (child.more && child.more->overlay)
            hung.push_back({&child, &element});
        else
            settle(child);
    }
}

void Scene::Inside::settle_scroll(Element& element) {
    Scroll::Place& place = element.more->scroll->place();
    place.view = element.box;
    if (element.shows<RowList>()) {
        build_rows(element);
        return;
    }
    const Box inner = inner_box(element);
    place.largest = {};
    for (const Element& child : element.children) {
        if (child.more && child.more->overlay) continue;
        const Edges& margin = child.style.margin;
        // How far the child, with its margin, reaches past the inner box: one that ends at 430 in
        // a box that ends at 300 gives 130 to scroll.
        const float right = child.box.x + child.box.width + margin.right - inner.x - inner.width;
        const float bottom = child.box.y + child.box.height + margin.bottom - inner.y - inner.height;
        constexpr float kSeen = 0.5f;  // less comes of rounding
        if (element.more->scroll_x && right >= kSeen) place.largest.x = std::max(place.largest.x, right);
        if (element.more->scroll_y && bottom >= kSeen) place.largest.y = std::max(place.largest.y, bottom);
    }
    if (!place.wanted.empty()) {
        if (const Element* wanted = find_in(element, place.wanted)) {
            const Box& box = wanted->box;
            const float left = box.x - inner.x, top = box.y - inner.y;
            // The smallest move that shows all of it. Downwards, with 300 to see, offset 0 and an
            // element of 50 at 500: max(0, 250) is 250, min(250, 500) leaves it there. One of 400
            // gives max 600, min 500: what doesn't fit shows its beginning.
            place.offset.x = std::min(std::max(place.offset.x, left + box.width - inner.width), left);
            place.offset.y = std::min(std::max(place.offset.y, top + box.height - inner.height), top);
        }
        // Also when nothing has that name, so an old wish can't move the content in a later frame.
        place.wanted.clear();
    }
    place.offset = place.follows_end ? place.largest : place.clamped(place.offset);
    const Point drawn = place.drawn();
    for (Element& child : element.children) shift(child, -drawn.x, -drawn.y);
}

void Scene::Inside::hang(Element& element, const Element& anchor) {
    const Overlay& overlay = *element.more->overlay;
    const Box around = overlay.over_window ? Box{0, 0, size.x, size.y} : anchor.box;
    Point own = own_size(element, {around.width, around.height}, size.x - 2 * kWindowMargin);
    // A height that the style sets is kept even if it is larger than the window.
    if (own.y > size.y - 2 * kWindowMargin && !element.style.height.is_set())
        own.y = size.y - 2 * kWindowMargin;
    const Point at = place_of(overlay, around, own, size);
    lay_out(element, {at.x, at.y, own.x, own.y});
    settle(element);
}

bool Scene::Inside::follow_scrolls() {
    bool moved = false;
    // Outer areas come before those inside them, as `settle` has pushed them. An inner one
    // therefore reads its box after the outer one has moved it.
    for (Scrolled& s : scrolled) {
        Scroll::Place& place = s.element->more->scroll->place();
        place.view = s.element->box;
        place.offset = place.clamped(place.offset);
        const Point drawn = place.drawn();
        if (same(drawn, s.shown)) continue;
        // The content already stands moved by `shown`, so only the difference is applied: from 20
        // to 50 it goes up by 30.
        for (Element& child : s.element->children)
            if (!child.more || !child.more->overlay) shift(child, s.shown.x - drawn.x, s.shown.y - drawn.y);
        s.shown = drawn;
        moved = true;
    }
    if (!moved) return false;
    // The anchors may have moved with the content. The overlays keep their size and are only
    // placed again; what contains another overlay comes first in `hung`.
    for (const Hung& h : hung) {
        const Overlay& overlay = *h.element->more->overlay;
        if (overlay.over_window) continue;
        const Box& box = h.element->box;
        const Point at = place_of(overlay, h.anchor->box, {box.width, box.height}, size);
        shift(*h.element, at.x - box.x, at.y - box.y);
    }
    return true;
}

void Scene::Inside::trace() {
    spots.clear();
    layers.clear();
    const Spots::Moving moving{animations, now, common.motion};
    const Box whole{0, 0, size.x, size.y};
    // Overlays inside others come up while those are looked at, and so lie over them.
    std::vector<Spots::Hanging> waiting{{root.get(), -1, 1}};
    while (!waiting.empty()) {
        auto priority = [](const Spots::Hanging& h) {
            return h.element->more && h.element->more->overlay ? h.element->more->overlay->priority : 0;
        };
        // The lowest priority goes first and so lies lowest. Among equals `min_element` takes the
        // first, which is the one that has waited longest.
        const auto next = std::ranges::min_element(waiting, {}, priority);
        // Copied before `erase`, which invalidates the iterator.
        const Spots::Hanging layer = *next;
        waiting.erase(next);
        const TextStyle text =
            layer.parent < 0 ? outermost_style(common.theme.text) : spots[layer.parent].text;
        layers.push_back(static_cast<int>(spots.size()));
        spots.add(layer, text, whole, moving, waiting);
    }
}

void Scene::Inside::paint() {
    canvas.commands.clear();
    const PaintState state{common.theme, now, dragged_over, bar.element};
    for (int layer : layers) ui::paint(canvas, spots, layer, state);
    paint_due = false;
    painted = now;
}

void Scene::Inside::forget_undrawn() {
    // State survives if the view asked for it in this run or an element of that name is in the
    // tree. This needs the spots of the new tree, so it comes after `trace`.
    std::erase_if(kept, [this](auto& entry) {
        return entry.second.frame != frames && spots.find(std::string_view(entry.first.first)) < 0;
    });
    // A focus set since the view last ran may belong to something that only the next run brings,
    // so it isn't dropped yet.
    if (focused && frames > focused_in && focused_spot() < 0) set_focus(Focus::none());
}

// Two elements with one name share their hover, their animations and their state.
void Scene::Inside::check_names() const {
#ifdef ZELK_CHECKED
    std::unordered_set<std::string_view> names;
    for (size_t i = 0; i < spots.size(); ++i) {
        const std::string& name = spots[static_cast<int>(i)].element->key;
        if (name.empty() || names.insert(name).second) continue;
        (void)std::fprintf(stderr, "Two elements of one frame are named %s\n", name.c_str());
        std::abort();
    }
#endif
}

bool Scene::Inside::moving() const {
    return animations.running() || std::ranges::any_of(scrolled, [](const Scrolled& s) {
               return s.element->more->scroll->place().gliding;
           });
}

void Scene::Inside::changed() {
    // `build` overwrites `view_due` at its end, so a request made during the run has to be noted
    // elsewhere.
    if (building)
        asked_while_building = true;
    else
        view_due = true;
}

Scene::Scene(View view, std::weak_ptr<Window> window, const Common& common)
    : inside_(std::make_unique<Inside>(std::move(view), std::move(window), common)) {}
// Here, because `Inside` is an incomplete type where only the header is included, and `unique_ptr`
// needs the whole type to delete it.
Scene::~Scene() = default;

void Scene::advance(Moment now) {
    Inside& in = *inside_;
    in.now = now;
    if (const std::optional<Moment> wake = in.next_wake(); wake && *wake <= now) in.paint_due = true;
}

void Scene::resize(float width, float height) {
    inside_->size = {width, height};
    view_changed();
}

void Scene::view_changed() { inside_->changed(); }

void Scene::next_frame() { (inside_->building ? inside_->moves_by_itself : inside_->view_due) = true; }

void Scene::paint_again() { inside_->paint_due = true; }

bool Scene::needs_frame() const { return inside_->view_due || inside_->paint_due || inside_->moving(); }

std::optional<Moment> Scene::next_wake() const { return inside_->next_wake(); }

std::optional<Moment> Scene::Inside::next_wake() const {
    std::optional<Moment> wake;
    auto at = [&](Moment moment) { wake = std::min(wake.value_or(moment), moment); };
    if (moving()) at(painted + kFrame);
    if (tip_for && !tip && rests_since != Moment::max()) at(rests_since + kTipRest);
    for (const Scrolled& s : scrolled) {
        const Moment moved = s.element->more->scroll->place().moved;
        // Either it has never moved, or its bar was gone in the last painting already.
        if (moved == Moment() || painted >= moved + kBarStays + kBarFades) continue;
        // While the bar stays, one wake at the moment when it begins to fade is enough; from then
        // on there is one for each frame.
        at(std::max(moved + kBarStays, painted + kFrame));
    }
    return wake;
}

const Canvas& Scene::frame() {
    Inside& in = *inside_;
    // A listener that is running may hold elements of this tree, so it gets the last canvas and
    // nothing is built.
    if (in.dispatching > 0) return in.canvas;
    bool runs_view = in.view_due;
    in.scrolled_since = false;
    for (const Inside::Scrolled& s : in.scrolled) {
        Scroll::Place& place = s.element->more->scroll->place();
        place.glide(in.now);
        const bool moved = !same(place.drawn(), s.shown);
        in.scrolled_since |= moved && !place.gliding;  // else it moves on, and the views run again
        // The view used the offset for what it shows, so moving the boxes alone would leave that
        // out of date.
        if (s.watched && moved) runs_view = true;
        // The rows that were built no longer cover what is to be seen, and only a run of the view
        // makes others.
        if (s.element->shows<RowList>() && !rows_reach(*s.element)) runs_view = true;
    }
    // After `build` everything stands in its place, and `follow_scrolls` is skipped. Without it
    // that call has to come first in the condition below, as it does the moving and isn't only a
    // question.
    if (runs_view) in.build();
    // Often nothing moved, and only the pointer is on something else.
    if (runs_view || in.follow_scrolls() || in.animations.running() || in.tip || in.tip_is_due()) {
        in.trace();
        in.show_tip(runs_view);
        in.animations.frame_ends();
    }
    if (runs_view) {
        in.check_names();
        in.forget_undrawn();
    }
    in.update_hover();
    in.paint();
    // Last, so that what these listeners change goes into the next frame and not half into this
    // one.
    in.tell_changes();
    return in.canvas;
}

bool Scene::took(bool taken) {
    if (taken) view_changed();
    return taken;
}

bool Scene::press(PointerEvent event) { return inside_->root && inside_->press(std::move(event)); }
bool Scene::move(PointerEvent event) { return inside_->root && inside_->move(std::move(event)); }
bool Scene::release(PointerEvent event) { return inside_->root && inside_->release(std::move(event)); }
void Scene::pointer_left() {
    inside_->pointer.reset();
    inside_->pointer_moved();
}
bool Scene::wheel(WheelEvent event) { return inside_->root && inside_->wheel(std::move(event)); }
bool Scene::key(KeyEvent event) {
    // The focus may be on something that the next frame brings: the key is for that.
    if (inside_->root && inside_->focused && inside_->frames == inside_->focused_in &&
        inside_->focused_spot() < 0) {
        (void)frame();
        // The canvas of that frame was thrown away and its request is used up. Another is asked
        // for so that the new tree gets painted, whether or not the key is taken.
        view_changed();
    }
    return took(inside_->root && inside_->key(std::move(event)));
}
bool Scene::key_up(KeyEvent event) { return took(inside_->root && inside_->key_up(std::move(event))); }
bool Scene::pinch(PinchEvent event) { return inside_->root && inside_->pinch(event); }
bool Scene::drag_over(DropEvent event) { return inside_->root && inside_->drag_over(event); }
void Scene::drag_left() {
    if (std::exchange(inside_->dragged_over, 0) != 0) inside_->paint_due = true;
}
bool Scene::drop(DropEvent event) { return took(inside_->root && inside_->drop(std::move(event))); }
bool Scene::do_action(std::string_view action) {
    return took(inside_->root && inside_->act(std::string(action)));
}

void Scene::set_active(bool active) {
    // Only a real change costs a run of the view.
    if (std::exchange(inside_->active, active) != active) view_changed();
}

Focus Scene::focused() const { return inside_->focused; }
void Scene::focus(Focus focus) { inside_->set_focus(focus); }

std::shared_ptr<TextClient> Scene::text_client() const {
    const int spot = inside_->focused_spot();
    return spot < 0 ? nullptr : inside_->spots[spot].element->more->text_client.lock();
}

Cursor Scene::cursor() const { return inside_->root ? inside_->cursor() : Cursor::arrow; }

const Element& Scene::tree() const {
    static const Element nothing;
    return inside_->root ? *inside_->root : nothing;
}

const Element* Scene::find(std::string_view id) const {
    const int spot = inside_->spots.find(id);
    return spot < 0 ? nullptr : inside_->spots[spot].element;
}

std::optional<Box> Scene::box_of(std::string_view id) const {
    const Spots& spots = inside_->spots;
    const int spot = spots.find(id);
    if (spot < 0) return std::nullopt;
    // While a view runs, these are still the spots of the frame before it.
    for (const int around : spots.path(spot, true)) {
        const auto& more = spots[around].element->more;
        if (!more || !more->scroll) continue;
        (void)more->scroll->offset();  // who asks for that is told when it changes
        // The box was found before the last scrolling was applied, so the view is answered with an
        // old place and has to run once more.
        if (inside_->building && inside_->scrolled_since) inside_->moves_by_itself = true;
    }
    return spots[spot].element->box;
}

std::shared_ptr<void>& Scene::kept(std::string_view id, const std::type_info& type) {
    // An entry that exists is left as it is. The type is part of the key, so two types under one
    // name don't meet, and references into a map stay valid while others are added.
    auto [entry, fresh] = inside_->kept.try_emplace({std::string(id), std::type_index(type)});
    entry->second.frame = inside_->frames;
    return entry->second.value;
}

}  // namespace zelk::ui

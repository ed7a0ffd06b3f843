/*
 * Flattens the element tree of a frame into a list in painting order and answers what lies under
 * the pointer. `add` walks depth first, handing text style, clipping and hiddenness down by copy,
 * so everything inside a spot lies between its index and its `end`. Overlays are handed back to
 * the caller, to be added as roots of their own. `hit` and `path` find the pointer's way through
 * the list, and `hover` records it; the ids of hovered groups outlast `clear`, so that the next
 * frame can find them again.
 */
#include "ui/window/spots.h"

#include <algorithm>
#include <functional>
#include <ranges>

#include "base/contains.h"
#include "ui/window/lists.h"

namespace zelk::ui {
namespace {

bool changes(const LookChange& look) {
    return look.fill || look.border || look.text || look.opacity || look.visible || look.underline;
}

bool listens(const Element& element) {
    if (const Text* text = element.shows<Text>(); text && text->on_click) return true;
    if (!element.more) return false;
    const Extras& more = *element.more;
    const Listeners& on = more.on;
    return on.click || on.press || on.release || on.move || on.press_first || on.drag || on.hover ||
           on.wheel || on.drop || more.tooltip || more.scroll || more.focus || more.window_drag ||
           !more.group.empty() || more.cursor != Cursor::inherited || changes(more.hover);
}

uint64_t mix(uint64_t seed, uint64_t value) {
    seed = (seed * 0x9e3779b97f4a7c15) ^ value;  // never 0, which means "nothing", for small numbers
    return seed ^ (seed >> 29);
}

}  // namespace

uint64_t id_of(std::string_view key) { return std::hash<std::string_view>()(key); }

Box intersect(const Box& a, const Box& b) {
    const float left = std::max(a.x, b.x), top = std::max(a.y, b.y);
    return {left, top, std::max(0.f, std::min(a.x + a.width, b.x + b.width) - left),
            std::max(0.f, std::min(a.y + a.height, b.y + b.height) - top)};
}

void Spots::add(const Hanging& root, const TextStyle& text, Box window, const Moving& moving,
                std::vector<Hanging>& hanging) {
    const Overlay* overlay = root.element->more ? root.element->more->overlay.get() : nullptr;
    // An overlay starts with the whole window as `seen`, so whatever clips the element it hangs at
    // doesn't cut it off. The inner `add` fills in `end`, box and look.
    Spot spot{.element = root.element,
              .id = root.id,
              .parent = root.parent,
              .end = 0,
              .box = {},
              .seen = window,
              .look = {},
              .text = text,
              .unseen = -1};
    spot.overlay = overlay;
    spot.passable = overlay && overlay->blocks == Overlay::nothing;
    add(*root.element, spot, {}, moving, hanging);
}

bool Spots::add(Element& element, Spot spot, Point shift, const Moving& moving,
                std::vector<Hanging>& hanging) {
    // An index rather than a reference, since adding children can make the list move its storage.
    const int self = static_cast<int>(list_.size());
    if (!element.key.empty()) spot.id = id_of(element.key);
    spot.element = &element;
    spot.look = element.look;
    if (element.text_style != TextStyle()) spot.text = inherit(spot.text, element.text_style);
    // Comes before the shift, fill and visibility are read, so that box and hit test go by the
    // animated look.
    if (element.more && !element.more->animations.empty())
        moving.animations.apply(spot.id, element.more->animations, spot.look, moving.now, moving.motion);
    shift.x += spot.look.shift_x, shift.y += spot.look.shift_y;
    spot.box = {element.box.x + shift.x, element.box.y + shift.y, element.box.width, element.box.height};
    const Box around = spot.seen;
    spot.seen = intersect(around, spot.box);
    // A visible fill stops the pointer even if nothing listens, except in a passable overlay: its
    // children inherit `passable`, so only listeners count there.
    spot.solid = (!spot.passable && (spot.overlay || spot.look.fill.visible())) || listens(element);
    // Children copy this value and keep it, so it names the outermost hidden element even when
    // inner ones are hidden too.
    if (!spot.look.visible && spot.unseen < 0) spot.unseen = self;
    // Turns the ids kept from the last `hover` into indexes of this frame. Parents come before
    // children here, which leaves the innermost group last.
    if (element.more && !element.more->group.empty() && contains(hovered_groups_, spot.id))
        groups_.push_back(self);
    bool drawn = !empty(spot.seen) || (element.more && !element.more->shadows.empty());
    list_.push_back(spot);

    if (!element.children.empty()) {
        Spot child = spot;
        child.parent = self;
        child.overlay = false;
        if (!element.style.clip) child.seen = around;
        const uint64_t id = child.id;
        const Box seen = child.seen;
        size_t place = first_row(element);
        for (Element& inner : element.children) {
            // Overlays are counted as well, so the generated ids of later siblings don't depend on
            // whether an earlier one is an overlay.
            ++place;
            if (inner.more && inner.more->overlay) {
                hanging.push_back({&inner, self, mix(id, place)});
                continue;
            }
            child.id = mix(id, place);
            child.seen = seen;
            drawn |= add(inner, child, shift, moving, hanging);
        }
    }
    (*this)[self].end = static_cast<int>(list_.size());
    return (*this)[self].drawn = drawn;
}

// An element that shows only while the pointer is on it, or on its group, can be hit where it would show.
bool Spots::shows(const Spot& spot, Point at) const {
    // Each hidden element from the spot outwards must have a hover look that makes it visible, its
    // own or its group's; one that lacks it settles the matter. Nothing beyond `unseen` hides the
    // spot, so the walk ends there. The index comes from the address, so the spot must be one in
    // the list.
    for (int i = static_cast<int>(&spot - list_.data()); i >= 0; i = (*this)[i].parent) {
        const Spot& around = (*this)[i];
        if (!around.look.visible) {
            const Extras* more = around.element->more.get();
            const int group = group_of(i);
            const bool appears = more && (more->hover.visible.value_or(false) ||
                                          (group >= 0 && more->group_hover.visible.value_or(false) &&
                                           (contains(groups_, group) || (*this)[group].seen.contains(at))));
            if (!appears) return false;
        }
        if (i == spot.unseen) break;
    }
    return true;
}

int Spots::layer_of(int spot) const {
    while (!(*this)[spot].overlay && (*this)[spot].parent >= 0) spot = (*this)[spot].parent;
    return spot;
}

int Spots::hit(Point at, int below) const {
    const int end = below < 0 ? static_cast<int>(list_.size()) : below;
    // Later spots are painted over earlier ones, so the search runs backwards.
    int top = end - 1;
    while (top >= 0 && !takes(top, at)) --top;
    if (top < 0) return below < 0 && !list_.empty() && list_[0].seen.contains(at) ? 0 : -1;
    // Innermost group first, what shows by hovering wins over `top`, even if `top` is painted
    // later. The layer must be the same, or a row's buttons would be hit through a menu lying over
    // them.
    for (size_t n = groups_.size(); n-- > 0;)
        for (int i = std::min((*this)[groups_[n]].end, end); i-- > groups_[n];)
            if ((*this)[i].unseen >= 0 && takes(i, at) && layer_of(i) == layer_of(top)) return i;
    return top;
}

bool Spots::hover(std::vector<int> path) {
    bool changes = false;
    auto turn = [&](int i, bool hovered) {
        Spot& spot = (*this)[i];
        // An element without extras has no hover look, so its turning doesn't count as a change.
        if (std::exchange(spot.hovered, hovered) != hovered) changes |= spot.element->more != nullptr;
    };
    for (int i : hovered_)
        if (!contains(path, i)) turn(i, false);
    hovered_groups_.clear();
    groups_.clear();
    // The path runs from the innermost spot outwards; reversed, it leaves the innermost group
    // last, as `hit` expects.
    for (int i : std::views::reverse(path)) {
        turn(i, true);
        if (const Spot& spot = (*this)[i]; spot.element->more && !spot.element->more->group.empty()) {
            hovered_groups_.push_back(spot.id);
            groups_.push_back(i);
        }
    }
    hovered_ = std::move(path);
    return changes;
}

int Spots::find(uint64_t id) const {
    const auto spot = std::ranges::find(list_, id, &Spot::id);
    return spot == list_.end() ? -1 : static_cast<int>(spot - list_.begin());
}

int Spots::find(std::string_view key) const {
    const int i = find(id_of(key));
    // The key is compared too, since different keys can share a hash and an id may come from
    // `mix`.
    return i >= 0 && (*this)[i].element->key == key ? i : -1;
}

int Spots::group_of(int spot) const {
    const Extras* more = (*this)[spot].element->more.get();
    if (!more || more->in_group.empty()) return -1;
    for (int i = spot; i >= 0; i = (*this)[i].parent)
        if (const Extras* around = (*this)[i].element->more.get(); around && around->group == more->in_group)
            return i;
    return -1;
}

std::vector<int> Spots::path(int spot, bool through_overlays) const {
    std::vector<int> path;
    for (int i = spot; i >= 0; i = (*this)[i].parent) {
        path.push_back(i);
        // The overlay itself is already in the path when the walk stops.
        if ((*this)[i].overlay && !through_overlays) break;
    }
    return path;
}

bool Spots::inside(int spot, int outer) const {
    for (; spot >= 0; spot = (*this)[spot].parent)
        if (spot == outer) return true;
    return false;
}

}  // namespace zelk::ui

/*
 * Compares the command lists of two frames and gives the boxes that must be painted anew.
 * `look_at` flattens each canvas into sums and boxes, where a command's sum includes the clips and
 * groups around it, so that a changed clip changes all it holds. `changes` sets aside the equal
 * beginning and end of both lists, matches the middle in order, and hands the boxes of whatever
 * has no partner to `add_change`, which keeps them few.
 */
#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "ui/paint/extent.h"
#include "ui/paint/painter.h"
#include "ui/paint/sum.h"
#include "ui/text/shaped.h"

namespace zelk::ui {

// An empty box adds nothing, wherever it stands: the other is returned as it is.
Box joined(const Box& a, const Box& b) {
    if (a.width <= 0 || a.height <= 0) return b;
    if (b.width <= 0 || b.height <= 0) return a;
    float x = std::min(a.x, b.x), y = std::min(a.y, b.y);
    return {x, y, std::max(a.x + a.width, b.x + b.width) - x, std::max(a.y + a.height, b.y + b.height) - y};
}

// Boxes that don't meet give a width or height of 0, not a negative one.
Box common(const Box& a, const Box& b) {
    float x = std::max(a.x, b.x), y = std::max(a.y, b.y);
    return {x, y, std::max(0.0f, std::min(a.x + a.width, b.x + b.width) - x),
            std::max(0.0f, std::min(a.y + a.height, b.y + b.height) - y)};
}

namespace {

Box grown(const Box& box, float by) {
    return {box.x - by, box.y - by, box.width + 2 * by, box.height + 2 * by};
}

// The template serves the commands that stay within their `box`; the overloads below win for those
// that reach beyond it or paint nothing themselves.
struct Extent {
    template <typename T>
    Box operator()(const T& c) const {
        return c.box;
    }
    Box operator()(const Canvas::Cast& c) const {
        // With a spread of 2 and a blur of 8 the box grows by 2 + 12 + 2 = 16 on each side, and is
        // then moved by the shadow's offset.
        Box box = grown(c.box, c.shadow.spread + c.shadow.blur * 1.5f + 2);
        return {box.x + c.shadow.x, box.y + c.shadow.y, box.width, box.height};
    }
    Box operator()(const Canvas::Draw& c) const {
        if (!c.path) return {};
        const Box& box = c.path.box();
        // The box is that of the points, so half the line's width lies outside it. The zoom
        // applies to the box and not to that width.
        return grown(
            {c.at.x + box.x * c.zoom, c.at.y + box.y * c.zoom, box.width * c.zoom, box.height * c.zoom},
            c.width / 2 + 1);
    }
    Box operator()(const Canvas::Write& c) const {
        if (!c.text) return {};
        float reach = 2;  // letters lean out of their boxes, some far up and down
        // The cast holds only if each text in a canvas is a `Shaped`. A group of size 30 makes the
        // reach 15; one of size 3 leaves it at 2.
        for (const Shaped::Group& group : static_cast<const Shaped&>(*c.text).groups)
            reach = std::max(reach, group.size * 0.5f);
        float left = 0;
        for (const TextLayout::Line& line : c.text->lines) left = std::max(left, line.left);
        return grown({c.at.x, c.at.y, c.text->width + left, c.text->height}, reach);
    }
    Box operator()(const Canvas::Clip&) const { return {}; }
    Box operator()(const Canvas::Group&) const { return {}; }
    Box operator()(const Canvas::End&) const { return {}; }
};

// Commands are told apart by their sums. Texts and images are told apart by their place in memory: the frames
// that are compared keep theirs alive.
void sum_up(Sum& s, const Canvas::Fill& c) { s.add(c.box, c.radius, c.colour); }
void sum_up(Sum& s, const Canvas::Blend& c) {
    s.add(c.box, c.radius, c.gradient.angle, c.gradient.from, c.gradient.to, c.gradient.from_at,
          c.gradient.to_at);
}
void sum_up(Sum& s, const Canvas::Border& c) { s.add(c.box, c.radius, c.widths, c.colour); }
void sum_up(Sum& s, const Canvas::Cast& c) {
    s.add(c.box, c.radius, c.shadow.x, c.shadow.y, c.shadow.blur, c.shadow.spread, c.shadow.colour);
}
void sum_up(Sum& s, const Canvas::Draw& c) {
    s.add(c.path ? c.path.sum() : 0, c.colour, c.width, c.at, c.zoom);
}
void sum_up(Sum& s, const Canvas::Write& c) { s.add(c.text.get(), c.at, c.colour); }
void sum_up(Sum& s, const Canvas::Show& c) { s.add(c.image.pixels(), c.box, c.radius, c.fit); }
void sum_up(Sum& s, const Canvas::Icon& c) {
    s.add(c.box, c.colour, c.turned).mix(c.path.data(), c.path.size());
}
void sum_up(Sum& s, const Canvas::Clip& c) { s.add(c.box, c.radius); }
void sum_up(Sum& s, const Canvas::Group& c) { s.add(c.opacity); }
// `look_at` deals with End before it sums, but `std::visit` needs an overload for each kind.
void sum_up(Sum&, const Canvas::End&) {}

struct Seen {
    uint64_t sum;  // of the command and of all that encloses it
    Box box;
};

std::vector<Seen> look_at(const Canvas& canvas) {
    std::vector<Seen> all;
    all.reserve(canvas.commands.size());
    // The innermost surroundings are last. The first entry stands for no clip at all and is never
    // popped.
    std::vector<Seen> around{{0, {-1e6f, -1e6f, 2e6f, 2e6f}}};
    // What is in a faded group shines through as one: it changes as one, too.
    size_t group_depth = 0, group_begin = 0;
    auto end = [&] {
        // The faded group itself ends here: its entries become one, with a sum made of theirs and
        // a box around them all. A group that shows nothing leaves no entry.
        if (around.size() == group_depth) {
            Sum sum;
            Box box;
            for (size_t i = group_begin; i < all.size(); i++)
                sum.add(all[i].sum), box = joined(box, all[i].box);
            all.resize(group_begin);
            if (box.width > 0) all.push_back({sum.value, box});
            group_depth = 0;
        }
        around.pop_back();
    };
    for (const Canvas::Command& command : canvas.commands) {
        if (std::holds_alternative<Canvas::End>(command)) {
            // An End without a beginning is passed over, or it would pop the outermost entry.
            if (around.size() > 1) end();
            continue;
        }
        Sum sum;
        // The index keeps apart commands of different kinds whose fields are alike.
        sum.add(around.back().sum, command.index());
        std::visit([&](const auto& c) { sum_up(sum, c); }, command);
        if (auto* clip = std::get_if<Canvas::Clip>(&command)) {
            around.push_back({sum.value, common(around.back().box, clip->box)});
        } else if (auto* group = std::get_if<Canvas::Group>(&command)) {
            around.push_back({sum.value, around.back().box});
            // Only the outermost faded group is noted, as those inside it are folded into it
            // anyway. The depth is taken after the push, to match the check in `end`.
            if (group->opacity < 1 && group_depth == 0) group_depth = around.size(), group_begin = all.size();
        } else if (Box box = common(around.back().box, extent(command)); box.width > 0 && box.height > 0) {
            all.push_back({sum.value, box});
        }
    }
    while (around.size() > 1) end();
    return all;
}

float area(const Box& box) { return box.width * box.height; }

// Few boxes cost little to look through; far apart they must not become one.
void add_change(std::vector<Box>& changed, Box box) {
    constexpr size_t kMost = 6;
    for (size_t i = 0; i < changed.size();) {
        Box both = joined(changed[i], box);
        // Two boxes of 10 by 10 that begin 30 apart join: 400 is within 200 * 1.2 + 400 = 640. If
        // they begin 100 apart, 1100 is too much.
        if (area(both) <= (area(changed[i]) + area(box)) * 1.2f + 400) {
            box = both;
            changed.erase(changed.begin() + static_cast<long>(i));
            // The larger box may now suit one that was passed over, so the search starts again. It
            // ends, since each join takes one out of the list.
            i = 0;
        } else {
            i++;
        }
    }
    changed.push_back(box);
    if (changed.size() <= kMost) return;
    size_t first = 0, second = 1;
    // One too many: the pair whose union adds the least area is joined.
    float least = INFINITY;
    for (size_t i = 0; i < changed.size(); i++)
        for (size_t k = i + 1; k < changed.size(); k++)
            if (float more = area(joined(changed[i], changed[k])) - area(changed[i]) - area(changed[k]);
                more < least)
                least = more, first = i, second = k;
    Box both = joined(changed[first], changed[second]);
    // `second` is the greater index; erased first, it leaves `first` valid.
    changed.erase(changed.begin() + static_cast<long>(second));
    changed.erase(changed.begin() + static_cast<long>(first));
    // Five are left of seven, so this call ends with six at most.
    add_change(changed, both);
}

}  // namespace

Box extent(const Canvas::Command& command) { return std::visit(Extent(), command); }

std::vector<Box> changes(const Canvas& before, const Canvas& now) {
    std::vector<Seen> old = look_at(before), fresh = look_at(now);
    auto alike = [](const Seen& a, const Seen& b) { return a.sum == b.sum; };
    auto [old_begin, fresh_begin] = std::mismatch(old.begin(), old.end(), fresh.begin(), fresh.end(), alike);
    // The search from the back stops where the equal beginning ended, so that no entry counts for
    // both.
    auto [old_end, fresh_end] = std::mismatch(old.rbegin(), std::reverse_iterator(old_begin), fresh.rbegin(),
                                              std::reverse_iterator(fresh_begin), alike);
    std::vector<Box> changed;
    // In between, what stands in both lists in the same order looks the same.
    std::unordered_multimap<uint64_t, size_t> places;
    const auto first = static_cast<size_t>(old_begin - old.begin()),
               last = static_cast<size_t>(old_end.base() - old.begin());
    for (size_t i = last; i-- > first;) places.emplace(old[i].sum, i);
    size_t next = first;
    for (auto it = fresh_begin; it != fresh_end.base(); ++it) {
        size_t found = SIZE_MAX;
        auto [from, to] = places.equal_range(it->sum);
        // Only places from `next` on will do: a match further back would mean the two were painted
        // in another order.
        for (auto place = from; place != to; ++place)
            if (place->second >= next) found = std::min(found, place->second);
        if (found == SIZE_MAX) {
            add_change(changed, it->box);
            continue;
        }
        // Old entries that were passed over are gone or have moved. From A B C D to A C B D, C
        // matches and B is passed over; then B finds no place left and is added as new.
        for (; next < found; next++) add_change(changed, old[next].box);
        next = found + 1;
    }
    for (; next < last; next++) add_change(changed, old[next].box);
    for (Box& box : changed) {
        // Out to whole pixels with one to spare: from 10.3 to 15.3 becomes from 9 to 17.
        float x = std::floor(box.x - 1), y = std::floor(box.y - 1);
        box = {x, y, std::ceil(box.x + box.width + 1) - x, std::ceil(box.y + box.height + 1) - y};
    }
    return changed;
}

}  // namespace zelk::ui

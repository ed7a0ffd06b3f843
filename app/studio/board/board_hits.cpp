/*
 * Finds the item under a place and thins out drawn lines, both resting on the distance from a
 * point to a segment. Items are tried from the last to the first, each by the rule of its kind.
 * Distances are those of the board, so a caller that thinks in pixels has to divide by the zoom.
 */
#include "app/studio/board/board_hits.h"

#include <algorithm>
#include <cmath>

namespace zelk::app {
namespace {

// A radius of zero or less holds nothing. Squaring would hide its sign, and a thin open ellipse
// would seem to have a hole.
bool in_ellipse(BoardPoint p, BoardPoint centre, float rx, float ry) {
    if (rx <= 0 || ry <= 0) return false;
    const float x = (p.x - centre.x) / rx, y = (p.y - centre.y) / ry;
    return x * x + y * y <= 1;
}

// The nearest place is clamped to the segment: from (0,0) to (10,0), the point (13,4) is 5 away
// from the end. Without length, a itself is measured.
float distance_to_segment(BoardPoint p, BoardPoint a, BoardPoint b) {
    const BoardPoint way = b - a, off = p - a;
    const float length = way.x * way.x + way.y * way.y;
    const float t = length > 0 ? std::clamp((off.x * way.x + off.y * way.y) / length, 0.0f, 1.0f) : 0;
    return std::hypot(off.x - t * way.x, off.y - t * way.y);
}

bool hits(const BoardItem& item, BoardPoint p, float near) {
    // A text makes a box or an ellipse solid to the pointer even without a fill.
    const bool open = !item.fill && item.text.empty();
    const BoardRect& r = item.rect;
    const float reach = 1 + near;
    switch (item.kind) {
        case BoardItem::box: {
            const BoardRect inside = r.grown(-near);
            return r.grown(near).contains(p) && !(open && inside.w > 0 && inside.h > 0 && inside.contains(p));
        }
        case BoardItem::text_item:
        case BoardItem::note: return r.grown(near).contains(p);
        case BoardItem::ellipse: {
            const BoardPoint centre{r.x + r.w / 2, r.y + r.h / 2};
            return in_ellipse(p, centre, r.w / 2 + near, r.h / 2 + near) &&
                   !(open && in_ellipse(p, centre, r.w / 2 - near, r.h / 2 - near));
        }
        case BoardItem::arrow: return distance_to_segment(p, item.from, item.to) <= reach;
        case BoardItem::pen: {
            if (!item.bounds() || !item.bounds()->grown(reach).contains(p)) return false;
            // Moving a stroke leaves its points as drawn, so the pointer is moved back instead.
            const BoardPoint own = p - item.moved;
            const std::vector<BoardPoint>& points = item.stroke->points;
            // A stroke of one point has no segments and is hit here.
            if (distance_to_segment(own, points[0], points[0]) <= reach) return true;
            for (size_t i = 1; i < points.size(); i++)
                if (distance_to_segment(own, points[i - 1], points[i]) <= reach) return true;
            return false;
        }
        default: return false;
    }
}

// Keeps both ends and splits at the farthest point until none is too far off. Its own stack spares
// deep recursion; the points mustn't be empty.
std::vector<BoardPoint> simplified(const std::vector<BoardPoint>& points, float farthest) {
    std::vector<bool> kept(points.size());
    kept.front() = kept.back() = true;
    std::vector<std::pair<size_t, size_t>> ranges{{0, points.size() - 1}};
    while (!ranges.empty()) {
        const auto [from, to] = ranges.back();
        ranges.pop_back();
        size_t farthest_one = from;
        float away = farthest;
        for (size_t i = from + 1; i < to; i++)
            if (const float own = distance_to_segment(points[i], points[from], points[to]); own > away)
                away = own, farthest_one = i;
        if (farthest_one == from) continue;
        kept[farthest_one] = true;
        ranges.emplace_back(from, farthest_one);
        ranges.emplace_back(farthest_one, to);
    }
    std::vector<BoardPoint> few;
    for (size_t i = 0; i < points.size(); i++)
        if (kept[i]) few.push_back(points[i]);
    return few;
}

}  // namespace

const BoardItem* hit_item(const BoardItems& items, BoardPoint at, float near) {
    for (size_t i = items.size(); i-- > 0;)
        if (hits(*items[i], at, near)) return items[i].get();
    return nullptr;
}

std::vector<BoardPoint> simplify_stroke(const std::vector<BoardPoint>& points, float farthest, size_t most) {
    if (points.size() <= 2) return points;
    // `most` must be at least 2 and `farthest` above 0, or the loop below can't end.
    std::vector<BoardPoint> few = simplified(points, farthest);
    while (few.size() > most) few = simplified(few, farthest *= 1.4f);
    return few;
}

}  // namespace zelk::app

/*
 * Turns the commands of a canvas into the steps of a Plan, with edges on whole pixels and clipped
 * to one area. Planner goes through the commands once and in order, and leaves out what its
 * current clip hides. Clip and Group put the clip on a stack and narrow it, and End brings it
 * back. Glyphs of texts go into one list of the plan, where steps name them by index. The coverage
 * of paths is kept in a store that outlives the plan and is used here without a lock, so plans
 * have to be made one at a time.
 */
#include "ui/paint/plan.h"

#include <algorithm>
#include <cmath>

#include "ui/paint/extent.h"
#include "ui/paint/image_qt.h"
#include "ui/text/shaped.h"

namespace zelk::ui {
namespace {

// Halves go up on both sides of zero: 2.5 becomes 3 and -2.5 becomes -2. A shift by whole pixels
// therefore doesn't change how a place is rounded, which std::lround wouldn't grant below zero.
int whole(float value) { return static_cast<int>(std::floor(value + 0.5f)); }
PixelBox grown(const PixelBox& box, int by) { return {box.x0 - by, box.y0 - by, box.x1 + by, box.y1 + by}; }

// Made at the first use and never destroyed, so nothing can find it gone while the program ends.
Coverings& coverings() {
    static auto& kept = *new Coverings;
    return kept;
}

class Planner {
public:
    Planner(float scale, const PixelBox& area, Plan& plan) : scale_(scale), clip_(area), plan_(plan) {}

    // The place in the list is a member because a Group looks ahead from it. Clips and groups
    // still open at the end get their End here: painters blend a group into what lies below when
    // they meet its End.
    void run(const std::vector<Canvas::Command>& commands) {
        for (next_ = commands.data(), end_ = next_ + commands.size(); next_ < end_; next_++)
            std::visit([this](const auto& command) { draw(command); }, *next_);
        while (!open_.empty()) draw(Canvas::End());
    }

private:
    template <typename Step>
    void add(const PixelBox& place, Step step) {
        if (!place.cut(clip_).empty()) plan_.steps.emplace_back(std::move(step));
    }
    bool hidden(const PixelBox& place) const { return place.cut(clip_).empty(); }
    PixelBox pixels(const Box& box) const { return to_pixels(box, scale_); }

    void draw(const Canvas::Fill& c) { fill(pixels(c.box), c.radius, c.colour); }
    // Also used by borders without a hole, straight lines and the bars of texts. The step keeps
    // the whole box, not the part inside the clip, or round corners would move to the clip's edge.
    void fill(const PixelBox& box, const Corners& radius, Colour colour) {
        if (colour.visible() && !hidden(box))
            plan_.steps.emplace_back(Plan::Fill{RoundBox(box, radius, scale_), premultiplied(colour)});
    }

    void draw(const Canvas::Blend& c) {
        PixelBox box = pixels(c.box);
        if (!hidden(box)) plan_.steps.emplace_back(Plan::Shade{RoundBox(box, c.radius, scale_), c.gradient});
    }

    void draw(const Canvas::Border& c) {
        PixelBox box = pixels(c.box);
        if (!c.colour.visible() || hidden(box)) return;
        float left = border_pixels(c.widths.left, scale_), top = border_pixels(c.widths.top, scale_);
        float right = border_pixels(c.widths.right, scale_), bottom = border_pixels(c.widths.bottom, scale_);
        if (left + top + right + bottom <= 0) return;
        PixelBox hole{box.x0 + static_cast<int>(left), box.y0 + static_cast<int>(top),
                      box.x1 - static_cast<int>(right), box.y1 - static_cast<int>(bottom)};
        // Where the sides meet there is nothing left to spare: a box 10 pixels high with 5 above
        // and 5 below is simply filled.
        if (hole.empty()) return fill(box, c.radius, c.colour);
        float most = static_cast<float>(std::min(box.width(), box.height())) / 2;
        // The corner of the hole is what remains of the outer radius after each side's width, so
        // it may differ across and down. A radius of 10 pixels with 2 on the left and 4 above
        // gives 8 by 6. Where a side is thicker than the radius, the corner of the hole is square.
        auto inner = [&](float radius, float x, float y) {
            float r = std::min(radius * scale_, most);
            return std::array{std::max(r - x, 0.0f), std::max(r - y, 0.0f)};
        };
        RoundBox inside(
            hole, {inner(c.radius.top_left, left, top), inner(c.radius.top_right, right, top),
                   inner(c.radius.bottom_right, right, bottom), inner(c.radius.bottom_left, left, bottom)});
        plan_.steps.emplace_back(
            Plan::Ring{RoundBox(box, c.radius, scale_), inside, premultiplied(c.colour)});
    }

    void draw(const Canvas::Cast& c) {
        const Shadow& s = c.shadow;
        PixelBox cast = pixels({c.box.x + s.x - s.spread, c.box.y + s.y - s.spread,
                                c.box.width + 2 * s.spread, c.box.height + 2 * s.spread});
        // A negative spread can shrink the shadow to nothing. The test by extent comes before
        // soft_box, so that no blur is made for a shadow out of sight.
        if (!s.colour.visible() || cast.empty() || hidden(pixels(extent(c)))) return;
        float radius =
            std::max({c.radius.top_left, c.radius.top_right, c.radius.bottom_left, c.radius.bottom_right});
        // The radius grows with the shadow, 4 with a spread of 2 to 6, but a square box keeps a
        // square shadow. One radius, the largest of the four, serves for all corners.
        if (radius > 0) radius = std::max(0.0f, radius + s.spread);
        radius = std::min(radius * scale_, static_cast<float>(std::min(cast.width(), cast.height())) / 2);
        auto soft = soft_box(cast.width(), cast.height(), radius, s.blur * scale_);
        // The blur reaches beyond the shadow's own box, so the place grows by as much before it is
        // tested against the clip.
        cast = grown(cast, soft->reach);
        add(cast, Plan::Soft{cast, soft, radius, s.blur * scale_, RoundBox(pixels(c.box), c.radius, scale_),
                             premultiplied(s.colour)});
    }

    void draw(const Canvas::Draw& c) {
        if (!c.colour.visible() || !c.path) return;
        if (c.width > 0 && c.path.path().points.size() == 2 && straight_line(c)) return;
        if (hidden(pixels(extent(c)))) return;
        // The product of two floats is exact in double. Places that lie whole pixels apart thus
        // keep the same fraction of a pixel, and a large place doesn't lose it.
        coverings().find(c.path, c.zoom * scale_, c.width * scale_, double{c.at.x} * scale_,
                         double{c.at.y} * scale_, clip_, parts_);
        for (Coverings::Part& part : parts_)
            plan_.steps.emplace_back(Plan::Covered{std::move(part), premultiplied(c.colour)});
    }

    // Level and upright lines are as sharp as borders.
    bool straight_line(const Canvas::Draw& c) {
        auto place = [&](Point p) { return Point{c.at.x + p.x * c.zoom, c.at.y + p.y * c.zoom}; };
        const Point a = place(c.path.path().points[0]), b = place(c.path.path().points[1]);
        if (a.x != b.x && a.y != b.y) return false;
        int thick = static_cast<int>(border_pixels(c.width, scale_));
        // The line is centred on its path and then moved to a whole pixel. At x = 8, one pixel
        // thick, it starts at whole(7.5) = 8; at x = 10, three thick, at whole(8.5) = 9 and covers
        // 9 to 11.
        auto start = [&](float middle) { return whole(middle * scale_ - static_cast<float>(thick) / 2); };
        PixelBox box =
            pixels({std::min(a.x, b.x), std::min(a.y, b.y), std::abs(a.x - b.x), std::abs(a.y - b.y)});
        if (a.x == b.x)
            box.x0 = start(a.x), box.x1 = box.x0 + thick;
        else
            box.y0 = start(a.y), box.y1 = box.y0 + thick;
        fill(box, {}, c.colour);
        return true;
    }

    void draw(const Canvas::Write& c) {
        if (!c.text) return;
        // Takes for granted that a text is a Shaped; nothing checks it here.
        const auto& text = static_cast<const Shaped&>(*c.text);
        const Colour colour = c.colour.visible() ? c.colour : text.colour;
        // The whole text moves by whole pixels: its lines and letters never change their distances.
        const int x = whole(c.at.x * scale_), y = whole(c.at.y * scale_);
        auto bars = [&](const std::vector<Shaped::Bar>& some) {
            for (const Shaped::Bar& bar : some) {
                PixelBox box = pixels(bar.box);
                fill({box.x0 + x, box.y0 + y, box.x1 + x, box.y1 + y}, bar.radius, bar.colour);
            }
        };
        bars(text.under);
        auto above = [&](const Shaped::Group& group) {
            return static_cast<float>(y) + (group.baseline + group.size) * scale_ <
                   static_cast<float>(clip_.y0);
        };
        // The search by halves needs the groups in order from top to bottom. Those that end above
        // the clip are skipped, and the loop stops at the first that begins below it. One size
        // below the baseline and two above it are taken as a group's reach.
        for (auto group = std::partition_point(text.groups.begin(), text.groups.end(), above);
             group != text.groups.end(); ++group) {
            if (static_cast<float>(y) + (group->baseline - 2 * group->size) * scale_ >
                static_cast<float>(clip_.y1))
                break;
            write(*group, x, y, group->colour.visible() ? group->colour : colour);
        }
        bars(text.over);
    }

    void write(const Shaped::Group& group, int x, int y, Colour colour) {
        GlyphSet& set = glyphs_of(*group.face, group.size * scale_);
        const int baseline = y + static_cast<int>(std::lround(group.baseline * scale_));
        const size_t first = plan_.glyphs.size();
        PixelBox place;
        for (const Glyph* glyph = group.first; glyph < group.last; glyph++) {
            if (glyph->number == kNothing) continue;
            float pen = (group.shift + glyph->pen + static_cast<float>(glyph->dx) / 32) * scale_;
            // The pen counts in quarters of a pixel. 10.3 gives 41 steps: pixel 10 and phase 1.
            // Left of zero it holds as well: -1 step is pixel -1 and phase 3, thanks to the shift
            // that rounds down and the unsigned remainder. The shift by 2 fits four phases, so it
            // has to change along with kPhases.
            int steps = whole(pen * GlyphSet::kPhases);
            uint32_t number = set.number(glyph->number, static_cast<unsigned>(steps) % GlyphSet::kPhases);
            const GlyphPicture& picture = set.pictures()[number];
            int left = x + (steps >> 2) + picture.left;
            int top =
                baseline + picture.top + (glyph->dy ? whole(static_cast<float>(glyph->dy) / 32 * scale_) : 0);
            PixelBox own{left, top, left + picture.width, top + picture.height};
            if (hidden(own)) continue;
            place = place.empty() ? own : place.joined(own);
            plan_.glyphs.push_back({left, top, number});
        }
        if (plan_.glyphs.size() > first)
            plan_.steps.emplace_back(Plan::Glyphs{&set, first, plan_.glyphs.size(), place, colour});
    }

    void draw(const Canvas::Show& c) {
        if (!c.image || c.box.width <= 0 || c.box.height <= 0) return;
        auto width = static_cast<float>(c.image.width()), height = static_cast<float>(c.image.height());
        // Without another fit the image is stretched to the box. An image of 100 by 50 in a box of
        // 100 by 100 has the factors 1 and 2: contain takes 1 and leaves room above and below,
        // cover takes 2 and loses 50 at either side.
        float across = c.box.width / width, down = c.box.height / height;
        if (c.fit == Fit::contain) across = down = std::min(across, down);
        if (c.fit == Fit::cover) across = down = std::max(across, down);
        width *= across, height *= down;
        PixelBox all = pixels(
            {c.box.x + (c.box.width - width) / 2, c.box.y + (c.box.height - height) / 2, width, height});
        PixelBox place = all.cut(pixels(c.box));
        if (!hidden(place))
            plan_.steps.emplace_back(Plan::Picture{RoundBox(place, c.radius, scale_),
                                                   resized(c.image, all.width(), all.height()), all.x0,
                                                   all.y0});
    }

    void draw(const Canvas::Icon& c) {
        PixelBox place = pixels(c.box);
        if (hidden(place) || !c.colour.visible()) return;
        auto mask = icon_mask(c.path, place.width(), place.height(), c.turned);
        if (!mask->coverage.empty())
            plan_.steps.emplace_back(Plan::Stencil{place, mask, premultiplied(c.colour)});
    }

    void draw(const Canvas::Clip& c) {
        RoundBox shape(pixels(c.box), c.radius, scale_);
        // Clips are planned even if nothing remains visible in them, as their End takes an empty
        // one out again.
        open_.push_back({clip_, true});
        clip_ = clip_.cut(shape.box);
        plan_.steps.emplace_back(Plan::Clip{shape});
    }

    void draw(const Canvas::Group& c) {
        // A group of full opacity needs no picture of its own and gets no step, but its End must
        // still find an entry on the stack.
        open_.push_back({clip_, c.opacity < 1});
        if (c.opacity >= 1) return;
        // Joins the extents of what follows up to the matching End, counting nested clips and
        // groups. Painters set aside pixels for a group's place, so it should be no larger than
        // its contents.
        Box inside;
        int depth = 1;
        for (const Canvas::Command* command = next_ + 1; command < end_ && depth > 0; command++) {
            if (std::holds_alternative<Canvas::End>(*command))
                depth--;
            else if (std::holds_alternative<Canvas::Clip>(*command) ||
                     std::holds_alternative<Canvas::Group>(*command))
                depth++;
            inside = joined(inside, extent(*command));
        }
        // An invisible group gets an empty clip. What stands in it is then hidden like anything
        // outside the area, and the group itself goes at its End.
        clip_ = c.opacity > 0 ? clip_.cut(grown(pixels(inside), 1)) : PixelBox();
        plan_.steps.emplace_back(Plan::Group{clip_, std::max(c.opacity, 0.0f)});
    }

    void draw(const Canvas::End&) {
        if (open_.empty()) return;
        clip_ = open_.back().clip;
        // If the last step is a Clip or Group, it must be the one that closes here: inner ones
        // have been removed or are followed by their own End.
        if (open_.back().planned) {
            // Nothing was to be seen in it: as if it had never been there.
            const Plan::Step& last = plan_.steps.back();
            if (std::holds_alternative<Plan::Clip>(last) || std::holds_alternative<Plan::Group>(last))
                plan_.steps.pop_back();
            else
                plan_.steps.emplace_back(Plan::End());
        }
        open_.pop_back();
    }

    struct Open {
        PixelBox clip;
        bool planned;
    };
    float scale_;
    PixelBox clip_;
    Plan& plan_;
    std::vector<Open> open_;
    std::vector<Coverings::Part> parts_;
    const Canvas::Command *next_ = nullptr, *end_ = nullptr;
};

}  // namespace

void make_plan(const Canvas& canvas, float scale, const PixelBox& area, Plan& plan) {
    plan.steps.clear();
    plan.glyphs.clear();
    // Old glyphs and corners go before planning starts, not after. Steps hold a bare pointer to
    // their GlyphSet, which has to last until the plan is painted.
    forget_old_glyphs();
    forget_old_corners();
    Planner(scale, area, plan).run(canvas.commands);
    coverings().make_missing();
}

// An angle of 0 runs upwards and 90 to the right. For 90 degrees, a box from 0 to 100 and stops at
// 0 and 1, the length is 100, across is 0.01 and start 0.005: pixel 0 lies at 0.005 and pixel 99
// at 0.995, as their centres do. The lower limits keep stops at the same place and empty boxes
// from dividing by zero.
GradientLine gradient_line(const Gradient& gradient, const PixelBox& box) {
    float angle = gradient.angle * static_cast<float>(M_PI) / 180, dx = std::sin(angle),
          dy = -std::cos(angle);
    float length =
        std::abs(dx) * static_cast<float>(box.width()) + std::abs(dy) * static_cast<float>(box.height());
    float span = std::max(gradient.to_at - gradient.from_at, 1e-4f) * std::max(length, 1.0f);
    GradientLine line{0, dx / span, dy / span};
    float x = static_cast<float>(box.x0 + box.x1 - 1) / 2, y = static_cast<float>(box.y0 + box.y1 - 1) / 2;
    line.start = (0.5f - gradient.from_at) * length / span - x * line.across - y * line.down;
    return line;
}

// The weights add up to 8, so white comes to 255 / 64 = 3 and black to 0. Pure red gives 63 / 64
// and counts as 0 too.
int lightness(Colour text) { return (text.r * 2 + text.g * 5 + text.b) / 8 / 64; }
// Lightness 0 leaves coverage as it is. For 3 the power is about 0.77, which lifts a coverage of
// 0.5 to about 0.59.
float edge_power(int lightness) { return 1 / (1 + 0.1f * static_cast<float>(lightness)); }

}  // namespace zelk::ui

/*
 * Turns laid out spots into canvas commands, parents before children. Each element's look is first
 * changed by hover and drag state, then its box, content, children and scroll bars are added,
 * inside group and clip commands where these are needed. Elements that appear with a hovered group
 * but stand outside it are put aside in above_ and painted after the rest of the layer. Every
 * Group or Clip that is opened must be closed by an End, innermost first.
 */
#include "ui/window/painting.h"

#include <algorithm>

#include "ui/window/contents.h"
#include "ui/window/scroll_bars.h"

namespace zelk::ui {
namespace {

// What a hovered element changes about the texts inside it, where they have no colour of their own.
struct TextChange {
    // While this isn't visible, the text keeps its own colour.
    Colour colour;
    bool underline = false;
};

bool inside(const Box& box, const Box& outer) {
    // Positions are sums of floats; without this slack, rounding alone would make a child seem to
    // stick out.
    constexpr float kHair = 0.05f;
    return box.x >= outer.x - kHair && box.y >= outer.y - kHair &&
           box.x + box.width <= outer.x + outer.width + kHair &&
           box.y + box.height <= outer.y + outer.height + kHair;
}

class Painting {
public:
    Painting(Canvas& canvas, const Spots& spots, const PaintState& state)
        : canvas_(canvas), spots_(spots), state_(state) {}

    void paint_layer(int layer) {
        paint(layer, {});
        // Painting an entry may add further ones to above_, so the loop counts by index, asks for
        // the size each time and copies the entry before it paints.
        for (size_t i = 0; i < above_.size(); ++i) {
            const auto [index, text] = above_[i];
            // These are painted outside their parents' commands, so the clip has to be found
            // again: the nearest ancestor that clips, or the layer itself at the end of the climb.
            int around = spots_[index].parent;
            while (around != layer && !spots_[around].element->style.clip) around = spots_[around].parent;
            const bool clips = spots_[around].element->style.clip;
            if (clips) canvas_.add(Canvas::Clip{spots_[around].seen, {}});
            paint(index, text, true);
            if (clips) canvas_.add(Canvas::End{});
        }
    }

private:
    void paint(int index, TextChange text, bool above = false) {
        const Spot& spot = spots_[index];
        const Element& element = *spot.element;
        Look look = spot.look;
        // An element's own text colour shuts out a hover colour from further up. This comes before
        // change(), so that the element's own hover can still set one.
        if (element.text_style.colour.visible()) text.colour = {};
        if (element.more) change(index, look, text);
        // Returning here leaves out the children too. The limit is about one step in 255, too
        // faint to be seen.
        if (!look.visible || look.opacity <= 0.004f) return;
        // The second pass sets above, or the element would be put aside again without end.
        if (!above && hangs_out(index)) {
            above_.emplace_back(index, text);
            return;
        }
        // Only a clipping element can be skipped whole; without clipping, children may show
        // although their parent's own box doesn't.
        if (element.style.clip && empty(spot.seen)) return;

        // Opacity is applied once: at 0.5 either a group of 0.5 holds full colours, or there is no
        // group and each colour is faded by 0.5.
        const bool group = look.opacity < 1 && !fades_alone(element, look);
        const float faded = group ? 1 : look.opacity;
        if (group) canvas_.add(Canvas::Group{look.opacity});

        // A shadow reaches beyond its box and may show when the box itself is out of view.
        if (!empty(spot.seen) || (element.more && !element.more->shadows.empty()))
            paint_box(spot, look, faded);
        const bool clips = element.style.clip && sticks_out(index, look);
        if (clips) canvas_.add(Canvas::Clip{within_border(spot), inner_radius(element, look)});
        if (element.content && !empty(spot.seen)) paint_content(spot, look, text, faded);
        // Spots lie in tree order and end is the first index after a subtree. If child 5 ends at
        // 8, the next child is 8, and 6 and 7 are left to the call for 5.
        for (int child = index + 1; child < spot.end; child = spots_[child].end)
            if (spots_[child].drawn) paint(child, text);
        if (clips) canvas_.add(Canvas::End{});
        // The bars come after the clip has ended, so the rounded corners don't cut them, but
        // inside the group, so they fade along with the element.
        if (element.more && element.more->scroll && !empty(spot.seen)) paint_bars(spot);
        if (group) canvas_.add(Canvas::End{});
    }

    // Nothing in it lies over something else of it: fading its colour does, and painters need no layer.
    static bool fades_alone(const Element& element, const Look& look) {
        // Content over a fill would let the fill shine through if both were faded on their own.
        if (!element.children.empty() || (element.content && look.fill.visible())) return false;
        if (element.more && (!element.more->shadows.empty() || element.more->gradient)) return false;
        const Text* text = element.shows<Text>();
        return !element.content || element.shows<Icon>() || (text && text->runs.empty());
    }

    // The caller must have checked that the element has extras, as they are used here without a
    // test.
    void change(int index, Look& look, TextChange& text) const {
        const Extras& more = *spots_[index].element->more;
        auto lay_over = [&](const LookChange& change) {
            if (change.fill) look.fill = *change.fill;
            if (change.border) look.border = *change.border;
            if (change.opacity) look.opacity = *change.opacity;
            if (change.visible) look.visible = *change.visible;
            if (change.text) text.colour = *change.text;
            if (change.underline) text.underline = true;
        };
        // Later changes win: a fill from the element's own hover replaces that of its group, and
        // being dragged over replaces both.
        if (const int group = spots_.group_of(index); group >= 0 && spots_[group].hovered)
            lay_over(more.group_hover);
        if (spots_[index].hovered) lay_over(more.hover);
        if (state_.dragged_over == spots_[index].id) lay_over(more.dragged_over);
    }

    // It shows with its group, but stands beside that: there it lies over everything, as it is hit.
    bool hangs_out(int index) const {
        // The look in the spot is the one before any hover, so only elements that are hidden at
        // rest can qualify.
        if (spots_[index].look.visible) return false;
        const int group = spots_.group_of(index);
        return group >= 0 && !inside(spots_[index].box, spots_[group].box);
    }

    void paint_box(const Spot& spot, const Look& look, float faded) {
        const Element& element = *spot.element;
        // Shadows and gradient aren't given the fading: fades_alone() refuses elements that have
        // them, so below full opacity they are in a group and faded is 1.
        if (element.more) {
            for (const Shadow& shadow : element.more->shadows)
                canvas_.add(Canvas::Cast{spot.box, look.radius, shadow});
            if (element.more->gradient)
                canvas_.add(Canvas::Blend{spot.box, look.radius, *element.more->gradient});
        }
        if (look.fill.visible()) canvas_.fill(spot.box, look.fill.faded(faded), look.radius);
        const Edges& widths = element.style.border;
        if (look.border.visible() && widths.left + widths.top + widths.right + widths.bottom > 0)
            canvas_.add(Canvas::Border{spot.box, look.radius, widths, look.border.faded(faded)});
    }

    void paint_content(const Spot& spot, const Look& look, const TextChange& text, float faded) {
        const Element& element = *spot.element;
        // The measures below start from the element's own box, while the spot says where it is
        // painted; the difference moves them there.
        const Point shift{spot.box.x - element.box.x, spot.box.y - element.box.y};
        Box inner = inner_box(element);
        inner.x += shift.x, inner.y += shift.y;
        TextStyle style = spot.text;
        if (text.colour.visible()) style.colour = text.colour;
        if (element.shows<Text>()) {
            ShownText shown = shown_text(element);
            shown.at.x += shift.x, shown.at.y += shift.y;
            if (text.underline)
                for (const TextLayout::Line& line : shown.text->lines) {
                    // A baseline at 20.3 gives 22.5, the middle of a pixel row at scale 1, which
                    // keeps a thin line sharp.
                    const float y = std::round(shown.at.y + line.baseline) + 2.5f;
                    const float x = shown.at.x + line.left;
                    canvas_.line({x, y}, {x + line.width, y}, style.colour.faded(faded));
                }
            // Without a hover colour or fading, an empty colour is passed, so that nothing is laid
            // over the text's own.
            const bool own = !text.colour.visible() && faded == 1;
            canvas_.write(std::move(shown.text), shown.at, own ? Colour() : style.colour.faded(faded));
        } else if (const Icon* icon = element.shows<Icon>()) {
            canvas_.add(Canvas::Icon{icon->path, inner, style.colour.faded(faded), icon->turned});
        } else if (const Picture* picture = element.shows<Picture>()) {
            // Pictures and drawings aren't faded here either; fades_alone() puts them in a group.
            canvas_.add(Canvas::Show{picture->image, inner, look.radius, picture->fit});
        } else if (const Drawing* drawing = element.shows<Drawing>()) {
            if (drawing->paint) drawing->paint(canvas_, inner, style);
        }
    }

    // Most elements that clip have nothing to cut off: clipping costs the painters more than looking.
    bool sticks_out(int index, const Look& look) const {
        const Spot& spot = spots_[index];
        const Box border = within_border(spot);
        if (spot.element->shows<Text>()) {
            const ShownText shown = shown_text(*spot.element);
            const Point shift{spot.box.x - spot.element->box.x, spot.box.y - spot.element->box.y};
            return !inside(
                {shown.at.x + shift.x, shown.at.y + shift.y, shown.text->width, shown.text->height}, border);
        }
        // What a drawing paints isn't known beforehand, so it is always clipped.
        if (spot.element->shows<Drawing>()) return true;
        // Rounded corners can cut even a child that lies within the box, so any descendant at all
        // calls for the clip.
        const bool round = !(look.radius == Corners());
        for (int i = index + 1; i < spot.end; ++i)
            if (round || !inside(spots_[i].box, border)) return true;
        return false;
    }

    static Box within_border(const Spot& spot) {
        const Edges& border = spot.element->style.border;
        return {spot.box.x + border.left, spot.box.y + border.top,
                std::max(0.f, spot.box.width - border.left - border.right),
                std::max(0.f, spot.box.height - border.top - border.bottom)};
    }

    // The inner curve is the outer one less the thicker of the two borders that meet there: radius
    // 8 with borders of 1 and 3 leaves 5, and never less than 0.
    static Corners inner_radius(const Element& element, const Look& look) {
        const Edges& border = element.style.border;
        auto less = [](float radius, float a, float b) { return std::max(0.f, radius - std::max(a, b)); };
        return {less(look.radius.top_left, border.left, border.top),
                less(look.radius.top_right, border.right, border.top),
                less(look.radius.bottom_right, border.right, border.bottom),
                less(look.radius.bottom_left, border.left, border.bottom)};
    }

    void paint_bars(const Spot& spot) {
        const bool held = state_.bar == spot.id;
        // A bar under the pointer or held is at full strength whatever the time; otherwise
        // bar_strength() decides from the time, and at 0 nothing is drawn.
        const float strength = held ? 1 : bar_strength(spot, state_.now);
        if (strength <= 0) return;
        const Colour colour = state_.theme.text.faded((held ? 0.38f : 0.22f) * strength);
        for (bool vertical : {true, false})
            if (const Box thumb = thumb_of(spot, vertical); !empty(thumb)) canvas_.fill(thumb, colour, 3);
    }

    Canvas& canvas_;
    const Spots& spots_;
    const PaintState& state_;
    std::vector<std::pair<int, TextChange>> above_;
};

}  // namespace

void paint(Canvas& canvas, const Spots& spots, int spot, const PaintState& state) {
    Painting(canvas, spots, state).paint_layer(spot);
}

}  // namespace zelk::ui

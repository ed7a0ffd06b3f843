/*
 * Gives the contents of an element tree their measures and reads back what was shaped. `prepare`
 * walks down the tree with the inherited style and stores a callable in `element.measure`; the
 * layout asks it for sizes at trial widths. For a text that callable is a `TextMeasure`, which
 * keeps its shapes, so `shown_text` can later take the finished shape from the same object. The
 * callables point at the element's content, which therefore must stay in place as long as they are
 * used.
 */
#include "ui/window/contents.h"

#include <algorithm>
#include <utility>

#include "ui/window/lists.h"

namespace zelk::ui {
namespace {

constexpr float kOpen = std::numeric_limits<float>::infinity();

// A text is asked for its size many times in a frame, and painted at last: each shape is made once.
struct TextMeasure {
    const Text* text;
    TextStyle style;
    mutable ShapedText whole, broken;  // with all the room it wants, and in `room`
    mutable float room = -1, longest_word = -1;

    Measured operator()(float width) const {
        // A wrapping text asked for less than one unit answers with its longest word and no
        // height: this is how its least width is found.
        if (width < 1 && text->wraps) return {least_width(), 0, 0};
        const TextLayout& layout = *in(width);
        return {layout.width, layout.height, layout.lines[0].baseline};
    }

    // Lines that aren't on the left need to know the whole width.
    const ShapedText& in(float width, bool exactly = false) const {
        if (!whole) whole = shape(*text, style, kOpen);
        // The unbroken shape also serves where the room is too small, if the text neither wraps
        // nor takes an ellipsis.
        if (!exactly && (whole->width <= width || (!text->wraps && !text->ellipsis))) return whole;
        // One width is kept: another one shapes the text anew and replaces it.
        if (!broken || room != width) broken = shape(*text, style, width), room = width;
        return broken;
    }

    // With every word on its own line. Between ideographs a line may end anywhere.
    float least_width() const {
        if (longest_word >= 0) return longest_word;
        Text words = *text;
        words.wraps = false;
        words.max_lines = 0;
        // These are the UTF-8 lead bytes of U+3000 to U+D7FF. Continuation bytes end at BF, so
        // they can't match.
        auto ideograph = [](char c) { return c >= '\xe3' && c <= '\xed'; };
        if (std::ranges::any_of(words.text, ideograph)) return longest_word = style.size;
        std::ranges::replace(words.text, ' ', '\n');
        return longest_word = shape(words, style, kOpen)->width;
    }
};

Measured measure_picture(const Picture& picture, float room) {
    const auto width = static_cast<float>(picture.image.width());
    const auto height = static_cast<float>(picture.image.height());
    // Pictures shrink but don't grow: 400 by 200 in a room of 100 becomes 100 by 50. The test for
    // zero keeps the division below from it.
    if (width <= room || width == 0) return {width, height, height};
    return {room, height * room / width, height * room / width};
}

}  // namespace

TextStyle outermost_style(Colour text) {
    return {.colour = text,
            .size = 14,
            .line_height = 21,
            .font = kSans,
            .weight = Weight::normal,
            .slant = Slant::upright};
}

void prepare(Element& element, const TextStyle& around) {
    TextStyle inherited;
    const TextStyle* style = &around;
    if (element.text_style != TextStyle())
        inherited = inherit(around, element.text_style), style = &inherited;
    // A measure that is already there stays, with the style and shapes it has.
    if (element.content && !element.measure) {
        if (const Text* text = element.shows<Text>())
            element.measure = TextMeasure{.text = text, .style = *style};
        else if (const Picture* picture = element.shows<Picture>())
            element.measure = [picture](float room) { return measure_picture(*picture, room); };
        else if (const Drawing* drawing = element.shows<Drawing>(); drawing && drawing->measure)
            element.measure = [drawing, own = *style](float room) { return drawing->measure(own, room); };
        else if (const RowList* rows = element.shows<RowList>())
            element.measure = ListMeasure{rows, element.style.row_gap, *style};
    }
    for (Element& child : element.children) prepare(child, *style);
}

std::string text_in(const Element& element) {
    const Text* own = element.shows<Text>();
    std::string text = own ? own->text : std::string();
    for (const Element& child : element.children) {
        const std::string inner = text_in(child);
        if (!text.empty() && !inner.empty()) text += ' ';
        text += inner;
    }
    return text;
}

Box inner_box(const Element& element) {
    const Edges &border = element.style.border, &padding = element.style.padding;
    const Box& box = element.box;
    return {box.x + border.left + padding.left, box.y + border.top + padding.top,
            std::max(0.f, box.width - border.left - border.right - padding.left - padding.right),
            std::max(0.f, box.height - border.top - border.bottom - padding.top - padding.bottom)};
}

ShownText shown_text(const Element& element) {
    auto* measure = element.measure.target<TextMeasure>();
    if (!measure) return {};
    const Box inner = inner_box(element);
    // The same hair more that the layout gave.
    return {measure->in(inner.width + 0.01f, measure->text->align != Align::start), {inner.x, inner.y}};
}

}  // namespace zelk::ui

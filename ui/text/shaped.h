#pragma once
#include <memory>
#include <utility>
#include <vector>

#include "ui/text/paragraph.h"
#include "ui/text/text.h"

namespace zelk::ui {

// The one kind of `TextLayout`, as the painters see it.
class Shaped final : public TextLayout {
public:
    Shaped(const Text& text, const TextStyle& style, float width);
    Point place_of(size_t offset) const override;
    size_t offset_at(Point place) const override;
    size_t letter_at(Point place) const override;
    std::vector<Box> boxes_of(size_t begin, size_t end) const override;
    int run_at(Point place) const override;

    // Glyphs that stand side by side in one colour; invisible: that of the whole text.
    struct Group {
        const Face* face;
        float size;
        const Glyph *first, *last;
        float shift;     // of each glyph's pen
        float baseline;  // from the layout's top
        Colour colour;
    };
    struct Bar {
        Box box;
        float radius;
        Colour colour;
    };
    std::vector<Group> groups;
    std::vector<Bar> under, over;  // backgrounds; lines under and through letters
    Colour colour;
    size_t bytes_used() const;

private:
    // What a line has of a stretch.
    struct Part {
        const Paragraph* paragraph;
        const Stretch* stretch;
        uint32_t first, last;  // glyphs
        size_t begin, end;     // bytes of the paragraph
        float shift;
    };
    struct Row {
        const Paragraph* paragraph;
        size_t text_begin;        // of the paragraph
        size_t first, last, all;  // parts: those of the text, then the ellipsis
    };
    struct Click {
        size_t begin, end;
        int run;
    };
    void add_line(const Paragraph& shaped, size_t text_begin, size_t begin, size_t end, const Paragraph* dots,
                  const TextStyle& style, const Face& face);
    void colour_groups(const Text& text);
    void add_bars(const Text& text, const TextStyle& style, const Face& face);
    float x_of(size_t line, size_t offset) const;
    std::pair<float, float> reach(size_t line, size_t begin,
                                  size_t end) const;  // of these bytes, to the right
    size_t line_at(float y) const;

    std::vector<std::shared_ptr<const Paragraph>> paragraphs_;
    std::vector<Part> parts_;
    std::vector<Row> rows_;
    std::vector<Click> clicks_;
};

void forget_shaped_texts();  // the fonts changed

}  // namespace zelk::ui

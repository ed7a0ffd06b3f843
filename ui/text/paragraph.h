#pragma once
#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "ui/look.h"
#include "ui/text/face.h"

namespace zelk::ui {

struct Glyph {
    uint32_t byte;    // of the paragraph, where its letters begin
    uint16_t number;  // in its face; kNothing: only room
    int16_t dx, dy;   // from the pen, in 32nds of a pixel, dy downwards
    float pen;        // from the left of the stretch
};
constexpr uint16_t kNothing = 0xffff;

// Letters in one face, size and direction. Its glyphs stand as they are seen, from left to right.
struct Stretch {
    const Face* face;
    float size, line_height;
    uint32_t begin, end;   // bytes of the paragraph
    uint32_t first, last;  // glyphs
    float start, width;    // `start`: the widths of those before it
    uint8_t level;         // odd: from right to left
    bool backwards() const { return level & 1; }
};

// The part of the text's look that decides about shapes; colours don't.
struct Shape {
    uint32_t begin, end;  // bytes
    float size, line_height, letter_spacing;
    Font font;
    Slant slant;
    Weight weight;
    uint32_t isolated;  // or 0; no gaps: shapes are compared by their bytes
};

// A text without line ends, shaped once for any width.
class Paragraph {
public:
    Paragraph(std::string_view text, const std::vector<Shape>& shapes);

    std::string_view text;  // kept by the cache's key
    std::vector<Glyph> glyphs;
    std::vector<Stretch> stretches;
    float width = 0;

    bool runs_to_left() const {
        return !stretches.empty() &&
               std::ranges::none_of(stretches, [](const Stretch& each) { return each.level == 0; });
    }
    float pen(const Stretch& stretch, uint32_t glyph) const {
        return glyph == stretch.last ? stretch.width : glyphs[glyph].pen;
    }
    // The sum of the widths of all letters before this one, as if no direction ever changed.
    float width_before(size_t byte) const;
    // The place of a caret before this byte, in a stretch that it lies in or touches.
    float caret(const Stretch& stretch, size_t byte) const;
    // The caret nearest to a place in the stretch.
    size_t nearest(const Stretch& stretch, float x) const;
    // The glyphs of the bytes [begin, end).
    std::pair<uint32_t, uint32_t> glyphs_of(const Stretch& stretch, size_t begin, size_t end) const;

    // The end of the line that starts at `begin` and has this much room: at least one letter, and the spaces
    // at the end for nothing.
    size_t line_end(size_t begin, float room) const;
    // The same, cut in the middle of a word; may be `begin`.
    size_t cut(size_t begin, float room) const;

    size_t bytes_used() const;

private:
    void shape(const Shape& shape, uint8_t level, const Face* face, uint32_t begin, uint32_t end,
               uint32_t script);
    const std::vector<uint32_t>& breaks() const;
    mutable std::vector<uint32_t> breaks_;  // where lines may begin; found when first needed
};

// Kept by content for a while: a text that grows at its end is shaped anew only in its last paragraph.
std::shared_ptr<const Paragraph> paragraph(std::string_view text, const std::vector<Shape>& shapes);
void forget_paragraphs();

}  // namespace zelk::ui

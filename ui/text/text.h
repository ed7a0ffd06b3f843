#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "ui/event.h"
#include "ui/look.h"

namespace zelk::ui {

// A piece of a text that looks different. Offsets here and everywhere in the toolkit are bytes of UTF-8.
struct TextRun {
    size_t begin = 0, end = 0;
    TextStyle style;
    Colour background;
    bool underline = false, strike = false;
    bool click = false;  // takes clicks: `Text::on_click` is told which run it was
    // Code, an address: it reads in its own direction, also in a text of the other one. Those side by side
    // are one.
    bool isolated = false;
};

struct Text {
    std::string text;
    std::vector<TextRun> runs;  // in order, not overlapping; what lies between has the surrounding style
    int max_lines = 0;          // 0: as many as there are
    bool wraps = true;
    bool ellipsis = false;  // where it was cut, at the end of the last line
    Align align = Align::start;
    std::function<void(size_t run, PointerEvent&)> on_click;
};

// A text shaped and broken into lines: what is painted, and where each offset lies. Places are measured from
// the layout's top left corner.
class TextLayout {
public:
    virtual ~TextLayout() = default;

    struct Line {
        size_t begin = 0, end = 0;  // without the line end
        float top = 0, height = 0, width = 0, baseline = 0;
        float left = 0;  // of its letters, where they are centred or at the end
    };
    float width = 0, height = 0;
    std::vector<Line> lines;  // never empty

    // The top of the caret before this offset. An offset at a soft break belongs to the
    // line that begins there.
    virtual Point place_of(size_t offset) const = 0;
    // The offset nearest to the point: between two letters, never inside one.
    virtual size_t offset_at(Point place) const = 0;
    // The letter under the point: where it begins. Beside the text, the nearest place for a caret.
    virtual size_t letter_at(Point place) const = 0;
    // Where these bytes stand: a box for each line, and more where the direction of reading changes.
    virtual std::vector<Box> boxes_of(size_t begin, size_t end) const = 0;
    // The run under the point, -1 where there is none.
    virtual int run_at(Point place) const = 0;
    size_t line_of(size_t offset) const;
};
using ShapedText = std::shared_ptr<const TextLayout>;

// Shapes the text in at most `width` pixels (infinity: one line for each line end). `style` must be complete:
// nothing inherited. Equal texts are shaped once and kept while they are in use, and a little longer.
// Only on the thread of the windows.
ShapedText shape(const Text& text, const TextStyle& style, float width);
ShapedText shape(std::string_view line, const TextStyle& style);

// The outer style with what the inner one sets.
TextStyle inherit(const TextStyle& outer, const TextStyle& inner);

// The number of a family, for `TextStyle::font`. kSans, kMono and kSerif can be given another family.
Font font_named(std::string_view family);
void set_font_family(Font font, std::string_view family);
// Adds a font file's content, which must stay where it is; answers the family's name,
// empty if it isn't a font.
std::string add_font(std::string_view file_content);

}  // namespace zelk::ui

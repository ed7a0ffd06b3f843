/*
 * Breaks a text with styled runs into lines of placed glyphs, and answers where an offset lies and
 * what stands under a point. `shape` packs what affects the result into a key and hands the cache
 * a way to build a `Shaped`. The constructor shapes paragraph after paragraph, cuts them into
 * lines and leaves for each line a row of parts in the order they are seen. Colours and bars come
 * last, since they need the final positions. The queries read lines, rows and parts, where row i
 * belongs to line i.
 */
#include "ui/text/text.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <tuple>

#include "base/text/cut.h"
#include "ui/text/boundaries.h"
#include "ui/text/kept.h"
#include "ui/text/shaped.h"

namespace zelk::ui {
namespace {

// What a text was measured to need is enough for it, whatever was rounded since.
constexpr float kSlack = 0.05f;

// Without a height of its own a style gets one and a half times its size: 14 gives 21.
float line_height_of(const TextStyle& style) {
    return style.line_height > 0 ? style.line_height : style.size * 1.5f;
}

// The colour is left out on purpose: it doesn't change the glyphs, and `colour_groups` brings it
// back later.
Shape shape_of(const TextStyle& style, size_t begin, size_t end) {
    return {static_cast<uint32_t>(begin),
            static_cast<uint32_t>(end),
            style.size,
            line_height_of(style),
            style.letter_spacing,
            style.font,
            style.slant,
            style.weight,
            0};
}

// The shapes of the bytes [begin, end), counted from `begin`. `run` is the first that may reach into them.
std::vector<Shape> shapes_of(const Text& text, const TextStyle& style, size_t& run, size_t begin,
                             size_t end) {
    std::vector<Shape> shapes;
    auto add = [&](const TextStyle& look, size_t from, size_t to, bool isolated = false) {
        // Runs that touch, or lie partly outside the paragraph, leave empty ranges here.
        if (from >= to) return;
        Shape next = shape_of(look, from - begin, to - begin);
        next.isolated = isolated;
        if (!shapes.empty()) {  // runs that differ in colour alone are shaped as one
            // The copy takes the new range first, so that the comparison sees only what else
            // differs. A red 0-3 and a blue 3-7 in one font become a single shape 0-7.
            Shape last = shapes.back();
            last.begin = next.begin, last.end = next.end;
            if (std::memcmp(&last, &next, sizeof next) == 0) return void(shapes.back().end = next.end);
        }
        shapes.push_back(next);
    };
    // `run` moves only past runs that end before this paragraph, so the paragraphs must be asked
    // for in order. A run that goes on over a line end is found again for the next one.
    size_t at = begin;
    while (run < text.runs.size() && text.runs[run].end <= begin) run++;
    for (size_t i = run; i < text.runs.size() && text.runs[i].begin < end; i++) {
        const TextRun& own = text.runs[i];
        size_t from = std::max(at, own.begin), to = std::min(own.end, end);
        // The gap before a run has the surrounding style: a bold run 10-14 in 18 bytes gives the
        // shapes 0-10, 10-14 and 14-18.
        add(style, at, from);
        add(inherit(style, own.style), from, to, own.isolated);
        at = std::max(at, to);
    }
    // An empty paragraph adds nothing, here or above, and has no shapes at all.
    add(style, at, end);
    return shapes;
}

}  // namespace

size_t TextLayout::line_of(size_t offset) const {
    auto after = std::upper_bound(lines.begin(), lines.end(), offset,
                                  [](size_t at, const Line& line) { return at < line.begin; });
    return after == lines.begin() ? 0 : static_cast<size_t>(after - lines.begin() - 1);
}

TextStyle inherit(const TextStyle& outer, const TextStyle& inner) {
    TextStyle style = outer;
    if (inner.colour.visible()) style.colour = inner.colour;
    // A new size drops the outer line height, even if the inner style names none. Size 20 within
    // 14 on 20 thus gets a height of 30 from `line_height_of`, not the outer 20.
    if (inner.size > 0) style.size = inner.size, style.line_height = inner.line_height;
    if (inner.line_height > 0) style.line_height = inner.line_height;
    // Zero means unset, so an inner style can't take the outer spacing back to none.
    if (inner.letter_spacing != 0) style.letter_spacing = inner.letter_spacing;
    if (inner.font != kInherited) style.font = inner.font;
    if (inner.weight != Weight::inherited) style.weight = inner.weight;
    if (inner.slant != Slant::inherited) style.slant = inner.slant;
    return style;
}

Shaped::Shaped(const Text& text, const TextStyle& style, float limit) : colour(style.colour) {
    const Face& face = face_of(style.font, style.weight, style.slant);
    const float room = std::max(limit, 0.0f) + kSlack;
    // SIZE_MAX stands for no limit; the line count never gets there, so no line counts as the last
    // one allowed.
    const size_t most = text.max_lines > 0 ? static_cast<size_t>(text.max_lines) : SIZE_MAX;
    size_t run = 0;
    // `<=` gives an empty text its one line, and "a\n" an empty second line. `lines` is therefore
    // never empty, which `lines.back()` below and `line_at` rely on.
    for (size_t begin = 0; begin <= text.text.size() && lines.size() < most;) {
        size_t end = std::min(text.text.find('\n', begin), text.text.size());
        const std::string_view words = without_return({text.text.data() + begin, end - begin});
        auto shaped = paragraph(words, shapes_of(text, style, run, begin, begin + words.size()));
        // The parts and colour groups hold plain pointers into the paragraph, so the layout must
        // own a share of it for as long as it lives.
        paragraphs_.push_back(shaped);
        const size_t first = lines.size();
        for (size_t at = 0;;) {
            size_t next = text.wraps ? shaped->line_end(at, room) : words.size();
            bool last = lines.size() + 1 == most;
            // Something is left out if this paragraph goes on, or if it is the last line allowed
            // and the text has further line ends: "two\nlines" in one line is cut even where "two"
            // has room.
            bool more = next < words.size() || (last && end < text.text.size());
            bool too_wide = !text.wraps && shaped->width > room;
            std::shared_ptr<const Paragraph> dots;
            if (text.ellipsis && ((last && more) || too_wide)) {
                // The ellipsis is one character of three bytes, and has the style of the whole
                // text, not of the run it cuts.
                dots = paragraph("…", {shape_of(style, 0, 3)});
                float width = shaped->width_before(next) - shaped->width_before(at);
                // Letters give way only as far as the dots need it. The spaces before the cut go
                // too, so the dots follow a word directly.
                if (width + dots->width > room) next = shaped->cut(at, room - dots->width);
                while (next > at && words[next - 1] == ' ') next--;
            }
            add_line(*shaped, begin, at, next, dots.get(), style, face);
            if (dots) paragraphs_.push_back(std::move(dots));
            // A wrapped line has to take at least one byte, or this would never end. Dots may push
            // `next` back to `at`, but then the line is the last or the text doesn't wrap, and the
            // loop stops below.
            at = next;
            if (last || at >= words.size() || !text.wraps) break;
        }
        if (text.align == Align::start && lines.size() > first + 1 && shaped->runs_to_left()) {
            float widest = 0;  // each line begins below the first one
            // Lines of 70 and 50 pixels get a left of 0 and 20, so both have their right edge at
            // 70.
            for (size_t i = first; i < lines.size(); i++) widest = std::max(widest, lines[i].width);
            for (size_t i = first; i < lines.size(); i++) lines[i].left = widest - lines[i].width;
        }
        // Goes on from the line end in the whole text, not from the size of `words`, which may be
        // shorter. Offsets stay true to the original bytes.
        begin = end + 1;
    }
    for (Line& line : lines) {
        // With a limit of 80 a line of 50 begins at 15 when centred and at 30 when at the end.
        // Without a limit there is no edge to align to, and left stays 0.
        const float free = std::isfinite(limit) ? std::max(0.0f, limit - line.width) : 0;
        if (text.align == Align::center) line.left = free / 2;
        if (text.align == Align::end) line.left = free;
        width = std::max(width, line.width);
    }
    height = lines.back().top + lines.back().height;
    // Both copy the left edge and baseline of the lines, so they must run after the alignment.
    colour_groups(text);
    add_bars(text, style, face);
}

// The parts of the line as they are seen: where the direction alternates, inner texts turn within outer ones.
void Shaped::add_line(const Paragraph& shaped, size_t text_begin, size_t begin, size_t end,
                      const Paragraph* dots, const TextStyle& style, const Face& face) {
    const size_t first = parts_.size();
    // The line keeps its full range of bytes although spaces may be dropped from `end` below.
    // Otherwise their offsets would belong to no line's range.
    const size_t line_end = end;
    const bool backwards = shaped.runs_to_left();        // it ends on the left
    if (backwards && !dots && end < shaped.text.size())  // where a space would hold a place
        while (end > begin + 1 && shaped.text[end - 1] == ' ') end--;
    // The surrounding style sets the least height, which is also what an empty line gets.
    float tallest = line_height_of(style);
    uint8_t deepest = 0;
    // A stretch may go over several lines: the search finds the first that reaches into this one,
    // and each part is then clamped to the line.
    auto stretch = std::partition_point(shaped.stretches.begin(), shaped.stretches.end(),
                                        [begin](const Stretch& s) { return s.end <= begin; });
    for (; stretch != shaped.stretches.end() && stretch->begin < end; ++stretch) {
        Part part{&shaped,
                  &*stretch,
                  0,
                  0,
                  std::max<size_t>(begin, stretch->begin),
                  std::min<size_t>(end, stretch->end),
                  0};
        std::tie(part.first, part.last) = shaped.glyphs_of(*stretch, part.begin, part.end);
        tallest = std::max(tallest, stretch->line_height);
        deepest = std::max(deepest, stretch->level);
        parts_.push_back(part);
    }
    // Turns each series of parts at this level or deeper, from the deepest outwards. Parts A b c D
    // with levels 1 2 2 1 become A c b D, then D b c A: the outer text runs to the left while b
    // and c keep their order.
    for (uint8_t level = deepest; level > 0; level--)
        for (auto from = parts_.begin() + static_cast<long>(first); from != parts_.end();) {
            auto inside = [level](const Part& part) { return part.stretch->level >= level; };
            from = std::find_if(from, parts_.end(), inside);
            auto to = std::find_if_not(from, parts_.end(), inside);
            std::reverse(from, to);
            from = to;
        }
    float x = 0;
    for (size_t i = first; i < parts_.size(); i++) {
        Part& part = parts_[i];
        float pen = shaped.pen(*part.stretch, part.first);
        // The shift takes a part from where the paragraph has it to its place in the line: a pen
        // at 120 that belongs at 30 gives -90. Carets and glyphs are moved by the same amount.
        part.shift = x - pen;
        x += shaped.pen(*part.stretch, part.last) - pen;
    }
    const size_t last = parts_.size();
    if (dots && !dots->stretches.empty()) {
        const Stretch& own = dots->stretches.front();
        // A line that runs to the left ends there, so its letters make room and the dots stand at
        // 0.
        if (backwards)
            for (size_t i = first; i < last; i++) parts_[i].shift += dots->width;
        parts_.push_back({dots, &own, own.first, own.last, 0, 0, backwards ? 0 : x});
        x += dots->width;
    } else if (end < shaped.text.size()) {  // spaces at a soft break hang over
        // The spaces lose their width but keep their parts, so carets can still stand among them.
        size_t visible = end;
        while (visible > begin && shaped.text[visible - 1] == ' ') visible--;
        x -= shaped.width_before(end) - shaped.width_before(visible);
    }
    float top = lines.empty() ? 0 : lines.back().top + lines.back().height;
    // The letters of the surrounding style are centred in the line. With an ascent of 1, a descent
    // of 0.25 and size 14 they are 17.5 high; in a line of 20 the baseline lies 1.25 + 14 = 15.25
    // below the top.
    float letters = (face.ascent + face.descent) * style.size;
    lines.push_back({text_begin + begin, text_begin + line_end, top, tallest, x,
                     top + (tallest - letters) / 2 + face.ascent * style.size});
    // The dots lie between `last` and the end of the row: they are painted, but the queries stop
    // at `last` and never find them.
    rows_.push_back({&shaped, text_begin, first, last, parts_.size()});
}

void Shaped::colour_groups(const Text& text) {
    for (size_t line = 0; line < lines.size(); line++) {
        const Row& row = rows_[line];
        for (size_t i = row.first; i < row.all; i++) {
            const Part& part = parts_[i];
            const Glyph* glyphs = part.paragraph->glyphs.data();
            size_t known_begin = 1, known_end = 0;  // bytes that have the colour
            Colour own;
            for (uint32_t at = part.first; at < part.last; at++) {
                // Glyphs of the dots count bytes in their own text, so they take the colour at the
                // place where the line was cut.
                size_t byte = i < row.last ? row.text_begin + glyphs[at].byte : lines[line].end;
                bool first = at == part.first;
                // Looks a run up only when a glyph leaves the known range. Both ends are checked
                // because bytes fall from glyph to glyph in a text that runs to the left.
                if (first || byte < known_begin || byte >= known_end) {
                    auto run = std::partition_point(text.runs.begin(), text.runs.end(),
                                                    [byte](const TextRun& r) { return r.end <= byte; });
                    bool inside = run != text.runs.end() && run->begin <= byte;
                    // Between runs the known range is the whole gap: with runs 3-5 and 10-14, byte
                    // 7 gives 5-10.
                    known_begin = inside ? run->begin : run == text.runs.begin() ? 0 : (run - 1)->end;
                    known_end = inside ? run->end : run == text.runs.end() ? SIZE_MAX : run->begin;
                    Colour next = inside ? run->style.colour : Colour();
                    // A new part needs a new group even in the same colour, since face, size and
                    // shift belong to the part.
                    if (first || next != own)
                        groups.push_back({part.stretch->face, part.stretch->size, glyphs + at, glyphs + at,
                                          lines[line].left + part.shift, lines[line].baseline, next});
                    own = next;
                }
                groups.back().last++;
            }
        }
    }
}

void Shaped::add_bars(const Text& text, const TextStyle& style, const Face& face) {
    for (size_t i = 0; i < text.runs.size(); i++) {
        const TextRun& run = text.runs[i];
        // Keeps the index among all runs, not among the clickable ones, because `run_at` answers
        // with it.
        if (run.click) clicks_.push_back({run.begin, run.end, static_cast<int>(i)});
        if (!run.background.visible() && !run.underline && !run.strike) continue;
        Colour ink = run.style.colour.visible() ? run.style.colour : style.colour;
        float size = run.style.size > 0 ? run.style.size : style.size;
        for (size_t at = line_of(run.begin); at < lines.size() && lines[at].begin < run.end; at++) {
            const Line& line = lines[at];
            auto [from, to] = reach(at, run.begin, run.end);
            // Spaces that hang over at a soft break get no bar. If nothing of the run is on this
            // line, `from` is infinite and the next check skips it.
            to = std::min(to, line.left + line.width);
            if (to <= from) continue;
            float stroke = std::max(1.0f, std::round(face.stroke * size));
            if (run.background.visible()) {
                // Room for the first and the last letter, unless another background goes on there.
                auto goes_on = [&](size_t next, size_t edge) {
                    return next < text.runs.size() && text.runs[next].background.visible() &&
                           (text.runs[next].begin == edge || text.runs[next].end == edge);
                };
                // For the first run `i - 1` wraps to the largest number, which the check against
                // the size turns away.
                float left = goes_on(i - 1, run.begin) ? from : from - 2,
                      right = goes_on(i + 1, run.end) ? to : to + 2;
                float above = (face.ascent + 0.02f) * size,
                      tall = (face.ascent + face.descent + 0.04f) * size;
                under.push_back({{left, line.baseline - above, right - left, tall}, 3, run.background});
            }
            if (run.underline)  // softer than the letters where it only says that there is a link
                over.push_back(
                    {{from, line.baseline + std::max(2.0f, face.underline * size), to - from, stroke},
                     0,
                     run.click ? ink.faded(0.65f) : ink});
            if (run.strike)
                over.push_back({{from, line.baseline - face.strike * size, to - from, stroke}, 0, ink});
        }
    }
}

// The outermost edges of the bytes on this line, as one span, which also covers what stands
// between them where directions mix. If none are here, `from` is infinity and `to` its negative,
// so callers must compare the two first.
std::pair<float, float> Shaped::reach(size_t line, size_t begin, size_t end) const {
    const Row& row = rows_[line];
    float from = std::numeric_limits<float>::infinity(), to = -from;
    for (size_t i = row.first; i < row.last; i++) {
        const Part& part = parts_[i];
        // Subtracting the smaller of the two stops at zero: an offset of 5 in a paragraph that
        // begins at 8 becomes 0 instead of wrapping.
        const size_t first = std::max(begin - std::min(begin, row.text_begin), part.begin),
                     last = std::min(end - std::min(end, row.text_begin), part.end);
        if (first >= last) continue;
        // In a stretch that runs to the left the first byte has the greater x, so both ends are
        // tried for both edges.
        for (size_t byte : {first, last}) {
            const float x = lines[line].left + part.shift + part.paragraph->caret(*part.stretch, byte);
            from = std::min(from, x), to = std::max(to, x);
        }
    }
    return {from, to};
}

float Shaped::x_of(size_t line, size_t offset) const {
    const Row& row = rows_[line];
    float end = lines[line].left;
    size_t furthest = 0;
    for (size_t i = row.first; i < row.last; i++) {
        const Part& part = parts_[i];
        size_t byte = offset - std::min(offset, row.text_begin);
        float x = lines[line].left + part.shift;
        if (byte >= part.begin && byte < part.end) return x + part.paragraph->caret(*part.stretch, byte);
        // Parts are in the order they are seen, so the last one needn't hold the end of the line.
        // An offset in no part goes to the end of the part with the furthest bytes.
        if (part.end >= furthest)
            furthest = part.end, end = x + part.paragraph->caret(*part.stretch, part.end);
    }
    return end;
}

Point Shaped::place_of(size_t offset) const {
    size_t line = line_of(offset);
    return {x_of(line, offset), lines[line].top};
}

// A point above the text gets the first line and one below it the last, so the result is always a
// valid index.
size_t Shaped::line_at(float y) const {
    auto below = std::partition_point(lines.begin(), lines.end(),
                                      [y](const Line& line) { return line.top + line.height <= y; });
    return std::min(static_cast<size_t>(below - lines.begin()), lines.size() - 1);
}

size_t Shaped::offset_at(Point place) const {
    const size_t line = line_at(place.y);
    const Row& row = rows_[line];
    size_t best = lines[line].begin;
    float distance = std::numeric_limits<float>::infinity();
    for (size_t i = row.first; i < row.last; i++) {
        const Part& part = parts_[i];
        size_t byte =
            std::clamp(part.paragraph->nearest(*part.stretch, place.x - lines[line].left - part.shift),
                       part.begin, part.end);
        float x = lines[line].left + part.shift + part.paragraph->caret(*part.stretch, byte);
        if (std::abs(x - place.x) < distance) distance = std::abs(x - place.x), best = row.text_begin + byte;
    }
    // The end of a line that goes on below is the start of the next one: the caret stays
    // before its last space.
    if (line + 1 < lines.size() && best == lines[line + 1].begin && best > lines[line].begin) {
        best--;
        // Bytes of the form 10xxxxxx continue a character; stepping over them lands on its first
        // byte.
        while (best > lines[line].begin &&
               (static_cast<uint8_t>(row.paragraph->text[best - row.text_begin]) & 0xc0) == 0x80)
            best--;
    }
    return best;
}

size_t Shaped::letter_at(Point place) const {
    const size_t at = offset_at(place), line = line_at(place.y);
    const Row& row = rows_[line];
    const std::string_view words = row.paragraph->text;
    const size_t after = at - std::min(at, row.text_begin);
    // The nearest caret may stand on either side of the letter. Over the right half of the a in
    // "ab" it is 1: the b doesn't hold the point, so the letter before is tried and gives 0.
    for (const size_t begin : {after, previous_letter(words, after)}) {
        const auto [from, to] =
            reach(line, row.text_begin + begin, row.text_begin + next_letter(words, begin));
        if (place.x >= from && place.x < to) return row.text_begin + begin;
    }
    return at;
}

std::vector<Box> Shaped::boxes_of(size_t begin, size_t end) const {
    std::vector<Box> boxes;
    for (size_t line = line_of(begin); line < lines.size() && lines[line].begin < end; ++line) {
        const Row& row = rows_[line];
        const size_t known = boxes.size();
        for (size_t i = row.first; i < row.last; i++) {
            const Part& part = parts_[i];
            const auto [from, to] = reach(line, std::max(begin, row.text_begin + part.begin),
                                          std::min(end, row.text_begin + part.end));
            if (from >= to) continue;
            // Parts that touch become one box, but only within the line: `known` keeps the boxes
            // of earlier lines apart.
            if (boxes.size() > known && std::abs(boxes.back().x + boxes.back().width - from) < 0.1f)
                boxes.back().width = to - boxes.back().x;
            else
                boxes.push_back({from, lines[line].top, to - from, lines[line].height});
        }
    }
    return boxes;
}

int Shaped::run_at(Point place) const {
    const size_t line = line_at(place.y);
    if (place.y < 0 || place.y >= height || place.x < lines[line].left ||
        place.x >= lines[line].left + lines[line].width)
        return -1;
    for (const Click& click : clicks_) {
        if (click.end <= lines[line].begin || click.begin >= lines[line].end) continue;
        const auto [from, to] = reach(line, click.begin, click.end);
        if (place.x >= from && place.x < to) return click.run;
    }
    return -1;
}

size_t Shaped::bytes_used() const {
    // Only pointers are counted for the paragraphs, not their glyphs.
    return sizeof(Shaped) + groups.size() * sizeof(Group) + (under.size() + over.size()) * sizeof(Bar) +
           parts_.size() * sizeof(Part) + lines.size() * (sizeof(Line) + sizeof(Row)) +
           paragraphs_.size() * 16;
}

namespace {
Kept<Shaped>& kept_texts() {
    // Never deleted, so no destructor runs at exit while something else may still use it.
    static auto& kept = *new Kept<Shaped>(16 << 20);
    return kept;
}
}  // namespace

ShapedText shape(const Text& text, const TextStyle& style, float width) {
    // One buffer is reused for each call, which is why only one thread may shape.
    static std::string key;
    key.clear();
    auto add = [](const auto& value) { key.append(reinterpret_cast<const char*>(&value), sizeof value); };
    auto add_style = [&](const TextStyle& s) {
        add(s.colour), add(s.size), add(s.line_height), add(s.letter_spacing), add(s.font), add(s.weight),
            add(s.slant);
    };
    // Whatever changes the layout has to go into the key, or two different texts would share one.
    // Values are added one by one to keep padding out, and the count of runs comes first so that
    // the text at the end can't be taken for another run. `on_click` is left out because the
    // layout knows only run numbers.
    add(width), add(text.max_lines), add(text.wraps), add(text.ellipsis), add(text.align),
        add(text.runs.size());
    add_style(style);
    for (const TextRun& run : text.runs) {
        add(run.begin), add(run.end), add(run.background), add(run.underline), add(run.strike),
            add(run.click), add(run.isolated);
        add_style(run.style);
    }
    key.append(text.text);
    return kept_texts().get(key, [&](std::string_view) { return Shaped(text, style, width); });
}

ShapedText shape(std::string_view line, const TextStyle& style) {
    return shape(Text{.text = std::string(line), .wraps = false}, style,
                 std::numeric_limits<float>::infinity());
}

void forget_shaped_texts() {
    // Layouts still held elsewhere stay whole, as they own their shares of the paragraphs.
    kept_texts().clear();
    forget_paragraphs();
}

}  // namespace zelk::ui

/*
 * Turns a paragraph into glyphs once and then answers questions about widths, carets and line ends
 * from them. The constructor cuts each look into runs of one face, direction and script, and
 * shape() appends a stretch for each, in the order of the text. The measuring methods search these
 * sorted lists by halves: line_end builds on breaks, cut and width_before, which builds on caret.
 * paragraph() keeps the results by content. The shaping buffer, the key, the cache and the break
 * places found on demand are shared without a lock, so all calls belong on one thread.
 */
#include "ui/text/paragraph.h"

#include <harfbuzz/hb.h>

#include <QString>
#include <QTextBoundaryFinder>
#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/text/ascii.h"
#include "base/text/utf8.h"
#include "ui/text/direction.h"
#include "ui/text/kept.h"

namespace zelk::ui {
namespace {

constexpr float kTabStop = 4;  // spaces

// One buffer serves every run; its glyphs must be read before the next call clears them.
hb_buffer_t* cleared_buffer() {
    static hb_buffer_t* buffer = hb_buffer_create();
    hb_buffer_clear_contents(buffer);
    return buffer;
}

// Letters that belong to the one before them wherever they can: marks, joiners, selectors of a variant.
bool joins(char32_t c) {
    // Quick way out for common letters; it also keeps the soft hyphen, U+00AD, from counting as a
    // joiner.
    if (c < 0x300) return false;
    switch (hb_unicode_general_category(hb_unicode_funcs_get_default(), c)) {
        case HB_UNICODE_GENERAL_CATEGORY_NON_SPACING_MARK:
        case HB_UNICODE_GENERAL_CATEGORY_ENCLOSING_MARK:
        case HB_UNICODE_GENERAL_CATEGORY_SPACING_MARK:
        case HB_UNICODE_GENERAL_CATEGORY_FORMAT: return true;
        default: return (c >= 0x1f3fb && c <= 0x1f3ff);  // skin colours
    }
}

bool is_space(char c) { return c == ' ' || c == '\t'; }
// Bytes after the first of a UTF-8 letter look like 10xxxxxx.
bool continues(char c) { return (static_cast<uint8_t>(c) & 0xc0) == 0x80; }

// "--ask" is one word, where "well-known" may be broken.
bool is_behind_first_hyphens(std::string_view text, size_t at) {
    // `at` must be above 0. In "--ask" at 2 nothing stands before the hyphens, so there is no
    // break; in "well-known" at 5 there is an "l", so there may be one. A continuation byte counts
    // as the end of a letter.
    if (text[at - 1] != '-') return false;
    const size_t before = text.find_last_not_of('-', at - 1);
    return before == text.npos || !(is_letter_or_digit(text[before]) || continues(text[before]));
}

}  // namespace

Paragraph::Paragraph(std::string_view words, const std::vector<Shape>& shapes) : text(words) {
    // Isolated looks that touch become one range: [3, 5) and [5, 9) give [3, 9).
    std::vector<std::pair<size_t, size_t>> isolated;
    for (const Shape& look : shapes) {
        if (!look.isolated) continue;
        if (!isolated.empty() && isolated.back().second == look.begin)
            isolated.back().second = look.end;
        else
            isolated.emplace_back(look.begin, look.end);
    }
    const bool code =
        std::all_of(shapes.begin(), shapes.end(), [](const Shape& look) { return look.font == kMono; });
    const std::vector<uint8_t> levels = direction_levels(text, isolated, code);
    hb_unicode_funcs_t* unicode = hb_unicode_funcs_get_default();
    glyphs.reserve(text.size());
    for (const Shape& look : shapes) {
        const Face& own = face_of(look.font, look.weight, look.slant);
        // Without any font the look gets no stretch and takes no room.
        if (!own.shaper) continue;
        const Face* face = &own;
        uint32_t script = HB_SCRIPT_COMMON, begin = look.begin;
        // The bound is for an empty look at the very end, where no level exists. An empty list of
        // levels means 0 throughout.
        uint8_t level = levels.empty() ? 0 : levels[std::min<size_t>(look.begin, levels.size() - 1)];
        // Goes letter by letter and closes the run [begin, at) when the next letter needs another
        // face, direction or script.
        for (uint32_t at = look.begin; at < look.end;) {
            const Face* next = face;
            uint32_t next_script = HB_SCRIPT_COMMON;
            uint32_t size = 1;
            if (auto byte = static_cast<uint8_t>(text[at]); byte < 0x80) {
                if ((byte | 0x20) >= 'a' && (byte | 0x20) <= 'z') next_script = HB_SCRIPT_LATIN;
                // Plain ASCII stays in the chosen face without asking whether it has the letter.
                next = &own;
                // "1" and a selector are one picture.
                if (at + 3 < look.end && text.substr(at + 1, 3) == "\uFE0F")
                    if (const Face* found = fallback_for(byte, look.weight, look.slant);
                        found && found->pictures)
                        next = found;
            } else {
                Utf8Step step = utf8_step(text, at);
                size = static_cast<uint32_t>(step.size);
                // A broken byte is treated as the replacement character when a face is chosen.
                char32_t letter = step.valid ? step.character : 0xfffd;
                next_script = hb_unicode_script(unicode, letter);
                // Marks take the script of their letter, so they must not end a run.
                if (next_script == HB_SCRIPT_INHERITED) next_script = HB_SCRIPT_COMMON;
                bool as_picture = text.substr(at + size, 3) == "\uFE0F";
                // A joining letter keeps the face of the one before it. Otherwise the joiner
                // inside an emoji sequence could go to another font, and the sequence would fall
                // apart into single pictures.
                if (at == look.begin || !joins(letter)) {
                    next = as_picture || !has_letter(own, letter)
                               ? fallback_for(letter, look.weight, look.slant)
                               : &own;
                    if (!next) next = &own;
                }
            }
            uint8_t next_level = levels.empty() ? 0 : levels[at];
            // Spaces, digits and punctuation have no script of their own and go with the run: in
            // "ab, где" the cut comes before "г", not before the comma.
            bool other_script =
                next_script != HB_SCRIPT_COMMON && script != HB_SCRIPT_COMMON && next_script != script;
            // `at > begin` keeps the first letter of a look from closing an empty run.
            if (at > begin && (next != face || next_level != level || other_script)) {
                shape(look, level, face, begin, at, script);
                begin = at, script = HB_SCRIPT_COMMON;
            }
            if (next_script != HB_SCRIPT_COMMON) script = next_script;
            face = next, level = next_level, at += size;
        }
        if (look.end > begin) shape(look, level, face, begin, look.end, script);
    }
    glyphs.shrink_to_fit();
}

// Must be called in the order of the text: the new stretch starts at the width so far, and its
// glyphs go to the end of the list.
void Paragraph::shape(const Shape& look, uint8_t level, const Face* face, uint32_t begin, uint32_t end,
                      uint32_t script) {
    hb_buffer_t* buffer = cleared_buffer();
    // The shaper gets the whole text and a range of it: it sees the neighbours of the run, and its
    // clusters are bytes of the paragraph, as Glyph::byte needs them.
    hb_buffer_add_utf8(buffer, text.data(), static_cast<int>(text.size()), begin,
                       static_cast<int>(end - begin));
    hb_buffer_set_direction(buffer, level & 1 ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
    hb_buffer_set_script(buffer, static_cast<hb_script_t>(script));
    static hb_language_t language = hb_language_from_string("en", -1);
    hb_buffer_set_language(buffer, language);
    // Fonts for code draw arrows over "->" and the like: here everybody should see what is written.
    static const hb_feature_t plain[] = {{HB_TAG('c', 'a', 'l', 't'), 0, 0, static_cast<unsigned>(-1)},
                                         {HB_TAG('l', 'i', 'g', 'a'), 0, 0, static_cast<unsigned>(-1)}};
    bool latin = script == HB_SCRIPT_LATIN || script == HB_SCRIPT_COMMON;
    // How many of `plain` are switched off. Other scripts and picture fonts may need both for
    // correct shapes, so none. Code and spaced letters lose both, as a ligature would swallow the
    // spacing; other text loses only the first and keeps ligatures like "fi".
    unsigned features = !latin || face->pictures ? 0 : face->mono || look.letter_spacing != 0 ? 2 : 1;
    hb_shape(face->shaper, buffer, plain, features);

    unsigned count = 0;
    const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(buffer, &count);
    const hb_glyph_position_t* places = hb_buffer_get_glyph_positions(buffer, &count);
    Stretch stretch{
        face, look.size, look.line_height, begin, end, static_cast<uint32_t>(glyphs.size()), 0, width,
        0,    level};
    const float scale = face->unit * look.size;
    // Into 32nds of a pixel: 100 units of 1000 at size 20 are 2 pixels, so 64. The clamp keeps
    // offsets within 16 bits, about 1024 pixels each way.
    auto fine = [scale](hb_position_t units) -> int16_t {
        if (units == 0) return 0;
        return static_cast<int16_t>(
            std::clamp(std::lround(static_cast<float>(units) * scale * 32), -32768l, 32767l));
    };
    for (unsigned i = 0; i < count; i++) {
        Glyph glyph{infos[i].cluster, static_cast<uint16_t>(infos[i].codepoint), fine(places[i].x_offset),
                    static_cast<int16_t>(-fine(places[i].y_offset)), stretch.width};
        float advance = static_cast<float>(places[i].x_advance) * scale;
        // Marks without an advance get no spacing, or they would push the next letter away from
        // their own.
        if (advance > 0) advance += look.letter_spacing;
        // Tabs go to the next stop, counted from the start of the paragraph. With spaces of 5
        // pixels the stops are 20 apart: at 23 the advance is 17. The 0.01 makes 39.99 count as
        // 40, so the tab leads to 60 and not just a hair further.
        if (auto letter = static_cast<uint8_t>(text[glyph.byte]); letter == '\t') {
            glyph.number = kNothing;
            hb_codepoint_t space = 0;
            hb_font_get_nominal_glyph(face->shaper, ' ', &space);
            float stop =
                static_cast<float>(hb_font_get_glyph_h_advance(face->shaper, space)) * scale * kTabStop;
            float here = width + stretch.width;
            advance = stop > 0 ? (std::floor(here / stop + 0.01f) + 1) * stop - here : 0;
        } else if (letter < 0x20 || letter == 0x7f) {
            // Control characters are neither seen nor given room, but keep a glyph so that their
            // bytes can be found.
            glyph.number = kNothing, advance = 0;
        }
        glyphs.push_back(glyph);
        stretch.width += advance;
    }
    stretch.last = static_cast<uint32_t>(glyphs.size());
    width += stretch.width;
    stretches.push_back(stretch);
}

// Relies on glyph bytes that only rise from left to right, or only fall when backwards. With bytes
// 6, 4, 2 the range [2, 5) gives the last two. A byte inside a cluster gives an empty range, which
// cut makes use of.
std::pair<uint32_t, uint32_t> Paragraph::glyphs_of(const Stretch& stretch, size_t begin, size_t end) const {
    const Glyph *first = glyphs.data() + stretch.first, *last = glyphs.data() + stretch.last;
    const Glyph *from, *to;
    if (stretch.backwards()) {
        from = std::partition_point(first, last, [end](const Glyph& g) { return g.byte >= end; });
        to = std::partition_point(from, last, [begin](const Glyph& g) { return g.byte >= begin; });
    } else {
        from = std::partition_point(first, last, [begin](const Glyph& g) { return g.byte < begin; });
        to = std::partition_point(from, last, [end](const Glyph& g) { return g.byte < end; });
    }
    return {static_cast<uint32_t>(from - glyphs.data()), static_cast<uint32_t>(to - glyphs.data())};
}

float Paragraph::caret(const Stretch& stretch, size_t byte) const {
    if (byte <= stretch.begin) return stretch.backwards() ? stretch.width : 0;
    if (byte >= stretch.end) return stretch.backwards() ? 0 : stretch.width;
    // The glyphs of the letter that the byte lies in; a ligature of plain letters is divided evenly.
    const Glyph *first = glyphs.data() + stretch.first, *last = glyphs.data() + stretch.last;
    // The glyph with the greatest byte not after the one asked for. Backwards that is the first
    // from the left that isn't beyond it, otherwise the last.
    const Glyph* in =
        stretch.backwards()
            ? std::partition_point(first, last, [byte](const Glyph& g) { return g.byte > byte; })
            : std::partition_point(first, last, [byte](const Glyph& g) { return g.byte <= byte; }) - 1;
    if (in == last || in < first) return 0;
    auto [from, to] = glyphs_of(stretch, in->byte, in->byte + 1);
    float left = pen(stretch, from), right = pen(stretch, to);
    if (byte == in->byte) return stretch.backwards() ? right : left;
    // Where the following letter begins in the text; backwards its glyph stands to the left.
    size_t next = stretch.backwards() ? (from > stretch.first ? glyphs[from - 1].byte : stretch.end)
                                      : (to < stretch.last ? glyphs[to].byte : stretch.end);
    // For "fi" in one glyph at 30, 12 wide, the byte of "i" is half of the way: 36.
    float share = static_cast<float>(byte - in->byte) / static_cast<float>(next - in->byte);
    return stretch.backwards() ? right - share * (right - left) : left + share * (right - left);
}

size_t Paragraph::nearest(const Stretch& stretch, float x) const {
    const Glyph *first = glyphs.data() + stretch.first, *last = glyphs.data() + stretch.last;
    if (first == last) return stretch.begin;
    // The last glyph that starts at or before x; left of them all, the first one.
    const Glyph* in = std::partition_point(first, last, [x](const Glyph& g) { return g.pen <= x; });
    if (in > first) in--;
    size_t begin = in->byte;
    auto [from, to] = glyphs_of(stretch, begin, begin + 1);
    size_t end = stretch.backwards() ? (from > stretch.first ? glyphs[from - 1].byte : stretch.end)
                                     : (to < stretch.last ? glyphs[to].byte : stretch.end);
    auto plain = [](char c) { return static_cast<uint8_t>(c) < 0x80; };
    std::string_view letters = text.substr(begin, end - begin);
    bool ligature = letters.size() > 1 && std::all_of(letters.begin(), letters.end(), plain);
    size_t best = begin;
    // Inside a ligature of ASCII letters each byte is tried. Any other cluster offers just its two
    // ends, so a caret can't land within an emoji or an accented letter.
    for (size_t at = begin; at <= end; at += ligature ? 1 : end - begin)
        if (std::abs(caret(stretch, at) - x) < std::abs(caret(stretch, best) - x)) best = at;
    return best;
}

float Paragraph::width_before(size_t byte) const {
    auto stretch = std::partition_point(stretches.begin(), stretches.end(),
                                        [byte](const Stretch& s) { return s.end <= byte; });
    if (stretch == stretches.end()) return width;
    float x = caret(*stretch, byte);
    // Counted in reading direction, so that the result grows with the byte: at the start of a
    // backwards stretch 30 wide the caret is at 30, and the distance is 0. The searches in
    // line_end and cut depend on this.
    return stretch->start + (stretch->backwards() ? stretch->width - x : x);
}

const std::vector<uint32_t>& Paragraph::breaks() const {
    // The end of the text is always in the list, so an empty one means that it wasn't made yet.
    if (!breaks_.empty()) return breaks_;
    QString words = QString::fromUtf8(text);
    QTextBoundaryFinder finder(QTextBoundaryFinder::Line, words);
    size_t byte = 0;
    for (qsizetype unit = 0, next = finder.toNextBoundary(); next >= 0; next = finder.toNextBoundary()) {
        for (; unit < next; unit++) {
            char16_t c = words[unit].unicode();
            // Qt counts UTF-16 units and this class UTF-8 bytes: "é" is one unit and 2 bytes, "€"
            // one and 3, an emoji two surrogates of 2 bytes each, so 4.
            byte += c < 0x80 ? 1 : c < 0x800 || QChar::isSurrogate(c) ? 2 : 3;
        }
        if (byte < text.size() && !is_behind_first_hyphens(text, byte))
            breaks_.push_back(static_cast<uint32_t>(byte));
    }
    breaks_.push_back(static_cast<uint32_t>(text.size()));
    return breaks_;
}

size_t Paragraph::line_end(size_t begin, float room) const {
    const float start = width_before(begin);
    if (width - start <= room) return text.size();
    // Spaces at the end may hang over: the line "foo " needs only the room of "foo".
    auto fits = [&](uint32_t end) {
        size_t visible = end;
        while (visible > begin && is_space(text[visible - 1])) visible--;
        return width_before(visible) - start <= room;
    };
    const std::vector<uint32_t>& places = breaks();
    // Strictly after `begin`, so a line can't end where it starts.
    auto first = std::upper_bound(places.begin(), places.end(), static_cast<uint32_t>(begin));
    auto end = std::partition_point(first, places.end(), fits);
    if (end != first) return *(end - 1);
    size_t inside = cut(begin, room);
    if (inside > begin) return inside;
    // Going on until some width is gained takes whole letters with their marks, and callers that
    // ask line after line always move forward.
    inside++;  // one letter, even where there is no room for any
    while (inside < text.size() && (continues(text[inside]) || width_before(inside) <= start)) inside++;
    return inside;
}

size_t Paragraph::cut(size_t begin, float room) const {
    const float start = width_before(begin);
    // Skips the stretches that fit entirely; the cut lies in the first that doesn't.
    auto stretch = std::partition_point(stretches.begin(), stretches.end(),
                                        [&](const Stretch& s) { return s.start + s.width - start <= room; });
    if (stretch == stretches.end()) return text.size();
    // The letters' ends rise with their place in the text, whatever the direction.
    size_t best = std::max<size_t>(begin, stretch->begin), low = best, high = stretch->end;
    while (low < high) {
        // Rounded up, since `low` may stay at `middle`: with 4 and 5, rounding down would give 4
        // forever.
        size_t middle = (low + high + 1) / 2;
        if (width_before(middle) - start <= room)
            low = middle;
        else
            high = middle - 1;
    }
    // Steps back to a byte that begins both a letter and a cluster, so neither is torn apart.
    while (low > best && (continues(text[low]) || glyphs_of(*stretch, low, low + 1).first ==
                                                      glyphs_of(*stretch, low, low + 1).second))
        low--;
    return low;
}

// The cache asks when it files the paragraph, so break places found later aren't measured.
size_t Paragraph::bytes_used() const {
    return sizeof(Paragraph) + glyphs.size() * sizeof(Glyph) + stretches.size() * sizeof(Stretch) +
           text.size() * 2;
}

namespace {
Kept<Paragraph>& kept_paragraphs() {
    // 12 MiB, which Kept splits into two halves. Never destroyed, like the fonts.
    static auto& kept = *new Kept<Paragraph>(12 << 20);
    return kept;
}
}  // namespace

std::shared_ptr<const Paragraph> paragraph(std::string_view text, const std::vector<Shape>& shapes) {
    static std::string key;
    // The looks go in as raw bytes, followed by the text, so equal keys mean equal shaping. The
    // string is reused to save allocations.
    key.assign(reinterpret_cast<const char*>(shapes.data()), shapes.size() * sizeof(Shape));
    size_t words = key.size();
    key.append(text);
    // The paragraph must view the cache's copy of the key, not `key`, which the next call
    // overwrites.
    return kept_paragraphs().get(
        key, [&](std::string_view kept) { return Paragraph(kept.substr(words), shapes); });
}

// Paragraphs that somebody still holds live on; only the cache lets go of them.
void forget_paragraphs() { kept_paragraphs().clear(); }

}  // namespace zelk::ui

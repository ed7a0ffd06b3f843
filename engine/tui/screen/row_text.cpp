/*
 * Walks the spans of a row and lets blank_at tell spaces and frames from text, so that text_in
 * counts the same bytes that words_in collects, and without_start can cut that many from the start
 * of a row.
 */
#include "engine/tui/screen/row_text.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace zelk::tui {
namespace {

// Blanks and frames come and go when a text is broken into other rows: how many such bytes stand there.
size_t blank_at(std::string_view text, size_t at) {
    if (text[at] == ' ') return 1;
    // In UTF-8 these two prefixes cover U+2500 to U+257F, the box drawing characters, with three
    // bytes each.
    const bool frame =
        text[at] == '\xe2' && at + 2 < text.size() && (text[at + 1] == '\x94' || text[at + 1] == '\x95');
    return frame ? 3 : 0;
}

}  // namespace

std::string words_in(const Line& row) {
    std::string words;
    for (const Span& span : row)
        for (size_t i = 0; i < span.text.size();) {
            const size_t blank = blank_at(span.text, i);
            if (blank == 0) words += span.text[i];
            i += std::max<size_t>(blank, 1);
        }
    return words;
}

size_t text_in(const Line& row) {
    size_t count = 0;
    for (const Span& span : row)
        for (size_t i = 0; i < span.text.size();) {
            const size_t blank = blank_at(span.text, i);
            count += blank == 0;
            i += std::max<size_t>(blank, 1);
        }
    return std::max<size_t>(count, 1);
}

// With size 2, "  ab cd" becomes "  cd". Frames and blanks inside the cut text go with it.
Line without_start(const Line& row, size_t size) {
    Line rest;
    bool begun = false;
    for (const Span& span : row) {
        std::string text;
        for (size_t i = 0; i < span.text.size();) {
            const size_t blank = blank_at(span.text, i), step = std::max<size_t>(blank, 1);
            begun |= blank == 0;
            if (!begun || size == 0) text.append(span.text, i, step);
            // Counted down after the append above, or the last byte of the cut text would stay.
            if (blank == 0 && size > 0 && --size == 0)
                while (i + 1 < span.text.size() && span.text[i + 1] == ' ') ++i;
            i += step;
        }
        if (!text.empty()) rest.push_back({std::move(text), span.style, span.link});
    }
    return rest;
}

}  // namespace zelk::tui

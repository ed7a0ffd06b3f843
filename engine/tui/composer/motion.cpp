/*
 * Computes where a motion takes the cursor and which bytes a delete key removes, without changing
 * the buffer. Positions are byte offsets: next_stop and previous_stop step over characters as they
 * are seen, and the word motions are built on them. The left, right and word motions look for a
 * label before they look at the text, so that they pass it whole. doomed prefers the selection,
 * otherwise makes a range of what moved returns, and widens it for blanks and line breaks.
 */
#include "engine/tui/composer/motion.h"

#include <algorithm>

#include "base/text/punctuation.h"
#include "base/text/utf8.h"
#include "base/text/width.h"

namespace zelk::tui {
namespace {

using std::string_view;

bool is_control(char32_t c) { return c < 0x20 || (c >= 0x7f && c < 0xa0) || c == 0x200b || c == 0xfeff; }

bool is_letter_at(string_view text, size_t at) { return !ends_word(utf8_step(text, at).character); }

// Takes one character and then whatever follows it without columns, such as combining marks. A
// control character neither takes others along nor is taken along, so a line feed is a stop of its
// own.
size_t next_stop(string_view text, size_t at) {
    if (at >= text.size()) return text.size();
    bool alone = is_control(utf8_step(text, at).character);
    at += width_step(text, at).size;
    while (!alone && at < text.size()) {
        WidthStep step = width_step(text, at);
        if (step.columns || is_control(utf8_step(text, at).character)) break;
        at += step.size;
    }
    return at;
}

size_t previous_stop(string_view text, size_t at) {
    at = std::min(at, text.size());
    if (at == 0) return 0;
    // From a letter or an ideograph before it on, the steps forward are sure: neither joins what precedes it.
    constexpr size_t kFar = 256;
    // Goes back to a sure start, then steps forward to the last stop below at. For an e with a
    // two-byte combining accent and at = 3, the way back ends at 0, next_stop gives 3 from there,
    // and the result is 0.
    size_t from = at - 1;
    for (size_t first = at - std::min(at, kFar); from > first; from--) {
        unsigned char c = text[from];
        if (c < 0x80 || (c >= 0xe4 && c <= 0xe9)) break;
    }
    size_t stop = from;
    for (size_t next; (next = next_stop(text, stop)) < at;) stop = next;
    return stop;
}

// An apostrophe between letters belongs to the word.
bool is_word(string_view text, size_t at) {
    if (is_letter_at(text, at)) return true;
    char32_t c = utf8_step(text, at).character;
    if ((c != '\'' && c != 0x2019) || at == 0) return false;
    size_t next = next_stop(text, at);
    return next < text.size() && is_letter_at(text, next) && is_letter_at(text, previous_stop(text, at));
}

bool is_not_blank(string_view text, size_t at) {
    return text[at] != ' ' && (text[at] < '\t' || text[at] > '\r');
}

size_t word_left(const TextBuffer& buffer, size_t at, size_t lowest = 0,
                 bool (*belongs)(string_view, size_t) = is_word) {
    string_view text = buffer.text();
    bool in_word = false;
    // Passes blanks and punctuation until a word begins, then the word until it ends. A label
    // counts as the word if none was entered yet; otherwise the word ends at the label's edge.
    while (at > lowest) {
        if (const Placeholder* label = placeholder_ending_at(buffer.placeholders(), at))
            return in_word ? at : label->start;
        size_t before = previous_stop(text, at);
        bool word = belongs(text, before);
        if (in_word && !word) break;
        in_word = word;
        at = before;
    }
    return at;
}

size_t word_right(const TextBuffer& buffer, size_t at) {
    string_view text = buffer.text();
    bool in_word = false;
    while (at < text.size()) {
        if (const Placeholder* label = placeholder_starting_at(buffer.placeholders(), at))
            return in_word ? at : label->end;
        bool word = is_word(text, at);
        if (in_word && !word) break;
        in_word = word;
        at = next_stop(text, at);
    }
    return at;
}

// Without a line feed before it, rfind gives npos and adding 1 wraps to 0. Searching from at - 1
// leaves out a line feed at the cursor, which ends the cursor's own line.
size_t line_start(string_view text, size_t at) { return at == 0 ? 0 : text.rfind('\n', at - 1) + 1; }
size_t line_end(string_view text, size_t at) { return std::min(text.find('\n', at), text.size()); }

bool is_blank_line(string_view text, size_t start) {
    size_t end = text.find_first_not_of(" \t\r", start);
    return end == string_view::npos || text[end] == '\n';
}

}  // namespace

size_t moved(const TextBuffer& buffer, Motion motion) {
    const std::string& text = buffer.text();
    size_t at = buffer.cursor();
    switch (motion) {
        case Motion::left:
            if (const Placeholder* label = placeholder_ending_at(buffer.placeholders(), at))
                return label->start;
            return previous_stop(text, at);
        case Motion::right:
            if (const Placeholder* label = placeholder_starting_at(buffer.placeholders(), at))
                return label->end;
            return next_stop(text, at);
        case Motion::word_left: return word_left(buffer, at);
        case Motion::unix_word_left: return word_left(buffer, at, line_start(text, at), is_not_blank);
        case Motion::word_right: return word_right(buffer, at);
        case Motion::line_start: return line_start(text, at);
        case Motion::line_end: return line_end(text, at);
        case Motion::text_start: return 0;
        case Motion::text_end: break;
    }
    return text.size();
}

size_t paragraph_up(string_view text, size_t at) {
    size_t line = line_start(text, at);
    while (true) {
        while (line > 0 && is_blank_line(text, line)) line = line_start(text, line - 1);
        while (line > 0) {
            size_t above = line_start(text, line - 1);
            if (is_blank_line(text, above)) break;
            line = above;
        }
        // No move means that the cursor was already at a paragraph's start, so the search goes on
        // from the line above. In "a\n\nb" with at = 3, the first round stays at 3 and the second
        // returns 0.
        if (line < at || line == 0) return line;
        line = line_start(text, line - 1);
    }
}

size_t paragraph_down(string_view text, size_t at) {
    size_t line = line_start(text, at);
    // First the rest of the current paragraph, then the blank lines behind it. From a blank line
    // the first round does nothing.
    for (bool blank : {false, true}) {
        while (line < text.size() && is_blank_line(text, line) == blank) {
            line = std::min(line_end(text, line) + 1, text.size());
        }
    }
    return line;
}

TextRange doomed(const TextBuffer& buffer, Motion motion) {
    if (TextRange selected = buffer.selection(); !selected.empty()) return selected;
    const std::string& text = buffer.text();
    const std::vector<Placeholder>& labels = buffer.placeholders();
    size_t at = buffer.cursor(), to = moved(buffer, motion);
    // An image takes its own blank along, where that parts nothing.
    if (motion == Motion::left && at > 0) {
        if (const Placeholder* image = image_before_blank(labels, at - 1)) return {image->start, at};
    }
    const Placeholder* label = placeholder_starting_at(labels, std::min(at, to));
    // The comparison relies on the order of Motion: it lets through the left, right and word
    // motions. The label's blank goes along at the text's start or behind another blank; behind
    // anything else it stays and keeps the neighbours apart.
    if (motion <= Motion::word_right && label && label->end == std::max(at, to) && label->blank_after &&
        (label->start == 0 || !is_not_blank(text, label->start - 1)))
        return {label->start, label->end + 1};
    // The motion led nowhere, so the cursor is at a line's start and the byte before it is the
    // line feed.
    if (to == at && motion == Motion::line_start && at > 0) to--;
    if (to == at && motion == Motion::line_end && at < text.size()) to++;
    return {std::min(at, to), std::max(at, to)};
}

}  // namespace zelk::tui

/*
 * Cuts text to a number of characters, from its front or from its tail, and folds it into a single
 * line. What is cut gets an ellipsis at the cut end. When both are wanted, the folding comes
 * first, so that the limit counts only what is left to see.
 */
#include "background/crew/words.h"

#include "base/text/characters.h"
#include "base/text/letters.h"
#include "base/text/replace_all.h"
#include "base/text/utf8.h"

namespace zelk::background {
namespace {

constexpr std::string_view kEllipsis = "…";

bool is_blank(char32_t c) { return c <= ' ' || (c >= 0x7f && c < 0xa0) || is_any_white_space(c); }

bool is_unseen(char32_t c) {
    return (c >= 0x200b && c <= 0x200f) || (c >= 0x202a && c <= 0x202e) || (c >= 0x2060 && c <= 0x206f) ||
           c == 0xfeff || (c >= 0xe0000 && c <= 0xe007f);
}

}  // namespace

// No text has more characters than bytes, so a short one passes without being counted.
std::string clip_chars(std::string_view text, size_t most) {
    if (text.size() <= most || count_characters(text) <= most) return std::string(text);
    return std::string(first_characters(text, most - 1)).append(kEllipsis);
}

std::string clip_tail(std::string_view text) {
    constexpr size_t kMost = 600, kLongestWord = 60;
    const size_t count = count_characters(text);
    if (count <= kMost) return std::string(text);
    // Of 1000 characters the first 400 go. A blank within the first 60 bytes then drops the broken
    // word; without one the cut stays.
    std::string_view tail = text.substr(first_characters(text, count - kMost).size());
    // Not every writing has blanks between its words.
    if (const size_t blank = tail.find(' '); blank <= kLongestWord) tail.remove_prefix(blank + 1);
    return std::string(kEllipsis).append(tail);
}

std::string flatten_to_line(std::string_view text) {
    std::string line;
    bool blank = false;
    for (size_t at = 0; at < text.size();) {
        const Utf8Step step = utf8_step(text, at);
        at += step.size;
        if (is_unseen(step.character)) continue;
        if (is_blank(step.character)) {
            blank = !line.empty();
            continue;
        }
        if (blank) line += ' ';
        blank = false;
        append_utf8(line, step.character);
    }
    // Done last: backticks that unseen characters kept apart stand together only now.
    replace_all(line, "```", "'''");
    return line;
}

std::string clip_line(std::string_view text, size_t most) { return clip_chars(flatten_to_line(text), most); }

}  // namespace zelk::background

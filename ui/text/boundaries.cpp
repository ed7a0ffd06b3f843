/*
 * Finds letters and words in UTF-8 with Qt's boundary finder, which counts in UTF-16. Each search
 * cuts out one line or less, converts it, and turns the place found back into bytes by measuring
 * the text before it as UTF-8. Letter steps are cut further, into runs of one kind of script; word
 * steps go on to the next line when theirs has no word left. Text must be valid UTF-8 and offsets
 * must lie between characters: a replacement character has a length of its own and would shift the
 * count.
 */
#include "ui/text/boundaries.h"

#include <QString>
#include <QTextBoundaryFinder>
#include <algorithm>
#include <optional>

#include "base/text/utf8.h"

namespace zelk::ui {
namespace {

// Only the surroundings are looked at: a text of a megabyte costs no more than a word. A line end is a
// boundary of both kinds, so lines are enough.
struct Line {
    size_t begin, end;
};
// An offset on a line feed belongs to the line which that ends: in "ab\ncd", 2 gives 0 to 2, and 3
// gives 3 to 5. At 0 there is nothing to search before, and `at - 1` would wrap round to the end.
Line line_around(std::string_view text, size_t at) {
    size_t begin = at == 0 ? std::string_view::npos : text.rfind('\n', at - 1);
    size_t end = text.find('\n', at);
    return {begin == std::string_view::npos ? 0 : begin + 1,
            end == std::string_view::npos ? text.size() : end};
}

// Where letters of scripts end, or signs that all scripts share. Together Qt takes an emoji beside Hindi or
// Thai for one of their letters, and cuts it in half.
size_t run_end(std::string_view text, size_t at) {
    // Unset until the first character that is not a mark decides the kind of the run.
    std::optional<bool> shared;
    for (size_t size = 0; at < text.size(); at += size) {
        const Utf8Step step = utf8_step(text, at);
        size = step.size;
        const QChar::Script script = QChar::script(step.character);
        if (script == QChar::Script_Inherited) continue;  // a mark on what stands before it
        const bool is_shared = script == QChar::Script_Common;
        // A Devanagari letter of three bytes with an emoji after it gives 3: the letter has a
        // script, the emoji is common to all.
        if (shared.value_or(is_shared) != is_shared) return at;
        shared = is_shared;
    }
    return at;
}

size_t bytes(QStringView text) { return static_cast<size_t>(text.toUtf8().size()); }

bool is_word(QStringView segment) {
    // A `QChar` is half of a character beyond the first 65536, and a half is not known as a
    // letter. Surrogates therefore count as word, and with them most emoji.
    return std::any_of(segment.begin(), segment.end(),
                       [](QChar c) { return c.isLetterOrNumber() || c.isSurrogate(); });
}

// The last word of the line that starts before the offset; false if there is none.
bool word_before(std::string_view line, size_t at, size_t& start) {
    QString words = QString::fromUtf8(line);
    qsizetype limit = QString::fromUtf8(line.substr(0, at)).size();
    QTextBoundaryFinder finder(QTextBoundaryFinder::Word, words);
    qsizetype begin = 0, found = -1;
    // Only starts strictly before the offset count. In "foo bar", 5 gives 4, the start of the word
    // it is in, while 4 gives 0.
    for (qsizetype end = finder.toNextBoundary(); end >= 0 && begin < limit; end = finder.toNextBoundary()) {
        if (is_word(QStringView(words).mid(begin, end - begin))) found = begin;
        begin = end;
    }
    if (found < 0) return false;
    start = bytes(QStringView(words).left(found));
    return true;
}

// The end of the first word that ends after the offset; false if there is none. In "foo bar", 3
// gives 7, since the end of "foo" is not beyond it.
bool word_after(std::string_view line, size_t at, size_t& end_of_word) {
    QString words = QString::fromUtf8(line);
    qsizetype limit = QString::fromUtf8(line.substr(0, at)).size();
    QTextBoundaryFinder finder(QTextBoundaryFinder::Word, words);
    qsizetype begin = 0;
    for (qsizetype end = finder.toNextBoundary(); end >= 0; end = finder.toNextBoundary()) {
        if (end > limit && is_word(QStringView(words).mid(begin, end - begin))) {
            end_of_word = bytes(QStringView(words).left(end));
            return true;
        }
        begin = end;
    }
    return false;
}

}  // namespace

size_t previous_letter(std::string_view text, size_t at) {
    at = std::min(at, text.size());
    if (at == 0) return 0;
    // A line end of "\r\n" is one step: from 3 in "a\r\n" to 1.
    if (text[at - 1] == '\n') return at - 1 - (at > 1 && text[at - 2] == '\r');
    text = text.substr(0, at);
    size_t begin = line_around(text, at).begin;
    // Goes from run to run until `begin` is the start of the one that reaches the offset. The text
    // was cut there, so `run_end` cannot pass it.
    for (size_t end = 0; (end = run_end(text, begin)) < at;) begin = end;
    QString before = QString::fromUtf8(text.substr(begin));
    QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, before);
    finder.toEnd();
    qsizetype found = std::max<qsizetype>(0, finder.toPreviousBoundary());
    return begin + bytes(QStringView(before).left(found));
}

size_t next_letter(std::string_view text, size_t at) {
    if (at >= text.size()) return text.size();
    // The line below is cut before its line feed and would be empty here.
    if (text[at] == '\n') return at + 1;
    const std::string_view line = text.substr(at, line_around(text, at).end - at);
    QString after = QString::fromUtf8(line.substr(0, run_end(line, 0)));
    QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, after);
    qsizetype found = finder.toNextBoundary();
    return found < 0 ? text.size() : at + bytes(QStringView(after).left(found));
}

size_t previous_word_start(std::string_view text, size_t at) {
    at = std::min(at, text.size());
    while (true) {
        Line line = line_around(text, at);
        size_t start = 0;
        if (word_before(text.substr(line.begin, line.end - line.begin), at - line.begin, start))
            return line.begin + start;
        if (line.begin == 0) return 0;
        // The line feed before this line is the end of the line above, so all words of that one
        // lie before the new offset.
        at = line.begin - 1;
    }
}

size_t next_word_end(std::string_view text, size_t at) {
    at = std::min(at, text.size());
    while (true) {
        Line line = line_around(text, at);
        size_t end = 0;
        if (word_after(text.substr(line.begin, line.end - line.begin), at - line.begin, end))
            return line.begin + end;
        if (line.end == text.size()) return text.size();
        // Past the line feed, at the start of the next line. After a last line feed that is an
        // empty line at the end of the text, where the search stops.
        at = line.end + 1;
    }
}

TextRange segment_at(std::string_view line, size_t at) {
    QString words = QString::fromUtf8(line);
    qsizetype wanted = QString::fromUtf8(line.substr(0, at)).size();
    QTextBoundaryFinder finder(QTextBoundaryFinder::Word, words);
    qsizetype begin = 0;
    // Between two segments the right one is taken: in "foo bar", 3 gives the space, 3 to 4. At the
    // end of the line none fits, and the empty range is returned.
    for (qsizetype end = finder.toNextBoundary(); end >= 0; begin = end, end = finder.toNextBoundary())
        if (begin <= wanted && wanted < end)
            return {bytes(QStringView(words).left(begin)), bytes(QStringView(words).left(end))};
    return {at, at};
}

}  // namespace zelk::ui

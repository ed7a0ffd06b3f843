/*
 * Rewrites footnotes, terms with their meanings and short table rules into Markdown that the
 * parser understands. A quick look at the whole text comes first, and only a text that may hold
 * one of these goes to `Marker`. That walks the lines once, copying most and turning the others
 * into quotes or paragraphs that begin with a mark. The names of the notes are kept aside, and the
 * marked text holds their indexes. An empty result tells the caller to use the text it has.
 */
#include "app/markdown/notes_and_terms.h"

#include <algorithm>
#include <optional>

#include "base/text/cut.h"

namespace zelk::app {
namespace {

// Counts leading spaces, not tabs; a line of nothing but spaces gives its whole length.
size_t blanks(std::string_view line) { return std::min(line.find_first_not_of(' '), line.size()); }

bool is_blank(std::string_view line) { return line.find_first_not_of(" \t\r") == line.npos; }

// "[^name]: text": the name.
std::string_view note_name(std::string_view line) {
    // Four spaces would make it indented code.
    if (blanks(line) > 3) return {};
    line.remove_prefix(blanks(line));
    if (!line.starts_with("[^")) return {};
    const size_t end = line.find(']');
    if (end == line.npos || !line.substr(end).starts_with("]:")) return {};
    const std::string_view name = line.substr(2, end - 2);
    // An empty name means no note, so "[^my note]: x" stays ordinary text.
    return name.find_first_of(" \t[") == name.npos ? name : std::string_view();
}

// ": text": where the text begins.
std::optional<size_t> meaning(std::string_view line) {
    const size_t at = blanks(line);
    // A blank must follow the colon, which keeps "::" and ":smile:" out. The size is tested before
    // the character after the colon is read.
    if (at > 3 || at + 1 >= line.size() || line[at] != ':' || (line[at + 1] != ' ' && line[at + 1] != '\t'))
        return {};
    const size_t text = line.find_first_not_of(" \t", at + 1);
    return text == line.npos ? std::nullopt : std::optional(text);
}

// A line of a paragraph, not of a list, a heading, a table or code.
bool is_term(std::string_view line) {
    if (is_blank(line) || blanks(line) > 3 || line.contains('|')) return false;
    line.remove_prefix(blanks(line));
    if (std::string_view("#>-+:<=~\t").contains(line[0]) || line.starts_with("* ") || line.starts_with("```"))
        return false;
    // "1. one" and "1) one" begin a list, but "1990 was warm" or a bare "42" can be a term.
    const size_t number = line.find_first_not_of("0123456789");
    return number == 0 || number == line.npos || (line[number] != '.' && line[number] != ')');
}

// The line under a table's header, "|-|:-:|", where it has fewer dashes than the parser wants.
bool is_short_rule(std::string_view line) {
    if (line.find_first_not_of("|:- \t\r") != line.npos || !line.contains('|')) return false;
    for (size_t at = line.find('-'); at != line.npos;) {
        const size_t end = std::min(line.find_first_not_of('-', at), line.size());
        // One short run is enough: "|---|-|" counts, "|---|---|" doesn't.
        if (end - at < 3) return true;
        at = line.find('-', end);
    }
    return false;
}

// Each dash becomes three and the colons stay, so "|-|:-:|" turns into "|---|:---:|" with its
// alignment kept.
std::string lengthened(std::string_view rule) {
    std::string longer;
    for (const char c : rule) longer.append(c == '-' ? 3 : 1, c);
    return longer;
}

bool has_short_rule(std::string_view text) {
    // Starts after the first line break, since a rule needs a header above it.
    for (size_t at = text.find('\n'); at != text.npos; at = text.find('\n', at + 1))
        if (at + 1 < text.size() && std::string_view("|:- ").contains(text[at + 1]) &&
            is_short_rule(text.substr(at + 1, text.find('\n', at + 1) - at - 1)))
            return true;
    return false;
}

// Holds views into the text it is given, so that text must outlive it. `mark` moves the result out
// and is called once.
class Marker {
public:
    explicit Marker(std::string_view text) : lines_(split(text, '\n')) {}

    MarkedText mark() {
        for (size_t i = 0; i < lines_.size();) {
            const std::string_view line = lines_[i];
            // Asked first and once a line, because it keeps track of the fence: "[^1]: c" within
            // code must stay as it is.
            if (follow_code(line)) {
                add(line), ++i;
            } else if (const std::string_view name = note_name(line); !name.empty()) {
                // The quote's first paragraph is the mark and the note's index, from 0, taken
                // before the name is added.
                add(""), add("> " + std::string(kNoteMark) + std::to_string(marked_.notes.size()));
                marked_.notes.emplace_back(name);
                i = quote(i, line.find("]:") + 2);
            } else if (const size_t end = terms_end(i); end > i) {
                add("");
                // A blank line after each makes every term a paragraph of its own.
                for (; i < end; ++i) add(std::string(kTermMark) + std::string(trim(lines_[i]))), add("");
                if (is_blank(lines_[i])) ++i;
                // "Tea", ": Hot", ": or cold" gives one term and two quotes. `terms_end` has made
                // sure that the first meaning is here.
                for (auto text = meaning(lines_[i]); text;
                     text = i < lines_.size() ? meaning(lines_[i]) : std::nullopt) {
                    add("> " + std::string(kMeaningMark));
                    i = quote(i, *text);
                }
            } else if (is_short_rule(line)) {
                is_marked_ = true;
                add(lengthened(line)), ++i;
            } else {
                add(line), ++i;
            }
        }
        if (!is_marked_) return {};
        marked_.text.pop_back();
        return std::move(marked_);
    }

private:
    void add(std::string_view line) { marked_.text.append(line).append("\n"); }

    // Inside a fence, and its two lines.
    bool follow_code(std::string_view line) {
        const size_t at = blanks(line);
        const std::string_view rest = line.substr(at);
        const std::string_view sign = rest.starts_with("```") ? "```" : rest.starts_with("~~~") ? "~~~" : "";
        if (!fence_.empty()) {
            // Only the sign that opened the code closes it, so "~~~" within "```" is code.
            if (at < 4 && sign == fence_) fence_ = {};
            return true;
        }
        if (at < 4) fence_ = sign;
        return !fence_.empty();
    }

    // From line `i` on, terms that a meaning follows, after one blank line at most.
    size_t terms_end(size_t i) const {
        // Terms must begin a paragraph, or the last line of a longer one would be taken for a
        // term.
        if (i > 0 && !is_blank(lines_[i - 1])) return i;
        size_t end = i;
        while (end < lines_.size() && is_term(lines_[end])) ++end;
        if (end == i) return i;
        size_t next = end;
        if (next < lines_.size() && is_blank(lines_[next])) ++next;
        return next < lines_.size() && meaning(lines_[next]) ? end : i;
    }

    // What begins at `text` in line `i`, and the lines that belong to it, as a quote. Answers the next line.
    size_t quote(size_t i, size_t text) {
        is_marked_ = true;
        // The bare ">" parts the text from the mark's paragraph.
        add(">"), add("> " + std::string(lines_[i].substr(text)));
        for (++i; i < lines_.size(); ++i) {
            const std::string_view line = lines_[i];
            if (is_blank(line)) {  // goes on after it if that is indented
                size_t next = i;
                while (next < lines_.size() && is_blank(lines_[next])) ++next;
                // Less than four spaces after a blank line end the quote, and `i` stays on that
                // blank line.
                if (next == lines_.size() || blanks(lines_[next]) < 4) break;
                add(">");
            } else if (!note_name(line).empty() || meaning(line)) {
                break;
            } else {
                add("> " + std::string(line.substr(std::min<size_t>(blanks(line), 4))));
            }
        }
        add("");
        return i;
    }

    std::vector<std::string_view> lines_;
    MarkedText marked_;
    std::string_view fence_;
    bool is_marked_ = false;
};

// ": what it means", on a line of its own.
bool has_meaning(std::string_view text) {
    // Starts at 1 because the character before the colon is looked at. Up to three spaces may
    // stand between it and the line break.
    for (size_t at = text.find(':', 1); at != text.npos; at = text.find(':', at + 1)) {
        const size_t before = text.find_last_not_of(' ', at - 1);
        if (before != text.npos && text[before] == '\n' && at - before < 5) return true;
    }
    return false;
}

}  // namespace

MarkedText mark_notes_and_terms(std::string_view text) {
    if (!(text.contains("[^") && text.contains("]:")) && !has_meaning(text) && !has_short_rule(text))
        return {};
    return Marker(text).mark();
}

}  // namespace zelk::app

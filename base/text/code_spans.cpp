/*
 * Cuts code into coloured spans, each an offset, a length and a kind. code_spans picks one of four
 * ways: diffs line by line, html and xml by their tags, Markdown by its marks, and CodeReader for
 * the rest. The reader walks the text once with at_; at each place its methods try in a fixed
 * order to take a piece, and the one that does moves at_ behind it. In shells command_next_
 * carries along whether the next word would be a command. Spans come out in order and never
 * overlap; text without a colour has none.
 */
#include "base/text/code_spans.h"

#include <algorithm>
#include <string>

#include "base/text/ascii.h"
#include "base/text/utf8.h"

namespace zelk {
namespace {

constexpr std::string_view kOperators = "&|;<>*";
constexpr std::string_view kPunctuation = "(),.:;[]{}";
constexpr WordList kBeforeCommand = "if then elif else while until do";
constexpr size_t kLongestVariable =
    1024;  // "${…}"; else each one that never ends would look through all code

constexpr size_t kLongestName = 16;  // of a string

bool in_word(char c) { return is_letter_or_digit(c) || c == '$' || c == '_'; }
bool in_number(char c) { return is_letter_or_digit(c) || c == '.' || c == '_'; }
bool in_option(char c) { return is_letter_or_digit(c) || c == '-'; }
bool is_operator(char c) { return kOperators.contains(c); }

// Where the variable ends whose "$" is the text's first character, 0 when it starts none.
size_t variable_size(std::string_view text) {
    if (text.size() < 2) return 0;
    char c = text[1];
    // An unclosed brace gives npos, and npos + 1 is 0: no variable.
    if (c == '{') return text.substr(0, kLongestVariable).find('}') + 1;
    if (is_digit(c) || std::string_view("!#$*?@").contains(c)) return 2;
    if (!is_letter(c) && c != '_') return 0;
    return std::find_if_not(text.begin() + 1, text.end(), in_word) - text.begin();
}

class CodeReader {
public:
    // Keeps a view of the code and a reference to the language, so both must live until read() is
    // done; the spans hold only positions.
    CodeReader(std::string_view code, const CodeLanguage& language) : code_(code), language_(language) {}

    std::vector<CodeSpan> read() && {
        command_next_ = language_.shell;
        // The order of the tries matters: comments and strings go first, so that what is inside
        // them isn't read as code. Each try returns false with at_ unmoved or true with at_ moved
        // on, and the last branch moves by one, so the loop ends.
        while (at_ < code_.size()) {
            if (code_[at_] == '\n') {
                command_next_ = language_.shell;
                at_++;
            } else if (is_white_space(code_[at_])) {
                at_++;
            } else if (!comment() && !string() && !number() && !shell_part() && !word()) {
                char c = code_[at_];
                if (!language_.shell && kPunctuation.contains(c)) {
                    span(at_ + 1, CodeKind::punctuation);
                } else {
                    // After a backtick a shell reads a command; any other character left over, as
                    // the first "/" in "/usr/bin/ls", ends the wait for one.
                    command_next_ = c == '`' && language_.shell;
                    at_++;
                }
            }
        }
        return std::move(spans_);
    }

private:
    // Before the start of the text a blank stands in, so the first character counts as the start
    // of a word.
    char before(size_t distance = 1) const { return at_ >= distance ? code_[at_ - distance] : ' '; }
    char after() const { return at_ + 1 < code_.size() ? code_[at_ + 1] : '\0'; }
    size_t end_of_run(size_t from, bool (*belongs)(char)) const {
        return std::find_if_not(code_.begin() + from, code_.end(), belongs) - code_.begin();
    }

    bool span(size_t end, CodeKind kind) {
        spans_.push_back({static_cast<uint32_t>(at_), static_cast<uint32_t>(end - at_), kind});
        at_ = end;
        return true;
    }

    bool comment() {
        // No comment mark in the table begins with a letter or digit, so words skip the
        // comparisons.
        if (is_letter_or_digit(code_[at_])) return false;
        std::string_view rest = code_.substr(at_);
        size_t size = 0;
        if (!language_.comment_start.empty() && rest.starts_with(language_.comment_start)) {
            size = rest.find(language_.comment_end, language_.comment_start.size());
            size = size == rest.npos ? rest.size() : size + language_.comment_end.size();
        } else if (starts_line_comment(rest)) {
            size = std::min(rest.find('\n'), rest.size());
        } else {
            return false;
        }
        command_next_ = false;
        return span(at_ + size, CodeKind::comment);
    }

    bool starts_line_comment(std::string_view rest) const {
        std::string_view marks = language_.line_comments;
        while (!marks.empty()) {
            size_t end = std::min(marks.find(' '), marks.size());
            if (rest.starts_with(marks.substr(0, end))) return true;
            marks.remove_prefix(std::min(end + 1, marks.size()));
        }
        return false;
    }

    bool string() {
        const char c = code_[at_];
        return std::ranges::any_of(language_.strings,
                                   [&](const StringForm& form) { return form.open[0] == c && string(form); });
    }

    bool string(const StringForm& form) {
        if (!code_.substr(at_).starts_with(form.open)) return false;
        if ((form.begins_word || is_letter(form.open[0])) && in_word(before())) return false;
        size_t end = at_ + form.open.size();
        std::string close(form.close);
        if (form.named) {
            // Looks for "(" in at most 17 characters. Without one, the name runs to the end of the
            // code and is refused. For R"x(a)x" the name is "x", the close becomes )x" and end
            // moves to the "a".
            const std::string_view name = code_.substr(end, code_.substr(end, kLongestName + 1).find('('));
            if (name.size() > kLongestName || end + name.size() == code_.size()) return false;
            close = ')' + std::string(name) + close;
            end += name.size() + 1;
        }
        if (form.one_character) {
            const std::string_view rest = code_.substr(end);
            // 'a' passes since a quote follows one character, and '\n' since a backslash may take
            // more; 'a> is refused and its quote skipped. The step is a whole UTF-8 character, so
            // 'é' passes too.
            if (rest.empty() || (rest[0] != '\\' && !rest.substr(utf8_step(rest, 0).size).starts_with(close)))
                return false;
        }
        auto closes = [&] { return code_[end] == close[0] && code_.substr(end).starts_with(close); };
        // A backslash takes two steps, so \" doesn't close, and one at the line's end carries the
        // string on to the next line. It may step past the end of the code, hence the min below.
        while (end < code_.size() && (form.over_lines || code_[end] != '\n') && !closes())
            end += form.escapes && code_[end] == '\\' ? 2 : 1;
        end = std::min(end, code_.size());
        const bool closed = end < code_.size() && closes();
        command_next_ = false;
        // Single quotes stay whole: in a shell $x means nothing inside them.
        if (form.open == "\"" && language_.variables) return string_with_variables(end, closed);
        return span(closed ? end + close.size() : end, CodeKind::string);
    }

    // Splits the string around its variables. For "a$b" the spans are the quote with the a, then
    // $b as a variable, then the closing quote. The text is cut at end, so a variable can't reach
    // over that quote.
    bool string_with_variables(size_t end, bool closed) {
        std::string_view text = code_.substr(0, end);
        for (size_t i = at_ + 1; i < end; i++) {
            if (text[i] != '$' || text[i - 1] == '\\') continue;
            size_t size = text.substr(i, 2) == "$(" ? 2 : variable_size(text.substr(i));
            if (size == 0) continue;
            if (i > at_) span(i, CodeKind::string);
            span(i + size, CodeKind::variable);
            // span() has moved at_ behind the variable, and the loop's i++ lands on it.
            i = at_ - 1;
        }
        if (end > at_) span(end, CodeKind::string);
        if (closed) span(end + 1, CodeKind::string);
        return true;
    }

    bool number() {
        // The 8 in "utf-8" is part of a name and no number, while "x - 8" has one.
        if (!is_digit(code_[at_]) || in_word(before()) || (before() == '-' && in_word(before(2))))
            return false;
        size_t end = end_of_run(at_, in_number);
        while (language_.numbers && end + 1 < code_.size() && code_[end] == '\'' && in_word(code_[end + 1]))
            end = end_of_run(end + 1, in_number);  // 100'000
        char next = end < code_.size() ? code_[end] : '\0';
        auto redirects = [](char c) { return c == '<' || c == '>'; };
        // Where plain numbers have no colour, as in shells, a file descriptor still does: both the
        // 2 and the 1 of 2>&1.
        bool counts = language_.numbers || redirects(next) || redirects(before()) ||
                      (before() == '&' && redirects(before(2)));  // as in 2>&1
        command_next_ = false;
        if (counts) return span(end, CodeKind::number);
        at_ = end;
        return true;
    }

    bool shell_part() {
        char c = code_[at_];
        bool starts_word = is_white_space(before()) || (language_.shell && is_operator(before()));
        if (c == '$' && language_.variables) {
            if (after() == '(') {
                command_next_ = true;
                return span(at_ + 2, CodeKind::op);
            }
            size_t size = variable_size(code_.substr(at_));
            if (size == 0) return false;
            command_next_ = false;
            return span(at_ + size, CodeKind::variable);
        }
        if (c == '~' && language_.variables && (starts_word || before() == '(' || before() == '`') &&
            (after() == '/' || in_word(after()))) {
            command_next_ = false;
            return span(at_ + 1, CodeKind::variable);
        }
        if (!language_.shell) return false;
        if (c == '-' && starts_word && in_option(after())) {
            command_next_ = false;
            return span(end_of_run(at_, in_option), CodeKind::number);
        }
        if (!is_operator(c)) return false;
        size_t end = end_of_run(at_, is_operator);
        // After a redirection comes the name of a file.
        command_next_ = code_.substr(at_, end - at_).find_first_of("<>") == code_.npos;
        return span(end, CodeKind::op);
    }

    bool word() {
        char c = code_[at_];
        if (!is_letter(c) && c != '_' && !(c == '$' && language_.variables)) return false;
        size_t end = end_of_run(at_ + 1, in_word);
        std::string_view word = code_.substr(at_, end - at_);
        bool in_path = before() == '/';
        if (language_.shell) {
            bool command = command_next_ && !in_path;
            bool keyword = command && kBeforeCommand.has(word, false);
            // After a word such as "if" a command still follows; after a command come its
            // arguments. In "if test x; then" the words if and then are keywords, test is a
            // command and x is plain.
            command_next_ = keyword;
            if (command) return span(end, keyword ? CodeKind::keyword : CodeKind::command);
        } else if (!in_path && !(language_.keywords.empty() && language_.constants.empty())) {
            // Keywords go before calls, so "if(" stays a keyword. A type needs a lower-case letter
            // behind its capital: "Point" is one, "MAX_SIZE" is not.
            if (language_.keywords.has(word, language_.ignore_case)) return span(end, CodeKind::keyword);
            if (language_.constants.has(word, language_.ignore_case)) return span(end, CodeKind::constant);
            if (end < code_.size() && code_[end] == '(') return span(end, CodeKind::call);
            if (is_upper(c) && std::ranges::any_of(word, is_lower)) return span(end, CodeKind::type);
        }
        at_ = end;
        return true;
    }

    std::string_view code_;
    const CodeLanguage& language_;
    size_t at_ = 0;
    bool command_next_ = false;
    std::vector<CodeSpan> spans_;
};

std::vector<CodeSpan> diff_spans(std::string_view code) {
    struct Start {
        std::string_view text;
        CodeKind kind;
    };
    // The first start that fits counts, so "+++" and "---" must stand before "+" and "-". Lines
    // that fit none, the unchanged ones among them, get no span.
    constexpr Start kStarts[] = {
        {"+++", CodeKind::comment},
        {"---", CodeKind::comment},
        {"+", CodeKind::added},
        {"-", CodeKind::removed},
        {"@@", CodeKind::hunk},
        {"diff ", CodeKind::comment},
        {"index ", CodeKind::comment},
        {"new file", CodeKind::comment},
        {"deleted file", CodeKind::comment},
        {"similarity", CodeKind::comment},
        {"rename ", CodeKind::comment},
    };
    std::vector<CodeSpan> spans;
    for (size_t at = 0; at < code.size();) {
        size_t end = std::min(code.find('\n', at), code.size());
        std::string_view line = code.substr(at, end - at);
        const Start* start =
            std::ranges::find_if(kStarts, [&](const Start& s) { return line.starts_with(s.text); });
        if (start != std::end(kStarts)) {
            spans.push_back({static_cast<uint32_t>(at), static_cast<uint32_t>(line.size()), start->kind});
        }
        at = end + 1;
    }
    return spans;
}

// Tags with their strings, and comments: words between them are no code.
std::vector<CodeSpan> markup_spans(std::string_view text) {
    std::vector<CodeSpan> spans;
    const auto add = [&](size_t begin, size_t end, CodeKind kind) {
        spans.push_back({static_cast<uint32_t>(begin), static_cast<uint32_t>(end - begin), kind});
        return end;
    };
    const auto in_name = [](char c) {
        return is_letter_or_digit(c) || std::string_view("!-/:?_").contains(c);
    };
    // add() gives back the end, so each assignment moves at on. Once it is at the end of the text,
    // or npos, the search finds nothing more and the loop is over.
    for (size_t at = text.find('<'); at < text.size(); at = text.find('<', at)) {
        if (text.substr(at).starts_with("<!--")) {
            const size_t end = text.find("-->", at + 4);
            at = add(at, end == text.npos ? text.size() : end + 3, CodeKind::comment);
            continue;
        }
        const char first = at + 1 < text.size() ? text[at + 1] : ' ';
        if (!is_letter(first) && !std::string_view("!/?").contains(first)) {
            ++at;
            continue;
        }
        size_t end = at + 1;
        while (end < text.size() && in_name(text[end])) ++end;
        at = add(at, end, CodeKind::keyword);
        // Stops at a "<" without taking it, so a tag that is never closed ends where the next
        // begins. Strings are taken whole, so a ">" within quotes doesn't end the tag.
        while ((at = text.find_first_of("\"'<>", at)) < text.size() && text[at] != '<') {
            if (text[at] == '>') {
                at = add(at, at + 1, CodeKind::keyword);
                break;
            }
            at = add(at, std::min(text.find(text[at], at + 1), text.size() - 1) + 1, CodeKind::string);
        }
    }
    return spans;
}

// Headings, the marks of lists and quotes, and code: what stands in a fence has no colours.
std::vector<CodeSpan> markdown_spans(std::string_view text) {
    std::vector<CodeSpan> spans;
    const auto add = [&](size_t begin, size_t size, CodeKind kind) {
        spans.push_back({static_cast<uint32_t>(begin), static_cast<uint32_t>(size), kind});
    };
    bool fenced = false;
    for (size_t at = 0, end = 0; at < text.size(); at = end + 1) {
        end = std::min(text.find('\n', at), text.size());
        // In a blank line the search runs on into later lines, so min holds it at this one's end.
        const size_t begin = std::min(text.find_first_not_of(" \t", at), end);
        const std::string_view line = text.substr(begin, end - begin);
        if (line.starts_with("```") || line.starts_with("~~~")) {
            add(begin, line.size(), CodeKind::comment);
            fenced = !fenced;
        } else if (!fenced && line.starts_with('#')) {
            add(begin, line.size(), CodeKind::type);
        } else if (!fenced) {
            if (line.starts_with("- ") || line.starts_with("* ") || line.starts_with("> "))
                add(begin, 1, CodeKind::keyword);
            for (size_t code = line.find('`'); code != line.npos;) {
                // Without a second backtick the span goes to the line's end: in "a `b" it covers 2
                // up to 4.
                const size_t over = std::min(line.find('`', code + 1), line.size() - 1) + 1;
                add(begin + code, over - code, CodeKind::string);
                code = line.find('`', over);
            }
        }
    }
    return spans;
}

}  // namespace

std::vector<CodeSpan> code_spans(std::string_view code, const CodeLanguage& language) {
    if (language.diff) return diff_spans(code);
    if (language.name == "html" || language.name == "xml") return markup_spans(code);
    return language.name == "markdown" ? markdown_spans(code) : CodeReader(code, language).read();
}

}  // namespace zelk

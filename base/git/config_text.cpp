/*
 * Turns the text of one git configuration file into a flat list of entries, in a single pass from
 * front to back. One position moves through the text: a section header sets the current section
 * and subsection, and the entries after it take copies of both. The first syntax error ends the
 * parse with nothing, so the entries read before it are dropped too.
 */
#include "base/git/config_text.h"

#include <algorithm>
#include <cctype>

#include "base/text/cut.h"

namespace zelk::git {
namespace {

bool is_name_character(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '-'; }
bool is_blank(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\v' || c == '\f'; }

class Parser {
public:
    explicit Parser(std::string_view text) : text_(text) {
        // A byte order mark may stand at the very start; left in, it would be taken for the first
        // character of an entry outside of a section.
        if (text_.starts_with("\xef\xbb\xbf")) text_.remove_prefix(3);
    }

    std::optional<std::vector<GitConfigEntry>> parse() {
        bool in_section = false;
        for (;;) {
            while (at_ < text_.size() && (is_blank(text_[at_]) || text_[at_] == '\n')) ++at_;
            if (at_ == text_.size()) return std::move(entries_);
            if (text_[at_] == '#' || text_[at_] == ';') {
                at_ = std::min(text_.find('\n', at_), text_.size());
            } else if (text_[at_] == '[') {
                ++at_;
                if (!section()) return {};
                in_section = true;
            } else if (!in_section || !entry()) {
                return {};
            }
        }
    }

private:
    // The end of the text reads as a line break, so the loops over names and blanks stop there
    // without a check of their own.
    char peek() const { return at_ < text_.size() ? text_[at_] : '\n'; }  // a file may end without one
    void skip_blanks() {
        while (is_blank(peek())) ++at_;
    }

    bool section() {
        size_t start = at_;
        while (is_name_character(peek()) || peek() == '.') ++at_;
        std::string name = lower_ascii(text_.substr(start, at_ - start));
        subsection_.reset();
        if (name.empty()) return false;
        if (peek() == ']') {  // the old form: [section.subsection]
            if (size_t dot = name.find('.'); dot != name.npos) {
                // The whole name is in lower case by now, the subsection too: `[Old.Sub.Section]`
                // gives "old" and "sub.section". The quoted form below keeps its case.
                subsection_ = name.substr(dot + 1);
                name.resize(dot);
            }
        } else {
            skip_blanks();
            if (peek() != '"') return false;
            ++at_;
            subsection_.emplace();
            for (; peek() != '"'; ++at_) {
                if (peek() == '\\') ++at_;
                // Also true at the end of the text, which keeps the index in the next line within
                // range, even after a lone backslash.
                if (peek() == '\n') return false;
                *subsection_ += text_[at_];
            }
            ++at_;
            if (peek() != ']') return false;
        }
        ++at_;
        section_ = std::move(name);
        return true;
    }

    bool entry() {
        if (!std::isalpha(static_cast<unsigned char>(peek()))) return false;
        size_t start = at_;
        while (is_name_character(peek())) ++at_;
        GitConfigEntry entry{section_, subsection_, lower_ascii(text_.substr(start, at_ - start)), {}, {}};
        skip_blanks();
        if (peek() == '=') {
            ++at_;
            skip_blanks();
            if (!(entry.value = value())) return false;
        } else if (peek() != '\n') {
            // A name without a value must end its line; not even a comment may follow it, so `b ;`
            // is an error.
            return false;
        }
        entries_.push_back(std::move(entry));
        return true;
    }

    // Up to the end of the line, which a backslash moves to the next one.
    std::optional<std::string> value() {
        std::string value;
        // For `a b` with two blanks after it, the value grows to 5 characters while this stays at
        // 3.
        size_t kept = 0;  // blanks at the end don't count, unless they are quoted
        bool quoted = false;
        for (;; ++at_) {
            char c = peek();
            if (c == '\n') {
                if (quoted) return {};
                break;
            }
            if (!quoted && (c == '#' || c == ';')) break;
            if (c == '"') {
                quoted = !quoted;
            } else if (c == '\\') {
                ++at_;
                if (peek() == '\r' && text_.substr(at_).starts_with("\r\n")) ++at_;
                char escaped = peek();
                if (escaped == '\n') {
                    // A backslash as the very last character: another step would put the position
                    // beyond the end, where parse() no longer sees that the text is over.
                    if (at_ >= text_.size()) break;
                    continue;
                }
                constexpr std::string_view kEscaped = "bnt\"\\", kMeant = "\b\n\t\"\\";
                size_t which = kEscaped.find(escaped);
                if (which == kEscaped.npos) return {};
                value += kMeant[which];
            } else {
                value += c;
                if (!quoted && is_blank(c)) continue;
            }
            kept = value.size();
        }
        value.resize(kept);
        return value;
    }

    std::string_view text_;
    size_t at_ = 0;
    std::string section_;
    std::optional<std::string> subsection_;
    std::vector<GitConfigEntry> entries_;
};

}  // namespace

std::optional<std::vector<GitConfigEntry>> parse_git_config(std::string_view text) {
    return Parser(text).parse();
}

}  // namespace zelk::git

/*
 * Turns the start of a SKILL.md into a name and a description, or into one HeaderFault.
 * read_header_text fetches a file piece by piece until the closing line is in; read_skill_header
 * then cuts out the lines between the two fences and hands them to a Reader. Both find the fences
 * with the same functions, so they agree on where a header ends. The Reader moves one cursor, at_,
 * over its lines and stops at the first fault.
 */
#include "engine/extensions/skills/skill_header.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <optional>
#include <vector>

#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/utf8.h"

namespace zelk::extensions {
namespace {

using std::string_view;

constexpr string_view kBlanks = " \t", kFence = "---", kByteOrderMark = "\xef\xbb\xbf";
constexpr size_t kMostName = 256;

constexpr auto kFaultWords =
    enum_words<HeaderFault>({{HeaderFault::frontmatter_too_long, "frontmatter_too_long"},
                             {HeaderFault::missing_closing_delimiter, "missing_closing_delimiter"},
                             {HeaderFault::missing_name, "missing_name"},
                             {HeaderFault::duplicate_recognized_key, "duplicate_recognized_key"},
                             {HeaderFault::invalid_name, "invalid_name"},
                             {HeaderFault::name_too_long, "name_too_long"},
                             {HeaderFault::malformed_quote, "malformed_quote"},
                             {HeaderFault::unsupported_multiline, "unsupported_multiline"},
                             {HeaderFault::invalid_utf8, "invalid_utf8"},
                             {HeaderFault::control_byte, "control_byte"}});

// Blanks and a carriage return may follow the three dashes, but nothing may stand before them:
// "--- " is a fence, " ---" and "----" are not.
bool is_fence(string_view line) {
    line = without_return(line);
    return line.starts_with(kFence) && line.find_first_not_of(kBlanks, kFence.size()) == line.npos;
}

// Where the text after the opening line begins; 0: there is no header.
size_t after_opening(string_view text) {
    const size_t from = text.starts_with(kByteOrderMark) ? kByteOrderMark.size() : 0;
    const size_t feed = text.find('\n', from), end = std::min(feed, text.size());
    if (!is_fence(text.substr(from, end - from))) return 0;
    // A text that is just "---" gives 3. A fence takes at least three bytes, so a real one never
    // gives the 0 that means no header.
    return feed == text.npos ? end : end + 1;
}

// The bytes are taken as unsigned, or those of a multi-byte character would be negative and count
// as control bytes. Tab and line feed are refused too, so text joined from several lines can't be
// checked here as a whole.
std::optional<HeaderFault> text_fault(string_view text) {
    if (!is_utf8(text)) return HeaderFault::invalid_utf8;
    const bool clean = std::ranges::none_of(text, [](unsigned char c) { return c < 32 || c == 127; });
    return clean ? std::nullopt : std::optional(HeaderFault::control_byte);
}

std::optional<HeaderFault> name_fault(string_view name) {
    if (name.empty()) return HeaderFault::missing_name;
    if (name.size() > kMostName) return HeaderFault::name_too_long;
    if (auto fault = text_fault(name)) return fault;
    return is_skill_name(name) ? std::nullopt : std::optional(HeaderFault::invalid_name);
}

bool is_blank(string_view line) { return trim(line, kBlanks).empty(); }
bool is_comment(string_view line) { return trim(line, kBlanks).starts_with('#'); }
bool is_indented(string_view line) { return line.starts_with(' ') || line.starts_with('\t'); }
size_t spaces_before(string_view line) { return std::min(line.find_first_not_of(' '), line.size()); }

// Holds views into the content, which must outlive it. read() moves the results out, so it is good
// for one call.
class Reader {
public:
    explicit Reader(string_view content) {
        for (string_view line : split(content, '\n')) lines_.push_back(without_return(line));
        if (content.ends_with('\n')) lines_.pop_back();
    }

    std::expected<SkillHeader, HeaderFault> read() {
        while (at_ < lines_.size() && !fault_) {
            const string_view line = lines_[at_++];
            if (is_blank(line) || is_comment(line)) continue;
            if (is_indented(line)) {
                // single_line_ outlives blank lines and comments, so "name: a", an empty line and
                // "  b" are refused instead of losing the "b".
                if (single_line_) refuse(HeaderFault::unsupported_multiline);
                continue;  // it belongs to a key that isn't ours
            }
            single_line_ = false;
            const size_t colon = line.find(':');
            if (colon == line.npos) continue;
            const string_view key = trim(line.substr(0, colon), kBlanks);
            const string_view value = trim(line.substr(colon + 1), kBlanks);
            if (key == "name") read_name(value);
            if (key == "description") read_description(value);
        }
        if (!fault_) fault_ = name_fault(name_.value_or(""));
        // Only a description from one_line is still unchecked. The other two ways check each line
        // as they take it, since their joined text may hold line feeds.
        if (!fault_ && inline_) fault_ = text_fault(*description_);
        if (fault_) return std::unexpected(*fault_);
        return SkillHeader{std::move(*name_), std::move(description_).value_or("")};
    }

private:
    void refuse(HeaderFault fault) {  // only the first counts
        if (!fault_) fault_ = fault;
    }

    std::string one_line(string_view value) {
        // Set even for an empty value, so that "name:" with its value on the next, indented line
        // is refused by read().
        single_line_ = true;
        if (value.empty()) return {};
        if (value[0] == '>' || value[0] == '|') refuse(HeaderFault::unsupported_multiline);
        const char quote = value[0];
        if (quote != '"' && quote != '\'') return std::string(value);
        if (value.size() < 2 || value.back() != quote) {
            refuse(HeaderFault::malformed_quote);
            return {};
        }
        return unquoted(value.substr(1, value.size() - 2), quote);
    }

    // Two signs that stand for one: \" and \\ in double quotes, '' in single ones. Whatever else YAML knows
    // there stays as it is.
    static std::string unquoted(string_view inner, char quote) {
        const string_view first = quote == '"' ? "\\" : "'", second = quote == '"' ? "\"\\" : "'";
        std::string text;
        for (size_t i = 0; i < inner.size(); ++i) {
            if (first.contains(inner[i]) && i + 1 < inner.size() && second.contains(inner[i + 1])) ++i;
            text += inner[i];
        }
        return text;
    }

    void read_name(string_view value) {
        if (name_) refuse(HeaderFault::duplicate_recognized_key);
        name_ = one_line(value);
    }

    void read_description(string_view value) {
        if (description_) refuse(HeaderFault::duplicate_recognized_key);
        inline_ = false;
        // Other block styles such as ">+" are refused on either path below: read_plain_lines and
        // one_line both turn down a leading ">".
        if (value == ">" || value == ">-" || value == "|") {
            description_ = read_block(value);
        } else if (next_is_continuation()) {
            description_ = read_plain_lines(value);
        } else {
            description_ = one_line(value);
            inline_ = true;
        }
    }

    // Looks ahead without moving at_. A line that begins with a tab doesn't count, so the value
    // goes to one_line, and read() then refuses the tabbed line.
    bool next_is_continuation() const {
        for (size_t i = at_; i < lines_.size(); ++i)
            if (!is_blank(lines_[i]) && !is_comment(lines_[i])) return lines_[i].starts_with(' ');
        return false;
    }

    // ">" joins its lines, "|" keeps them; ">-" has no line feed at its end.
    std::string read_block(string_view style) {
        const size_t from = at_;
        auto ends = [](string_view line) { return !line.empty() && !is_indented(line); };
        while (at_ < lines_.size() && !ends(lines_[at_])) ++at_;
        // Blank lines at the end are left out of the text, but at_ stays behind them, so read()
        // goes on at the next key.
        size_t end = at_;
        while (end > from && is_blank(lines_[end - 1])) --end;
        std::string text;
        std::optional<size_t> indent;
        bool after_blank = false;
        for (size_t i = from; i < end; ++i) {
            string_view line = lines_[i];
            const bool blank = is_blank(line);
            if (blank) {
                line = {};
            } else {
                // The first line with text sets the indent. After "  one", the line "    two"
                // keeps two spaces and " two" is refused. An indent of 0 means that the line
                // begins with a tab.
                if (!indent) indent = spaces_before(line);
                if (*indent == 0 || spaces_before(line) < *indent) {
                    refuse(HeaderFault::unsupported_multiline);
                    return {};
                }
                line.remove_prefix(*indent);
                if (auto fault = text_fault(line)) refuse(*fault);
            }
            // A blank line adds one line feed and the line after it another: "one", "two", "",
            // "three" become "one two\n\nthree" in the folded styles.
            if (i > from) text += style == "|" || blank || after_blank ? '\n' : ' ';
            text += line;
            after_blank = blank;
        }
        if (end > from && style != ">-") text += '\n';
        return text;
    }

    // A value that goes on in indented lines, without any sign that YAML would read otherwise.
    std::string read_plain_lines(string_view first) {
        std::string text;
        size_t blank_lines = 0;
        bool comment_seen = false;
        auto add = [&](string_view piece, bool is_first) {
            for (size_t at = piece.find('#'); at != piece.npos; at = piece.find('#', at + 1)) {
                // A "#" inside a word, as in "a#b", is text; only one at the start or after a
                // blank opens a comment.
                if (at > 0 && !kBlanks.contains(piece[at - 1])) continue;
                piece = piece.substr(0, at);
                break;
            }
            // Text that follows a comment is refused, since a comment ends a plain value in YAML.
            // The empty piece returns first, so a comment with nothing after it does no harm.
            const bool had_comment = comment_seen;
            piece = trim(piece, kBlanks);
            if (piece.empty()) return;
            if (auto fault = text_fault(piece)) refuse(*fault);
            if (had_comment || !is_plain(piece, is_first)) refuse(HeaderFault::unsupported_multiline);
            // One blank line between two pieces gives one line feed, two give two, none gives a
            // space.
            if (!text.empty()) text += blank_lines ? std::string(blank_lines, '\n') : " ";
            blank_lines = 0;
            text += piece;
        };
        auto has_comment = [](string_view piece) {
            return piece.starts_with('#') || piece.contains(" #") || piece.contains("\t#");
        };
        add(first, true);
        // Set after add, or a line's own comment would make add refuse the text in front of it.
        // The same order holds in the loop.
        comment_seen = has_comment(first);
        for (; at_ < lines_.size(); ++at_) {
            const string_view line = lines_[at_];
            if (is_blank(line)) {
                blank_lines += !text.empty();
            } else if (is_comment(line)) {
                comment_seen = true;
            } else if (line.starts_with('\t')) {
                refuse(HeaderFault::unsupported_multiline);
            } else if (!line.starts_with(' ')) {
                if (!line.contains(':')) refuse(HeaderFault::unsupported_multiline);
                // at_ still points at this line, so read() takes it as the next key.
                break;
            } else {
                add(line, false);
                comment_seen |= has_comment(line);
            }
        }
        return text;
    }

    static bool is_plain(string_view piece, bool is_first) {
        if (piece.contains(": ") || piece.contains(":\t") || piece.ends_with(':')) return false;
        if (!is_first) return true;
        // Needs a piece that isn't empty, which add sees to. These signs matter just at the start
        // of the whole value; "-", ":" and "?" matter there only when they stand alone, so "-x" is
        // plain and "- x" is not.
        if (string_view("[]{},&*!\"%'>@`|").contains(piece[0])) return false;
        const bool alone = piece.size() == 1 || kBlanks.contains(piece[1]);
        return !(alone && string_view("-:?").contains(piece[0]));
    }

    std::vector<string_view> lines_;
    size_t at_ = 0;
    bool single_line_ = false, inline_ = false;  // the last key's value; the description's
    std::optional<std::string> name_, description_;
    std::optional<HeaderFault> fault_;
};

// The place of the closing line, searched from a line's start on, and of what follows it.
struct Closing {
    size_t at{}, after{};
};
// `from` must be the start of a line, or the tail of a longer line could pass for a fence.
std::optional<Closing> find_closing(string_view text, size_t from) {
    while (from < text.size()) {
        const size_t feed = text.find('\n', from), end = std::min(feed, text.size());
        if (is_fence(text.substr(from, end - from))) return Closing{from, feed == text.npos ? end : end + 1};
        if (feed == text.npos) break;
        from = end + 1;
    }
    return std::nullopt;
}

}  // namespace

string_view header_fault_word(HeaderFault fault) { return kFaultWords[fault]; }

// Keeps a name to one path component, so joining it to a folder can't lead elsewhere. Control
// bytes and UTF-8 are left to name_fault.
bool is_skill_name(string_view name) {
    return !name.empty() && name.size() <= kMostName && name != "." && name != ".." &&
           name.find_first_of("/\\") == name.npos;
}

std::expected<SkillHeader, HeaderFault> read_skill_header(string_view text, string_view folder_name) {
    const size_t from = after_opening(text);
    if (from == 0) {
        if (auto fault = name_fault(folder_name)) return std::unexpected(*fault);
        return SkillHeader{std::string(folder_name), {}};
    }
    const bool whole = text.size() <= kMostHeaderBytes;
    // One byte more than allowed is kept so that a cut shows. If "---x" is cut to "---", the line
    // looks like a fence, but its `after` is 65537 and the check below refuses it. `whole` has to
    // be taken before the cut.
    text = text.substr(0, kMostHeaderBytes + 1);
    const auto closing = find_closing(text, from);
    if (!closing)
        return std::unexpected(whole ? HeaderFault::missing_closing_delimiter
                                     : HeaderFault::frontmatter_too_long);
    if (closing->after > kMostHeaderBytes) return std::unexpected(HeaderFault::frontmatter_too_long);
    return Reader(text.substr(from, closing->at - from)).read();
}

Result<std::string> read_header_text(int fd, uint64_t file_size) {
    constexpr size_t kPiece = 4096;
    const size_t most = static_cast<size_t>(std::min<uint64_t>(file_size, kMostHeaderBytes + 1));
    std::string text;
    size_t line = 0;  // where the one begins that may close it
    while (text.size() < most) {
        const size_t had = text.size(), want = std::min(had + std::max(had, kPiece), most);
        text.resize(want);
        const ssize_t got = ::pread(fd, text.data() + had, want - had, static_cast<off_t>(had));
        if (got < 0 && errno != EINTR) return fail_errno(errno);
        // An interrupted read gives -1: the text shrinks back to what it had, and the loop tries
        // again.
        text.resize(had + static_cast<size_t>(std::max<ssize_t>(got, 0)));
        if (got == 0) return fail("UnexpectedEndOfFile");
        // After a short read, so few bytes may not show the whole opening fence yet, and stopping
        // here would take the file for one without a header.
        if (text.size() < kByteOrderMark.size() + 5 && text.size() < most) continue;
        if (line == 0) line = after_opening(text);
        if (line == 0) return text;
        const auto closing = find_closing(text, line);
        // Without a line feed behind it, "---" may be the start of "----" that the next piece
        // completes, unless the file ends there.
        if (closing && (text[closing->after - 1] == '\n' || text.size() == file_size)) return text;
        // Complete lines aren't searched again; the last, unfinished one is. With no line feed at
        // all, rfind gives npos, and adding 1 makes it 0.
        line = std::max(line, text.rfind('\n') + 1);
    }
    // A whole file without a closing line is returned as it is, and read_skill_header names the
    // fault. An empty file skips the loop and gives an empty text.
    return text.size() < file_size ? Result<std::string>(fail("StreamTooLong")) : text;
}

}  // namespace zelk::extensions

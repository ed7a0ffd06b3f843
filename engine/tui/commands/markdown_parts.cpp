/*
 * Cuts a Markdown text into parts that can be copied one by one. Splitter::split goes through the
 * text, and block() decides from a line and the one after it what begins there. The method for
 * that kind adds the part and returns the offset where the next one begins. Lists, quotes and
 * footnotes are freed of their markers and split again one level deeper, so an outer part comes
 * before those within it. All levels add to the same result and share its limit.
 */
#include "engine/tui/commands/markdown_parts.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/text/cut.h"
#include "engine/tui/render/markdown_lines.h"

namespace zelk::tui {
namespace {

using std::string, std::string_view;

// Each level splits a copy of its own and calls itself, so this bounds both the stack and the
// copies. What lies deeper is still in the text of the outermost part.
constexpr int kDeepest = 16;  // of lists in quotes in lists
constexpr size_t kMostTableBytes = 32768;

struct SourceLine {
    string_view text;  // without its end
    string_view whole;
    size_t start{}, next{};
};

// For "ab\r\ncd" at 0 the text is "ab", the whole is "ab\r\n" and next is 4. A last line without
// an end has next at the text's size. If at is within the text, next is greater than at, and the
// loops over lines rely on that to end.
SourceLine line_at(string_view text, size_t at) {
    const size_t end = std::min(text.find('\n', at), text.size()), next = std::min(end + 1, text.size());
    string_view line = text.substr(at, end - at);
    if (end < text.size() && line.ends_with('\r')) line.remove_suffix(1);
    return {.text = line, .whole = text.substr(at, next - at), .start = at, .next = next};
}

// Calls f with each line of the text, until it returns false.
template <typename F>
void for_lines(string_view text, F f) {
    for (size_t at = 0; at < text.size();) {
        const SourceLine line = line_at(text, at);
        if (!f(line)) return;
        at = line.next;
    }
}

constexpr size_t kCodeIndent = 4;
bool is_indented(string_view line) { return !is_blank(line) && indent_of(line) >= kCodeIndent; }

// "[x] a" gives "a" and "[x]" alone gives nothing, but "[x]a" stays as it is, for the box needs a
// blank or the end after it.
string_view without_task_box(string_view text) {
    for (string_view box : {"[ ]", "[x]", "[X]"})
        if (text.starts_with(box) && (text.size() == box.size() || text[box.size()] == ' '))
            return text.substr(std::min(box.size() + 1, text.size()));
    return text;
}

// The closing run must be at least as long as the opening one, with only blanks after it: "````"
// closes "```", while "``` c" does not.
bool closes(const Fence& open, string_view line) {
    const string_view rest = skip_blanks(line);
    const size_t length = std::min(rest.find_first_not_of(open.character), rest.size());
    return length >= open.length && is_blank(rest.substr(length));
}

// Whether a paragraph ends before this line.
bool starts_block(string_view line, std::optional<string_view> next) {
    // The last test looks ahead: a plain line that the next one underlines or defines is a heading
    // or a term of its own, not the end of this paragraph.
    return footnote_start(line) || fence(line) || quote(line) || heading(line) || is_rule(line) ||
           list_item(line) || has_pipe(line) ||
           (next && is_paragraph(line) && (underline_level(*next) || definition(*next)));
}

string first_meaningful_line(string_view text, bool skips_comments) {
    string found;
    for_lines(text, [&](const SourceLine& line) {
        if (is_blank(line.text) || (skips_comments && skip_blanks(line.text).starts_with('#'))) return true;
        found = line.text;
        return false;
    });
    return found;
}

// Of lines that a person typed at a shell's prompt: whether the shell waits for more of them.
class TypedCommand {
public:
    // Takes one line and keeps in open_ what it leaves open, so the lines must come in order.
    // Outside of everything counts as being within "(", where words and comments are read in the
    // same way.
    void add(string_view line) {
        continued_ = false;
        bool word_begins = open_.empty() || open_.back() == '(';
        for (size_t i = 0; i < line.size(); ++i) {
            const char c = line[i], next = i + 1 < line.size() ? line[i + 1] : '\0';
            const char in = open_.empty() ? '(' : open_.back();
            const bool plain = in == '(';
            // A backslash takes the next character with it, so that an escaped quote opens or
            // closes nothing. If it is the last of the line, the command goes on in the next one.
            // Within plain single quotes it is a character like others.
            if (c == '\\' && in != '\'') {
                continued_ = ++i == line.size();
            } else if (in == '\'' || in == '`' || in == 'a') {
                // Within these quotes nothing else can open; only their own end counts.
                if (c == (in == 'a' ? '\'' : in)) open_.pop_back();
            } else if ((in == '"' && c == '"') || (in == '{' && c == '}')) {
                open_.pop_back();
            } else if (c == '$' && (next == '(' || next == '{' || (next == '\'' && in != '"'))) {
                // In double quotes $' is no quote, so there the dollar is passed over. The second
                // character is skipped, or it would open something once more.
                open_ += next == '\'' ? 'a' : next;
                ++i;
            } else if (c == '`' || c == '"' || (c == '\'' && in != '"' && !is_quoted())) {
                open_ += c;
            } else if (plain && c == '(') {
                open_ += c;
            } else if (plain && c == ')') {
                // A ")" without its opening one, as in a pattern of a case, is passed over.
                if (!open_.empty()) open_.pop_back();
            } else if (plain && c == '#' && word_begins) {
                // What a comment holds opens nothing: the quote and the bracket in "# ('" must not
                // make the shell wait.
                return;
            }
            // A "#" begins a comment only where a word begins, so "a#b" has none.
            word_begins = plain && string_view(" \t&;<>|(").contains(c);
        }
    }
    bool goes_on() const { return continued_ || !open_.empty(); }

private:
    // In "${x a single quote is a plain character, as the double quote is nearer than any bracket.
    // In "$(x it opens a quote again, as the bracket is nearer.
    bool is_quoted() const {  // within the innermost brackets
        const size_t brackets = open_.find_last_of('('), quote = open_.find_last_of('"');
        return quote != open_.npos && (brackets == open_.npos || quote > brackets);
    }
    string open_;  // what is still to be closed, the innermost last; 'a': $'
    bool continued_{};
};

bool has_prompt(string_view line) { return skip_blanks(line).starts_with("$ "); }

// What was typed, without what the programs said.
string typed_commands(string_view transcript) {
    // While a command is open, its lines are taken whole, whether or not they look like a prompt.
    // Once it is complete, lines are dropped until the next prompt. "$ make $(ls", "  )" and "ok"
    // thus give the first two without the prompt.
    string commands;
    std::optional<TypedCommand> open;
    for_lines(transcript, [&](const SourceLine& line) {
        if (!open && !has_prompt(line.text)) return true;
        // Only blanks can stand before this "$", so the first one found is the prompt. The offset
        // counts bytes and holds for text and whole alike, as both begin at the same place.
        const size_t skipped = open ? 0 : line.text.find('$') + 2;
        if (!open) open.emplace();
        commands += line.whole.substr(skipped);
        open->add(line.text.substr(skipped));
        if (!open->goes_on()) open.reset();
        return true;
    });
    return commands;
}

// Of the lines of a quote: whether the last one was a plain sentence, which the next line may go on with.
class QuotedText {
public:
    void add(string_view line) {
        is_text_ = false;
        if (fence_) {
            if (closes(*fence_, line)) fence_.reset();
            return;
        }
        // This goes to the next line only if the table was open and still is. A line without a
        // pipe ends the table and is then looked at like any other.
        if (std::exchange(in_table_, in_table_ && has_pipe(line)) && in_table_) return;
        string_view text = line;
        while (const auto item = list_item(text)) text = item->text;
        // The markers of items are gone by now, so a fence that opens within an item of the quote
        // is found too.
        if ((fence_ = fence(text))) return;
        in_table_ = has_pipe(line);
        is_text_ = !in_table_ && continues_quote(line);
    }
    bool is_text() const { return is_text_; }

private:
    std::optional<Fence> fence_;
    bool in_table_{}, is_text_{};
};

class Splitter {
public:
    explicit Splitter(size_t most) : most_(most) {}

    // The beginning counts as if a blank line stood before it, so a text can begin with indented
    // code. Each call of block() takes at least the line it was given, which makes the loop end.
    void split(string_view text, int depth) {
        bool after_blank = true;
        for (size_t at = 0; at < text.size() && found.size() < most_;) {
            const SourceLine line = line_at(text, at);
            const bool blank = is_blank(line.text);
            at = blank ? line.next : block(text, line, after_blank, depth);
            after_blank = blank;
        }
    }

    std::vector<MarkdownPart> found;

private:
    // All line ends at the end of the text go, not only one. The kind is kept as a view, so it has
    // to be a literal; the other two are copied.
    void add(string_view kind, string_view about, string_view text) {
        if (found.size() < most_)
            found.push_back({kind, string(about), string(text.substr(0, text.find_last_not_of("\r\n") + 1))});
    }

    // The part that begins there; returns where the next one does.
    size_t block(string_view text, const SourceLine& first, bool after_blank, int depth) {
        const string_view line = first.text;
        const auto item = list_item(line);
        const std::optional<string_view> next =
            first.next < text.size() ? std::optional(line_at(text, first.next).text) : std::nullopt;
        auto take = [&](string_view kind, string_view about, size_t end) {
            add(kind, about, text.substr(first.start, end - first.start));
            return end;
        };
        // The order of the tests from here on decides between kinds. Indented code needs a blank
        // line before it, else the line goes on with what was there. An indented item is a list
        // all the same, unless it begins with "+ ".
        if (after_blank && is_indented(line) && (!item || skip_blanks(line).starts_with("+ ")))
            return indented_code(text, first);
        if (const auto note = footnote_start(line)) return footnote(text, first, *note, depth);
        if (const auto open = fence(line)) return fenced(text, first, *open);
        if (quote(line)) return quoted(text, first, depth);
        // A row goes before an item, so "- a | b" is read as a row unless the item holds a block.
        if (has_pipe(line) && !(item && holds_block(*item, next))) return table(text, first, depth);
        // This has to come before the items: "* * *" begins like an item but is a rule.
        if (is_rule(line)) return depth ? first.next : take("thematic_break", "", first.next);
        if (item) return list(text, first, *item, depth);
        if (const auto title = heading(line)) return take("heading", title->text, first.next);
        const size_t second = next ? line_at(text, first.next).next : first.next;
        if (next && is_paragraph(line)) {
            if (underline_level(*next)) return take("heading", line, second);
            if (definition(*next)) {
                size_t end = second;
                // Further definitions belong to the same term. One with a pipe in it is left to be
                // read as a row.
                while (end < text.size() && definition(line_at(text, end).text) &&
                       !has_pipe(line_at(text, end).text))
                    end = line_at(text, end).next;
                return depth ? end : take("definition", line, end);
            }
        }
        // The first line is taken whatever it is, so a line that fits no kind still moves the
        // splitting on.
        size_t end = first.next;
        while (end < text.size()) {
            const SourceLine more = line_at(text, end);
            if (is_blank(more.text) || starts_block(more.text, following(text, more))) break;
            end = more.next;
        }
        return depth ? end : take("paragraph", line, end);
    }

    static std::optional<string_view> following(string_view text, const SourceLine& line) {
        if (line.next >= text.size()) return std::nullopt;
        return line_at(text, line.next).text;
    }

    // An item with a "|" in it that is more than a row: it begins with a table, a quote, code or another
    // list.
    static bool holds_block(const ListItem& item, std::optional<string_view> next) {
        // "- | a | b |" is an item that begins with a table. "- a | b" is one too if the next line
        // is a table's delimiter and is indented at least as far as the item's words.
        const string_view text = skip_blanks(item.text);
        if (text.starts_with('|') || quote(text) || fence(text) || list_item(text)) return true;
        return next && indent_of(*next) >= item.column && is_table_delimiter(*next);
    }

    size_t indented_code(string_view text, const SourceLine& first) {
        size_t end = first.next;
        // The end moves only with an indented line, so blank lines count if more code follows and
        // are left out after the last of it.
        for (size_t at = end; at < text.size();) {
            const SourceLine line = line_at(text, at);
            at = line.next;
            if (is_indented(line.text))
                end = at;
            else if (!is_blank(line.text))
                break;
        }
        string code;
        for_lines(text.substr(first.start, end - first.start), [&](const SourceLine& line) {
            code += without_indent(line.whole, kCodeIndent);
            return true;
        });
        add("code", trim(first.text), code);
        return end;
    }

    // A fence that is never closed runs to the end of the text. The body loses as much indent as
    // the opening line has.
    size_t fenced(string_view text, const SourceLine& first, const Fence& open) {
        string body;
        size_t at = first.next;
        while (at < text.size()) {
            const SourceLine line = line_at(text, at);
            at = line.next;
            if (closes(open, line.text)) break;
            body += without_indent(line.whole, open.indent);
        }
        const string language = lower_ascii(open.language);
        const bool shell = is_one_of(language, {"sh", "zsh", "bash", "fish", "shell"});
        // Comments are skipped only where the fence names a shell. Without a name, a first line
        // that begins with "#" says nothing of a shell, and the body stays code.
        const string start = first_meaningful_line(body, shell);
        auto about = [&](const string& line) { return line.empty() ? language : line; };
        // With a prompt only what was typed is kept. A shell's body without one is taken whole as
        // commands. Any other name, such as console, stays code even if prompts are in it.
        if ((shell || language.empty()) && has_prompt(start)) {
            const string commands = typed_commands(body);
            add("cmd", about(first_meaningful_line(commands, true)), commands);
        } else if (shell) {
            add("cmd", about(start), body);
        } else {
            add("code", language.empty() ? start : language, body);
        }
        return at;
    }

    size_t footnote(string_view text, const SourceLine& first, const FootnoteStart& note, int depth) {
        // The note's text is a view into the line, so the distance of the two pointers is the
        // length of the marker.
        string body(first.whole.substr(static_cast<size_t>(note.text.data() - first.text.data())));
        size_t end = first.next;
        while (end < text.size()) {
            const SourceLine line = line_at(text, end);
            // A tab or two spaces carry the note on, and just that much is taken off. An empty
            // line ends it.
            if (!line.text.starts_with('\t') && !line.text.starts_with("  ")) break;
            body += line.whole.substr(line.text.starts_with('\t') ? 1 : 2);
            end = line.next;
        }
        if (!depth) add("footnote", note.label, text.substr(first.start, end - first.start));
        if (depth < kDeepest) split(body, depth + 1);
        return end;
    }

    size_t quoted(string_view text, const SourceLine& first, int depth) {
        string body, about;
        QuotedText last;
        // It begins at the first line again, so that line goes through the same steps as the
        // others.
        size_t end = first.start;
        while (end < text.size()) {
            const SourceLine line = line_at(text, end);
            if (const auto quoted = quote(line.text)) {
                last.add(quoted->text);
                if (about.empty()) about = trim(quoted->text);
                // The ">" and at most one space go; further spaces belong to what is quoted and
                // may make it code.
                string_view rest = skip_blanks(line.whole).substr(1);
                body += rest.substr(rest.starts_with(' ') ? 1 : 0);
            } else if (last.is_text() && continues_quote(line.text)) {
                // A line without ">" goes on with a plain sentence, as "plainly" does after ">
                // said". It isn't given to last, so more such lines can follow.
                body += line.whole;
            } else {
                break;
            }
            end = line.next;
        }
        if (!depth) add("quote", about, text.substr(first.start, end - first.start));
        if (depth < kDeepest) split(body, depth + 1);
        return end;
    }

    size_t table(string_view text, const SourceLine& first, int depth) {
        size_t end = first.next, bytes = first.text.size() + 1;
        // Only a delimiter in the second line makes a table. Other rows are a paragraph, and
        // within a list, quote or footnote they add nothing.
        const bool is_table = end < text.size() && is_table_delimiter(line_at(text, end).text);
        while (end < text.size()) {
            const SourceLine line = line_at(text, end);
            bytes += line.text.size() + 1;
            // The row that would pass the limit is left for the next part. The first one is taken
            // however long it is.
            if (!has_pipe(line.text) || bytes > kMostTableBytes) break;
            end = line.next;
        }
        if (is_table || !depth)
            add(is_table ? "table" : "paragraph", first.text, text.substr(first.start, end - first.start));
        return end;
    }

    size_t list(string_view text, const SourceLine& first, const ListItem& item, int depth) {
        const size_t end = list_end(text, first, item);
        const string_view whole = text.substr(first.start, end - first.start);
        add("list", without_task_box(item.text), whole);
        if (depth >= kDeepest) return end;
        // The body is the list without the markers and indent of its own items: "- [x] a", "
        // ```c", "  f();", "  ```", "- b" becomes "a", "```c", "f();", "```", "b". Splitting that
        // finds the code.
        string body;
        size_t column = 0, fence_column = 0;
        std::optional<Fence> open;
        for_lines(whole, [&](const SourceLine& line) {
            const auto next = open ? std::nullopt : list_item(line.text);
            string rest = without_indent(line.whole, open ? fence_column : column);
            // Only items at the first one's indent lose their marker. Deeper ones keep it and so
            // become a list of their own at the next level.
            if (next && next->indent == item.indent) {
                column = next->column;
                const char* words = skip_blanks(next->text).data();
                rest = without_task_box(line.whole.substr(static_cast<size_t>(words - line.whole.data())));
            }
            body += rest;
            const string_view shown = trim(rest, "\r\n");
            if (!open) {
                // The language was found in rest, which ends with this line, and closes() needs
                // only the fence's character and length.
                if ((open = fence(shown))) fence_column = column, open->language = {};
            } else if (closes(*open, shown)) {
                open.reset();
            }
            return true;
        });
        split(body, depth + 1);
        return end;
    }

    static size_t list_end(string_view text, const SourceLine& first, const ListItem& item) {
        struct Level {
            size_t indent{}, column{};
        };
        // The items that are open at this line, the innermost last. It never stays empty: an item
        // that pops them all pushes itself.
        std::vector<Level> levels{{item.indent, item.column}};
        std::optional<Fence> open = fence(item.text);
        bool after_blank = false;
        for (size_t at = first.next; at < text.size();) {
            const SourceLine line = line_at(text, at);
            const size_t indent = indent_of(line.text);
            if (is_blank(line.text)) {
                after_blank = !open;
            } else if (open) {
                // A line that is indented less than the item's words ends the list even if the
                // fence was not closed.
                if (indent < levels.back().column) return at;
                if (closes(*open, line.text)) open.reset();
            } else if (const auto next = list_item(line.text)) {
                if (indent < item.indent) return at;
                while (!levels.empty() && levels.back().indent >= indent) levels.pop_back();
                levels.push_back({indent, next->column});
                open = fence(next->text);
                after_blank = false;
            } else {
                // Text goes to the outer item whose column it reaches; the outermost level stays,
                // to be compared with below.
                while (levels.size() > 1 && indent < levels.back().column &&
                       indent >= levels[levels.size() - 2].column)
                    levels.pop_back();
                // Text that reaches no item's column still goes on with a sentence: "- a" and "b"
                // are one list. After a blank line, or if the line starts a block, the list ends
                // before it.
                if (indent >= levels.back().column)
                    open = fence(line.text);
                else if (after_blank || starts_block(line.text, following(text, line)))
                    return at;
                after_blank = false;
            }
            at = line.next;
        }
        return text.size();
    }

    const size_t most_;
};

}  // namespace

std::vector<MarkdownPart> markdown_parts(string_view text, size_t most) {
    Splitter splitter(most);
    splitter.split(text, 0);
    // found is a member, so a plain return would copy it.
    return std::move(splitter.found);
}

}  // namespace zelk::tui

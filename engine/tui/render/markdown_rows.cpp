/*
 * Lays out one block as rows of styled spans for a screen of a given width. markdown_rows()
 * chooses by the block's kind, and TextRows does the work for text: it walks the lines, sorts each
 * into heading, item, quote or plain text, and gathers lines that go on in text_, with a pair of
 * edges_ for each. end_paragraph() then reads them as one text and wraps them. Code in a quote
 * uses text_ too, so the paragraph has to end before such code begins. New rows go behind what the
 * caller's vector holds.
 */
#include "engine/tui/render/markdown_rows.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/text/cut.h"
#include "engine/tui/render/code_rows.h"
#include "engine/tui/render/markdown_lines.h"
#include "engine/tui/render/table_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

constexpr std::string_view kBar = "│ ";

// Levels that share a flag differ in another: 1 is bold and underlined, 2 bold, 3 underlined, 4
// bold and dim, 5 underlined and dim, 6 dim.
Style heading_look(int level, const Theme& theme) {
    Style style = theme.heading;
    style.bold = level == 1 || level == 2 || level == 4;
    style.underline = level % 2 == 1;
    style.dim |= level >= 4;
    return style;
}

// The backslash that ends a line only says that it ends there.
std::string_view without_break(std::string_view line) {
    // Two backslashes are an escaped one and stay; only of an odd number is the last one a break.
    // A line of nothing else counts whole, as npos + 1 is 0.
    const size_t slashes = line.size() - (line.find_last_not_of('\\') + 1);
    if (slashes % 2) line.remove_suffix(1);
    return line;
}

// Leaves at least one column for the text: of 1 column the margin takes 0, of 2 it takes 1, and
// from 3 on it takes 2.
int margin_of(int columns) { return std::clamp(columns - 1, 0, 2); }

class TextRows {
public:
    TextRows(const MarkdownBlock& block, int columns, const Theme& theme, std::vector<Line>& rows)
        : block_(block), columns_(columns), theme_(theme), items_(block.items), rows_(rows) {}

    void write(bool open) {
        const std::vector<std::string_view> lines = split(block_.text, '\n');
        for (size_t i = 0; i < lines.size(); ++i) {
            const bool last = i + 1 == lines.size();
            // The last line has none below it that could underline it, and this check keeps
            // lines[i + 1] in range. A heading found here uses up both lines.
            const int level = last || !is_paragraph(lines[i]) ? 0 : underline_level(lines[i + 1]);
            if (level) {
                add(Part::alone, lines[i++], {}, {}, heading_look(level, theme_));
            } else if (auto meaning = definition(lines[i]); meaning && i > 0) {
                add(Part::start, *meaning, {{"  ", {}, {}}}, {{"  ", {}, {}}});
            } else {
                line(lines[i]);
            }
        }
        // With quoted code open and no edges this returns at once and leaves text_ to end_code(),
        // which in turn does nothing without code.
        end_paragraph(open);
        end_code();
    }

private:
    enum class Part : uint8_t { alone, start, more };  // of a paragraph

    // `first` and `rest` stand before the line's rows.
    void add(Part part, std::string_view line, Line first, Line rest, const Style& style = {}) {
        if (part != Part::more || !goes_on_) end_paragraph(false);
        goes_on_ = part != Part::alone;
        // Edges that leave less than 8 columns for the text are dropped: of 12 columns, 4 may go
        // to them but not 5.
        if (line_width(rest) + 8 > columns_) rest = first = {};
        // Asks edges_ and not text_, since the first line may be empty and still needs its line
        // feed.
        if (!edges_.empty()) text_ += '\n';
        text_ += line;
        edges_.emplace_back(std::move(first), std::move(rest));
        style_ = style;
    }

    // A paragraph is read as one text, and keeps its lines.
    void end_paragraph(bool open) {
        if (edges_.empty()) return;
        // Open text keeps its last backslash, as the character it escapes may still come.
        const Line shown =
            inline_markdown(open ? std::string_view(text_) : without_break(text_), theme_,
                            {.style = style_, .open = open, .footnotes = block_.footnotes.get()});
        if (edges_.size() == 1) {  // as most have
            auto& [first, rest] = edges_[0];
            wrap(shown,
                 {.columns = columns_, .first = std::move(first), .rest = std::move(rest), .open = open},
                 rows_);
        } else {
            const std::vector<Line> lines = split_rows(shown);
            for (size_t i = 0; i < lines.size(); ++i) {
                // Should there be more rows than source lines, the surplus takes the last pair of
                // edges.
                const auto& [first, rest] = edges_[std::min(i, edges_.size() - 1)];
                const bool last = i + 1 == lines.size();
                wrap(lines[i], {.columns = columns_, .first = first, .rest = rest, .open = open && last},
                     rows_);
            }
        }
        text_.clear();
        edges_.clear();
    }

    void line(std::string_view line) {
        const size_t start = place_line(items_, line, std::exchange(first_, false));
        if (code_) {
            // Only as many marks as the quote is deep are taken off, so a further ">" stays part
            // of the code. A line of lesser depth ends the code and is read anew below.
            if (auto found = quote(line, quoted_.depth); found && found->depth == quoted_.depth)
                return code_line(found->text);
            end_code();
        }
        if (auto found = heading(line)) {
            quoted_ = {};
            return add(Part::alone, found->text, {}, {}, heading_look(found->level, theme_));
        }
        if (auto found = quote(line)) {
            // Another depth starts a new paragraph, so emphasis opened in one quote can't close in
            // the next.
            goes_on_ &= found->depth == quoted_.depth;
            quoted_ = *found;
            return quote_line(found->text);
        }
        if (quoted_.depth && continues_quote(line)) return quote_line(skip_blanks(line));
        goes_on_ &= !quoted_.depth;
        quoted_ = {};
        item_or_text(line, {}, start, true);
    }

    Line quote_bars() const {
        Line bars;
        append(bars, std::string(quoted_.indent, ' '), {});
        for (int i = 0; i < quoted_.depth; ++i) append(bars, kBar, quiet(theme_.quote));
        return bars;
    }

    void quote_line(std::string_view line) {
        if (auto opening = fence(line)) {
            end_paragraph(false);
            code_ = opening;
            return;
        }
        const Line before = quote_bars();
        if (auto found = heading(line))
            return add(Part::alone, found->text, before, before, heading_look(found->level, theme_));
        item_or_text(line, before, indent_of(line), false);
    }

    void code_line(std::string_view line) {
        if (ends_fence(line, code_->character, code_->length)) return end_code();
        text_.append(without_indent(line, code_->indent)).append("\n");
    }

    // The quote's bars are frame enough.
    void end_code() {
        const auto fence = std::exchange(code_, std::nullopt);
        if (!fence) return;
        // Has to come before quoted_ is cleared, as the bars are made from it.
        Line bars = quote_bars();
        quoted_ = {};
        if (text_.empty()) return;
        text_.pop_back();
        if (line_width(bars) + 8 > columns_) bars = {};
        std::vector<Line> rows;
        for (const Line& line :
             split_rows(coloured_code(text_, find_code_language(fence->language), theme_, theme_.code)))
            wrap_code_line(line, columns_ - line_width(bars), rows);
        for (Line& row : rows) {
            row.insert(row.begin(), bars.begin(), bars.end());
            rows_.push_back(std::move(row));
        }
        text_.clear();
    }

    // `before` and `indent` blanks stand in front of every row; the text hangs below itself.
    void item_or_text(std::string_view line, const Line& before, size_t indent, bool align) {
        const auto item = list_item(line);
        Line first = before, rest = before;
        append(first, std::string(indent, ' '), {});
        if (!item) {
            append(rest, std::string(indent, ' '), {});
            const bool is_text = continues_quote(line) || has_pipe(line);
            return add(is_text ? Part::more : Part::alone, skip_blanks(line), std::move(first),
                       std::move(rest));
        }
        std::string_view shown = item->text;
        const std::string_view box = shown.substr(0, 3);
        const bool done = box == "[x]" || box == "[X]";
        // A box needs a blank or the end of the line behind it; "[x](src)" is no task.
        const bool task = (done || box == "[ ]") && (shown.size() == 3 || shown[3] == ' ');
        if (!item->number.empty()) {
            // Outside quotes the number is right-aligned in 4 columns, so "9." and "10." end at
            // the same place; place_line() counts on this width.
            if (align && item->number.size() < 4)
                append(first, std::string(4 - item->number.size(), ' '), {});
            append(first, item->number, quiet(theme_.list_marker));
            append(first, " ", {});
        } else if (!task) {
            append(first, "• ", quiet(theme_.list_marker));
        }
        if (task) {
            append(first, done ? "✓" : "☐", done ? theme_.task_completed : Style{.dim = true});
            append(first, " ", {});
            shown.remove_prefix(std::min<size_t>(4, shown.size()));
        }
        // Further rows hang below the text: they get as many blanks as indent and marker are wide,
        // without `before`, which `rest` has already.
        append(rest, std::string(static_cast<size_t>(line_width(first) - line_width(before)), ' '), {});
        add(Part::start, shown, std::move(first), std::move(rest));
    }

    const MarkdownBlock& block_;
    const int columns_;
    const Theme& theme_;
    // A copy that starts as the reader's items did, so place_line() can repeat the same steps
    // here.
    std::vector<OpenItem> items_;
    std::vector<Line>& rows_;
    bool first_ = true;  // line of the block
    Quote quoted_;
    std::optional<Fence> code_;  // in the quote; its text so far is in `text_`

    // The open paragraph:
    std::string text_;
    std::vector<std::pair<Line, Line>> edges_;  // of each line
    Style style_;
    bool goes_on_ = false;
};

void footnote_rows(const MarkdownBlock& block, int columns, const Theme& theme, std::vector<Line>& rows) {
    std::string label;
    for (std::string_view line : split(block.text, '\n')) {
        // end_answer() writes "1 text", and footnote_line() puts a blank before each further line.
        // So a blank at 0 means that the note goes on, and "[1] " gives way to four blanks.
        const size_t blank = line.find(' ');
        label = blank ? "[" + std::string(line.substr(0, blank)) + "] " : std::string(label.size(), ' ');
        wrap(inline_markdown(line.substr(blank + 1), theme, {.footnotes = block.footnotes.get()}),
             {.columns = columns,
              .first = {{label, quiet(theme.dim), {}}},
              .rest = {{std::string(label.size(), ' '), {}, {}}}},
             rows);
    }
}

}  // namespace

void markdown_rows(const MarkdownBlock& block, int columns, const Theme& theme, bool open,
                   std::vector<Line>& rows) {
    const int margin = margin_of(columns), width = columns - margin;
    const size_t start = rows.size();
    switch (block.kind) {
        case MarkdownBlock::Kind::text: TextRows(block, width, theme, rows).write(open); break;
        case MarkdownBlock::Kind::code: {
            CodeRows code;
            // Kept apart from `rows`, since growing_code_rows() takes what is in its vector for
            // rows of the same block.
            std::vector<Line> its;
            growing_code_rows(block, columns, theme, code, its);
            std::ranges::move(its, std::back_inserter(rows));
            // The code has its margin from lay_out() already, so indent_rows() must not add
            // another.
            return;
        }
        case MarkdownBlock::Kind::table:
            table_rows(block.text, width, theme, block.footnotes.get(), rows);
            break;
        case MarkdownBlock::Kind::footnotes: footnote_rows(block, width, theme, rows); break;
        case MarkdownBlock::Kind::rule: {
            std::string rule;
            for (int i = 0; i < width; ++i) rule += "─";
            rows.push_back({{std::move(rule), quiet(theme.rule), {}}});
        }
    }
    // Just the rows of this block, as `rows` may hold those of earlier ones.
    indent_rows(rows, start, std::string(static_cast<size_t>(margin), ' '));
}

void growing_code_rows(const MarkdownBlock& block, int columns, const Theme& theme, CodeRows& code,
                       std::vector<Line>& rows) {
    const int margin = margin_of(columns);
    code.lay_out(block.text, block.language, margin, columns - margin, theme, rows);
}

}  // namespace zelk::tui

/*
 * Turns source code into coloured rows that fit a given width, with a rule above and below where
 * there is room. Text is made printable first, then coloured by spans, split at line feeds and
 * wrapped. CodeRows does this for code that grows from call to call: it keeps the rows of the
 * lines that are finished and lays out only the rest again.
 */
#include "engine/tui/render/code_rows.h"

#include <algorithm>
#include <utility>

#include "base/text/code_spans.h"
#include "base/text/display.h"
#include "base/text/width.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

const Style& look(CodeKind kind, const Theme& theme) {
    // Added and removed lines keep their colours even in a theme that doesn't show code.
    if (!theme.shows_code && kind != CodeKind::added && kind != CodeKind::removed) return theme.text;
    switch (kind) {
        case CodeKind::keyword:
        case CodeKind::hunk: return theme.syntax_keyword;
        case CodeKind::command: return theme.syntax_function;
        case CodeKind::string: return theme.syntax_string;
        case CodeKind::number: return theme.syntax_number;
        case CodeKind::comment: return theme.syntax_comment;
        case CodeKind::type: return theme.syntax_type;
        case CodeKind::call: return theme.syntax_called;
        case CodeKind::variable: return theme.syntax_variable;
        case CodeKind::op: return theme.syntax_operator;
        case CodeKind::constant: return theme.syntax_constant;
        case CodeKind::punctuation: return theme.syntax_punctuation;
        case CodeKind::added: return theme.added;
        case CodeKind::removed: return theme.removed;
    }
    return theme.text;
}

// The spans must be in order and must not overlap, since span.start - at is unsigned. Text between
// them gets the plain style.
Line coloured(std::string_view safe, const std::vector<CodeSpan>& spans, const Theme& theme,
              const Style& plain) {
    Line line;
    size_t at = 0;
    for (const CodeSpan& span : spans) {
        append(line, safe.substr(at, span.start - at), plain);
        append(line, safe.substr(span.start, span.size), over(plain, look(span.kind, theme)));
        at = span.start + span.size;
    }
    append(line, safe.substr(at), plain);
    return line;
}

std::string rule(int columns) {
    std::string line;
    for (int i = 0; i < columns; ++i) line += "─";
    return line;
}

}  // namespace

// Dims only where the theme gives no style of its own.
Style quiet(const Style& style) { return style == Style{} ? Style{.dim = true} : style; }

Line coloured_code(std::string_view code, const CodeLanguage* language, const Theme& theme,
                   const Style& plain) {
    // The spans are offsets into the printable text, so both must come from this same string.
    const std::string safe = printable(code, Keep::lines_and_tabs);
    return coloured(safe, language ? code_spans(safe, *language) : std::vector<CodeSpan>(), theme, plain);
}

std::vector<Line> split_rows(const Line& text) {
    // There is one row more than there are line feeds: "a\n" gives "a" and an empty row, and an
    // empty line still gives one row.
    std::vector<Line> rows(1);
    for (const Span& span : text) {
        std::string_view rest = span.text;
        for (size_t end; (end = rest.find('\n')) != std::string_view::npos; rest.remove_prefix(end + 1)) {
            append(rows.back(), rest.substr(0, end), span.style, span.link);
            rows.emplace_back();
        }
        append(rows.back(), rest, span.style, span.link);
    }
    return rows;
}

void wrap_code_line(const Line& line, int columns, std::vector<Line>& rows) {
    // The blanks at the start of the line are repeated on its further rows, with a tab as four.
    // The goto leaves both loops at the first other character.
    std::string indent;
    for (const Span& span : line) {
        for (char c : span.text) {
            if (c != ' ' && c != '\t') goto measured;
            indent.append(c == '\t' ? 4 : 1, ' ');
        }
    }
measured:
    // With 10 columns an indent of 4 stays, but one of 8 is dropped, as 8 + 4 is more than 10.
    if (static_cast<int>(indent.size()) + 4 > columns) indent.clear();  // a tab must fit behind it
    Line row;
    int used = 0;
    for (const Span& span : line) {
        for (size_t at = 0; at < span.text.size();) {
            const bool tab = span.text[at] == '\t';
            const WidthStep step = tab ? WidthStep{1, 4} : width_step(span.text, at);
            // used > 0 keeps an empty row from being made when the very first character is too
            // wide.
            if (used + step.columns > columns && used > 0) {
                rows.push_back(std::exchange(row, {}));
                append(row, indent, {});
                used = static_cast<int>(indent.size());
            }
            // What is wider than a whole row is left out, such as a tab with 3 columns.
            if (step.columns <= columns)
                append(row, tab ? "    " : std::string_view(span.text).substr(at, step.size), span.style);
            used += step.columns;
            at += step.size;
        }
    }
    rows.push_back(std::move(row));
}

void CodeRows::lay_out(std::string_view code, std::string_view language, int margin, int columns,
                       const Theme& theme, std::vector<Line>& rows) {
    // With rows empty, the next call starts from the beginning.
    if (columns <= 0) return rows.clear();
    const CodeLanguage* known = language.empty() ? detect_code_language(code) : find_code_language(language);
    // The kept rows hold only while the code still begins with the finished part and language and
    // width are the same. The caller has to pass the same rows each time. A detected language can
    // change as the code grows, which starts all over too.
    if (!code.starts_with(finished_) || known != language_ || columns != columns_ || rows.empty()) *this = {};
    language_ = known;
    columns_ = columns;
    const bool framed = columns >= 6;
    const size_t first = framed ? 1 : 0;
    // Drops the unfinished rows and the lower rule of the last call. On a new start it makes the
    // empty row 0 for the upper rule.
    rows.resize(first + finished_rows_);

    const std::string_view rest = code.substr(finished_.size());
    const std::string safe = printable(rest, Keep::lines_and_tabs);
    const std::vector<CodeSpan> spans = known ? code_spans(safe, *known) : std::vector<CodeSpan>();
    const std::vector<Line> lines = split_rows(coloured(safe, spans, theme, {}));
    // Colouring can start again after a line that ends outside of every span.
    size_t ended = 0, feeds = 0, at = 0;
    // Counts the line feeds and keeps the number of the last one that lies in no span. One inside
    // a span, as in a comment over several lines, finishes nothing, because the rest couldn't be
    // coloured without its beginning.
    for (auto span = spans.begin(); (at = safe.find('\n', at)) != std::string::npos; ++at) {
        while (span != spans.end() && span->start + span->size <= at) ++span;
        ++feeds;
        if (span == spans.end() || span->start > at) ended = feeds;
    }

    // The margin comes on top of columns, and must not be negative.
    const std::string blanks(static_cast<size_t>(margin), ' ');
    int widest = widest_;
    for (size_t i = 0; i < lines.size(); ++i) {
        int width = line_width(lines[i]);
        // Counts each tab with the four columns that wrap_code_line gives it.
        for (const Span& span : lines[i]) width += 4 * static_cast<int>(std::ranges::count(span.text, '\t'));
        widest = std::max(widest, width);
        const size_t start = rows.size();
        wrap_code_line(lines[i], columns, rows);
        indent_rows(rows, start, blanks);
        if (i + 1 != ended) continue;
        // Taken at the last finished line, so that rows which are made again later don't count
        // here.
        widest_ = widest;
        finished_rows_ = rows.size() - first;
    }
    size_t size = 0;
    // Goes by the number of line feeds, as offsets in safe need not fit rest. For "a\nb\nc"
    // without spans ended is 2, size becomes 2 and then 4, and only "c" is laid out again.
    for (; ended > 0; --ended) size = rest.find('\n', size) + 1;
    finished_ += rest.substr(0, size);
    if (!framed) return;

    std::string label = one_line(language.empty() && known ? known->name : language, 40);
    if (!label.empty()) widest = std::max(widest, std::min(display_width(label), columns - 4) + 4);
    // Clamping needs columns to be at least 6, which framed has made sure of.
    const int frame = std::clamp(widest, 6, columns);
    const Style edge = quiet(theme.rule);
    std::string upper = rule(frame);
    if (!label.empty()) {
        label = fit_columns(label, frame - 4);
        // Adds up to the frame: with a label of 3 columns and a frame of 20 it is 2 + 3 + 1 + 14.
        upper = "─ " + label + " " + rule(frame - 3 - display_width(label));
    }
    rows[0] = {{std::move(upper), edge, {}}};
    rows.push_back({{rule(frame), edge, {}}});
    indent_rows(rows, rows.size() - 1, blanks);
    // The code rows have their margin already, so the upper rule gets its own by itself.
    rows[0].insert(rows[0].begin(), Span{blanks, {}, {}});
}

}  // namespace zelk::tui

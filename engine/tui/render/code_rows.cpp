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
    switch (kind) {
        case CodeKind::keyword:
        case CodeKind::command:
        case CodeKind::hunk: return theme.syntax_keyword;
        case CodeKind::string: return theme.syntax_string;
        case CodeKind::number: return theme.syntax_number;
        case CodeKind::comment: return theme.syntax_comment;
        case CodeKind::type: return theme.syntax_type;
        case CodeKind::call: return theme.syntax_function;
        case CodeKind::variable: return theme.syntax_variable;
        case CodeKind::op: return theme.syntax_operator;
        case CodeKind::constant: return theme.syntax_constant;
        case CodeKind::punctuation: return theme.syntax_punctuation;
        case CodeKind::added: return theme.added;
        case CodeKind::removed: return theme.removed;
    }
    return theme.text;
}

std::string rule(int columns) {
    std::string line;
    for (int i = 0; i < columns; ++i) line += "─";
    return line;
}

}  // namespace

Style quiet(const Style& style) { return style == Style{} ? Style{.dim = true} : style; }

Line coloured_code(std::string_view code, const CodeLanguage* language, const Theme& theme,
                   const Style& plain) {
    const std::string safe = printable(code, Keep::lines_and_tabs);
    Line line;
    size_t at = 0;
    if (language) {
        for (const CodeSpan& span : code_spans(safe, *language)) {
            append(line, std::string_view(safe).substr(at, span.start - at), plain);
            append(line, std::string_view(safe).substr(span.start, span.size),
                   over(plain, look(span.kind, theme)));
            at = span.start + span.size;
        }
    }
    append(line, std::string_view(safe).substr(at), plain);
    return line;
}

std::vector<Line> split_rows(const Line& text) {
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
    std::string indent;
    for (const Span& span : line) {
        for (char c : span.text) {
            if (c != ' ' && c != '\t') goto measured;
            indent.append(c == '\t' ? 4 : 1, ' ');
        }
    }
measured:
    if (static_cast<int>(indent.size()) + 4 > columns) indent.clear();  // a tab must fit behind it
    Line row;
    int used = 0;
    for (const Span& span : line) {
        for (size_t at = 0; at < span.text.size();) {
            const bool tab = span.text[at] == '\t';
            const WidthStep step = tab ? WidthStep{1, 4} : width_step(span.text, at);
            if (used + step.columns > columns && used > 0) {
                rows.push_back(std::exchange(row, {}));
                append(row, indent, {});
                used = static_cast<int>(indent.size());
            }
            if (step.columns <= columns)
                append(row, tab ? "    " : std::string_view(span.text).substr(at, step.size), span.style);
            used += step.columns;
            at += step.size;
        }
    }
    rows.push_back(std::move(row));
}

void code_rows(std::string_view code, std::string_view language, int columns, const Theme& theme,
               std::vector<Line>& rows) {
    if (columns <= 0) return;
    const CodeLanguage* known = language.empty() ? detect_code_language(code) : find_code_language(language);
    std::string label = one_line(language.empty() && known ? known->name : language, 40);
    const std::vector<Line> lines = split_rows(coloured_code(code, known, theme));

    int widest = 0;
    for (const Line& line : lines) {
        int width = line_width(line);
        for (const Span& span : line) width += 4 * static_cast<int>(std::ranges::count(span.text, '\t'));
        widest = std::max(widest, width);
    }
    const bool framed = columns >= 6;
    if (!label.empty() && framed) widest = std::max(widest, std::min(display_width(label), columns - 4) + 4);
    const int frame = framed ? std::clamp(widest, 6, columns) : columns;
    const Style edge = quiet(theme.rule);
    if (framed) {
        std::string upper = rule(frame);
        if (!label.empty()) {
            label = fit_columns(label, frame - 4);
            upper = "─ " + label + " " + rule(frame - 3 - display_width(label));
        }
        rows.push_back({{std::move(upper), edge, {}}});
    }
    for (const Line& line : lines) wrap_code_line(line, frame, rows);
    if (framed) rows.push_back({{rule(frame), edge, {}}});
}

}  // namespace zelk::tui

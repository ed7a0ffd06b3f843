/*
 * Lays out diff lines as rows of a rule, a number, a sign and the code. The widest number is
 * measured first, so that every gutter takes the same room; the code then wraps in what is left,
 * and its further rows get a gutter without number or sign. Elisions and notices are fitted to a
 * single row instead.
 */
#include "engine/tui/render/diff_rows.h"

#include <algorithm>

#include "base/text/display.h"
#include "engine/tui/render/code_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {

void diff_rows(const std::vector<DiffLine>& lines, int columns, const Theme& theme, std::vector<Line>& rows) {
    using Kind = DiffLine::Kind;
    auto number = [](const DiffLine& line) {
        // A deleted line exists only in the old text, so it shows its old number; without a number
        // the field stays blank.
        const auto& of = line.kind == Kind::deletion ? line.old_line : line.new_line;
        return of ? std::to_string(*of) : std::string();
    };
    size_t digits = 1;
    for (const DiffLine& line : lines) digits = std::max(digits, number(line).size());
    const Style quiet_look = quiet(theme.dim);
    for (const DiffLine& line : lines) {
        Line gutter{{"  │ ", quiet_look, {}}};
        std::string text = printable(line.text, Keep::lines_and_tabs);
        std::ranges::replace(text, '\n', ' ');
        if (line.kind == Kind::elision || line.kind == Kind::notice) {
            std::ranges::replace(text, '\t', ' ');
            // The blanks stand for the number and the gap behind it, so the text begins in the
            // sign's column.
            append(gutter, std::string(digits + 1, ' ') + text, quiet_look);
            rows.push_back(fit_line(std::move(gutter), columns));
            continue;
        }
        const std::string shown = number(line);
        const bool added = line.kind == Kind::addition, removed = line.kind == Kind::deletion;
        const Style marker = added ? theme.added_marker : removed ? theme.removed_marker : quiet_look;
        append(gutter, std::string(digits - shown.size(), ' ') + shown + " ", marker);
        append(gutter, added ? "+" : removed ? "-" : " ", marker);
        const int room = columns - line_width(gutter);
        if (room < 2) {
            rows.push_back(fit_line(std::move(gutter), columns));
            continue;
        }
        std::vector<Line> parts;
        wrap_code_line({{text, added ? theme.added : removed ? theme.removed : theme.text, {}}}, room, parts);
        for (size_t i = 0; i < parts.size(); ++i) {
            Line row = gutter;
            // Number, gap and sign are blanked: with three digits that makes five blanks.
            if (i) row = {{"  │ " + std::string(digits + 2, ' '), quiet_look, {}}};
            row.insert(row.end(), parts[i].begin(), parts[i].end());
            rows.push_back(std::move(row));
        }
    }
}

}  // namespace zelk::tui

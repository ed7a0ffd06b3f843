/*
 * Asks for a yes or no: key() moves the mark or hands the answer to answered_, and view() draws
 * the texts of about_ above the two choices. Both go by cancels_, which says what row is marked
 * and what enter answers.
 */
#include "engine/tui/cards/confirm_card.h"

#include "base/text/display.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {

bool ConfirmCard::key(const Key& key) {
    using Kind = Key::Kind;
    if (is_for_program(key)) return false;
    const std::string_view digit = key.kind == Kind::text ? std::string_view(key.text) : "";
    if (key.kind == Kind::up || key.kind == Kind::down || key.kind == Kind::tab) cancels_ = !cancels_;
    const bool chosen = key.kind == Kind::enter;
    // closed is set before answered_ runs, so it already holds during the callback. "1" confirms
    // even while Cancel is marked; "2" and escape answer no. Other text, such as "12", is taken
    // but changes nothing.
    closed = chosen || digit == "1" || digit == "2" || key.kind == Kind::escape;
    if (closed) answered_(digit == "1" || (chosen && !cancels_));
    return true;
}

Layer::View ConfirmCard::view(const Room& room, const Theme& theme) {
    constexpr std::string_view kTitle = "Permission needed · Choose one";
    constexpr std::string_view kHints[] = {"1–2 choose    enter confirm    esc cancel",
                                           "enter confirm    esc cancel"};
    const int columns = room.columns;
    Style strong = theme.text;
    strong.bold = true;
    Line title{{"  " + std::string(kTitle), strong, {}}};
    // The kind stands at the right with two columns after it. If it is 7 wide, 80 columns leave a
    // gap of 80 - 2 - 32 - 7 = 39; at 41 the gap is 0 and the kind is left out.
    const int gap = columns - 2 - line_width(title) - display_width(about_.kind);
    if (gap > 0) {
        append(title, std::string(static_cast<size_t>(gap), ' '), {});
        append(title, about_.kind, theme.statusline);
    }
    std::vector<Line> rows{rule_row(columns, theme), fit_line(std::move(title), columns)};
    const Line indent{{"  ", {}, {}}};
    auto add = [&](std::string_view text, const Style& style) {
        wrap({{printable(text, Keep::lines_and_tabs), style, {}}},
             {.columns = columns, .first = indent, .rest = indent}, rows);
    };
    add(about_.question, strong);
    add(about_.subject, theme.text);
    add(about_.consequence, theme.dim);
    rows.emplace_back();
    for (const bool cancel : {false, true}) {
        const bool selected = cancel == cancels_;
        rows.push_back({{selected ? "  ❯ " : "    ", theme.text, {}},
                        {cancel ? "2. Cancel" : "1. Confirm", selected ? theme.tag : theme.text, {}}});
    }
    rows.push_back(rule_row(columns, theme));
    rows.push_back(hint_row(kHints, columns, theme));
    return {.rows = std::move(rows)};
}

}  // namespace zelk::tui

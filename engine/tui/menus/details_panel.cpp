/*
 * Shows labelled values in a closable panel that scrolls when they don't fit. rows() lays out all
 * the lines for a width, and view() cuts one page out of them. key() moves first_ by the page size
 * of the last draw and leaves it to view() to pull it back into range.
 */
#include "engine/tui/menus/details_panel.h"

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/width.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {

bool DetailsPanel::key(const Key& key) {
    using Kind = Key::Kind;
    if (is_for_program(key)) return false;
    switch (key.kind) {
        // The smaller of the two is taken off because first_ is unsigned and would wrap around
        // below zero.
        case Kind::up: first_ -= std::min<size_t>(first_, 1); return true;
        case Kind::down: ++first_; return true;
        case Kind::page_up: first_ -= std::min(first_, page_); return true;
        case Kind::page_down: first_ += page_; return true;
        case Kind::escape:
        case Kind::enter: closed = true; return true;
        // Any other key closes the panel, but it counts as handled only if it is a leaving key.
        default: closed = true; return leaves(key, {});
    }
}

std::vector<Line> DetailsPanel::rows(int columns, const Theme& theme) const {
    constexpr int kRoomForValues = 30, kLeastValue = 8;
    int widest = 0;
    for (const Detail& detail : details_) widest = std::max(widest, display_width(detail.label));
    // Finds the column where values start: labels 10 wide give 16 on 80 columns, but 14 on 36,
    // where 10 + 30 doesn't fit.
    int at = widest + kRoomForValues <= columns ? widest + 6 : widest + 4;
    // Leaves 8 columns for values by cutting into the labels: on 20 columns values start at 12 at
    // the latest.
    at = std::clamp(at, 0, std::max(columns - kLeastValue, 0));
    std::vector<Line> rows;
    for (const Detail& detail : details_) {
        const std::string blanks(static_cast<size_t>(at), ' ');
        Line first{{one_line("  " + detail.label, std::max(at - 1, 0)), theme.heading, {}}},
            rest{{blanks, {}, {}}};
        append(first, std::string(static_cast<size_t>(std::max(at - line_width(first), 0)), ' '), {});
        if (detail.bulleted) append(first, "• ", theme.dim);
        // Two blanks match the bullet's width, so wrapped lines stand under the text.
        if (detail.bulleted) append(rest, "  ", {});
        wrap({{detail.value, theme.dim, {}}},
             {.columns = std::max(columns, at + kLeastValue), .first = first, .rest = rest}, rows);
    }
    return rows;
}

Layer::View DetailsPanel::view(const Room& room, const Theme& theme) {
    constexpr int kRoomy = 8;
    constexpr std::string_view kScroll[] = {"↑↓ scroll     esc close", "↑↓ scroll  esc", "↑↓ esc"};
    Style strong = theme.text;
    strong.bold = true;
    View view{.rows = {rule_row(room.columns, theme), fit_line({{"  " + title_, strong, {}}}, room.columns)}};
    if (room.rows >= kRoomy) view.rows.emplace_back();
    std::vector<Line> all = rows(room.columns, theme);
    // Two rows go to the closing rule and the hint: 20 rows with 3 above leave a page of 15.
    page_ = static_cast<size_t>(std::max(room.rows - static_cast<int>(view.rows.size()) - 2, 1));
    const bool scrolls = all.size() > page_;
    // Stops at the last full page: 40 lines with a page of 15 allow 25 at most, and 0 when all of
    // them fit.
    first_ = std::min(first_, all.size() - std::min(all.size(), page_));
    for (size_t i = first_; i < std::min(all.size(), first_ + page_); ++i)
        view.rows.push_back(fit_line(std::move(all[i]), room.columns));
    view.rows.push_back(rule_row(room.columns, theme));
    view.rows.push_back(scrolls ? hint_row(kScroll, room.columns, theme)
                                : hint_row(close_hints, room.columns, theme));
    return view;
}

}  // namespace zelk::tui

/*
 * Draws one sheet of a workbook: a bar with the chosen cell, a scrolling grid and the tabs of the
 * sheets. build_workbook_panel picks the sheet, works out from the sideways scroll which columns
 * to build, and gives the list a function that makes a row from its index. Clicks on cells and
 * tabs write to the shared ViewerState and ask for a redraw; the next build reads the selection,
 * sheet and scroll back from it. The workbook must hold at least one sheet.
 */
#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "app/office/viewer_state.h"
#include "base/text/cut.h"
#include "base/text/letters.h"
#include "ui/colour.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr float kColumn = 124, kNumbers = 40, kRow = 28, kLetters = 26;
constexpr size_t kMostOfCell = 200;  // bytes: no column is wide enough for more

// The columns that show, and one more at each side: others aren't built.
struct Window {
    size_t first = 0, last = 0;
    // Width of the columns left out on the left; a spacer this wide keeps the others in place.
    float before() const { return static_cast<float>(first) * kColumn; }
};

// `columns` must be at least 1. Scrolled by 500 in a view of 900, `left` is 460: the window runs
// from floor(3.7) - 1 = 2 up to, not including, ceil(10.97) + 1 = 12. A narrower view counts as
// 900. The limits at the end keep at least one column, even if the scroll was left far beyond this
// sheet's width.
Window columns_in_view(const ViewerState& state, size_t columns) {
    const float left = state.across.offset().x - kNumbers, width = std::max(state.across.view().width, 900.f);
    // Raised to zero before the cast, since a negative float has no size_t value; unscrolled,
    // `left` is -40.
    const auto first = static_cast<size_t>(std::max(std::floor(left / kColumn) - 1, 0.f));
    const auto last = static_cast<size_t>(std::max(std::ceil((left + width) / kColumn) + 1, 1.f));
    return {std::min(first, columns - 1), std::min(last, columns)};
}

Element box(float width, float height) {
    return ui::row().width(width).height(height).rigid().align(ui::Align::center);
}

Element letters_row(const ViewerState& state, const Window& window, const Theme& theme) {
    Element row = ui::row()
                      .height(kLetters)
                      .margin(ui::Edges{0, 0, 0, kRow - kLetters})
                      .fill(theme.surface)
                      .text_size(11, 16)
                      .child(box(kNumbers + window.before(), kLetters));
    for (size_t column = window.first; column < window.last; ++column) {
        const bool chosen = column == state.selected_col;
        Element letter = box(kColumn, kLetters)
                             .justify(ui::Justify::center)
                             .weight(chosen ? ui::Weight::semibold : ui::Weight::medium)
                             .colour(chosen ? theme.text : theme.text_muted)
                             .child(ui::text(workbook_column_letters(column)));
        row.add(chosen ? std::move(letter).fill(theme.tint_soft) : std::move(letter));
    }
    return row;
}

Element sheet_row(const OfficeSheet& sheet, size_t i, const std::string& id, const Viewer& state,
                  const Window& window, const Theme& theme) {
    // Row 0 is taken for the headings: it is bold like a total, and its numbers aren't moved to
    // the right below.
    const bool is_total = is_total_row(sheet, i), is_strong = i == 0 || is_total;
    Element row = ui::row().height(kRow).text_size(12, 17);
    if (i == 0)
        row = std::move(row).fill(theme.surface);
    else if (is_total)
        row = std::move(row).fill(theme.tint_faint);
    else if (i % 2 == 1)
        row = std::move(row).fill(theme.dark ? ui::kWhite.faded(0.025f) : ui::kBlack.faded(0.02f));
    row.add(box(kNumbers, kRow)
                .justify(ui::Justify::center)
                .fill(theme.surface)
                .text_size(10.5f, 16)
                .colour(i == state->selected_row ? theme.text : theme.text_faint)
                .child(ui::text(std::to_string(i + 1))));
    if (window.first) row.add(box(window.before(), kRow));
    for (size_t column = window.first; column < window.last; ++column) {
        const std::string text = shown_text(sheet.cell(i, column).text, kMostOfCell);
        const bool chosen = i == state->selected_row && column == state->selected_col;
        // The id names the place in the sheet, not in the window, so it stays the same while
        // columns scroll in and out.
        Element cell = box(kColumn, kRow)
                           .id(fmt::format("{}-cell-{}-{}", id, i, column))
                           .padding(8, 0)
                           .clip()
                           .cursor(ui::Cursor::hand)
                           .weight(is_strong || chosen ? ui::Weight::semibold : ui::Weight::normal)
                           .colour(is_strong || chosen ? theme.text : theme.text_secondary)
                           .on_click([state, i, column](ui::PointerEvent&) {
                               // The handler holds `state` by shared pointer, so it can still
                               // write here after this function has returned.
                               state->selected_row = i;
                               state->selected_col = column;
                               ui::redraw();
                           });
        if (i > 0 && looks_numeric(text)) cell = std::move(cell).justify(ui::Justify::end);
        if (chosen) cell = std::move(cell).fill(theme.tint_soft).radius(4);
        if (!text.empty()) cell.add(ui::text(text).ellipsis());
        row.add(std::move(cell));
    }
    return row;
}

// Shows the formula where there is one, else the text. Column 27 and row 2, counted from zero, are
// named AB3.
Element formula_bar(const OfficeSheet& sheet, size_t columns, const ViewerState& state, const Theme& theme) {
    const OfficeCell cell = sheet.cell(state.selected_row, state.selected_col);
    return ui::row()
        .rigid()
        .align(ui::Align::center)
        .gap(8)
        .padding(10, 6)
        .fill(theme.surface)
        .child(ui::text(workbook_column_letters(state.selected_col) + std::to_string(state.selected_row + 1))
                   .rigid()
                   .text_size(11.5f, 17)
                   .weight(ui::Weight::semibold)
                   .colour(theme.text)
                   .fill(theme.tint_soft)
                   .radius(6)
                   .padding(8, 2))
        .child(ui::text(shown_text(cell.formula.empty() ? cell.text : cell.formula, 2000))
                   .ellipsis()
                   .grow()
                   .basis(0)
                   .text_size(12, 17)
                   .colour(theme.text_secondary))
        .child(ui::text(fmt::format("{} × {}", sheet.rows(), columns))
                   .rigid()
                   .text_size(11, 16)
                   .colour(theme.text_faint));
}

Element sheet_tabs(const OfficeWorkbook& workbook, size_t active, const std::string& id, const Viewer& state,
                   const Theme& theme) {
    Element tabs = ui::row()
                       .id(id + "-sheets")
                       .rigid()
                       .align(ui::Align::center)
                       .gap(4)
                       .padding(10, 6)
                       .fill(theme.surface)
                       .text_size(11.5f, 17)
                       .scroll_x(state->tabs);
    for (size_t i = 0; i < workbook.sheets.size(); ++i) {
        Element tab = ui::text(shown_text(workbook.sheets[i].name, kMostOfCell))
                          .id(fmt::format("{}-sheet-{}", id, i))
                          .rigid()
                          .padding(10, 4)
                          .radius(8)
                          .cursor(ui::Cursor::hand)
                          .hover({.fill = theme.tint_faint})
                          .weight(i == active ? ui::Weight::semibold : ui::Weight::normal)
                          .colour(i == active ? theme.text : theme.text_muted)
                          .on_click([state, i](ui::PointerEvent&) {
                              // Only a change of sheet scrolls back to the start; a click on the
                              // active tab keeps the scroll but still moves the selection to A1.
                              if (std::exchange(state->active_sheet, i) != i)
                                  state->page.to({}), state->across.to({});
                              state->selected_row = state->selected_col = 0;
                              ui::redraw();
                          });
        tabs.add(i == active ? std::move(tab).fill(theme.tint_soft) : std::move(tab));
    }
    return tabs;
}

}  // namespace

std::string workbook_column_letters(size_t column) {
    std::string letters;
    // Counts in 26s without a zero, hence the 1 taken off before each division. Column 26 becomes
    // 27: 26 % 26 gives A, 26 / 26 leaves 1, which gives another A, so AA.
    for (++column; column; column = (column - 1) / 26)
        letters.insert(letters.begin(), static_cast<char>('A' + (column - 1) % 26));
    return letters;
}

bool is_total_row(const OfficeSheet& sheet, size_t row) {
    return row > 0 && is_one_of(lower_ascii(trim_white_space(sheet.cell(row, 0).text)),
                                {"sum", "total", "totals", "subtotal", "grand total"});
}

// Says whether a cell's text is a number as people write it: ($1,234.50) loses its brackets, sign
// and comma and is read as 1234.50, while 12 kg fails at the space.
bool looks_numeric(std::string_view text) {
    text = trim_white_space(text);
    // Goes round until nothing comes off, so signs may stand in any order, as in -$5.
    for (bool more = true; more;) {
        more = false;
        for (std::string_view sign : {"$", "(", "+", "-", "£", "€", "¥"})
            if (text.starts_with(sign)) text.remove_prefix(sign.size()), more = true;
    }
    text = text.substr(0, text.find_last_not_of(")%") + 1);
    std::string digits;
    for (char c : text.substr(0, 400))
        if (c != ',') digits += c;
    double number = 0;
    const char* end = digits.data() + digits.size();
    // The whole rest must be read. A minus that stood behind a comma, as in ,-5, is refused here,
    // as from_chars would take it. Only `ptr` is compared, so a number too large for a double
    // still counts.
    return !digits.empty() && digits[0] != '-' && std::from_chars(digits.data(), end, number).ptr == end;
}

Element build_workbook_panel(const std::shared_ptr<const OfficeWorkbook>& workbook, const std::string& id,
                             const Viewer& state, const Theme& theme) {
    // The remembered index may come from a workbook with more sheets. With no sheets at all the
    // subtraction would wrap round.
    const size_t active = std::min(state->active_sheet, workbook->sheets.size() - 1);
    const OfficeSheet& sheet = workbook->sheets[active];
    const size_t columns = std::max<size_t>(sheet.columns, 1);
    const Window window = columns_in_view(*state, columns);
    // The letters are the list's first row: they scroll with the others.
    auto row = [workbook, &sheet, id, state, window, theme](size_t i) {
        return i == 0 ? letters_row(*state, window, theme)
                      : sheet_row(sheet, i - 1, id, state, window, theme);
    };
    // One row more for the letters, so list row 1 is sheet row 0. The width counts all columns,
    // built or not, so the grid scrolls across the whole sheet.
    Element grid = ui::rows(state->page, sheet.rows() + 1, kRow, std::move(row))
                       .id(id + "-grid")
                       .width(static_cast<float>(columns) * kColumn + kNumbers)
                       .rigid();
    return ui::column()
        .id(id + "-workbook")
        .fill_rest()
        .radius(12)
        .clip()
        .fill(theme.bg)
        .child(formula_bar(sheet, columns, *state, theme))
        .child(ui::row().id(id + "-grid-scroll").fill_rest().scroll_x(state->across).child(std::move(grid)))
        .child(sheet_tabs(*workbook, active, id, state, theme));
}

}  // namespace zelk::app

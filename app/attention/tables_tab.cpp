/*
 * Draws the tables tab: the choice of table and view, the filters, the rows as a grid, and the
 * counts below. Clicks that alter the view change AttentionMemory and then call attention_changed,
 * while clicks that alter stored rows go through change_attention. When `stale` is set, the next
 * draw has plan_rows_of_table turn the rows and the query into `shown_rows` and `lines`. The
 * header, the views and the footer read those, so tables_tab plans before it draws them.
 */
#include <algorithm>

#include "app/attention/attention_page.h"
#include "base/text/interface_language.h"
#include "ui/application.h"

namespace zelk::app {
namespace {

using background::Attention, background::AttentionRow, background::AttentionTable;
using ui::Element, ui::Theme;
using Line = AttentionMemory::Line;

// Gives null when no table is selected or the selected id is not in the list. The pointer leads
// into `memory.tables` and holds only as long as that list is unchanged.
const AttentionTable* shown_table(const AttentionMemory& memory) {
    const auto table = std::ranges::find_if(
        memory.tables, [&](const AttentionTable& one) { return one.id == memory.selected_table; });
    return table == memory.tables.end() ? nullptr : &*table;
}

// Works out what the grid shows. A line of kind item has a place in `memory.rows` as its index,
// and a line of kind head has a place in all_stages(); grid() reads them accordingly.
void plan_rows_of_table(AttentionMemory& memory) {
    // Reads the flag and clears it in one step, so draws without a change in between cost nothing
    // here.
    if (!std::exchange(memory.stale, false)) return;
    memory.shown_rows = visible_rows(memory.rows, memory.query);
    memory.lines.clear();
    size_t position = 0;
    // Without groups there is one line for each shown row, and the position is simply its number
    // from the top.
    if (!memory.grouped)
        for (size_t i : memory.shown_rows) memory.lines.push_back({Line::Kind::item, i, position++});
    else
        for (size_t stage = 0; stage < all_stages().size(); ++stage) {
            // The head is added with the first row found for a stage, so a stage without rows gets
            // none. If places 4 and 7 are in stage 0, the lines are head 0, item 4 at position 0,
            // item 7 at position 1. Positions run on through the next stages and leave out the
            // heads.
            bool headed = false;
            for (size_t i : memory.shown_rows) {
                if (stage_of(memory.rows[i]) != all_stages()[stage].status) continue;
                if (!std::exchange(headed, true)) memory.lines.push_back({Line::Kind::head, stage});
                memory.lines.push_back({Line::Kind::item, i, position++});
            }
        }
    // The list must have exactly as many entries as `lines`, since grid() uses its index there
    // without a check.
    memory.list.reset(memory.lines.size());
}

// Makes a click handler from a function that changes the memory. The memory is fetched at the
// click, and `f` runs before attention_changed, which therefore meets the new values. `anew` is
// handed on as it is.
template <typename F>
auto changing(Cx& cx, F f, bool anew = true) {
    return cx.listen([f, anew](MainWindow& in, Cx& now) {
        f(in.memory.of<AttentionMemory>());
        attention_changed(in, now, anew);
    });
}

void select_table(MainWindow& window, Cx& cx, int64_t id) {
    auto& memory = window.memory.of<AttentionMemory>();
    memory.selected_table = id;
    // Selected ids belong to the rows of the table that is left, and filters name their columns by
    // number, which would mean other columns in the new table.
    memory.selected_rows.clear();
    memory.query.filters.clear();
    // Emptied before the reload, so that the old rows do not stand under the new table's columns
    // until the new ones are there.
    memory.rows.clear();
    attention_changed(window, cx);
    reload_attention(window, cx);
}

void copy_as_csv(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<AttentionMemory>();
    const AttentionTable* table = shown_table(memory);
    if (!table) return;
    // Takes the shown rows in their shown order, with all columns. Boxes ticked in the grid make
    // no difference.
    ui::Application::current().copy(
        rows_as_csv(table->columns, translate("Status"), memory.rows, memory.shown_rows));
    // The footer shows this text; the notify below brings it to the screen.
    memory.notice =
        translate("Copied {count} rows as CSV", {{"count", std::to_string(memory.shown_rows.size())}});
    cx.notify();
}

Element header(const AttentionMemory& memory, Cx& cx) {
    const Theme& theme = cx.theme();
    Element chips = ui::row().gap(6).wrap().align(ui::Align::center);
    for (const AttentionTable& table : memory.tables)
        chips.add(pill_button("attn-db-" + std::to_string(table.id), table.name,
                              table.id == memory.selected_table, theme)
                      .max_width(220)
                      .ellipsis()
                      .on_click(cx.listen(
                          [id = table.id](MainWindow& in, Cx& now) { select_table(in, now, id); })));
    // The count of rows left by the filters. The footer sets it against the number of all loaded
    // rows.
    chips.add(ui::text(translate("{count} rows", {{"count", std::to_string(memory.shown_rows.size())}}))
                  .text_size(12, 17)
                  .colour(theme.text_faint));

    struct View {
        std::string_view id;
        Phrase label;
        AttentionMemory::TableView view;
    };
    std::vector<Element> views;
    for (const View& view : {View{"attn-tv-table", "Table"_t, AttentionMemory::TableView::table},
                             View{"attn-tv-board", "Board"_t, AttentionMemory::TableView::board},
                             View{"attn-tv-chart", "Chart"_t, AttentionMemory::TableView::chart}})
        views.push_back(
            segment_button(std::string(view.id), translate(view.label), memory.table_view == view.view, theme)
                .on_click(
                    changing(cx, [chosen = view.view](AttentionMemory& now) { now.table_view = chosen; })));
    // Serves as a number in the label and as a yes or no for the look: the button is lit when
    // there are filters or when the panel is open.
    const size_t filters = memory.query.filters.size();
    return ui::row()
        .rigid()
        .gap(12)
        .wrap()
        .align(ui::Align::center)
        .justify(ui::Justify::between)
        .child(std::move(chips))
        .child(
            ui::row()
                .gap(8)
                .align(ui::Align::center)
                .child(segmented_control(std::move(views), theme))
                .child(
                    pill_button("attn-tbl-filter",
                                filters ? translate("Filters · {count}", {{"count", std::to_string(filters)}})
                                        : translate("Filters"),
                                filters || memory.filters_open, theme)
                        .on_click(changing(
                            cx, [](AttentionMemory& now) { now.filters_open = !now.filters_open; }, false)))
                .child(pill_button("attn-tbl-group", translate(memory.grouped ? "Grouped"_t : "Group"_t),
                                   memory.grouped, theme)
                           .on_click(changing(cx, [](AttentionMemory& now) { now.grouped = !now.grouped; })))
                .child(pill_button("attn-tbl-export", translate("Export"), false, theme)
                           .on_click(cx.listen(copy_as_csv))));
}

Element column_heads(const AttentionMemory& memory, Cx& cx, const AttentionTable& table) {
    const Theme& theme = cx.theme();
    // The empty cell at the start is as wide as the room the select box takes in a row, give or
    // take a pixel, so the names stand over their cells.
    Element heads = ui::row()
                        .padding(12, 7)
                        .gap(12)
                        .rigid()
                        .radius(10)
                        .align(ui::Align::center)
                        .fill(theme.surface.faded(0.6f))
                        .text_size(12, 17)
                        .child(ui::row().width(16).rigid());
    for (size_t i = 0; i < table.columns.size(); ++i) {
        // With no sort column the comparison is false for every column, and no arrow is drawn.
        const bool sorted = memory.query.sort_column == i;
        std::string name = table.columns[i];
        if (sorted) name += memory.query.descending ? " ↓" : " ↑";
        heads.add(ui::text(std::move(name))
                      .id("attn-col-sort-" + std::to_string(i))
                      .fill_rest()
                      .min_width(90)
                      .cursor(ui::Cursor::hand)
                      .weight(sorted ? ui::Weight::medium : ui::Weight::normal)
                      .colour(sorted ? theme.text : theme.text_muted)
                      .hover({.text = theme.text})
                      .on_click(changing(cx, [i](AttentionMemory& now) {
                          // Has to stand before the next line, as it asks which column was sorted
                          // until now. The first click on a column sorts it upwards, a second
                          // downwards, a third upwards again. With the lines swapped, a click on a
                          // new column would turn the old direction round instead of starting
                          // upwards.
                          now.query.descending = now.query.sort_column == i && !now.query.descending;
                          now.query.sort_column = i;
                      })));
    }
    return std::move(heads).child(ui::text(translate("Status")).width(100).rigid().colour(theme.text_muted));
}

// Rows are remembered by id and not by place, so the selection stays with its rows when they are
// sorted or filtered.
Element select_box(const AttentionMemory& memory, Cx& cx, int64_t id) {
    const Theme& theme = cx.theme();
    const bool selected = memory.selected_rows.contains(id);
    Element box = ui::row()
                      .id("attn-row-sel-" + std::to_string(id))
                      .size(15, 15)
                      .rigid()
                      .centred()
                      .radius(5)
                      .fill(selected ? theme.text : theme.surface_high)
                      .cursor(ui::Cursor::hand)
                      .on_click(cx.listen([id](MainWindow& in, Cx& now) {
                          auto& rows = in.memory.of<AttentionMemory>().selected_rows;
                          // erase gives 0 when the id was not there, and then it is added, so one
                          // click selects and the next takes it back. The shown rows do not depend
                          // on the selection, which is why a redraw is enough here.
                          if (!rows.erase(id)) rows.insert(id);
                          now.notify();
                      }));
    if (selected) box.add(ui::row().size(6, 6).radius(2).fill(theme.bg));
    return box;
}

Element table_row(const AttentionMemory& memory, Cx& cx, const AttentionRow& row, size_t position) {
    const Theme& theme = cx.theme();
    const std::string id = std::to_string(row.id);
    const bool selected = memory.selected_rows.contains(row.id);
    Element line = ui::row()
                       .id("attn-tr-" + id)
                       .group("attn-tr-" + id)
                       .padding(12, memory.compact ? 6 : 10)
                       .gap(12)
                       .radius(12)
                       .align(ui::Align::center)
                       .fill(selected ? theme.surface : ui::Colour{})
                       .hover({.fill = theme.tint_soft})
                       .child(select_box(memory, cx, row.id));
    const AttentionTable* table = shown_table(memory);
    // Goes by the columns of the table and not by the cells of the row, so that rows of unequal
    // length line up. Missing cells are drawn empty, and cells beyond the last column are not
    // drawn.
    for (size_t i = 0; table && i < table->columns.size(); ++i)
        line.add(ui::text(i < row.cells.size() ? row.cells[i] : "")
                     .fill_rest()
                     .min_width(90)
                     .text_size(13, 19)
                     .colour(theme.text)
                     .ellipsis());
    // Relies on stage_of giving a status that all_stages() has, since the result is read without a
    // comparison with the end.
    const auto stage = std::ranges::find(all_stages(), stage_of(row), &Stage::status);
    line.add(ui::text(translate(stage->label))
                 .id("attn-row-st-" + id)
                 .width(72)
                 .rigid()
                 .text_size(12, 17)
                 .colour(theme.text_muted)
                 .hover({.text = theme.text})
                 .cursor(ui::Cursor::hand)
                 .ellipsis()
                 .on_click(step_row(cx, row)));
    // The cross is drawn with opacity 0 and appears while the pointer is over the row, through the
    // group name that the row was given above.
    line.add(
        ui::text("×")
            .id("attn-row-del-" + id)
            .width(16)
            .rigid()
            .text_size(12, 17)
            .colour(theme.text_faint)
            .hover({.text = theme.red})
            .cursor(ui::Cursor::hand)
            .opacity(0)
            .group_hover("attn-tr-" + id, {.opacity = 1})
            .on_click(cx.listen([which = row.id](MainWindow&, Cx& now) {
                // The id is also taken out of `selected_rows`; otherwise the footer would go on
                // counting the removed row as selected.
                change_attention(
                    now,
                    [which](Attention& attention) { return attention.remove(Attention::Kind::row, which); },
                    [which](AttentionMemory& here) { here.selected_rows.erase(which); });
            })));
    // As with the cards, the generation in the name gives a new entrance after a change of
    // generation. The value runs from 0.175 for the first row to 0.375 for position 10 and stays
    // there, so a long table does not come in ever later.
    return entering(std::move(line), "attn-tr-anim-" + std::to_string(memory.generation) + "-" + id,
                    0.175f + 0.02f * static_cast<float>(std::min<size_t>(position, 10)), 0.2f, 5);
}

// Draws the lines planned by plan_rows_of_table. Each is built when the list asks for it and reads
// `memory` by reference, so `lines`, `shown_rows` and `rows` have to fit together at that time
// too.
Element grid(AttentionMemory& memory, Cx& cx, const AttentionTable& table) {
    const Theme& theme = cx.theme();
    Element list = ui::rows(memory.list, [&memory, cx, theme](size_t i) mutable {
                       const Line line = memory.lines[i];
                       if (line.kind == Line::Kind::item)
                           return table_row(memory, cx, memory.rows[line.index], line.position);
                       const Stage& stage = all_stages()[line.index];
                       // Counts over the shown rows, so the number in a head agrees with the rows
                       // below it when filters are set.
                       const auto count = std::ranges::count_if(memory.shown_rows, [&](size_t row) {
                           return stage_of(memory.rows[row]) == stage.status;
                       });
                       return ui::text(translate(stage.label) + " · " + std::to_string(count))
                           .padding(ui::Edges{12, 10, 12, 4})
                           .text_size(12, 17)
                           .weight(ui::Weight::medium)
                           .colour(theme.text_muted);
                   }).id("attn-table-scroll");
    return ui::column()
        .fill_rest()
        .gap(3)
        .child(column_heads(memory, cx, table))
        .child(std::move(list).fill_rest());
}

Element footer(const AttentionMemory& memory, const Theme& theme) {
    const std::string shown = std::to_string(memory.shown_rows.size()),
                      total = std::to_string(memory.rows.size());
    // Counts the selected ids, whether or not a filter hides their rows at the moment, so it can
    // be larger than the number shown.
    const size_t selected = memory.selected_rows.size();
    Element line =
        ui::row()
            .rigid()
            .padding(ui::Edges{0, 4, 0, 0})
            .justify(ui::Justify::between)
            .text_size(12, 17)
            .child(ui::text(
                       selected
                           ? translate(
                                 "{selected} selected · Showing {shown} of {total}",
                                 {{"selected", std::to_string(selected)}, {"shown", shown}, {"total", total}})
                           : translate("Showing {shown} of {total}", {{"shown", shown}, {"total", total}}))
                       .colour(theme.text_faint));
    if (!memory.notice.empty()) line.add(ui::text(memory.notice).id("attn-notice").colour(theme.text));
    return line;
}

std::string test_label(TableFilter::Test test) {
    return translate(test == TableFilter::Test::is          ? "is"_t
                     : test == TableFilter::Test::not_empty ? "is not empty"_t
                                                            : "contains"_t);
}

}  // namespace

// Gives the click handler shared by the cards of the board and the status in the grid. The next
// status is worked out from the row as drawn and carried by the handler as a copy, as is the id,
// so neither depends on `row` still being there at the click.
std::function<void(ui::PointerEvent&)> step_row(Cx& cx, const AttentionRow& row) {
    return cx.listen(
        [id = row.id, next = std::string(background::next_status(stage_of(row)))](MainWindow&, Cx& now) {
            change_attention(now, [id, next](Attention& attention) {
                return attention.change_row(id, {.cells = {}, .status = next});
            });
        });
}

Element filter_panel(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<AttentionMemory>();
    const AttentionTable* table = shown_table(memory);
    Element head =
        ui::row()
            .align(ui::Align::center)
            .justify(ui::Justify::between)
            .child(ui::row()
                       .gap(8)
                       .align(ui::Align::center)
                       .child(ui::text(translate("Where")).text_size(12, 17).colour(theme.text_muted))
                       .child(pill_button("attn-conj-toggle",
                                          translate(memory.query.match_any ? "Or"_t : "And"_t), true, theme)
                                  .fill(theme.tint_soft)
                                  .on_click(changing(cx, [](AttentionMemory& now) {
                                      now.query.match_any = !now.query.match_any;
                                  }))));
    // The button to clear is offered only when there is something to clear.
    if (!memory.query.filters.empty())
        head.add(pill_button("attn-clear-filters", translate("Clear filters"), false, theme)
                     .on_click(changing(cx, [](AttentionMemory& now) { now.query.filters.clear(); })));
    Element panel =
        ui::column().rigid().gap(8).padding(14).radius(14).fill(theme.surface).child(std::move(head));
    // Without a table there are no column names to show, so the conditions are left out.
    for (size_t i = 0; table && i < memory.query.filters.size(); ++i) {
        const TableFilter& filter = memory.query.filters[i];
        const std::string place = std::to_string(i);
        // Wraps a change to the condition at place `i`. The place was fixed when the panel was
        // drawn and the list may be shorter by the time of the click, so it is checked again
        // before `f` uses it.
        auto on_this = [&, i](auto f) {
            return changing(cx, [i, f](AttentionMemory& now) {
                if (i < now.query.filters.size()) f(now.query.filters, i);
            });
        };
        using Filters = std::vector<TableFilter>;
        panel.add(
            ui::row()
                .gap(8)
                .align(ui::Align::center)
                .child(pill_button("attn-cond-col-" + place,
                                   filter.column < table->columns.size() ? table->columns[filter.column]
                                                                         : translate("Column"),
                                   false, theme)
                           .on_click(on_this([columns = table->columns.size()](Filters& all, size_t at) {
                               // Goes to the next column and from the last back to the first: with
                               // 3 columns, 0, 1, 2 and then 0. This also brings a number past the
                               // last column back into range.
                               all[at].column = (all[at].column + 1) % columns;
                           })))
                .child(pill_button("attn-cond-op-" + place, test_label(filter.test), false, theme)
                           .on_click(on_this([](Filters& all, size_t at) {
                               // Steps through the tests in the order of the enum: contains, is,
                               // not empty, and then contains again, as (2 + 1) % 3 is 0. The 3 is
                               // the number of tests and has to change along with the enum.
                               all[at].test = TableFilter::Test((int(all[at].test) + 1) % 3);
                           })))
                .child(ui::text(filter.value).fill_rest().text_size(12.5f, 18).colour(theme.text).ellipsis())
                .child(pill_button("attn-cond-rm-" + place, "×", false, theme)
                           .on_click(on_this([](Filters& all, size_t at) {
                               // The conditions after this one move up a place; the redraw gives
                               // their buttons the new numbers.
                               all.erase(all.begin() + static_cast<ptrdiff_t>(at));
                           }))));
    }
    panel.add(ui::text_input(memory.filter_value, cx));
    // The generation is in the name here too, so the panel makes its entrance anew with a new
    // generation.
    return entering(std::move(panel), "attn-filter-open-" + std::to_string(memory.generation), 0.16f, 0.2f,
                    0);
}

Element tables_tab(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    auto& memory = window.memory.of<AttentionMemory>();
    const AttentionTable* table = shown_table(memory);
    // Returns before the planning, so `stale` stays set until a draw that has a table. The field
    // in this message is the one for the name of a new table.
    if (!table)
        return attention_empty(cx, memory.generation, translate("No tables yet"),
                               translate("Create a table below or ask Zelk to build one."),
                               ui::row()
                                   .padding(14, 8)
                                   .radius(ui::kRound)
                                   .fill(theme.surface)
                                   .margin(ui::Edges{0, 16, 0, 0})
                                   .width(360)
                                   .max_width(ui::percent(100))
                                   .child(ui::text_input(memory.new_table, cx)));
    // Must come before the header, which already shows the number of shown rows, and before the
    // board and the chart, which do no planning of their own.
    plan_rows_of_table(memory);
    Element main = ui::column().fill_rest().gap(12).child(header(memory, cx));
    if (memory.filters_open) main.add(filter_panel(window, cx));
    // The chart is what remains when the view is neither table nor board, so a further view needs
    // its own case here.
    main.add(memory.table_view == AttentionMemory::TableView::table   ? grid(memory, cx, *table)
             : memory.table_view == AttentionMemory::TableView::board ? table_board(window, cx)
                                                                      : table_chart(window, cx));
    main.add(ui::row()
                 .rigid()
                 .padding(14, 8)
                 .radius(14)
                 .fill(theme.surface)
                 .child(ui::text_input(memory.new_row, cx)));
    main.add(footer(memory, theme));
    return main;
}

}  // namespace zelk::app

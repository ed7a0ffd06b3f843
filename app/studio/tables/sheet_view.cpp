/*
 * Builds the view of a table file: its toolbar buttons and menus, the filter bar, the grid with
 * chart and status line, and the link to the file on disk. `open_sheet_view` makes the state, a
 * `SheetView`, and gives `DocumentFile` the callbacks for loading and saving; `tools` and `body`
 * draw from that state. Clicks change the state and ask for a new drawing with `notify`. A load
 * takes a snapshot of the view, reads the file apart from it, and comes back through `install`,
 * which applies just the changed rows or puts in the whole table.
 */
#include "app/studio/tables/sheet_view.h"

#include <algorithm>
#include <cmath>

#include "app/studio/frame.h"
#include "app/studio/tables/cells.h"
#include "app/studio/toolbar.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr float kNarrow = 400;  // the bar has no room for long names
constexpr std::chrono::milliseconds kSlowSheet(150);

// The one that was chosen, also while another still shows.
size_t named_sheet(const SheetView& view) {
    return view.requested_table < view.sheet_names.size() ? view.requested_table : view.current_sheet;
}

// Commits the cell being edited first, as the menu's commands work on the table. Choosing the menu
// that is open already closes it, and there is at most one open.
void toggle_menu(SheetView& view, SheetCx& cx, std::string_view id) {
    commit_cell_edit(view, cx);
    view.open_menu = view.open_menu == id ? "" : std::string(id);
    cx.notify();
}
// The listener keeps only a view of `id`, so the characters must outlive it; the callers pass
// literals.
auto toggles_menu(SheetCx& cx, std::string_view id) {
    return cx.listen([id](SheetView& now, SheetCx& in, ui::PointerEvent&) { toggle_menu(now, in, id); });
}

void toggle_chart(SheetView& view, SheetCx& cx) {
    if (view.chart) {
        view.chart.reset();
        view.charting = {};
    } else {
        const ChartColumns chosen =
            choose_chart_columns(view.table.rows(), view.header_row, view.table.column_count());
        view.chart = SheetChart{
            .label = chosen.label, .value = chosen.value, .line = false, .hovered = {}, .series = {}};
        refresh_chart(view, cx);
    }
    cx.notify();
}

void pick_sheet(SheetView& view, SheetCx& cx, size_t sheet) {
    view.open_menu.clear();
    // Must be set before `start_load`, since `reader` asks `named_sheet` which table to load.
    view.requested_table = sheet;
    view.file->start_load();
    view.slow_sheet = false;
    // The old sheet stays in sight for 150 ms, and only if the chosen one hasn't come by then does
    // the loading sign replace it. A new pick puts its own timer into `picking`.
    view.picking = cx.after(kSlowSheet, [](SheetView& now, SheetCx& in) {
        now.slow_sheet = named_sheet(now) != now.current_sheet;
        in.notify();
    });
    cx.notify();
}

Element sheet_list(SheetView& view, SheetCx& cx) {
    std::vector<Element> rows;
    // The number makes the id, so two sheets of one name stay apart.
    for (size_t i = 0; i < view.sheet_names.size(); ++i)
        rows.push_back(ui::menu_row("sh-n/" + std::to_string(i), clip_display_text(view.sheet_names[i]),
                                    i == named_sheet(view), cx.theme())
                           .on_click(cx.listen([i](SheetView& now, SheetCx& in, ui::PointerEvent&) {
                               pick_sheet(now, in, i);
                           })));
    return sheet_popover(view, cx, "sh-names", std::move(rows));
}

Element more_menu(SheetView& view, SheetCx& cx) {
    struct Item {
        Phrase label;
        std::string_view id;
        void (*run)(SheetView&, SheetCx&);
        // Marks entries that change the table, which are left out when it can't be edited. Sorting
        // and the header mark are not among them.
        bool edits = true;
    };
    static constexpr Item kItems[] = {
        {"Sort by this column, A to Z"_t, "m-up",
         [](SheetView& v, SheetCx& cx) { sort_rows(v, cx, SortDirection::ascending); }, false},
        {"Sort by this column, Z to A"_t, "m-down",
         [](SheetView& v, SheetCx& cx) { sort_rows(v, cx, SortDirection::descending); }, false},
        {"Add a row above"_t, "m-ra", [](SheetView& v, SheetCx& cx) { insert_row(v, cx, 0); }},
        {"Add a row below"_t, "m-rb", [](SheetView& v, SheetCx& cx) { insert_row(v, cx, 1); }},
        {"Add a column before"_t, "m-cl", [](SheetView& v, SheetCx& cx) { insert_column(v, cx, 0); }},
        {"Add a column after"_t, "m-cr", [](SheetView& v, SheetCx& cx) { insert_column(v, cx, 1); }},
        {"Delete rows"_t, "m-dr", delete_selected_rows},
        {"Delete columns"_t, "m-dc", delete_selected_columns},
        {"Undo"_t, "m-undo", [](SheetView& v, SheetCx& cx) { undo_redo(v, cx, false); }},
        {"Redo"_t, "m-redo", [](SheetView& v, SheetCx& cx) { undo_redo(v, cx, true); }},
        {"First row is a header"_t, "m-head", toggle_header_row, false},
    };
    const auto selected = [&](std::string_view id) {
        if (id == "m-head") return view.header_row;
        // A sort is marked only while the cursor is in the sorted column, because the entries
        // speak of this column.
        return view.sort_column == view.cursor.column &&
               ((id == "m-up" && view.sort_direction == SortDirection::ascending) ||
                (id == "m-down" && view.sort_direction == SortDirection::descending));
    };
    std::vector<Element> rows;
    for (const Item& item : kItems) {
        if (item.edits && !view.editable()) continue;
        rows.push_back(
            ui::menu_row(std::string(item.id), translate(item.label), selected(item.id), cx.theme())
                .on_click(cx.listen([run = item.run](SheetView& now, SheetCx& in, ui::PointerEvent&) {
                    // The menu goes and the grid gets the keys back before the command runs, so a
                    // command that sets the focus itself has the last word.
                    now.open_menu.clear();
                    if (const auto window = in.window()) window->focus(now.grid_focus);
                    run(now, in);
                    in.notify();
                })));
    }
    return sheet_popover(view, cx, "sh-menu", std::move(rows));
}

std::vector<Element> tools(SheetView& view, SheetCx& cx, MainWindow&, Cx&, float width) {
    const Theme& theme = cx.theme();
    // The menu hangs beside the button that opened it, so that this may cut off what is too long.
    const auto with_menu = [&](std::string_view id, Element button, Element (*menu)(SheetView&, SheetCx&)) {
        Element item = ui::row().rigid().child(std::move(button).on_click(toggles_menu(cx, id)));
        return view.open_menu == id ? std::move(item).child(menu(view, cx)) : std::move(item);
    };
    std::vector<Element> items;
    if (view.sheet_names.size() > 1) {
        const bool open = view.open_menu == "sh-names";
        // In a bar less than 400 wide the name gets 60 and not 130.
        items.push_back(with_menu(
            "sh-names",
            studio_text_button("sh-name", clip_display_text(view.sheet_names[named_sheet(view)]), open, theme)
                .max_width(width < kNarrow ? 60 : 130)
                .clip(),
            sheet_list));
    }
    items.push_back(studio_icon_button("sh-find", "search", view.filter_open, theme)
                        .tooltip(translate("Filter rows"))
                        .on_click(cx.listen([](SheetView& now, SheetCx& in, ui::PointerEvent&) {
                            commit_cell_edit(now, in);
                            set_filter_open(now, in, !now.filter_open);
                        })));
    items.push_back(studio_icon_button("sh-chart", "usage", view.chart.has_value(), theme)
                        .tooltip(translate("Chart"))
                        .on_click(cx.listen(
                            [](SheetView& now, SheetCx& in, ui::PointerEvent&) { toggle_chart(now, in); })));
    items.push_back(with_menu(
        "sh-more", studio_icon_button("sh-more", "more", view.open_menu == "sh-more", theme), more_menu));
    return items;
}

Element filter_bar(SheetView& view, SheetCx& cx) {
    const Theme& theme = cx.theme();
    Element bar =
        ui::row()
            .id("sheet-filter")
            .height(32)
            .rigid()
            .padding(14, 0)
            .gap(8)
            .align(ui::Align::center)
            .on_key(cx.listen([](SheetView& now, SheetCx& in, ui::KeyEvent& event) {
                // Other keys pass on to the input. The escape is stopped here so that nothing
                // further out acts on it too.
                if (event.key != "escape") return;
                event.stop();
                set_filter_open(now, in, false);
            }))
            .child(ui::row().fill_rest().child(ui::text_input(view.filter_input, cx).text_size(12.5f, 22)));
    if (!view.row_filter) return bar;
    // The header isn't counted: 101 rows with one make a total of 100. The row count is checked
    // first, as 0 - 1 would wrap.
    const size_t all = view.table.row_count() - (view.header_row && view.table.row_count() > 0 ? 1 : 0);
    return std::move(bar).child(
        ui::text(translate("{n} of {total}",
                           {{"n", std::to_string(view.row_filter->size())}, {"total", std::to_string(all)}}))
            .rigid()
            .text_size(11.5f)
            .colour(theme.text_muted));
}

// The sum of what is selected, or where the cursor is.
Element selection_status_strip(SheetView& view, SheetCx& cx) {
    // Must come first, as it brings up to date the totals read below.
    refresh_totals(view, cx);
    const Theme& theme = cx.theme();
    const SelectionTotals& found = view.totals.found;
    std::string words;
    if (view.totals.known && found.count >= 2) {
        // Rounded to four places: 10 over 3 is 33333.33 when scaled, then 33333, and ends as
        // 3.3333.
        const double average = std::round(found.sum / static_cast<double>(found.count) * 1e4) / 1e4;
        words = translate("Sum {sum}, average {average}, {count} numbers",
                          {{"sum", format_number(found.sum)},
                           {"average", format_number(average)},
                           {"count", std::to_string(found.count)}});
    } else {
        const ShownRows shown = view.shown();
        // A filter can make the row on the screen differ from that in the table, so `shown`
        // translates it. Without a filter the cursor may also stand behind the last row, where its
        // own number is taken: column 1, row 4 gives `B5`. If there is no table row either way,
        // the words stay empty.
        const bool spare = !view.row_filter && view.cursor.row >= view.table.row_count();
        if (const auto row = spare ? std::optional(view.cursor.row) : shown.table_row(view.cursor.row))
            words = column_label(view.cursor.column) + std::to_string(*row + 1);
    }
    std::string hint;
    if (view.editable() && view.totals.formula)
        hint = translate("Formula, saved as text");
    else if (view.notice)
        hint = *view.notice;
    return ui::row()
        .id("sheet-status")
        .height(26)
        .rigid()
        .padding(14, 0)
        .gap(10)
        .align(ui::Align::center)
        .text_size(11.5f)
        .colour(theme.text_muted)
        .child(ui::text(std::move(words)).ellipsis().fill_rest())
        .child(ui::text(std::move(hint)).ellipsis().max_width(220));
}

Element body(SheetView& view, SheetCx& cx, MainWindow&, Cx&, float width) {
    view.layout.width = width;
    // Comes before the focus is taken, so `takes_focus` waits until the sheet is drawn.
    if (view.slow_sheet) return loading_sign(cx.theme());
    // Without a window the flag isn't touched and waits for a later drawing. With one it is
    // cleared, so the focus is taken once.
    if (const auto window = cx.window(); window && std::exchange(view.takes_focus, false))
        window->focus(view.grid_focus);
    Element all = ui::column().id("sheet").fill_rest();
    if (view.filter_open) all.add(filter_bar(view, cx));
    // An empty table still gets its grid if it can be edited, so that there are cells to type in.
    if (view.table.row_count() > 0 || view.editable())
        all.add(sheet_grid(view, cx));
    else
        all.add(ui::column().fill_rest().centred().child(
            ui::text({.text = view.fault ? *view.fault : translate("Nothing in here yet"),
                      .align = ui::Align::center})
                .text_size(12.5f)
                .colour(cx.theme().text_muted)));
    if (view.chart) all.add(sheet_chart(view, cx));
    return std::move(all).child(selection_status_strip(view, cx));
}

DocumentReader reader(const ui::Weak<SheetView>& weak) {
    // What the reading needs is copied here, when the load is prepared; the function returned
    // doesn't touch the view until `install`.
    const auto view = weak.lock();
    const bool has_sheets = !view->sheet_names.empty();
    const size_t wanted = has_sheets ? named_sheet(*view) : kNoTableChosen;
    const std::string name = has_sheets ? view->sheet_names[wanted] : std::string();
    return [weak, wanted, name, before = view->table.rows(), format = view->table.format(),
            version = view->version, was_editable = view->editable()](
               const std::string& path, const Cancel& stop) -> Result<ReadDocument> {
        auto read = std::make_shared<SheetDocument>(TRY(load_sheet_document(path, wanted, stop)));
        // Others may have put tables before it.
        const auto place = std::ranges::find(read->table_names, name);
        const auto number = static_cast<size_t>(place - read->table_names.begin());
        // If the wanted table 1 is now 2, the first reading got the wrong one and the file is read
        // again with 2. If the name is gone, the first reading stands.
        if (!name.empty() && place != read->table_names.end() && number != read->selected_table)
            *read = TRY(load_sheet_document(path, number, stop));
        std::shared_ptr<RowsChange> change;
        // The change holds only rows, so a different format needs the whole table. The same goes
        // if it couldn't be edited before or can't be now.
        if (was_editable && !read->read_only_reason && read->format == format)
            change = std::make_shared<RowsChange>(find_change(before, read->rows));
        ReadDocument document;
        document.read_only_reason = read->read_only_reason;
        document.digest = read->digest;
        document.install = [weak, read, change, version] {
            weak.update([&](SheetView& now, SheetCx& cx) {
                // The change was worked out against `before`. If the version has moved on, its row
                // numbers may no longer fit, and the whole table goes in.
                if (change && now.version == version)
                    apply_change_on_disk(now, cx, *change);
                else
                    apply_loaded_table(now, cx, std::move(*read));
            });
        };
        return document;
    };
}

}  // namespace

Element sheet_popover(SheetView& view, SheetCx& cx, std::string_view id, std::vector<Element> rows,
                      ui::Overlay::Corner side) {
    auto close = cx.listen([](SheetView& now, SheetCx& in, auto&) {
        now.open_menu.clear();
        in.notify();
    });
    // Above its button the popover sets its bottom left corner on the button's top left, moved 2
    // up. Else its top right corner meets the one named by `side`, moved 2 down.
    const bool above = side == ui::Overlay::top_left;
    const ui::Overlay place{.of = side,
                            .own = above ? ui::Overlay::bottom_left : ui::Overlay::top_right,
                            .shift = {0, above ? -2.f : 2.f}};
    return ui::menu_popover(id, std::move(rows), cx.theme(), view.menu_scroll, close, place)
        .on_any_key([close](ui::KeyEvent& event) mutable {
            if (event.key != "escape") return;
            event.stop();
            close(event);
        })
        .min_width(220)
        .max_width(220)
        .max_height(420);
}

StudioView open_sheet_view(const std::string& path) {
    auto view = ui::Entity<SheetView>::make();
    view.update([&](SheetView& now, SheetCx& cx) {
        now.filter_input = ui::make_text_input({.placeholder = "Filter, or try price>10"_t});
        now.cell_editor = ui::make_text_input({.many_lines = true});
        now.typing = grid_typing(cx.weak());
        now.filter_changed = cx.subscribe<ui::TextChanged>(
            now.filter_input, [](SheetView& in, SheetCx& now_cx) { refresh_row_filter(in, now_cx); });
        // The callbacks hold the view weakly: it holds the file, which would else keep it alive in
        // turn.
        const ui::Weak<SheetView> weak = cx.weak();
        now.file = DocumentFile::make(
            path, {.load = [weak] { return reader(weak); },
                   .save = [weak]() -> DocumentWriter {
                       // Rows and format are copied when a save begins, and the inner function
                       // writes from these, so edits made meanwhile don't get into it.
                       const auto in = weak.lock();
                       return
                           [rows = in->table.rows(), format = in->table.format()]() -> Result<std::string> {
                               return write_delimited(rows, format);
                           };
                   },
                   .hand = [weak] { return weak.lock()->editing ? Hand::holds : Hand::free; },
                   .settle =
                       [weak] {
                           // An open cell editor holds text that the table hasn't got yet, and
                           // this puts it in. Until then `hand` answers that the view holds.
                           weak.update([](SheetView& in, SheetCx& now_cx) { commit_cell_edit(in, now_cx); });
                       }});
    });
    return studio_view(view, tools, body);
}

}  // namespace zelk::app

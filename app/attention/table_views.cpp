/*
 * Draws the rows of a table as a board with a column of cards for each stage, or as a chart with a
 * bar for each stage. Both split `memory.shown_rows` by stage through rows_in, so filters apply to
 * them as well. That list must be up to date before either is called; tables_tab sees to this with
 * plan_rows_of_table. What has to last from one draw to the next, the lists of the board and the
 * start of the bars' growth, is kept in states of the Cx.
 */
#include <algorithm>
#include <chrono>

#include "app/attention/attention_page.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"

namespace zelk::app {
namespace {

using background::AttentionRow;
using ui::Element, ui::Theme;

// The first cell is the title and the second, if it has text, a line below it. A click moves the
// row on to its next status through step_row.
Element card(const AttentionMemory& memory, Cx& cx, const AttentionRow& row, size_t position) {
    const Theme& theme = cx.theme();
    const std::string id = std::to_string(row.id);
    // A row without cells and one with an empty first cell are both shown as "Untitled".
    const bool named = !row.cells.empty() && !row.cells[0].empty();
    Element body = ui::column()
                       .id("attn-card-" + id)
                       .padding(14, 11)
                       .gap(3)
                       .radius(14)
                       .fill(theme.surface)
                       .hover({.fill = theme.tint_soft})
                       .cursor(ui::Cursor::hand)
                       .on_click(step_row(cx, row))
                       .child(ui::text(named ? row.cells[0] : translate("Untitled"))
                                  .text_size(13, 19)
                                  .colour(theme.text)
                                  .max_lines(3));
    if (row.cells.size() > 1 && !row.cells[1].empty())
        body.add(ui::text(row.cells[1]).text_size(12, 17).colour(theme.text_muted).max_lines(2));
    // The generation is part of the name, so a new generation gives the card a new entrance. The
    // value grows with the position but stops at 8: the first card gets 0.18, and the ninth and
    // those after it 0.356.
    return entering(ui::column().padding(ui::Edges{0, 0, 0, 8}).child(std::move(body)),
                    "attn-card-anim-" + std::to_string(memory.generation) + "-" + id,
                    0.18f + 0.022f * static_cast<float>(std::min<size_t>(position, 8)), 0.2f, 6);
}

// Gives places in `memory.rows`, in the order of `shown_rows`, so cards keep the sorting of the
// table. The places in `shown_rows` must still fit `memory.rows`, as they are not checked here.
std::vector<size_t> rows_in(const AttentionMemory& memory, std::string_view status) {
    std::vector<size_t> rows;
    for (size_t i : memory.shown_rows)
        if (stage_of(memory.rows[i]) == status) rows.push_back(i);
    return rows;
}

// A column's cards, as far as they show.
struct BoardColumn {
    // The places the list was last set up for, kept to tell whether the column has changed.
    std::vector<size_t> rows;
    ui::Rows list = ui::Rows();
};

// The chart's bars grow when it enters, the later ones more slowly.
struct Growth {
    using Clock = std::chrono::steady_clock;
    // The generation that `began` belongs to.
    uint64_t generation = 0;
    Clock::time_point began;

    // Gives the grown part of bar `i`, from 0 to 1. Another frame is asked for only while the bar
    // is still growing, so drawing comes to rest when the last one is done. Without motion the bar
    // is full at once.
    float of_bar(size_t i, Cx& cx) const {
        const std::chrono::duration<float> since = Clock::now() - began;
        // Bar 0 takes 0.26 seconds and bar 2 takes 0.26 + 2 × 0.045 = 0.35.
        const float done = since.count() / (0.26f + 0.045f * static_cast<float>(i));
        if (!cx.motion() || done >= 1) return 1;
        cx.next_frame();
        return ui::ease_out_quint(done);
    }
};

}  // namespace

Element table_board(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    auto& memory = window.memory.of<AttentionMemory>();
    Element board = ui::row().id("attn-board").fill_rest().gap(18);
    for (size_t place : {1, 0, 2}) {  // what is to do stands first here
        const Stage& stage = all_stages()[place];
        // The status is part of the key, so the columns have separate lists.
        auto& column = cx.state<BoardColumn>("attn-board/" + std::string(stage.status));
        std::vector<size_t> rows = rows_in(memory, stage.status);
        // The list is reset only when its rows differ from the last draw; resetting at each draw
        // would throw away what it keeps in between.
        if (rows != column.rows || column.list.count() != rows.size()) {
            column.rows = std::move(rows);
            column.list.reset(column.rows.size());
        }
        Element cards =
            ui::rows(column.list, [&memory, cx, shown = column.rows](size_t i) mutable {
                // The places are a copy from the time of drawing, while `memory` is read when the
                // card is built. If the rows have become fewer by then, an empty row stands in for
                // a read past the end.
                return shown[i] < memory.rows.size() ? card(memory, cx, memory.rows[shown[i]], i) : ui::row();
            }).id("attn-cards", stage.status);
        board.add(ui::column()
                      .id("attn-board/" + std::string(stage.status))
                      .fill_rest()
                      .min_width(180)
                      .gap(8)
                      .child(ui::row()
                                 .gap(6)
                                 .rigid()
                                 .padding(4, 0)
                                 .align(ui::Align::center)
                                 .child(ui::text(translate(stage.label))
                                            .text_size(12.5f, 18)
                                            .weight(ui::Weight::medium)
                                            .colour(theme.text_muted))
                                 .child(ui::text(std::to_string(column.rows.size()))
                                            .text_size(12, 17)
                                            .colour(theme.text_faint)))
                      .child(std::move(cards).fill_rest()));
    }
    return board;
}

Element table_chart(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<AttentionMemory>();
    // At least 1, so that a table without shown rows gives bars of width 0 and not a division by
    // zero.
    const float total = static_cast<float>(std::max<size_t>(memory.shown_rows.size(), 1));
    Element chart = ui::column().id("attn-chart").fill_rest().gap(16).padding(ui::Edges{0, 8, 0, 0});
    auto& growth = cx.state<Growth>("attn-bars");
    // A new generation starts the growth again; otherwise the start time stays as it was from draw
    // to draw.
    if (growth.generation != memory.generation) growth = {memory.generation, Growth::Clock::now()};
    for (size_t i = 0; i < all_stages().size(); ++i) {
        const Stage& stage = all_stages()[i];
        const size_t count = rows_in(memory, stage.status).size();
        // The part of the shown rows that are in this stage, times the growth. With 3 of 12 rows
        // the full bar is 0.25, or 25 percent wide, and 12.5 percent when half grown.
        const float share = growth.of_bar(i, cx) * static_cast<float>(count) / total;
        chart.add(
            ui::column()
                .gap(6)
                .rigid()
                .child(
                    ui::row()
                        .justify(ui::Justify::between)
                        .align(ui::Align::center)
                        .child(ui::text(translate(stage.label)).text_size(13, 19).colour(theme.text))
                        .child(ui::text(std::to_string(count)).text_size(12.5f, 18).colour(theme.text_muted)))
                .child(ui::row()
                           .height(10)
                           .radius(ui::kRound)
                           .fill(theme.surface)
                           .clip()
                           .child(ui::row()
                                      .width(ui::percent(100 * share))
                                      .height(ui::percent(100))
                                      .radius(ui::kRound)
                                      .fill(theme.text.faded(0.7f)))));
    }
    return chart;
}

}  // namespace zelk::app

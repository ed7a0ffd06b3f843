/*
 * Times the table code on data alone first (reading, writing, editing, filtering, sorting,
 * formulas), then in a whole window (opening, scrolling, typing). The large text and the table
 * read from it are built once, at first use, and shared by the benchmarks, so the one that edits
 * works on its own copy. The window benchmarks go through Shown, which writes the same text to a
 * file, opens it and waits until the grid is there. Setup stands before each loop or in a paused
 * stretch where it should not count.
 */
#include <benchmark/benchmark.h>

#include "app/studio/documents.h"
#include "app/studio/tables/row_order.h"
#include "app/studio/tables/sheet_table.h"
#include "app/window/bench_window.h"
#include "base/files/file.h"

namespace zelk::app {
namespace {

// 24 MiB in half a million rows.
const SharedText& large_file() {
    static const SharedText text = [] {
        static constexpr std::string_view kRegions[] = {"north", "south", "east", "west"};
        std::string rows = "id,name,region,price,count,note\n";
        // A fixed start gives the same file in every run, so timings can be compared.
        uint32_t random = 1;
        // Starts at 1 because the header is the first row: the header and these rows make
        // kMostRows together.
        for (size_t i = 1; i < kMostRows; ++i) {
            // Wraps at 32 bits, which is well defined for unsigned numbers. The first value is
            // 1015568748, which makes the row "1,item 247941,north,67065.50,88,as it came". The
            // shift by 30 leaves two bits, 0 to 3, so it fits the four regions.
            random = random * 1664525 + 1013904223;
            rows += std::to_string(i) + ",item " + std::to_string(random >> 12) + "," +
                    std::string(kRegions[random >> 30]) + "," + std::to_string((random >> 8) % 100'000) +
                    ".50," + std::to_string(random % 97) + ",as it came\n";
        }
        return std::make_shared<const std::string>(std::move(rows));
    }();
    return text;
}

const SheetTable& large_table() {
    static const SheetTable table = [] {
        DelimitedText read = parse_delimited(large_file(), ',');
        return SheetTable(std::move(read.rows), read.format);
    }();
    return table;
}
// The last member takes what evaluate_formulas() returns; the generated file has no formulas, so
// there is nothing to pass.
SheetSnapshot snapshot(const SheetTable& table) { return {table.rows(), table.column_count(), nullptr}; }

void read_large_table(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(parse_delimited(large_file(), ',').rows.size());
    // Bytes over all iterations, from which the library reports a rate as well as a time.
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * large_file()->size()));
}
BENCHMARK(read_large_table)->Unit(benchmark::kMillisecond);

void write_large_table(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(write_delimited(large_table().rows(), {}).size());
}
BENCHMARK(write_large_table)->Unit(benchmark::kMillisecond);

// While a save holds the rows as they were.
void edit_large_table(benchmark::State& state) {
    // A copy, so that the edits don't reach the table that the other benchmarks share.
    SheetTable table = large_table();
    size_t row = 0;
    for (auto _ : state) {
        // Held until the end of the iteration, so each edit meets rows that someone else still
        // has.
        const SheetRows saved = table.rows();
        // The stride sets successive edits far apart (rows 7919, 15838 and so on), and the
        // remainder keeps them inside the table.
        row = (row + 7919) % kMostRows;
        table.apply_cell_edits({{row, 3, std::to_string(row)}});
        benchmark::DoNotOptimize(saved.size());
    }
}
BENCHMARK(edit_large_table)->Unit(benchmark::kMillisecond);

void filter_large_table(benchmark::State& state) {
    const SheetSnapshot sheet = snapshot(large_table());
    for (auto _ : state)
        benchmark::DoNotOptimize(
            filter_and_sort_rows(sheet, {.header_row = true, .filter = "price>50000 north"}, Cancel::never())
                ->size());
}
// Real time counts what the caller waits for, including work that is done on other threads.
BENCHMARK(filter_large_table)->Unit(benchmark::kMillisecond)->UseRealTime();

void sort_large_table(benchmark::State& state) {
    const SheetSnapshot sheet = snapshot(large_table());
    const RowQuery query{.header_row = true,
                         .filter = {},
                         .sort_column = static_cast<size_t>(state.range(0)),
                         .direction = SortDirection::ascending};
    for (auto _ : state) benchmark::DoNotOptimize(sort_rows(sheet, query, Cancel::never())->size());
}
// Column 1 holds names and column 3 prices, so both text and numbers are sorted.
BENCHMARK(sort_large_table)->ArgName("column")->Arg(1)->Arg(3)->Unit(benchmark::kMillisecond)->UseRealTime();

void work_out_running_totals(benchmark::State& state) {
    std::string text;
    // Row 3 is "3.25,=SUM(A$1:A3)": each sum covers all rows down to its own. Adding every range
    // from its start would read about 5 billion cells for the 100,000 rows.
    for (int i = 1; i <= 100'000; ++i)
        text += std::to_string(i % 1000) + ".25,=SUM(A$1:A" + std::to_string(i) + ")\n";
    const SheetRows rows = parse_delimited(std::make_shared<const std::string>(text), ',').rows;
    for (auto _ : state) benchmark::DoNotOptimize(evaluate_formulas(rows, 500, 540, Cancel::never()));
}
BENCHMARK(work_out_running_totals)->Unit(benchmark::kMillisecond);

// The whole window, with the table as a tab beside the conversation.
struct Shown : DrawnWindow {
    Shown() {
        home.write("large.csv", *large_file());
        window->resize(1440, 900);
    }
    void open() {
        main.update([&](MainWindow& in, Cx& cx) { open_studio_document(in, cx, home / "large.csv"); });
        // The document may still be loading when the update returns, so opening counts as done
        // when the grid can be found.
        window->wait_for([&] { return window->find("sheet-grid") != nullptr; });
    }
};

void open_large_table(benchmark::State& state) {
    Shown shown;
    for (auto _ : state) {
        shown.open();
        // Closing isn't timed, but it has to happen: otherwise the next round would find the
        // document already open.
        state.PauseTiming();
        shown.update(
            [&](MainWindow& in, Cx& cx) { close_studio_document(in, cx, shown.home / "large.csv"); });
        state.ResumeTiming();
    }
}
BENCHMARK(open_large_table)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(10);

void scroll_large_table(benchmark::State& state) {
    Shown shown;
    shown.open();
    // Lets what follows the opening settle before the grid is measured and the loop starts.
    shown.window->pass_time(std::chrono::seconds(1));
    const ui::Box grid = *shown.window->box_of("sheet-grid");
    for (auto _ : state) shown.window->wheel({grid.x + 50, grid.y + 90}, {0, -3});
}
BENCHMARK(scroll_large_table)->Unit(benchmark::kMillisecond)->Iterations(300);

void type_into_large_table(benchmark::State& state) {
    Shown shown;
    shown.open();
    shown.window->pass_time(std::chrono::seconds(1));
    const ui::Box grid = *shown.window->box_of("sheet-grid");
    // A click inside the grid, so that the keys which follow go to a cell.
    shown.window->press({grid.x + 90, grid.y + 90});
    shown.window->release({grid.x + 90, grid.y + 90});
    for (auto _ : state) {  // a letter, and the next cell
        shown.window->key("x");
        shown.window->key("enter");
    }
}
BENCHMARK(type_into_large_table)->Unit(benchmark::kMillisecond)->Iterations(200);

}  // namespace
}  // namespace zelk::app

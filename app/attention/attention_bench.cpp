/*
 * Times the attention page with 10,000 tasks and 10,000 table rows, and the tool that agents call.
 * The page is opened and scrolled in a window over a filled database; the argument picks the list
 * of tasks or the table. The tool runs on a store of its own, without a window.
 */
#include <benchmark/benchmark.h>

#include "app/attention/attention_page.h"
#include "app/state/backstage.h"
#include "app/window/bench_window.h"
#include "background/attention/attention_tool.h"
#include "background/store/schema.h"

namespace zelk::app {
namespace {

constexpr size_t kRecords = 10'000;

// A window of somebody with 10,000 tasks, and a table of 10,000 rows that is filtered and sorted.
struct BusyPerson : OpenedWindow {
    // The factor 7919 shuffles the names: row 1 gets 7919, row 2 gets 15838 % 10007 = 5831. As
    // 10007 is prime, no number comes twice, so the sort has real work to do.
    BusyPerson() {
        (void)background::open_app_database(home / ".zelk")->run(R"(
            WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<10000)
            INSERT INTO attention_tasks(title, priority, tags, updated_ms)
                SELECT 'Look at number ' || i, CASE i%3 WHEN 0 THEN 'high' ELSE 'low' END, 'home', i FROM n;
            INSERT INTO attention_databases(name) VALUES('Plan');
            WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<10000)
            INSERT INTO attention_rows(db_id, cells_json, status)
                SELECT 1, json_array('Apples ' || (i*7919%10007), 'Ann', 'ripe'), 'todo' FROM n;)");
        // Each row has "Apples" in its first cell, so the filter tests them all and drops none.
        memory().query = {.filters = {{.value = "apples"}}, .sort_column = 0};
    }
    AttentionMemory& memory() { return main.cell().value.memory.of<AttentionMemory>(); }
    // From the click to the frame that shows all of it.
    void open(AttentionMemory::Tab tab) {
        memory().tab = tab;
        main.update([](MainWindow& in, Cx& cx) { open_attention_page(in, cx); });
        // One reading brings both lists, so both are awaited whichever tab is open.
        window->wait_for(
            [&] { return memory().tasks.size() == kRecords && memory().rows.size() == kRecords; });
        window->pass_time(kFrame);
    }
};

constexpr AttentionMemory::Tab kTabs[] = {AttentionMemory::Tab::now, AttentionMemory::Tab::tables};

void attention_opens(benchmark::State& state) {
    BusyPerson person;
    for (auto _ : state) {
        person.open(kTabs[state.range(0)]);
        state.PauseTiming();
        // With the old lists left in place, the wait in the next round would be over at once. The
        // clean-up itself isn't timed.
        person.memory().tasks.clear();
        person.memory().rows.clear();
        person.memory().stale = true;
        state.ResumeTiming();
    }
}
BENCHMARK(attention_opens)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(20);

void attention_scrolls(benchmark::State& state) {
    BusyPerson person;
    person.open(kTabs[state.range(0)]);
    // Lets the entrance, which takes 0.19 seconds, run out, so that only scrolling is measured.
    person.window->pass_time(std::chrono::seconds(1));
    const auto list = person.window->box_of(state.range(0) == 0 ? "attn-tasks-scroll" : "attn-table-scroll");
    if (!list) return state.SkipWithError("nothing to scroll");
    for (auto _ : state) {
        person.window->wheel({list->x + list->width / 2, list->y + list->height / 2}, {0, -3});
        person.window->pass_time(kFrame);
    }
}
BENCHMARK(attention_scrolls)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->Iterations(100);

// An agent's call, and beside it the write alone that it makes.
void attention_tool_call(benchmark::State& state) {
    test::TempFolder home;
    background::Attention attention(home.path());
    const int64_t id = attention.add_task({.title = "Look", .status = {}, .priority = {}})->id;
    // The call names id 1, the first task of a fresh database, so both variants change the same
    // record.
    const auto call = json::Document::parse(R"({"action":"update_task","id":1,"notes":"again"})");
    for (auto _ : state) {
        if (state.range(0) == 0)
            (void)attention.change_task(id, {.notes = "again"});
        else
            benchmark::DoNotOptimize(background::run_attention_action(attention, call->root()));
    }
}
BENCHMARK(attention_tool_call)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond)->UseRealTime();

}  // namespace
}  // namespace zelk::app

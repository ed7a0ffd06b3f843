/*
 * Times the listing of a home with many old session folders, and the conversion of one long
 * session. Both write their folders before the timed loop and end with an error when the result
 * isn't the expected one, so a fast failure can't pass for a good time. Converting uses up its
 * input, so that loop puts the old folder back while the clock stands still.
 */
#include <benchmark/benchmark.h>

#include <filesystem>

#include "engine/sessions/legacy/convert.h"
#include "engine/sessions/list/pages.h"
#include "tests/old_sessions.h"

namespace zelk::sessions {
namespace {

// 1,000 folders of earlier versions, which the catalog knows.
void ListManyOldSessions(benchmark::State& state) {
    const test::TempFolder home;
    const std::vector<Turn> turns(3, Turn{.user = {.text = "do it"}, .assistant = {.text = "done"}});
    for (int i = 0; i < 1000; ++i)
        test::write_old_session(home, "old" + std::to_string(i), test::OldLayout::events, turns);
    // This first list runs outside the loop, so the loop times lists of folders that were already
    // met once.
    SessionStore store(home.path());
    (void)list_all_sessions(store, {});
    for (auto _ : state)
        if (list_all_sessions(store, {})->size() != 1000) state.SkipWithError("not listed");
}
BENCHMARK(ListManyOldSessions)->Unit(benchmark::kMillisecond)->Iterations(50);

// 10,000 turns, 100 MB.
void ConvertLongOldSession(benchmark::State& state) {
    test::TempFolder home;
    Turn turn{.user = {.text = "do it"}, .assistant = {.text = std::string(3000, 'a')}};
    ToolResult result{.call_id = "call", .tool_name = "read_file", .output = std::string(7000, 'x')};
    turn.execution.tool_steps.push_back({{.tool_calls = {{.id = "call", .name = "read_file"}}}, {result}});
    test::write_old_session(home, "long", test::OldLayout::events, std::vector<Turn>(10'000, turn));
    for (auto _ : state) {
        state.PauseTiming();
        // Without this the session would be in the new store already from the round before, and
        // nothing would be converted.
        std::filesystem::remove_all(home / "sessions/v2");
        std::filesystem::remove_all(home / "sessions/keep");
        std::filesystem::copy(home / "sessions/long", home / "sessions/keep",
                              std::filesystem::copy_options::recursive);
        SessionStore store(home.path());
        state.ResumeTiming();
        auto converted = convert_previous_layout_session(
            store, "long", [](std::string_view) { return true; }, Deadline::in_ms(0));
        if (!converted || converted->turns != 10'000) state.SkipWithError("not converted");
        state.PauseTiming();
        // The old folder is gone after a conversion that left nothing out, so its name is free for
        // the copy.
        std::filesystem::rename(home / "sessions/keep", home / "sessions/long");
        state.ResumeTiming();
    }
}
BENCHMARK(ConvertLongOldSession)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::sessions

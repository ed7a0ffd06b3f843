#include <benchmark/benchmark.h>

#include "app/state/project_list.h"
#include "app/state/test_window.h"
#include "app/state/threads.h"
#include "engine/sessions/open_session.h"

namespace zelk::app {
namespace {

// A stored conversation, each turn with a call, from the click until all of it is there.
void window_opens_thread(benchmark::State& state) {
    TestWindow window;
    std::string id;
    {
        auto session = *sessions::OpenSession::create_or_open(
            {.workspace = window.home / "work", .host = conversation::Surface::acp});
        for (int i = 0; i < state.range(0); ++i) {
            conversation::Turn turn{.user = {.text = "question " + std::to_string(i)},
                                    .assistant = {.text = "An answer."}};
            conversation::ToolCall call{.id = "call" + std::to_string(i), .name = "read_file"};
            conversation::ToolResult result{
                .call_id = call.id, .tool_name = call.name, .output = std::string(2000, 'x')};
            turn.execution.tool_steps.push_back({{.tool_calls = {call}}, {std::move(result)}});
            if (!session->begin_turn(turn.user, false) || !session->end_turn(turn))
                return state.SkipWithError("the session can't be written");
        }
        id = session->id();
        (void)session->close();
    }
    window.open();
    window.until([&] { return window.until_ready() && find_sidebar_thread(*window.app, id); });
    for (auto _ : state) {
        select_thread(*window.app, id);
        window.until([&] { return current_thread(*window.app) && window.shown().loaded; });
        state.PauseTiming();
        open_new_task(*window.app);
        close_thread(*window.app, id);
        window.app->backstage->engines.wait_for_endings(Cancel::never());
        window.until_ready();  // a person looks for a moment before the next click
        state.ResumeTiming();
    }
    window.close();
}
BENCHMARK(window_opens_thread)
    ->Arg(20)
    ->Arg(2000)
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
}  // namespace zelk::app

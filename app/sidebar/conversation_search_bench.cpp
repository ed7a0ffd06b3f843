/*
 * Measures a search through many long logs in a temporary home folder. The words occur in none of
 * them, so no log can be left early at a hit. The logs are written before the timed loop, and a
 * hit is reported as an error.
 */
#include <benchmark/benchmark.h>

#include "app/sidebar/conversation_search.h"
#include "tests/session_log.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

// 1,000 conversations with 100 MB of logs, nearly all of it what tools printed.
struct ManyConversations {
    ManyConversations() {
        std::vector<sessions::Record> records = {
            sessions::SessionCreated{.id = "a", .workspace = "/project"}};
        // Each log holds 20 tool results of 4,600 letters, 92 kB, which makes 92 MB over 1,000
        // sessions.
        for (int i = 0; i < 20; ++i)
            records.insert(records.end(),
                           {test::item_of("user", UserContent{.text = "Please mend the fence."}),
                            sessions::Item{"tool_result", '"' + std::string(4600, 'x') + '"', {}, 1},
                            test::item_of("assistant", AssistantMessage{.text = "It stands again."})});
        const std::string log = test::log_of(records);
        for (int i = 0; i < 1000; ++i) {
            ids.push_back("session-" + std::to_string(i));
            home.write("sessions/v2/" + ids.back() + "/log.jsonl", log);
        }
    }
    const test::TempFolder home;
    // Members are built in the order they are declared, so home must stay above this one, which
    // takes its path.
    const test::TempEnvironment state{"ZELK_HOME", home.path().c_str()};
    std::vector<std::string> ids;
};

void window_searches_conversations(benchmark::State& state) {
    const ManyConversations all;
    for (auto _ : state)
        if (!search_conversations(all.ids, "nobody said this", Cancel::never()).empty())
            state.SkipWithError("found");
}
BENCHMARK(window_searches_conversations)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::app

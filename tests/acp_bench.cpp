#include <benchmark/benchmark.h>

#include <cstdlib>

#include "engine/sessions/open_session.h"
#include "tests/acp_client.h"
#include "tests/program.h"

namespace zelk {
namespace {

constexpr std::string_view kInitialize = R"({"protocolVersion":1})";

void settle(const test::Program& zelk) {
    zelk.home.write(".zelk/settings.json",
                    R"({"provider":"local","models":{"local":"tiny"},"providers":{"local":{)"
                    R"("protocol":"openai-chat-completions","auth":{"type":"none"},)"
                    R"("base_url":"http://127.0.0.1:9/v1"}}})");
}

// From the start of the process until a prompt could be sent.
void acp_ready(benchmark::State& state) {
    test::Program zelk;
    settle(zelk);
    for (auto _ : state) {
        test::AcpClient client(zelk.command({"acp"}));
        benchmark::DoNotOptimize(client.open_session());
    }
}
BENCHMARK(acp_ready)->Unit(benchmark::kMillisecond)->UseRealTime();

// A long conversation, each turn with a call, until the client has all of it.
void acp_load(benchmark::State& state) {
    test::Program zelk;
    settle(zelk);
    test::TempEnvironment home("ZELK_HOME", (zelk.home / ".zelk").c_str());
    auto store =
        *sessions::OpenSession::create_or_open({.workspace = zelk.home.path(), .host = Surface::acp});
    for (int i = 0; i < state.range(0); ++i) {
        Turn turn{.user = {.text = "question " + std::to_string(i)}, .assistant = {.text = "An answer."}};
        ToolCall call{.id = "call" + std::to_string(i), .name = "read_file"};
        ToolResult result{.call_id = call.id, .tool_name = call.name, .output = std::string(2000, 'x')};
        turn.execution.tool_steps.push_back({{.tool_calls = {call}}, {std::move(result)}});
        if (!store->begin_turn(turn.user, false) || !store->end_turn(turn))
            return state.SkipWithError("the session can't be written");
    }
    (void)store->close();
    const std::string which = R"({"sessionId":")" + store->id() + R"(","mcpServers":[]})";
    for (auto _ : state) {
        state.PauseTiming();
        test::AcpClient client(zelk.command({"acp"}));
        (void)client.result("initialize", kInitialize);
        state.ResumeTiming();
        benchmark::DoNotOptimize(client.result("session/load", which));
    }
}
BENCHMARK(acp_load)->Arg(10000)->Iterations(3)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zelk

#include <benchmark/benchmark.h>

#include <cstdlib>

#include "tests/acp_client.h"
#include "tests/prepared_home.h"
#include "tests/program.h"

namespace zelk {
namespace {

constexpr std::string_view kNoModel = "http://127.0.0.1:9/v1";
constexpr std::string_view kInitialize = R"({"protocolVersion":1})";

// From the start of the process until a prompt could be sent.
void acp_ready(benchmark::State& state) {
    test::Program zelk;
    test::use_model(zelk.home, kNoModel);
    for (auto _ : state) {
        test::AcpClient client(zelk.command({"acp"}));
        benchmark::DoNotOptimize(client.open_session());
    }
}
BENCHMARK(acp_ready)->Unit(benchmark::kMillisecond)->UseRealTime();

// Another session, as the client names ten MCP servers or none.
void acp_new_session(benchmark::State& state) {
    test::Program zelk;
    test::use_model(zelk.home, kNoModel);
    std::string servers;
    for (int64_t i = 0; i < state.range(0); ++i)
        servers += (i ? "," : "") + (R"({"name":"s)" + std::to_string(i)) +
                   R"(","command":"/bin/cat","args":[],"env":[]})";
    test::AcpClient client(zelk.command({"acp"}));
    (void)client.open_session();
    for (auto _ : state)
        benchmark::DoNotOptimize(client.result("session/new", R"({"mcpServers":[)" + servers + "]}"));
}
BENCHMARK(acp_new_session)->Arg(0)->Arg(10)->Unit(benchmark::kMillisecond)->UseRealTime();

// A command that asks nobody, and one that another process answers.
void acp_command(benchmark::State& state) {
    test::Program zelk;
    test::use_model(zelk.home, kNoModel);
    test::AcpClient client(zelk.command({"acp"}));
    const std::string prompt = R"({"sessionId":")" + client.open_session() +
                               R"(","prompt":[{"type":"text","text":")" +
                               (state.range(0) ? "/version" : "/help") + R"("}]})";
    for (auto _ : state) benchmark::DoNotOptimize(client.result("session/prompt", prompt));
}
BENCHMARK(acp_command)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();

// A long conversation, each turn with a call, until the client has all of it.
void acp_load(benchmark::State& state) {
    test::Program zelk;
    test::use_model(zelk.home, kNoModel);
    test::TempEnvironment home("ZELK_HOME", (zelk.home / ".zelk").c_str());
    const std::string id = test::write_long_session(zelk.home.path(), Surface::acp, state.range(0));
    const std::string which = R"({"sessionId":")" + id + R"(","mcpServers":[]})";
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

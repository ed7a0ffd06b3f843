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

#include <benchmark/benchmark.h>
#include <signal.h>

#include "base/sync/deadline.h"
#include "tests/acp_client.h"
#include "tests/prepared_home.h"
#include "tests/process_memory.h"
#include "tests/program.h"
#include "tests/terminal/terminal.h"

namespace zelk {
namespace {

// What programs take that wait for somebody: how often each wakes up in twenty seconds, and its memory.
void everybody_rests(benchmark::State& state) {
    test::Program zelk;
    test::use_model(zelk.home, "http://127.0.0.1:9/v1");
    test::plan_tide(zelk.home, wall_ms() + 86'400'000);
    test::Terminal one(zelk.command({}), {}), eight(zelk.command({"--instances", "8"}), {});
    if (!one.shows(" · tiny") || !eight.shows(" · tiny")) return state.SkipWithError("no terminal");
    test::AcpClient editor(zelk.command({"acp"}));
    (void)editor.open_session();
    auto tides = Child::start(zelk.command({"tides", "serve"}));
    auto phone = Child::start(zelk.command({"remote-serve", "--port", "0"}));
    const std::pair<const char*, pid_t> all[]{{"terminal", one.pid()},
                                              {"eight_agents", eight.pid()},
                                              {"editor", editor.process().pid()},
                                              {"tides", tides->pid()},
                                              {"phone", phone->pid()}};
    auto wait = [](int64_t ms) { Cancel::never().wait(Deadline::in_ms(ms)); };
    wait(3'000);
    for (auto _ : state) {
        std::vector<int64_t> before;
        for (const auto& [name, process] : all) before.push_back(test::wakeups(process));
        wait(20'000);
        for (size_t i = 0; i < std::size(all); ++i) {
            const auto& [name, process] = all[i];
            state.counters[std::string(name) + "_wakes"] =
                static_cast<double>(test::wakeups(process) - before[i]);
            state.counters[std::string(name) + "_MiB"] = test::memory_mib("VmRSS", process);
        }
    }
    for (auto* service : {&tides, &phone}) {
        ::kill((*service)->pid(), SIGTERM);
        (void)(*service)->wait(Deadline::in_ms(10'000));
    }
}
BENCHMARK(everybody_rests)->Unit(benchmark::kSecond)->UseRealTime()->Iterations(1);

}  // namespace
}  // namespace zelk

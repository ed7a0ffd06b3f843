/*
 * Times the shell tool against starting bash directly, and takes its memory and speed with huge
 * output and its delay with typed keys. Calls go through run_tool to a tool made from a workshop,
 * with or without a terminal. Those that print a gibibyte and those in a terminal also pass a
 * saved session in which a turn has begun.
 */
#include <benchmark/benchmark.h>

#include <thread>

#include "base/process/child.h"
#include "engine/terminal/session/live_terminal.h"
#include "engine/tools/shell/jobs.h"
#include "engine/tools/shell/shell_tool.h"
#include "tests/process_memory.h"
#include "tests/run_tool.h"
#include "tests/temp_folder.h"

namespace zelk {
namespace {

// What a call adds to its command: one that does nothing, by the tool and started directly.
void by_the_tool(benchmark::State& state, const char* arguments) {
    tools::Tool tool = tools::shell_tool(tools::make_workshop({}));
    test::run_tool(tool, "/", arguments);  // the login shell is looked at once
    for (auto _ : state)
        if (test::run_tool(tool, "/", arguments).result.failed) state.SkipWithError("it failed");
}
// The work is done by child processes, which the CPU time of this thread leaves out, so all of
// these are timed by the clock on the wall.
BENCHMARK_CAPTURE(by_the_tool, clean, R"({"action":"run","command":":","profile":"clean"})")
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(by_the_tool, user, R"({"action":"run","command":":"})")
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();

void directly(benchmark::State& state) {
    for (auto _ : state)
        if (!run({.argv = {"/bin/bash", "--noprofile", "--norc", "-c", ":"}}, {})->end.ok())
            state.SkipWithError("it failed");
}
BENCHMARK(directly)->Unit(benchmark::kMicrosecond)->UseRealTime();

void print_a_gibibyte(benchmark::State& state) {
    test::TempFolder folder;
    test::TempEnvironment home("ZELK_HOME", folder.path().c_str());
    auto session = sessions::OpenSession::create_or_open({.workspace = "/"}).value();
    if (!session->begin_turn({.text = "go"}, false)) state.SkipWithError("no session");
    tools::Tool tool = tools::shell_tool(tools::make_workshop({}));
    const char* arguments = R"({"action":"run","command":"head -c 1G /dev/zero","profile":"clean"})";
    for (auto _ : state) {
        const test::MoreMemory taken;
        auto output = test::run_tool(tool, "/", arguments, session.get());
        if (output.result.failed) state.SkipWithError(output.result.output.substr(0, 300).c_str());
        state.counters["MiB"] = taken.mib();
    }
}
BENCHMARK(print_a_gibibyte)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

// Commands in a terminal, of a session that is saved.
struct InATerminal {
    InATerminal() {
        workshop.terminals = true;
        tool = tools::shell_tool(workshop);
        (void)session->begin_turn({.text = "go"}, false);
    }
    // The order of these members matters: ZELK_HOME must point into the folder before the session
    // is opened, and destruction runs backwards, so the tool and the session go while the folder
    // still exists.
    test::TempFolder folder;
    test::TempEnvironment home{"ZELK_HOME", folder.path().c_str()};
    std::unique_ptr<sessions::OpenSession> session =
        sessions::OpenSession::create_or_open({.workspace = "/"}).value();
    tools::Workshop workshop = tools::make_workshop({});
    tools::Tool tool;
};

// To compare with by_the_tool/user, which has none.
void in_a_terminal(benchmark::State& state) {
    InATerminal there;
    for (auto _ : state) {
        auto output = test::run_tool(there.tool, "/", R"({"action":"run","tty":true,"command":":"})",
                                     there.session.get());
        if (output.result.failed) state.SkipWithError(output.result.output.substr(0, 300).c_str());
    }
}
BENCHMARK(in_a_terminal)->Unit(benchmark::kMicrosecond)->UseRealTime();

void print_a_gibibyte_there(benchmark::State& state) {
    InATerminal there;
    // Raw mode keeps the terminal from turning each newline into two characters, which would add a
    // byte to every 33 that yes writes. The wait of 600000 ms, ten minutes, leaves one call the
    // time to see the command through.
    const char* arguments = R"({"action":"run","tty":true,"yield_time_ms":600000,"profile":"clean",)"
                            R"("command":"stty raw; yes 0123456789abcdef0123456789abcdef | head -c 1G"})";
    for (auto _ : state) {
        const test::MoreMemory taken;
        auto output = test::run_tool(there.tool, "/", arguments, there.session.get());
        if (output.result.failed) state.SkipWithError(output.result.output.substr(0, 300).c_str());
        state.counters["MiB"] = taken.mib();
    }
    // 1 << 30 is 1073741824, the bytes that head lets through in one run. The count is for all
    // runs together, so it holds because Iterations(1) allows just one.
    state.SetBytesProcessed(1 << 30);
}
BENCHMARK(print_a_gibibyte_there)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

// From a typed key to the screen that shows what it did.
void echo_a_key(benchmark::State& state) {
    InATerminal there;
    // It prints nothing by itself: a call would wait for that for half a minute.
    auto begun =
        test::run_tool(there.tool, "/",
                       R"({"action":"run","tty":true,"command":"cat","profile":"clean","yield_time_ms":100})",
                       there.session.get());
    // The command still runs when the call returns, so the answer names its job: 28 characters
    // from "shell-" on, 6 of them the prefix.
    const size_t at = begun.result.output.find("shell-");
    const auto job = there.workshop.jobs->find(std::string_view(begun.result.output).substr(at, 28));
    if (!job) return state.SkipWithError("no terminal");
    uint64_t printed = job->printed();
    // The terminal itself echoes the x, as cat gets nothing before the line ends. A round is over
    // when the count of what was printed has moved.
    for (auto _ : state) {
        (void)job->terminal()->type("x", Deadline::in_ms(1000), Cancel::never());
        while (job->printed() == printed) std::this_thread::yield();
        printed = job->printed();
        // A return ends the line, so that it doesn't outgrow what a terminal in line mode takes,
        // 4096 bytes on Linux.
        if (printed % 64 == 0) (void)job->terminal()->type("\r", Deadline::in_ms(1000), Cancel::never());
    }
    job->stop(true);
}
BENCHMARK(echo_a_key)->Unit(benchmark::kMicrosecond)->UseRealTime();

}  // namespace
}  // namespace zelk

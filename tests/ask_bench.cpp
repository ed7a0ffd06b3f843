/*
 * Times whole runs of the program against a model server in this process, and reports beside the
 * wall time how long the first request took to arrive and a figure for memory. Each benchmark
 * passes one answer and, where it needs a fuller home, a function that fills it before the loop
 * starts. The server gives that answer to a request without tool results and "Done." to one that
 * brings them, so a run whose answer has calls needs a second request to end.
 */
#include <benchmark/benchmark.h>

#include "tests/installed_mod.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/process_memory.h"
#include "tests/program.h"

namespace zelk {
namespace {

using Clock = std::chrono::steady_clock;

// `zelk ask` with a declared connection, as a person waits for it: until the model has the request, and until
// the answer is there.
void ask(benchmark::State& state, const test::ModelAnswer& answer, void (*prepare)(const test::Program&) = {},
         const char* prompt = "hello") {
    // Written by the server's callback while run() blocks the loop, so it has to be atomic.
    std::atomic<Clock::time_point> asked;
    test::ModelServer model([&](const test::ModelRequest& request) {
        // Returning before the clock is read keeps `asked` at the run's first request.
        if (!request.results.empty()) return test::ModelAnswer{.text = "Done."};
        asked = Clock::now();
        return answer;
    });
    test::Program zelk;
    test::use_model(zelk.home, model.url("/v1"), R"("experimental":{"mods":true},)");
    if (prepare) prepare(zelk);
    Command command = zelk.command({"ask", prompt});
    command.out = Command::Stream::null;
    double first = 0;
    for (auto _ : state) {
        auto start = Clock::now();
        if (!run(command, {})->end.ok()) state.SkipWithError("it failed");
        first += std::chrono::duration<double, std::milli>(asked.load() - start).count();
    }
    // The mean of the runs: 10, 12, 11 and 11 ms add up to 44, and 44 / 4 gives 11.
    state.counters["request_ms"] = first / static_cast<double>(state.iterations());
    // Stands after the loop, so what it costs isn't in the measured time.
    state.counters["peak_MiB"] = test::most_mib_of(command);
}

void write_sessions(const test::Program& zelk) {
    test::write_many_sessions(zelk.home / ".zelk", 10'000);
    (void)zelk.run({"sessions", "--all"});  // now the index knows them
}

// 50 skills of the person's, and 5 mods with one more each.
void write_skills(const test::Program& zelk) {
    auto write = [&](const std::string& folder, const std::string& name) {
        zelk.home.write(folder + "/skills/" + name + "/SKILL.md",
                        "---\nname: " + name + "\ndescription: Reviews a change\n---\nLook at it.\n");
    };
    for (int i = 0; i < 50; ++i) write(".zelk", "skill-" + std::to_string(i));
    for (int i = 0; i < 5; ++i) {
        const std::string name = "mod-" + std::to_string(i);
        // The folder that install_mod gives back must be relative to the home, as write() puts it
        // in front of "/skills/".
        write(test::install_mod(zelk.home, name, {}, '0', ".zelk/"), "of-" + name);
    }
}

// Ten servers, which nobody asks anything.
void write_servers(const test::Program& zelk) {
    std::string servers;
    // The comma comes before every entry but the first, which keeps the object valid JSON.
    for (int i = 0; i < 10; ++i)
        servers += (i ? ",\"s" : "\"s") + std::to_string(i) + R"(":{"command":"/bin/cat"})";
    zelk.home.write(".zelk/mcp.json", "{\"mcpServers\":{" + servers + "}}");
}

// A step that reads fifty files.
test::ModelAnswer fifty_calls() {
    test::ModelAnswer answer;
    for (int i = 0; i < 50; ++i)
        answer.calls.push_back(
            {.name = "read_file", .arguments = R"({"path":"f)" + std::to_string(i) + "\"}"});
    return answer;
}
// The names must match the paths in fifty_calls(), f0 to f49. Together they hold 200,000 bytes.
void write_files(const test::Program& zelk) {
    for (int i = 0; i < 50; ++i) zelk.home.write("f" + std::to_string(i), std::string(4000, 'x'));
}

// Real time, because the work happens in a child process, which this process's own CPU time would
// miss.
BENCHMARK_CAPTURE(ask, short_answer, {.text = "Hi."})->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(ask, beside_10000_sessions, {.text = "Hi."}, write_sessions)
    ->Iterations(100)  // each try would make them anew
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(ask, with_skills_and_mods, {.text = "Hi."}, write_skills, "what does this do?")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(ask, with_ten_servers, {.text = "Hi."}, write_servers)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(ask, fifty_calls, fifty_calls(), write_files)->Unit(benchmark::kMillisecond)->UseRealTime();
// 6 << 20 is 6,291,456 bytes, so about 126 for each event.
BENCHMARK_CAPTURE(ask, six_MiB_in_50000_events, test::flood(6 << 20, 50'000))
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
}  // namespace zelk

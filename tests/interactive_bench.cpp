/*
 * Measures how long a person waits for the program on a terminal: to open, to resume, to exit, to
 * see a key and to page through a long conversation. Each benchmark prepares a home folder, starts
 * the program in a test terminal and takes the time until a certain text shows. Steps that only
 * restore the starting point run with the clock paused. They also wait for the old text to go, or
 * the next round would find it at once.
 */
#include <benchmark/benchmark.h>

#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/terminal/terminal.h"

namespace zelk {
namespace {

// From the start of the process until the end of a long conversation shows.
void resume_shows(benchmark::State& state) {
    test::Program zelk;
    // Nothing is asked of a model here, so an address without a server will do.
    test::use_model(zelk.home, "http://127.0.0.1:9/v1");
    // The session is written by this process, not by the program, so this process needs the same
    // home folder.
    test::TempEnvironment home("ZELK_HOME", (zelk.home / ".zelk").c_str());
    const std::string id = test::write_long_session(zelk.home.path(), Surface::interactive, state.range(0));
    // The last turn carries the highest number: with 10 turns the end shows once "question 10"
    // does.
    const std::string last = "question " + std::to_string(state.range(0));
    for (auto _ : state) {
        test::Terminal terminal(zelk.command({"--resume", id}), {});
        if (!terminal.shows(last)) state.SkipWithError("it never shows");
        // Ctrl+d and the wait for the end are not part of what is measured.
        state.PauseTiming();
        terminal.type("\x04");
        terminal.wait_for_end();
        state.ResumeTiming();
    }
}
// The two sizes show whether the time grows with the length of the conversation.
BENCHMARK(resume_shows)->Arg(10)->Arg(10000)->Iterations(5)->Unit(benchmark::kMillisecond)->UseRealTime();

// From the start of the process until one can type.
void opens_on_a_terminal(benchmark::State& state) {
    test::Program zelk;
    test::use_model(zelk.home, "http://127.0.0.1:9/v1");
    for (auto _ : state) {
        test::Terminal terminal(zelk.command({}), {});
        if (!terminal.shows(" · tiny")) state.SkipWithError("it never shows");
        state.PauseTiming();
        terminal.type("\x04");
        terminal.wait_for_end();
        state.ResumeTiming();
    }
}
BENCHMARK(opens_on_a_terminal)->Iterations(20)->Unit(benchmark::kMillisecond)->UseRealTime();

// From "/exit" in a session that rests to the end of the process.
void exits_at_rest(benchmark::State& state) {
    test::Program zelk;
    test::use_model(zelk.home, "http://127.0.0.1:9/v1");
    for (auto _ : state) {
        // The reverse of the one above: here starting is left out and leaving is timed.
        state.PauseTiming();
        test::Terminal terminal(zelk.command({}), {});
        if (!terminal.shows(" · tiny")) state.SkipWithError("it never shows");
        state.ResumeTiming();
        terminal.type("/exit\r");
        terminal.wait_for_end();
    }
}
BENCHMARK(exits_at_rest)->Iterations(20)->Unit(benchmark::kMillisecond)->UseRealTime();

// From a key to its letter, while so many agents write.
void key_beside_agents(benchmark::State& state) {
    const test::ModelServer model([](const test::ModelRequest&) {
        test::ModelAnswer answer = test::flood(4 << 20, 200'000);
        // The pause keeps an answer flowing for long, so that the agents still write while keys
        // are timed.
        answer.delay = std::chrono::milliseconds(5);
        return answer;
    });
    test::Program zelk;
    test::use_model(zelk.home, model.url("/v1"));
    const std::string agents = std::to_string(state.range(0));
    test::Terminal terminal(zelk.command({"--instances", agents}), {});
    if (!terminal.shows(" · tiny")) return state.SkipWithError("it never shows");
    // Gives one agent a prompt, waits until it shows, then opens the list with ctrl+x and moves
    // down to the next agent. After the last one the view is meant to rest on an agent with an
    // empty prompt.
    for (int i = 0; i < state.range(0); ++i) {
        terminal.type("go\r");
        if (!terminal.shows("┃ go")) return state.SkipWithError("an agent doesn't begin");
        terminal.type("\x18");
        terminal.shows("esc");
        terminal.type("\x1b[B\r");
        terminal.shows(" · tiny");
    }
    for (auto _ : state) {
        terminal.type("x");
        if (!terminal.shows("┃ x")) return state.SkipWithError("a key never shows");
        state.PauseTiming();
        // The letter is deleted and must be gone, else the next round would see the old one.
        terminal.type("\x7f");
        terminal.wait_for([&] { return !terminal.screen().contains("┃ x"); });
        state.ResumeTiming();
    }
}
BENCHMARK(key_beside_agents)->Arg(1)->Arg(8)->Iterations(200)->Unit(benchmark::kMillisecond)->UseRealTime();

// Ctrl+o in a conversation of 10,000 turns, and from there to its start.
void whole_conversation(benchmark::State& state) {
    test::Program zelk;
    test::use_model(zelk.home, "http://127.0.0.1:9/v1");
    test::TempEnvironment home("ZELK_HOME", (zelk.home / ".zelk").c_str());
    const std::string id = test::write_long_session(zelk.home.path(), Surface::interactive, 10'000);
    test::Terminal terminal(zelk.command({"--resume", id}), {});
    if (!terminal.shows("question 10000")) return state.SkipWithError("it never shows");
    // Argument 0 times the opening of the view, 1 the jump from there to its start.
    const bool to_start = state.range(0);
    for (auto _ : state) {
        if (to_start) state.PauseTiming();
        terminal.type("\x0f");
        if (!terminal.shows("pgup/pgdn")) return state.SkipWithError("it never opens");
        if (to_start) {
            state.ResumeTiming();
            terminal.type("\x1b[H");
            // The newline tells question 1 from question 10 or 1000, which begin alike.
            if (!terminal.shows("question 1\n")) return state.SkipWithError("its start never shows");
        }
        state.PauseTiming();
        terminal.type("\x1b");
        terminal.wait_for([&] { return !terminal.screen().contains("pgup/pgdn"); });
        state.ResumeTiming();
    }
}
BENCHMARK(whole_conversation)->Arg(0)->Arg(1)->Iterations(20)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zelk

/*
 * Times the crew chat with 100,000 messages: once reading the conversation from its file, once
 * drawing a frame of the page with it in memory. Both take their messages from said(), and they
 * are put in place before the timed loop, so that work isn't measured.
 */
#include <benchmark/benchmark.h>

#include "app/crew/crew_page.h"
#include "app/window/bench_window.h"

namespace zelk::app {
namespace {

// One message in three has no teammate as its writer, starting with i = 0. One in fifty carries a
// task: i = 49 does, i = 50 doesn't.
background::CrewMessage said(size_t i) {
    auto message =
        background::new_crew_message(i % 3 == 0 ? std::nullopt : std::optional<std::string>("crew:maker"),
                                     "The list is drawn **twice** in one frame, number " + std::to_string(i));
    if (i % 50 == 49) message.task = "Draw it once";
    return message;
}

// The crew's conversation of 100,000 messages, from its file.
void crew_chat_opens(benchmark::State& state) {
    // The folder is declared before the variables that refer to it, so it is destroyed after them.
    const test::TempFolder home;
    const test::TempEnvironment home_variable{"HOME", home.path().c_str()}, folder{"ZELK_HOME", nullptr};
    std::string lines;
    for (size_t i = 0; i < 100'000; ++i) lines += crew_message_json(said(i)) + "\n";
    home.write(".zelk/crew/conversation.jsonl", lines);
    for (auto _ : state) benchmark::DoNotOptimize(background::read_crew_conversation());
}
BENCHMARK(crew_chat_opens)->Unit(benchmark::kMillisecond)->Iterations(5);

// A frame of its page, at the end of that conversation.
void crew_chat_frame(benchmark::State& state) {
    DrawnWindow drawn;
    drawn.update([](MainWindow& in, Cx&) {
        in.app.page_over.kind = Page::Kind::crew;
        CrewMemory& crew = crew_of(in);
        crew.files = background::read_crew();
        for (size_t i = 0; i < 100'000; ++i) crew.conversation.messages.push_back(said(i));
    });
    drawn.window->pass_time(std::chrono::milliseconds(500));
    for (auto _ : state) drawn.update([](MainWindow&, Cx&) {});
}
BENCHMARK(crew_chat_frame)->Unit(benchmark::kMicrosecond)->Iterations(200);

}  // namespace
}  // namespace zelk::app

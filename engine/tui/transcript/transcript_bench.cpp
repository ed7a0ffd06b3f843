/*
 * Measures how long a transcript takes to open, to change width, to be shown in full and to take
 * streamed code. The first three load the same synthetic history of 10000 turns, while the last
 * feeds answer text through apply. Except for the full view, each timed pass ends by reading the
 * last rows, so that work put off until rows are asked for is counted too.
 */
#include <benchmark/benchmark.h>

#include "engine/tui/render/theme.h"
#include "engine/tui/transcript/full_view.h"

namespace zelk::tui {
namespace {

// Each frame asks for the end of the conversation.
void show(const Transcript& transcript) {
    const size_t size = transcript.size();
    // The min keeps the unsigned subtraction from wrapping: 200 rows start at 140, 10 rows at 0.
    for (size_t i = size - std::min<size_t>(size, 60); i < size; ++i)
        benchmark::DoNotOptimize(transcript.row(i).data());
}

History turns(size_t count) {
    Turn turn{.user = {.text = "Do it"},
              .assistant = {.text = "# Done\n\nIt `works` now.\n\n- one\n- two\n\n```c\nint x = 1;\n```\n"}};
    for (int i = 0; i < 5; ++i) {
        const std::string id = std::to_string(i);
        turn.execution.tool_steps.push_back(
            {.assistant = {.text = "Next.", .tool_calls = {{.id = id, .name = "read_file"}}},
             .tool_results = {{.call_id = id, .output = "text"}}});
    }
    // All entries point to one shared turn, so a large count costs pointers, not copies.
    return History(count, std::make_shared<HistoryEntry>(turn));
}

void Transcript_OpenTenThousandTurns(benchmark::State& state) {
    const History history = turns(10000);
    for (auto _ : state) {
        Transcript transcript;
        transcript.load(history);
        show(transcript);
    }
}
BENCHMARK(Transcript_OpenTenThousandTurns)->Unit(benchmark::kMillisecond);

void Transcript_NewWidth(benchmark::State& state) {
    Transcript transcript;
    transcript.load(turns(10000));
    for (int columns = 60; auto _ : state) {
        // Alternates between 80 and 60, starting with 80, so no pass can reuse rows made for the
        // width before.
        transcript.set_layout(columns = 140 - columns, built_in_theme(true));
        show(transcript);
    }
}
BENCHMARK(Transcript_NewWidth)->Unit(benchmark::kMillisecond);

void Transcript_FullView(benchmark::State& state) {
    Transcript transcript;
    transcript.load(turns(10000));
    for (auto _ : state) benchmark::DoNotOptimize(FullView(transcript).rows(60));
}
BENCHMARK(Transcript_FullView)->Unit(benchmark::kMillisecond);

// One frame for each piece of an answer that ends in a long code block.
void Transcript_StreamedCode(benchmark::State& state) {
    Transcript transcript;
    std::string code = "```cpp\n";
    // Stops at 50062 bytes, after 705 lines of 71. The fence stays open, so each later "a"
    // lengthens the last line inside the code block.
    while (code.size() < 50000)
        code += "    if (value != 12) return fail(\"Unexpected\");  // not what was asked\n";
    transcript.apply(agent::SessionText{.kind = agent::SessionText::Kind::answer, .text = code});
    for (auto _ : state) {
        transcript.apply(agent::SessionText{.kind = agent::SessionText::Kind::answer, .text = "a"});
        show(transcript);
    }
}
BENCHMARK(Transcript_StreamedCode)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::tui

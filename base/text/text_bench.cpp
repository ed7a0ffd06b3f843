/*
 * Measures how fast the text functions run on about a megabyte of generated source code, with
 * Google Benchmark. The benchmarks of one text hand their function to measure, which builds the
 * input, loops and reports the throughput. The diff benchmark has its own loop, since it needs two
 * texts that are split into lines beforehand.
 */
#include <benchmark/benchmark.h>

#include "base/text/code_spans.h"
#include "base/text/display.h"
#include "base/text/line_diff.h"
#include "base/text/pattern.h"
#include "base/text/utf8.h"

namespace zelk {
namespace {

// A megabyte of source code; with `every`, each so many lines differ from the plain one.
std::string source(int every = 0) {
    std::string text;
    // The size is tested before a whole line is added, so the text ends with a line break,
    // slightly above 1 MiB.
    for (int line = 0; text.size() < 1 << 20; line++) {
        text += "    if (value != " + std::to_string(line) +
                ") return fail(\"Unexpected\");  // not what was asked";
        text += every && line % every == 0 ? " for\n" : "\n";
    }
    return text;
}

template <typename Work>
void measure(benchmark::State& state, const Work& work) {
    std::string text = source();
    // Without DoNotOptimize the compiler could drop a call whose result nobody uses.
    for (auto _ : state) benchmark::DoNotOptimize(work(text));
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * text.size()));
}

void Text_CheckUtf8(benchmark::State& state) { measure(state, is_utf8); }
void Text_MakePrintable(benchmark::State& state) {
    measure(state, [](std::string_view text) { return printable(text, Keep::lines_and_tabs); });
}
void Text_MeasureWidth(benchmark::State& state) { measure(state, display_width); }
void Text_ColourCode(benchmark::State& state) {
    const CodeLanguage& language = *find_code_language("cpp");
    measure(state, [&](std::string_view text) { return code_spans(text, language); });
}
void Text_SearchLines(benchmark::State& state) {
    Pattern pattern = *Pattern::compile("value != \\d+777\\)", {.ignore_case = true, .by_line = true});
    measure(state, [&](std::string_view text) {
        size_t lines = 0;
        // After a hit the search goes on from that line's end, so a line counts once.
        for (size_t at = 0; (at = pattern.next_line(text, at)) != text.npos; at = text.find('\n', at))
            lines++;
        return lines;
    });
}
void Text_DiffLines(benchmark::State& state) {
    std::string before = source(), after = source(100);
    // The lines are views into `before` and `after`, which must live as long as the loop.
    // Splitting stays outside the measured time.
    std::vector<std::string_view> old_lines = split_lines(before), new_lines = split_lines(after);
    for (auto _ : state) benchmark::DoNotOptimize(diff_lines(old_lines, new_lines));
}

BENCHMARK(Text_CheckUtf8);
BENCHMARK(Text_MakePrintable);
BENCHMARK(Text_MeasureWidth);
BENCHMARK(Text_ColourCode);
BENCHMARK(Text_SearchLines);
BENCHMARK(Text_DiffLines);

}  // namespace
}  // namespace zelk

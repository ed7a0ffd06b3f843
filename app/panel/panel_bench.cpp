#include <benchmark/benchmark.h>

#include "app/files/code_lines.h"
#include "app/panel/panel.h"
#include "app/review/diff_rows.h"
#include "app/window/bench_window.h"
#include "base/git/run.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

// What a frame costs with the panel closed (0), and with it open beside a task of 5,000 calls and 500 changed
// files: the difference is the panel's.
void panel_draws(benchmark::State& state) {
    DrawnWindow drawn;
    std::vector<TranscriptItem> items{UserMessage{"go on"}};
    for (int i = 0; i < 5000; ++i)
        items.emplace_back(ToolCallItem{
            .id = std::to_string(i),
            .name = "edit",
            .kind = "edit",
            .status = "completed",
            .diffs = {{drawn.home / "src/file" + std::to_string(i % 500) + ".rs", "old\n", "new\n"}}});
    drawn.update([&](MainWindow& in, Cx&) {
        auto& panel = in.memory.of<PanelMemory>();
        panel.tabs = {{"review", {}}, {"files", {}}, {"folios", {}}, {"tasks", {}}};
        panel.shown = panel.tabs[0];
        panel.slide = ui::Slide(state.range(0) != 0);
    });
    drawn.show(std::move(items));
    for (auto _ : state) drawn.update([](MainWindow&, Cx&) {});
}
BENCHMARK(panel_draws)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond)->Iterations(200);

// A file of 512 KiB, read and coloured.
void file_shows(benchmark::State& state) {
    const test::TempFolder home;
    std::string code;
    while (code.size() < 512 << 10) code += "    let value = compute(first, \"second\"); // and why\n";
    const std::string path = home.write("main.rs", code);
    for (auto _ : state) {
        const auto text = read_text_preview(path);
        std::vector<std::string_view> lines = split(text->text, '\n');
        lines.resize(2000);
        benchmark::DoNotOptimize(code_lines(lines, path));
    }
}
BENCHMARK(file_shows)->Unit(benchmark::kMillisecond);

// What a click on a changed file waits for: git, and the colours of its lines.
void diff_shows(benchmark::State& state) {
    const test::TempFolder home;
    std::string code;
    for (int i = 0; i < 2000; ++i) code += "int value" + std::to_string(i) + " = 1;\n";
    home.write("a.cpp", code);
    for (const std::vector<std::string>& words : std::vector<std::vector<std::string>>{
             {"init", "-q"}, {"add", "."}, {"-c", "user.name=a", "-c", "user.email=a", "commit", "-qm", "a"}})
        (void)run(git::persons_git(home.path(), words), {});
    for (size_t at = 0; (at = code.find("= 1;\nint value1", at)) != code.npos; ++at) code[at + 2] = '2';
    home.write("a.cpp", code);
    for (auto _ : state)
        if (read_file_diff(home.path(), "a.cpp", {}, Cancel::never()).size() < 100)
            return state.SkipWithError("git shows nothing");
}
BENCHMARK(diff_shows)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zelk::app

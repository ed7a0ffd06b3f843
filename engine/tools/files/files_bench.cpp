/*
 * Measures three file tools from call to result: reading a file, replacing a text in it, and
 * querying JSON. Each benchmark writes its file to a temporary folder before the timed loop and
 * aborts when a call fails, so that no quick failure passes for a good time.
 */
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "engine/tools/files/edit_tools.h"
#include "engine/tools/files/file_readers.h"
#include "engine/tools/files/read_file.h"
#include "tests/run_tool.h"
#include "tests/temp_folder.h"

namespace zelk {
namespace {

std::string source_lines(int count) {
    std::string text;
    for (int i = 0; i < count; ++i)
        text += "    int value_" + std::to_string(i) + " = compute(" + std::to_string(i * 7) + ");\n";
    return text;
}

void read_lines(benchmark::State& state) {
    test::TempFolder folder;
    folder.write("file.c", source_lines(static_cast<int>(state.range(0))));
    tools::Tool tool = tools::read_file_tool();
    for (auto _ : state) {
        auto output = test::run_tool(tool, folder.path(), R"({"path":"file.c"})");
        if (output.result.failed) std::abort();
    }
}
BENCHMARK(read_lines)->Arg(400)->Arg(200'000)->Unit(benchmark::kMicrosecond);

// From the call to the file in place: most of it is the disk's answer that all is safe.
void edit_a_line(benchmark::State& state) {
    test::TempFolder folder;
    // The count must be above 200, or the first edit has no value_200 to find.
    folder.write("file.c", source_lines(static_cast<int>(state.range(0))));
    tools::Tool tool = tools::edit_file_tool();
    bool there = false;
    for (auto _ : state) {
        // Each pass undoes the one before, so every edit finds its text and the file does not
        // drift. The blank behind value_200 keeps the match to one place: in the large file
        // value_2000 starts the same way.
        there = !there;
        auto output =
            test::run_tool(tool, folder.path(),
                           there ? R"({"path":"file.c","old_string":"value_200 ","new_string":"other "})"
                                 : R"({"path":"file.c","old_string":"other ","new_string":"value_200 "})");
        if (output.result.failed) std::abort();
    }
}
BENCHMARK(edit_a_line)->Arg(400)->Arg(200'000)->Unit(benchmark::kMicrosecond);

// 4 MiB, which is the most.
void query_json(benchmark::State& state) {
    test::TempFolder folder;
    std::string text = "{\"items\": [";
    // An item takes less than 100 bytes, so stopping 200 short leaves room for the last one and
    // the closing brackets.
    for (int i = 0; text.size() < (4 << 20) - 200; ++i)
        text += (i ? ", " : "") + std::string("{\"id\": ") + std::to_string(i) +
                ", \"name\": \"a name of its own\", \"tags\": [1, 2.5, true], \"path\": \"src/a.c\"}";
    folder.write("a.json", text + "]}");
    // 0 asks for the tenth item alone, 1 for the whole document, whose shown text is far larger.
    const std::string arguments =
        state.range(0) ? R"({"path":"a.json"})" : R"({"path":"a.json","query":"items.9"})";
    for (auto _ : state)
        if (test::run_tool(tools::json_query_tool(), folder.path(), arguments).result.failed) std::abort();
}
BENCHMARK(query_json)->ArgName("whole")->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace zelk

/*
 * Measures the file list on a project of 100,000 files: loading it from the stored index, checking
 * whether the index is still current, and searching it for one letter. The project is written once
 * and shared. Each benchmark reads the list before its timing begins, which also sees to the
 * stored index that the first two need.
 */
#include <benchmark/benchmark.h>

#include "engine/workspace/index/file_search.h"
#include "tests/temp_folder.h"

namespace zelk::workspace {
namespace {

// A project of 100,000 files in 2,000 folders, which the index knows.
struct Project {
    Project() {
        for (int i = 0; i < 100'000; ++i)
            files.write("part" + std::to_string(i % 40) + "/folder" + std::to_string(i / 50) + "/some_file_" +
                            std::to_string(i) + ".cpp",
                        "");
        // Of folders that have just changed the index believes nothing.
        Cancel::never().wait(Deadline::in_ms(2100));
    }
    const test::TempFolder files, home;
    const std::vector<std::string> folders{files.path()};
};

struct Indexed {
    static const Project& project() {
        static const Project one;
        return one;
    }
    const std::vector<std::string>& folders = project().folders;
    // Must come before `list`: members are made in this order, and reading stores the index below
    // ZELK_HOME.
    const test::TempEnvironment state{"ZELK_HOME", (project().home / "zelk").c_str()};
    const std::shared_ptr<const FileList> list = *FileList::read(folders, Cancel::never());
};

void ListedFiles_Stored(benchmark::State& state) {
    const Indexed indexed;
    for (auto _ : state) benchmark::DoNotOptimize(FileList::stored(indexed.folders));
}
BENCHMARK(ListedFiles_Stored)->Unit(benchmark::kMillisecond);

void ListedFiles_Checked(benchmark::State& state) {
    const Indexed indexed;
    const auto roots = load_index(indexed.folders);
    for (auto _ : state)
        if (!roots[0].is_current()) return state.SkipWithError("the index believes nothing");
}
BENCHMARK(ListedFiles_Checked)->Unit(benchmark::kMillisecond)->UseRealTime();

void ListedFiles_Letter(benchmark::State& state) {
    const Indexed indexed;
    // An s begins every file name here, so the mask spares no file and find() has to score them
    // all. Real time counts, as workers do the job.
    for (auto _ : state) benchmark::DoNotOptimize(indexed.list->find("s", Cancel::never()));
}
BENCHMARK(ListedFiles_Letter)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zelk::workspace

#include <benchmark/benchmark.h>

#include "engine/workspace/index/file_search.h"
#include "tests/temp_folder.h"

namespace zelk::workspace {
namespace {

// A project of 100,000 files in 2,000 folders.
class ListedFiles : public benchmark::Fixture {
protected:
    void SetUp(benchmark::State&) override {
        if (!list_) {
            for (int i = 0; i < 100'000; ++i)
                project_.write("part" + std::to_string(i % 40) + "/folder" + std::to_string(i / 50) +
                                   "/some_file_" + std::to_string(i) + ".cpp",
                               "");
            list_ = *FileList::read(folders_, Cancel::never());
        }
    }
    const test::TempFolder project_, home_;
    const test::TempEnvironment state_{"ZELK_HOME", (home_ / "zelk").c_str()};
    const std::vector<std::string> folders_{project_.path()};
    std::shared_ptr<const FileList> list_;
};

BENCHMARK_DEFINE_F(ListedFiles, Stored)(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(FileList::stored(folders_));
}
BENCHMARK_REGISTER_F(ListedFiles, Stored)->Unit(benchmark::kMillisecond);

BENCHMARK_DEFINE_F(ListedFiles, Checked)(benchmark::State& state) {
    const auto roots = load_index(folders_);
    for (auto _ : state) benchmark::DoNotOptimize(roots[0].is_current());
}
BENCHMARK_REGISTER_F(ListedFiles, Checked)->Unit(benchmark::kMillisecond)->UseRealTime();

BENCHMARK_DEFINE_F(ListedFiles, Letter)(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(list_->find("s", Cancel::never()));
}
BENCHMARK_REGISTER_F(ListedFiles, Letter)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zelk::workspace

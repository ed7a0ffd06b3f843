/*
 * Times the search tools on a large generated git project and, beside most of them, rg with a
 * similar query. The benchmarks share one project on disk, which the first of them makes and later
 * runs find again. Making it, and one run of a tool to warm up, stay outside the timed loop.
 */
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>

#include <random>

#include "base/files/fd.h"
#include "base/files/file.h"
#include "base/process/child.h"
#include "engine/tools/search/search_tools.h"
#include "tests/run_tool.h"
#include "tests/temp_folder.h"

namespace zelk::tools {
namespace {

// 90,000 files that look like code, 450 MB in 6,000 folders, and half as many that ignore rules keep out; all
// in a git repository. Making it takes longer than all measuring: it is kept.
const std::string kProject = "/tmp/zelk-large-project";

void make_project() {
    struct stat status;
    // The index is written last, so its presence means that the project is complete. After a break
    // in the middle everything is written again.
    if (::stat((kProject + "/.git/index").c_str(), &status) == 0) return;
    // The fixed seed gives the same text, sizes and places each time, so that results can be
    // compared across machines.
    std::mt19937 random(1);
    std::string text;
    while (text.size() < 1 << 20) {
        // The smaller of two draws favours the front of the string: 'e' comes up in 53 of 729
        // cases, '_' in 1. So some letter pairs are common and others rare, as in real text.
        for (unsigned length = random() % 12 + 2; length; --length)
            text += "etaoinsrhdlucmfywgpbvkxqjz_"[std::min(random() % 27, random() % 27)];
        // Two of the twelve characters are line feeds, so about one word in six ends a line.
        text += "    .(),;=\n\n"[random() % 12];
    }
    // Each file is a slice of the one text from a random place. The size must stay below that of
    // the text, or the remainder would be taken by zero.
    auto write = [&](const std::string& path, size_t size) {
        make_folders_above(path, 0755);
        Fd file(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
        (void)write_all(file.get(), std::string_view(text).substr(random() % (text.size() - size), size));
    };
    // One file in a hundred has 100,000 bytes, the others 200 to 8199.
    auto size = [&] { return random() % 100 == 0 ? 100'000 : 200 + random() % 8000; };
    for (int folder = 0; folder < 6000; ++folder) {
        // Gives 20 parts of 20 modules of 15 groups. Folder 4321 is part14/module8/group1: 4321 /
        // 300 = 14, 288 % 20 = 8, 4321 % 15 = 1.
        std::string path = kProject + "/part" + std::to_string(folder / 300) + "/module" +
                           std::to_string(folder / 15 % 20) + "/group" + std::to_string(folder % 15) + "/";
        for (int file = 0; file < 15; ++file)
            write(path + "source_file_" + std::to_string(file) + (file % 3 ? ".cpp" : ".h"), size());
        for (int file = 0; file < 4; ++file)
            write(path + "source_file_" + std::to_string(file) + ".o", size());
        // Once for each module, beside its groups: 400 times 50 files, which with the 24,000
        // object files makes 44,000 ignored ones.
        if (folder % 15 == 0)
            for (int file = 0; file < 50; ++file) write(path + "../out/" + std::to_string(file), size());
        if (folder % 300 == 0) write(path + "../../.gitignore", 0);
    }
    Fd rules(::open((kProject + "/.gitignore").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
    (void)write_all(rules.get(),
                    "*.o\n*.a\n*.so\n*.py[co]\n.DS_Store\nout/\n/third_party/*/build\n*~\n!keep.o\n");
    // Only the index counts: it names every file, all as the empty object that needn't be there.
    const std::string to_index =
        "git init -q . && git ls-files -o --exclude-standard | "
        "sed 's/^/100644 e69de29bb2d1d6434b8b29ae775ad8c2e48c5391\t/' | git update-index --index-info";
    (void)run({.argv = {"sh", "-c", to_index}, .cwd = kProject}, {});
}

void tool(benchmark::State& state, const Tool& tool, const std::string& arguments) {
    make_project();
    (void)test::run_tool(tool, kProject, arguments);  // the files are in memory from now on
    for (auto _ : state)
        if (test::run_tool(tool, kProject, arguments).result.failed) state.SkipWithError("it failed");
}
// The same with as many rules as templates of ignore files have.
void tool_with_rules(benchmark::State& state, const Tool& its_tool, const std::string& arguments) {
    // Declared before the variable that names it, so the folder is removed after the variable is
    // gone. Git looks for a user's own rules in git/ignore below XDG_CONFIG_HOME; here there are
    // 150 of them.
    const test::TempFolder settings;
    std::string rules;
    for (int i = 0; i < 30; ++i)
        rules += fmt::format("*.e{0}\nname{0}\nfolder{0}/\n/top{0}/x\n.made{0}*\n", i);
    settings.write("git/ignore", rules);
    const test::TempEnvironment variable("XDG_CONFIG_HOME", settings.path().c_str());
    tool(state, its_tool, arguments);
}
// The fastest program of the field, with the time that it takes to start.
void other(benchmark::State& state, std::vector<std::string> words) {
    make_project();
    // The folder goes last, since rg takes paths after its pattern and options.
    words.push_back(kProject);
    for (auto _ : state)
        if (!run({.argv = words}, {})) state.SkipWithError("it failed");
}

// Real time is what counts, because the processor time of this thread would miss the work of other
// threads and of child processes.
#define SEARCH_BENCH(function, name, ...) \
    BENCHMARK_CAPTURE(function, name, __VA_ARGS__)->Unit(benchmark::kMillisecond)->UseRealTime()
SEARCH_BENCH(tool, grep_files, grep_files_tool(), R"({"pattern":"the_needle","mode":"count"})");
SEARCH_BENCH(other, rg_count, {"rg", "--count", "--fixed-strings", "the_needle"});
SEARCH_BENCH(tool, grep_files_common, grep_files_tool(), R"({"pattern":"tion","mode":"count"})");
SEARCH_BENCH(other, rg_count_common, {"rg", "--count", "--fixed-strings", "tion"});
// The raw string is JSON and the one for rg is plain C++, so both engines get the same pattern,
// with one backslash.
SEARCH_BENCH(tool, regex_search, regex_search_tool(), R"({"pattern":"the_[a-z]+_needle\\(","mode":"count"})");
SEARCH_BENCH(other, rg_regex, {"rg", "--count", "the_[a-z]+_needle\\("});
SEARCH_BENCH(tool, regex_search_class, regex_search_tool(),
             R"({"pattern":"[a-d]+[0-9_]x\\(","mode":"count"})");
SEARCH_BENCH(other, rg_regex_class, {"rg", "--count", "[a-d]+[0-9_]x\\("});
// Without a mode the tool lists a page of lines, so this also measures reading files a second
// time.
SEARCH_BENCH(tool, regex_search_lines, regex_search_tool(), R"({"pattern":"tion|tain"})");
SEARCH_BENCH(other, rg_regex_lines, {"rg", "--line-number", "tion|tain"});
SEARCH_BENCH(tool, find_symbol, find_symbol_tool(), R"({"name":"tion"})");
SEARCH_BENCH(other, rg_symbol, {"rg", "--line-number", "--word-regexp", "--fixed-strings", "tion"});
// Each of the 6,000 folders holds one such file.
SEARCH_BENCH(tool, glob_files, glob_files_tool(), R"({"pattern":"*_7.cpp","mode":"count"})");
SEARCH_BENCH(tool_with_rules, glob_files, glob_files_tool(), R"({"pattern":"*_7.cpp","mode":"count"})");
SEARCH_BENCH(other, rg_files, {"rg", "--files", "--glob", "*_7.cpp"});

}  // namespace
}  // namespace zelk::tools

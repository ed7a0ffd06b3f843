/*
 * Checks the search through FileList and find_in_folder() on small folders of its own. shown()
 * turns answers into text with the fitting letters in brackets, so one string tests order, paths
 * and places together. The tests that use the index point ZELK_HOME to a temporary folder, which
 * keeps them apart from the index of whoever runs them.
 */
#include "engine/workspace/index/file_search.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>

#include "tests/temp_folder.h"

namespace zelk::workspace {
namespace {

using Texts = std::vector<std::string>;

std::string shown(const std::vector<FoundFile>& files, size_t most = 3) {
    std::string out;
    for (size_t i = 0; i < std::min(files.size(), most); ++i) {
        std::string path = files[i].path;
        // The letters that fit, in brackets.
        for (size_t k = files[i].matching.size(); k-- > 0;) {
            // Goes from the last place to the first, and puts the closing bracket before the
            // opening one, so that an insertion doesn't shift a place still to come.
            path.insert(files[i].matching[k] + 1, ")");
            path.insert(files[i].matching[k], "(");
        }
        // Neighbours melt into one pair: "(c)(o)" becomes "(co)".
        size_t at;
        while ((at = path.find(")(")) != std::string::npos) path.erase(at, 2);
        out += (out.empty() ? "" : " ") + path;
    }
    return out;
}

TEST(FileSearch, FindsFilesByLettersOfTheirNames) {
    test::TempFolder folder, home;
    const test::TempEnvironment state("ZELK_HOME", (home / "zelk").c_str());
    for (const char* path : {"readme.md", "src/composer.cpp", "src/composer.h", "src/composer_test.cpp",
                             "src/menu/command_table.cpp", "src/menu/list.cpp", "docs/old/Compose.txt"})
        folder.write(path, "");
    auto files = FileList::read({folder.path()}, Cancel::never());
    ASSERT_TRUE(files) << files.error().name;
    struct Case {
        std::string_view typed, best;
    };
    // The case "ct" shows the order by worth, then by length: "Compose.txt" and
    // "command_table.cpp" both get 34 - 9 + 24 = 49, and the shorter path of 20 bytes goes first.
    // "composer_test.cpp" has one byte more between the letters and gets 48.
    for (const Case& c : {
             Case{"", "docs/ src/ readme.md"},
             Case{"composer", "src/(composer).h src/(composer).cpp src/(composer)_test.cpp"},
             Case{"composer.cpp", "src/(composer.cpp) src/(composer)_test(.cpp)"},
             Case{"ct", "docs/old/(C)ompose.(t)xt src/menu/(c)ommand_(t)able.cpp src/(c)omposer_(t)est.cpp"},
             Case{"menu/li", "src/(menu/li)st.cpp"},
             Case{"men", "src/(men)u/ src/(men)u/list.cpp src/(men)u/command_table.cpp"},
             Case{"RDM", "(r)ea(dm)e.md"},
             Case{"nothing", ""},
         })
        EXPECT_EQ(shown((*files)->find(c.typed, Cancel::never())), c.best) << c.typed;
}

TEST(FileSearch, FindsAtOnceWhatWasThereAndThenWhatIs) {
    const test::TempFolder home, project, beside;
    const test::TempEnvironment state("ZELK_HOME", (home / "zelk").c_str());
    project.write("src/old.cpp", "");
    beside.write("notes/old.txt", "");
    const std::vector<std::string> folders{project.path(), beside.path()};
    // Nothing has been read yet, so nothing is stored.
    EXPECT_FALSE(FileList::stored(folders));
    auto found = [](const std::shared_ptr<const FileList>& list, std::string_view typed) {
        Texts paths;
        if (list)
            for (const FoundFile& file : list->find(typed, Cancel::never())) paths.push_back(file.path);
        return paths;
    };
    // The second folder's file comes with its whole path, the first one's without.
    const Texts first{"src/old.cpp", beside / "notes/old.txt"};
    EXPECT_EQ(found(*FileList::read(folders, Cancel::never()), "old"), first);
    EXPECT_EQ(found(FileList::stored(folders), "old"), first);

    // What changed within the last seconds is read again; older folders only when their time says so.
    for (const std::string& path : {project / "src", project.path()}) {
        const timespec long_ago[2]{{.tv_sec = 1'000'000'000, .tv_nsec = 0},
                                   {.tv_sec = 1'000'000'000, .tv_nsec = 0}};
        ASSERT_EQ(::utimensat(AT_FDCWD, path.c_str(), long_ago, 0), 0);
    }
    project.write("src/newer.cpp", "");
    // stored() answers from the index alone, so the new file shows up only after read().
    EXPECT_EQ(found(FileList::stored(folders), "newer"), Texts());
    EXPECT_EQ(found(*FileList::read(folders, Cancel::never()), "newer"), Texts{"src/newer.cpp"});

    // Damaged, or made for others to write to, it isn't there.
    for (const auto& entry : std::filesystem::directory_iterator(home / "zelk/file-index")) {
        const std::string name = "zelk/file-index/" + entry.path().filename().string();
        std::string bytes = home.read(name);
        // One changed bit in the middle of each index file has to be enough for it to be refused;
        // read() then scans the folders again instead of failing.
        bytes[bytes.size() / 2] ^= 1;
        home.write(name, bytes);
    }
    EXPECT_FALSE(FileList::stored(folders));
    EXPECT_EQ(found(*FileList::read(folders, Cancel::never()), "newer"), Texts{"src/newer.cpp"});
}

TEST(FileSearch, ListsAFolderThatIsNamed) {
    test::TempFolder folder;
    for (const char* path : {"a/one.txt", "a/two/x", "a/.hidden", "b/three"}) folder.write(path, "");
    auto found = [&](std::string_view typed) {
        // The root is a, so ".." leads to the temporary folder, where a and b lie.
        auto files = find_in_folder(folder / "a", typed, Cancel::never());
        return files ? shown(*files) : std::string(files.error().name);
    };
    EXPECT_EQ(found("./"), "./one.txt ./two/");
    EXPECT_EQ(found("../b/th"), "../b/(th)ree");
    EXPECT_EQ(found(".."), "../a/ ../b/");
    // A typed dot at the start of the name brings out the hidden file that "./" leaves out.
    EXPECT_EQ(found("./.h"), "./(.h)idden");
    EXPECT_EQ(found("./none/"), "FileNotFound");
}

}  // namespace
}  // namespace zelk::workspace

/*
 * Makes real changes in a temporary folder and waits on the watch's descriptor with poll(), as a
 * loop would. One test leads a single path through a chain of changes, the other watches a folder
 * for names that come and go.
 */
#include "base/files/watch.h"

#include <gtest/gtest.h>
#include <poll.h>

#include <filesystem>
#include <fstream>

#include "base/files/file.h"
#include "tests/temp_folder.h"

namespace zelk {
namespace {

namespace fs = std::filesystem;
using Names = std::vector<std::string>;

// Appends and creates the file if it is missing, so each write makes it longer.
void write(const std::string& path, std::string_view text) { std::ofstream(path, std::ios::app) << text; }

// Empty both when time runs out and when the events meant nothing.
Names next(FileWatch& watch, int at_most_ms = 60'000) {
    pollfd readable{watch.fd(), POLLIN, 0};
    if (::poll(&readable, 1, at_most_ms) != 1) return {};
    return watch.changed();
}

TEST(FileWatch, TellsWhateverBecomesOfAFile) {
    test::TempFolder temp;
    // Not even the folder "a" exists when the watch begins.
    const std::string path = temp / "a/b/file", other = temp / "other";
    auto watch = std::move(*FileWatch::open());
    watch.add(path);
    watch.add(other);
    EXPECT_EQ(watch.changed(), Names{});
    struct Case {
        const char* what;
        std::function<void()> change;
        bool told = true;
    };
    // The order matters: each case starts from the files and links that the ones before it left.
    const Case cases[] = {
        {"made, with the folders above it", [&] { fs::create_directories(temp / "a/b"), write(path, "1"); }},
        {"written", [&] { write(path, "2"); }},
        {"a neighbour", [&] { write(path + "2", "x"); }, false},
        {"replaced", [&] { (void)replace_user_file(path, "23"); }},
        {"written again", [&] { write(path, "4"); }},
        {"gone with its folder", [&] { fs::rename(temp / "a/b", temp / "c"); }},
        {"back behind a link", [&] { fs::create_symlink("../c", temp / "a/b"); }},
        {"written there", [&] { write(temp / "c/file", "5"); }},
        {"another folder behind the link",
         [&] {
             // The new link is made under another name and renamed over the old one, so a/b is
             // never missing.
             fs::create_directories(temp / "d"), write(temp / "d/file", "6");
             fs::create_symlink("../d", temp / "a/new"), fs::rename(temp / "a/new", temp / "a/b");
         }},
        {"written in that one", [&] { write(temp / "d/file", "7"); }},
        {"removed", [&] { fs::remove(temp / "d/file"); }},
    };
    for (const Case& c : cases) {
        c.change();
        Names told;
        while (told.empty()) {  // an event that turns out to mean nothing
            pollfd readable{watch.fd(), POLLIN, 0};
            // The neighbour's event wakes poll() but yields no path; the next round then waits 50
            // ms in vain and ends the loop.
            if (::poll(&readable, 1, c.told ? 60'000 : 50) != 1) break;
            told = watch.changed();
        }
        EXPECT_EQ(told, c.told ? Names{path} : Names{}) << c.what;
        // One change can make several events; those left over would count for the next case.
        while (!next(watch, 0).empty()) {}
    }
    watch.remove(path);
    write(other, "x");
    EXPECT_EQ(next(watch), Names{other});
}

TEST(FileWatch, TellsWhatComesToAFolder) {
    test::TempFolder temp;
    auto watch = std::move(*FileWatch::open());
    watch.add(temp.path());
    write(temp / "one", "1");
    EXPECT_EQ(next(watch), Names{temp.path()});
    write(temp / "one", "2");
    // Writing to a file changes no name in its folder.
    EXPECT_EQ(next(watch, 50), Names{});
    fs::remove(temp / "one");
    EXPECT_EQ(next(watch), Names{temp.path()});
}

}  // namespace
}  // namespace zelk

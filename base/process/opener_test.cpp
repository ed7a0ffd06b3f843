/*
 * Puts a script called xdg-open first on PATH that notes its argument in a file, and checks that
 * desktop entries are replaced by their folder while other targets pass unchanged.
 */
#include "base/process/opener.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "tests/temp_folder.h"
#include "tests/until.h"

namespace zelk {
namespace {

TEST(Opener, StartsNoProgramOfAStrangers) {
    test::TempFolder folder;
    const std::string opened = folder / "opened";
    ::chmod(folder.write("xdg-open", "#!/bin/sh\nprintf '%s\\n' \"$1\" >> " + opened + "\n").c_str(), 0700);
    const std::string path = folder.path() + ":/usr/bin:/bin";
    const test::TempEnvironment only("PATH", path.c_str());
    std::string all;
    struct Case {
        const char *target, *opened;
    };
    // In the fourth, %0a is a newline that trimming drops, and the cut at ? keeps /c out of the
    // folder.
    for (const Case& c : {Case{"/shop/Read me.Desktop", "/shop"}, Case{"/shop/notes.txt", "/shop/notes.txt"},
                          Case{"file:///shop/a%2edesktop", "file:///shop"},
                          Case{"File:///shop/a.desktop%0a?b=/c#d", "File:///shop"},
                          Case{"https://example.org/a.desktop", "https://example.org/a.desktop"}}) {
        ASSERT_TRUE(open_with_system(c.target));
        all += std::string(c.opened) + "\n";
        // The opener isn't waited for, so the file is polled; it holds the earlier cases' lines
        // too.
        EXPECT_TRUE(test::until([&] { return folder.read("opened") == all; })) << folder.read("opened");
    }
}

}  // namespace
}  // namespace zelk

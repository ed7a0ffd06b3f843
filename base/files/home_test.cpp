/*
 * Tests how HOME and ZELK_HOME lead to the state folder, which values are refused, and what each
 * StateUse does with the folder on disk. The first two tests need no folders of their own, since
 * they compare paths and errors; the last one works in a temporary folder, and each of its steps
 * builds on the state that the one before left.
 */
#include "base/files/home.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/path.h"
#include "tests/temp_folder.h"

namespace zelk {
namespace {

using test::TempEnvironment;

TEST(Home, FindsTheFoldersOfTheUser) {
    struct Case {
        std::string home, chosen, home_folder, state_folder;
    };
    // A relative HOME counts as none, so the home is then the folder above ZELK_HOME; for "/zelk"
    // that is the root.
    for (const Case& c : {Case{"/home/ana", "", "/home/ana", "/home/ana/.zelk"},
                          Case{"/home/ana", "/srv/state/zelk//", "/home/ana", "/srv/state/zelk"},
                          Case{"relative", "/srv/zk/home", "/srv/zk", "/srv/zk/home"},
                          Case{"", "/zelk", "/", "/zelk"}, Case{"", "", "", ""}}) {
        TempEnvironment home("HOME", c.home.c_str()), chosen("ZELK_HOME", c.chosen.c_str());
        EXPECT_EQ(home_folder(), c.home_folder);
        EXPECT_EQ(state_folder(), c.state_folder);
        EXPECT_EQ(state_path("a/b"), c.state_folder.empty() ? "" : c.state_folder + "/a/b");
    }
}

TEST(Home, RefusesAStateFolderThatCanNotBePrivate) {
    TempEnvironment home("HOME", "/home/ana/");
    struct Case {
        std::string chosen, error;
    };
    // Slashes at the end are cut on both sides before comparing: "///" is the root, and
    // "/home/ana//" equals the HOME "/home/ana/". Every case fails before any folder is made.
    for (const Case& c :
         {Case{"///", "ZELK_HOME can't be the root folder"},
          Case{"state", "ZELK_HOME must be an absolute path"},
          Case{"/home/ana//", "ZELK_HOME can't be your home folder; zelk keeps its folder private"},
          Case{"/etc/passwd/zelk", "ZELK_HOME must name a folder, but it or a folder above it is a file"}}) {
        TempEnvironment chosen("ZELK_HOME", c.chosen.c_str());
        auto checked = check_state_folder();
        ASSERT_FALSE(checked) << c.chosen;
        EXPECT_EQ(checked.error().text, c.error);
    }
}

TEST(Home, OpensTheStateFolderForEachUse) {
    test::TempFolder temp;
    std::string path = join_path(temp.path(), "above/state");
    TempEnvironment chosen("ZELK_HOME", path.c_str());
    ASSERT_TRUE(check_state_folder());
    // So far only "above" exists: reading makes nothing and gives a closed Folder, which counts as
    // false.
    EXPECT_FALSE(*open_state_folder(StateUse::read));
    EXPECT_TRUE(*open_state_folder(StateUse::write));
    ASSERT_EQ(::chmod(path.c_str(), 0775), 0);
    // Reading refuses the group's write bit in 0775 and leaves it there, so that the repair below
    // has something to take away.
    EXPECT_EQ(open_state_folder(StateUse::read).error(), "PrivateStatePermissionsUnsupported");
    EXPECT_TRUE(*open_state_folder(StateUse::repair));
    struct stat status{};
    ASSERT_EQ(::stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0755u);
    EXPECT_TRUE(*open_state_folder(StateUse::read));
    ASSERT_EQ(::rename(path.c_str(), (path + "-real").c_str()), 0);
    // The target is relative to the link's own folder, so the link leads to the real state folder
    // and is refused only for being a link.
    ASSERT_EQ(::symlink("state-real", path.c_str()), 0);
    EXPECT_EQ(open_state_folder(StateUse::read).error(), "DurablePathUnsafe");
    EXPECT_EQ(open_state_folder(StateUse::write).error(), "DurablePathUnsafe");
}

}  // namespace
}  // namespace zelk

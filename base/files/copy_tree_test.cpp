/*
 * Runs copy_tree on real folders below a temporary one. The tests cover which entries are left out
 * and under which error, where each limit ends the copy, and what happens when the target lies
 * inside the source.
 */
#include "base/files/copy_tree.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <map>

#include "tests/temp_folder.h"

namespace zelk {
namespace {

TEST(CopyTree, LeavesOutWhatIsNoFileOrTooDeep) {
    test::TempFolder temp;
    temp.write("from/a", "one");
    temp.write("from/in/b", "two");
    temp.write("from/in/deep/c", "three");
    ASSERT_EQ(::symlink("/etc/passwd", (temp / "from/link").c_str()), 0);
    std::map<std::string, std::string> left_out;
    // A depth of 2 takes in from and from/in. The folder deep would be the third level, so it is
    // told by its own name and its file c is never reached.
    EXPECT_FALSE(copy_tree(
        Folder::open(temp / "from").value(), Folder::open(temp / "to", Folder::Mode::any, true).value(), 2,
        [&](std::string_view name, const Error& why) { left_out.emplace(name, why.name); }));
    EXPECT_EQ(left_out, (std::map<std::string, std::string>{{"link", "SymLinkLoop"}, {"deep", "TooDeep"}}));
    EXPECT_EQ(temp.read("to/a"), "one");
    EXPECT_EQ(temp.read("to/in/b"), "two");
}

TEST(CopyTree, EndsAtWhatItMayNotTake) {
    struct Case {
        std::string_view name;
        CopyRules rules;
        std::string_view error;
    };
    test::TempFolder temp;
    temp.write("from/a", "1234");
    temp.write("from/in/b", "5678");
    const Folder from = Folder::open(temp / "from").value();
    ASSERT_EQ(::chmod((temp / "from/a").c_str(), 0755), 0);
    int number = 0;
    // There are two files of 4 bytes, so the first case fits exactly. With 7 bytes the second file
    // fails whichever comes first, as 4 is more than the 3 that are left.
    for (const Case& c :
         {Case{"all", {.depth = 2, .files = 2, .bytes = 8, .keeps_modes = true}, ""},
          Case{"a file too many", {.files = 1}, "TooLarge"},
          Case{"a byte too many", {.bytes = 7}, "TooLarge"},
          // Limits aren't an entry's fault that one could go on without.
          Case{"still", {.bytes = 7, .goes_on = [](auto, auto&) { return true; }}, "TooLarge"},
          Case{"a folder too deep", {.depth = 1}, "TooDeep"}}) {
        // Each case gets a target of its own: files are made with O_EXCL, so those of an earlier
        // case would be in the way. The first case writes to to0, which is looked at below.
        const std::string to = "to" + std::to_string(number++);
        auto copied = copy_tree(from, Folder::open(temp / to, Folder::Mode::any, true).value(), c.rules);
        EXPECT_EQ(copied ? "" : copied.error().name, c.error) << c.name;
    }
    EXPECT_EQ(temp.read("to0/in/b"), "5678");
    EXPECT_EQ(::access((temp / "to0/a").c_str(), X_OK), 0);

    // Made only after the table has run, whose cases expect a source without links. The default
    // rules have no goes_on, so the link ends the copy.
    ASSERT_EQ(::symlink("a", (temp / "from/in/link").c_str()), 0);
    auto copied =
        copy_tree(from, Folder::open(temp / "linked", Folder::Mode::any, true).value(), CopyRules());
    EXPECT_EQ(copied ? "" : copied.error().name, "SymLinkLoop");
}

TEST(CopyTree, NeverCopiesItsOwnCopy) {
    test::TempFolder temp;
    temp.write("from/a", "one");
    temp.write("from/.git/config", "");
    const Folder to = Folder::open(temp / "from/skills/copy", Folder::Mode::any, true).value();
    auto copied =
        copy_tree(Folder::open(temp / "from").value(), to,
                  {.leaves_out = [](std::string_view name, int) { return name.starts_with(".git"); }});
    EXPECT_TRUE(copied) << copied.error().name;
    EXPECT_EQ(temp.read("from/skills/copy/a"), "one");
    EXPECT_FALSE(to.exists(".git").value());
    // skills is copied like other folders, but the target inside it is skipped, which leaves the
    // copied skills empty.
    EXPECT_TRUE(to.folder("skills").value().names().value().empty());
}

}  // namespace
}  // namespace zelk

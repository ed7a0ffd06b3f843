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
    EXPECT_FALSE(copy_tree(
        Folder::open(temp / "from").value(), Folder::open(temp / "to", Folder::Mode::any, true).value(), 2,
        [&](std::string_view name, const Error& why) { left_out.emplace(name, why.name); }));
    EXPECT_EQ(left_out, (std::map<std::string, std::string>{{"link", "NotAFile"}, {"deep", "TooDeep"}}));
    EXPECT_EQ(temp.read("to/a"), "one");
    EXPECT_EQ(temp.read("to/in/b"), "two");
}

}  // namespace
}  // namespace zelk

/*
 * Checks select_files at its limit with a project of three files: a limit of 3 takes all and
 * leaves only_first at 0, a limit of 2 takes two and sets it to 2.
 */
#include "engine/tools/remote/there/selection.h"

#include <gtest/gtest.h>

#include "tests/temp_folder.h"

namespace zelk::tools::remote {
namespace {

TEST(Selection, TellsWhereAProjectHasMoreFilesThanItTakes) {
    const test::TempFolder project;
    for (const char* file : {"a", "b", "c"}) project.write(file, "");
    for (auto [most, only_first] : {std::pair{3u, 0u}, std::pair{2u, 2u}}) {
        const auto selection = select_files(project.path(), {}, Cancel::never(), most);
        ASSERT_TRUE(selection);
        EXPECT_EQ(selection->files.size(), most);
        EXPECT_EQ(selection->only_first, only_first);
    }
}

}  // namespace
}  // namespace zelk::tools::remote

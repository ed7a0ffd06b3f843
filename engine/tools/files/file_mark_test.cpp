#include "engine/tools/files/file_mark.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "tests/temp_folder.h"

namespace zelk::tools {
namespace {

// Many file systems count in ticks or seconds: the next change has the time of the one before.
TEST(FileMark, TellsWhetherAFileHoldsTheSame) {
    const test::TempFolder folder;
    folder.write("a", "formatted");
    EXPECT_FALSE(FileMark::of(folder / "a", "written").untouched(folder / "a"));
    const FileMark mark = FileMark::of(folder / "a", "formatted");
    EXPECT_TRUE(mark.untouched(folder / "a"));
    ::chmod((folder / "a").c_str(), 0700);
    EXPECT_TRUE(mark.untouched(folder / "a")) << "it holds the same";
}

}  // namespace
}  // namespace zelk::tools

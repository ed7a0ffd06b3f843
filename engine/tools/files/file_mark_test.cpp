#include "engine/tools/files/file_mark.h"

#include <gtest/gtest.h>

#include "tests/temp_folder.h"

namespace zelk::tools {
namespace {

// Many file systems count in ticks or seconds: the next change has the time of the one before.
TEST(FileMark, TellsWhatHasChangedWithinATickOfTheClock) {
    const test::TempFolder folder;
    folder.write("a", "formatted");
    EXPECT_FALSE(FileMark::of(folder / "a", "written").untouched(folder / "a"));
    EXPECT_TRUE(FileMark::of(folder / "a", "formatted").untouched(folder / "a"));
}

}  // namespace
}  // namespace zelk::tools

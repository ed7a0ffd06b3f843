#include "base/text/enum_words.h"

#include <gtest/gtest.h>

#include "base/text/ascii.h"
#include "base/text/cut.h"

namespace zelk {
namespace {

enum class Stage { first, h2, last };
using enum Stage;

TEST(EnumWords, OneTableServesBothDirections) {
    constexpr auto kStages = enum_words<Stage>({{first, "1st"}, {h2, ""}, {last, "end"}});
    static_assert(kStages[last] == "end" && kStages.find("1st") == first);
    EXPECT_FALSE(kStages.find(""));
    EXPECT_FALSE(kStages.find("END"));
    EXPECT_EQ(kStages.find("END", equal_ignoring_case), last);
}

TEST(EnumWords, ATableMustBeWhole) {
    EXPECT_TRUE(is_whole<Stage>({{first, "a"}, {h2, "b"}, {last, "c"}}));
    EXPECT_FALSE(is_whole<Stage>({{first, "a"}, {h2, "b"}}));
    EXPECT_FALSE(is_whole<Stage>({{first, "a"}, {last, "c"}, {h2, "b"}}));
    EXPECT_FALSE(is_whole<Stage>({{first, "a"}, {h2, "b"}, {last, "a"}}));
    EXPECT_FALSE(is_whole<bool>({{false, "no"}}));
}

}  // namespace
}  // namespace zelk

/*
 * Looks words up in both directions, and tries the conditions a table must meet to compile.
 */
#include "base/text/enum_words.h"

#include <gtest/gtest.h>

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
    // is_whole() and has_doubles() are called by themselves, because enum_words() with bad rows
    // wouldn't compile.
    EXPECT_TRUE((is_whole<Stage, int>({{first, 1}, {h2, 1}, {last, 1}})));
    // After two rows the next value, 2, still has a name, so a row is missing.
    EXPECT_FALSE((is_whole<Stage, int>({{first, 1}, {h2, 1}})));
    EXPECT_FALSE((is_whole<Stage, int>({{first, 1}, {last, 1}, {h2, 1}})));
    EXPECT_FALSE((is_whole<bool, int>({{false, 1}})));
    EXPECT_TRUE(has_doubles<Stage>({{first, "a"}, {h2, "b"}, {last, "a"}}));
}

}  // namespace
}  // namespace zelk

/*
 * Pins down the byte limits, the empty cases and the token counts of the text helpers.
 */
#include "base/text/cut.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(Cut, KeepsToItsBytes) {
    EXPECT_EQ(cut_end("abcdef", 6), "abcdef");
    EXPECT_EQ(cut_end("abcdef", 5), "ab...");
    EXPECT_EQ(cut_end("abcdef", 2), "..");
    // The marker takes 3 of the 8 bytes; of the 5 left, one character of 3 bytes fits and the
    // second doesn't.
    EXPECT_EQ(cut_end("日本語", 8, "…"), "日…");
    EXPECT_EQ(cut_middle("0123456789", 7), "01...89");
    EXPECT_EQ(cut_middle("日本語文字", 9, "…"), "日…字");
}

TEST(Cut, TakesTextApart) {
    EXPECT_EQ(trim(" \r\n a b\t"), "a b");
    EXPECT_EQ(trim(" \n"), "");
    EXPECT_EQ(split("a,,b,", ','), (std::vector<std::string_view>{"a", "", "b", ""}));
    EXPECT_EQ(split("", ','), std::vector<std::string_view>{""});
    EXPECT_EQ(collapse_white_space("  two\n\t words "), "two words");
    EXPECT_EQ(join({"a", "", "b"}, ", "), "a, , b");
    EXPECT_TRUE(equal_ignoring_case("Straße", "sTRAßE"));
    EXPECT_FALSE(equal_ignoring_case("a", "ab"));
}

TEST(Cut, EstimatesTokensByWord) {
    EXPECT_EQ(estimate_tokens(""), 0u);
    // Words of 3, 4, 5 and 8 bytes: the fifth byte starts a second token, the eighth doesn't start
    // a third.
    EXPECT_EQ(estimate_tokens("one four\n\tfives 8letters"), 1u + 1 + 2 + 2);
}

}  // namespace
}  // namespace zelk

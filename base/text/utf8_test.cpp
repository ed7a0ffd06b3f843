/*
 * Checks the UTF-8 functions with good, broken and cut text. The expected strings also fix how
 * much one replacement stands for: a sequence that is refused yields one U+FFFD for each of its
 * bytes.
 */
#include "base/text/utf8.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(Utf8, TellsBrokenTextFromGood) {
    struct Case {
        std::string_view text;
        std::string_view valid;  // with U+FFFD for each byte that belongs to no character
    };
    // The long ASCII texts get into the steps of eight bytes, one of them with a broken byte
    // behind such a step.
    for (const Case& c : {Case{"plain text of more than eight bytes", "plain text of more than eight bytes"},
                          Case{"é日😀 and ASCII after it", "é日😀 and ASCII after it"},
                          Case{"eight or more bytes \xff", "eight or more bytes \uFFFD"},
                          Case{"\xc0\xaf", "\uFFFD\uFFFD"},                      // an overlong "/"
                          Case{"\xed\xa0\x80", "\uFFFD\uFFFD\uFFFD"},            // half a surrogate pair
                          Case{"\xf4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},  // above U+10FFFF
                          Case{"cut off \xe6\x97", "cut off \uFFFD\uFFFD"}}) {
        EXPECT_EQ(to_valid_utf8(c.text), c.valid);
        // Text is good exactly when the repair leaves it as it was.
        EXPECT_EQ(is_utf8(c.text), c.text == c.valid) << c.valid;
    }
}

TEST(Utf8, WritesWhatItReads) {
    std::string text;
    // One character for each length from one to four bytes; the last three are the largest of
    // their length.
    for (char32_t c : {U'a', U'\u07ff', U'\uffff', U'\U0010ffff'}) append_utf8(text, c);
    EXPECT_EQ(text, "a\u07ff\uffff\U0010ffff");
    EXPECT_EQ(utf8_step(text, 1).character, U'\u07ff');
}

TEST(Utf8, CutsSplitNoCharacter) {
    // 日 takes bytes 1 to 3, so a limit of 3 would lose its last byte.
    EXPECT_EQ(utf8_prefix("a日本", 3), "a");
    EXPECT_EQ(utf8_prefix("a日本", 4), "a日");
    EXPECT_EQ(utf8_suffix("日本a", 3), "a");
    EXPECT_EQ(utf8_suffix("日本a", 4), "本a");
    EXPECT_EQ(utf8_prefix("\xff\xff\xff", 2), "\xff\xff");  // broken bytes are cut anywhere
    EXPECT_EQ(utf8_prefix("日", 0), "");
}

}  // namespace
}  // namespace zelk

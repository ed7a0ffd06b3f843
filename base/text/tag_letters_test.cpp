/*
 * Feeds show_tag_letters pairs of input and expected text: tag letters outside a flag come back
 * written out, while whole flags and other text, even a character cut off at the end, pass
 * unchanged.
 */
#include "base/text/tag_letters.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(TagLetters, AreWrittenOutWhereTheyMakeNoFlag) {
    // A black flag, the tag letters g, b, s, c, t, and U+E007F as the end.
    const std::string scotland = "\U0001f3f4\U000e0067\U000e0062\U000e0073\U000e0063\U000e0074\U000e007f";
    struct Case {
        std::string text, shown;
    };
    for (const Case& c : {Case{"a\U000e0049\U000e0001b", "a\\u{e0049}\\u{e0001}b"},
                          Case{scotland + "\U000e0049 " + scotland, scotland + "\\u{e0049} " + scotland},
                          Case{"\U0001f3f4\U000e0072\U000e006d\U000e007f",  // an order behind a black flag
                               "\U0001f3f4\\u{e0072}\\u{e006d}\\u{e007f}"},
                          Case{"می\u200cخواهم 葛\U000e0100 \xf3\xa0", "می\u200cخواهم 葛\U000e0100 \xf3\xa0"}})
        EXPECT_EQ(show_tag_letters(c.text), c.shown);
}

}  // namespace
}  // namespace zelk

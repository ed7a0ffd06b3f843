#include "ui/text/direction.h"

#include <gtest/gtest.h>

#include <string>

#include "base/text/utf8.h"

namespace zelk::ui {
namespace {

// The known answers of Unicode's annex 9, and a sentence as models write them.
TEST(Direction, BracketsGoWithTheTextTheyBelongTo) {
    struct Case {
        std::string_view text, levels;  // one for each character
    };
    for (const Case& c : {
             Case{"הפונקציה foo(bar) מחזירה", "111111111222222221111111"}, Case{"ابج book(s)", "11112222222"},
             Case{"abc (def ابج) אבג", "00000000011100111"}, Case{"אבג (ابج def) abc", "11111111122211222"},
             Case{"a(א[ב]!)b", "001111000"}, Case{"a(א]b", "00100"},  // no pair
             Case{"a\u2329א\u3009ב", "00101"},                        // two forms of one bracket
             Case{"\u0661(\u0662)\u0331", "21211"},                   // a mark stays with its bracket
         }) {
        const std::vector<uint8_t> levels = direction_levels(c.text);
        ASSERT_EQ(levels.size(), c.text.size()) << c.text;
        std::string shown;
        for (size_t at = 0; at < c.text.size(); at += utf8_step(c.text, at).size)
            shown += static_cast<char>('0' + levels[at]);
        EXPECT_EQ(shown, c.levels) << c.text;
    }
}

}  // namespace
}  // namespace zelk::ui

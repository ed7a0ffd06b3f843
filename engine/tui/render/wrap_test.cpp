/*
 * Checks that a shortened line ends at a word that can close it, and that wrapped rows count what
 * stands before the text as part of their width.
 */
#include "engine/tui/render/wrap.h"

#include <gtest/gtest.h>

namespace zelk::tui {
namespace {

TEST(ShortenLine, EndsWhereTheReaderIsNotLeftHanging) {
    struct Case {
        std::string_view text;
        int columns;
        std::string_view shown;
    };
    // For "Waited for the end of the" in 24 columns, 23 are left beside the "…": the half word "t"
    // goes first, then "of", which leaves "Waited for the end".
    for (const Case& c : {
             Case{"Ran make test", 13, "Ran make test"},
             Case{"Ran git commit -m 'Show a notice when a session is opened in the background'", 66,
                  "Ran git commit -m 'Show a notice when a session is opened…"},
             Case{"Waited for the end of the", 24, "Waited for the end…"},
             Case{"Searched one, two (three four) and (five six)", 40, "Searched one, two (three four)…"},
             Case{"Ran averyveryverylongwordwithoutanyblank", 20, "Ran averyveryverylo…"},
             Case{"in the", 3, "in…"},
             Case{"a", 0, ""},
         }) {
        std::string shown;
        for (const Span& span : shorten_line({{std::string(c.text), {}, {}}}, c.columns)) shown += span.text;
        EXPECT_EQ(shown, c.shown) << c.columns;
    }
}

TEST(Wrap, EachRowHasRoomForWhatStandsBeforeIt) {
    std::vector<Line> rows;
    // The first row has all 7 columns for "one two"; the others have 5 beside their two blanks, so
    // "three four" breaks.
    wrap({{.text = "one two\nthree four"}}, {.columns = 7, .first = {}, .rest = {{.text = "  "}}}, rows);
    std::string shown;
    for (const Line& row : rows) {
        for (const Span& span : row) shown += span.text;
        shown += '\n';
    }
    EXPECT_EQ(shown, "one two\n  three\n  four\n");
}

}  // namespace
}  // namespace zelk::tui

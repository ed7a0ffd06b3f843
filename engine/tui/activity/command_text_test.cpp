#include "engine/tui/activity/command_text.h"

#include <gtest/gtest.h>

#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

std::string shown(const CommandText& output, int columns) {
    std::vector<Line> rows;
    output.rows(0, output.lines(), columns, built_in_theme(true), rows);
    output.end_rows(columns, {}, built_in_theme(true), rows);
    std::string text;
    for (const Line& row : rows) {
        for (const Span& span : row) text += span.text;
        text += '\n';
    }
    return text;
}

TEST(CommandText, HasWhatATerminalWouldShow) {
    struct Case {
        std::vector<std::string_view> pieces;
        std::string_view shown;
    };
    for (const Case& c : {
             Case{{"10%\r", "20%\r", "done\n"}, "  │ done\n"},
             Case{{"100%\r\x1b[K\nnext\r\n"}, "  │ \n  │ next\n"},  // the bar wipes itself
             Case{{"one\n", "100%\r\x1b[K"}, "  │ one\n"},          // and nothing comes behind it
             Case{{"one\r\r\n", "two\r", "\x1b[?25h\n"}, "  │ one\n  │ two\n"},  // nothing was written over
             Case{{"a\tb\nlonger\tb\n"}, "  │ a   b\n  │ longer      b\n"},      // columns stay in line
         }) {
        CommandText output;
        for (std::string_view piece : c.pieces) output.write(piece, false);
        output.finish();
        EXPECT_EQ(shown(output, 40), c.shown) << c.pieces[0];
    }
}

TEST(CommandText, CountsWhatItDoesNotKeep) {
    CommandText output(90);                                      // a line takes 40 besides its text
    for (int i = 0; i < 100; ++i) output.write("50%\r", false);  // a line that is written over takes no room
    output.write("one\ntwo, which is long\nthree\nfour\n", false);
    output.finish();
    EXPECT_EQ(shown(output, 40), "  │ one\n  │ two, wh\n  │ … 2 lines more\n");
}

}  // namespace
}  // namespace zelk::tui

/*
 * Feeds bytes to a VtScreen and compares what comes out: text, cursor, looks, links, scrollback,
 * replies and the sequences passed on. The table of cases needs no order, for each run gets a
 * screen of its own; the other screen tests feed one screen step by step, so there each check
 * rests on the feeds before it. The last test turns this round: the screen reads what append_sgr
 * wrote, and so shows whether the two agree about looks.
 */
#include "engine/terminal/vt/vt_screen.h"

#include <gtest/gtest.h>

#include "engine/terminal/sgr.h"

namespace zelk::terminal {
namespace {

TEST(VtScreen, ShowsWhatWasWritten) {
    // The cursor counts from 0 and in cells, while positions in sequences count from 1. So
    // "\x1b[1;2H" goes to column 1, and a wide character moves the cursor by 2.
    struct Case {
        std::string_view bytes, shown;
        int column, row;
    };
    // The screen is 10 by 4, so the expected text holds three line feeds even where rows are
    // blank. "a\x1b[999b" shows how a repeat is cut to one row: 1 + 10 letters fill the first row
    // and put one in the second, with the cursor at column 1, row 1.
    for (const Case& c : {
             Case{"one\r\ntwo", "one\ntwo\n\n", 3, 1},
             Case{"0123456789ab", "0123456789\nab\n\n", 2, 1},
             Case{"\x1b[?7l0123456789ab", "012345678b\n\n\n", 9, 0},
             Case{"a\tb", "a       b\n\n\n", 9, 0},
             Case{"1\n2\n3\n4\n5", "2\n3\n4\n5", 1, 3},
             Case{"012345678\n日本\n3\n4\n5\n6", "3\n4\n5\n6", 1, 3},  // nothing is left of rows that went
             Case{"1\n2\n3\n4\x1b[2;3r\x1b[3;1H\nx", "1\n3\nx\n4", 1, 2},
             Case{"abcdef\x1b[1;2H\x1b[2P", "adef\n\n\n", 1, 0},
             Case{"abcdef\x1b[1;2H\x1b[2@", "a  bcdef\n\n\n", 1, 0},
             Case{"a\nb\nc\x1b[2;1H\x1b[L\x1b[4;1Hz", "a\n\nb\nz", 1, 3},
             Case{"abc\ndef\x1b[1;2H\x1b[J", "a\n\n\n", 1, 0},
             Case{"日本語の文字", "日本語の文\n字\n\n", 2, 1},
             Case{"日本\x1b[1;2Hx", " x本\n\n\n", 2, 0},  // never half a wide character
             Case{"012345678日", "012345678\n日\n\n", 2, 1},
             Case{"e\xcc\x81x", "e\xcc\x81x\n\n\n", 2, 0},
             Case{"e\x1a\xcc\x81x", "ex\n\n\n", 2, 0},
             Case{"012345678❤\xef\xb8\x8fx", "012345678\n❤\xef\xb8\x8fx\n\n", 3, 1},  // grows and moves on
             Case{"👨‍👩‍👧x", "👨‍👩‍👧x\n\n\n", 3, 0},
             Case{"🇩🇪x", "🇩🇪x\n\n\n", 3, 0},
             Case{"👍🏽x", "👍🏽x\n\n\n", 3, 0},
             Case{"\xff\xe2\x82x", "\uFFFD\uFFFD\uFFFDx\n\n\n", 4, 0},
             Case{"a\x1b]0;title\x07z\x1b(Bb\x1b[31\x1b[1Cc", "azb c\n\n\n", 5, 0},  // ESC begins anew
             Case{"a\x1b[?1049hb\x1b[?1049lc", "ac\n\n\n", 2, 0},
             Case{"a\x1b[5;5H\x1b[6Ab\x1b[99Bc", "a   b\n\n\n     c", 6, 3},
             Case{"a\x1b[1;2;3;4;5;6;7;8;9;10;11;12;13;14;15;16;17;18mb", "ab\n\n\n", 2, 0},
             Case{"ab\x1b[3b\x1b[31m\x1b[2b", "abbbbbb\n\n\n", 7, 0},
             Case{"a\x1b[999b", "aaaaaaaaaa\na\n\n", 1, 1},                   // a row at most
             Case{"\x1b(0lqk\x1b(Bq\x1b)0\x0ex\x0fx", "┌─┐q│x\n\n\n", 6, 0},  // frames without UTF-8
             Case{"日本\x1b[1;2Habc", " abc\n\n\n", 4, 0},
             Case{"0123456789ab\rcdefghijklmn", "0123456789\ncdefghijkl\nmn\n", 2, 2},
             Case{"x\x1b"
                  "cy",
                  "y\n\n\n", 1, 0},
         }) {
        // Once in one piece and once byte by byte: what is half read, be it a character or a
        // sequence, must survive from one feed to the next.
        for (size_t piece : {c.bytes.size(), size_t{1}}) {
            VtScreen screen({.columns = 10, .rows = 4});
            for (size_t at = 0; at < c.bytes.size(); at += piece) screen.feed(c.bytes.substr(at, piece));
            // PrintToString escapes control bytes, which would otherwise act on the terminal that
            // shows the failure.
            EXPECT_EQ(screen.text(), c.shown)
                << testing::PrintToString(std::string(c.bytes)) << " by " << piece;
            EXPECT_EQ(screen.cursor().column, c.column) << testing::PrintToString(std::string(c.bytes));
            EXPECT_EQ(screen.cursor().row, c.row) << testing::PrintToString(std::string(c.bytes));
        }
    }
}

TEST(VtScreen, ShowsAnUpdateWhenItIsComplete) {
    VtScreen screen;
    screen.feed("\x1b[?2026hnew");
    EXPECT_EQ(screen.row_text(0), "");
    screen.feed(" text\x1b[?20");
    // The end of the update is itself cut in two. "!" comes after it and shows at once; "?"
    // already belongs to a second update and is held back.
    screen.feed("26l!\x1b[?2026h?");
    EXPECT_EQ(screen.row_text(0), "new text!");
    // \xe2 begins a character of three bytes, and the ESC breaks it off. It must become U+FFFD
    // inside the update, before the full stop that follows.
    screen.feed("\xe2\x1b[?2026l.");  // what breaks off in it doesn't wait for the next
    EXPECT_EQ(screen.row_text(0), "new text!?\uFFFD.");
}

TEST(VtScreen, KeepsLooksLinksAndScrollback) {
    VtScreen screen({.columns = 20, .rows = 2, .scrollback = 2});
    screen.feed("\x1b[1;38:2:10:20:30;48;5;300mx\x1b]8;id=1;https://a.b/c\x1b\\y\x1b]8;;\x1b\\\x1b[mz");
    // The index 300 doesn't fit a palette of 256 and is expected as 255.
    Style style{
        .text = {Colour::Kind::rgb, 10, 20, 30}, .background = {Colour::Kind::indexed, 255}, .bold = true};
    EXPECT_EQ(screen.cell(0, 0).style, style);
    EXPECT_EQ(screen.link(screen.cell(1, 0)), "https://a.b/c");
    EXPECT_EQ(screen.link(screen.cell(2, 0)), "");
    // Each round writes over the same cell with a new address, far more than the screen has cells.
    // The first x still lands in column 3, behind "xyz"; only then does \r lead back to column 0.
    for (int i = 0; i < 1000; ++i) screen.feed("\x1b]8;;u" + std::to_string(i) + "\x1b\\x\r");
    EXPECT_EQ(screen.link(screen.cell(0, 0)), "u999");
    // Two of the three line feeds push a row out, "xyzx" and then "1", which is just what the
    // scrollback of 2 holds.
    screen.feed("\x1b]8;;\x1b\\\n1\n2\n3");
    EXPECT_EQ(screen.scrollback(), (std::deque<std::string>{"xyzx", "1"}));
}

TEST(VtScreen, AnswersWhatProgramsAsk) {
    VtScreen screen;
    std::string asked;
    screen.on_other([&](std::string_view what) { asked += std::string(what) + "|"; });
    // The cursor stands at column 2, so the answer says 3. The last two questions aren't answered
    // here but go to on_other, without ESC and BEL.
    screen.feed("ab\x1b[c\x1b[6n\x1b[?6n\x1b[18t\x1b[?996n\x1b]11;?\x07");
    EXPECT_EQ(screen.take_replies(), "\x1b[?1;2c\x1b[1;3R\x1b[?1;3R\x1b[8;24;80t");
    EXPECT_EQ(asked, "[?996n|]11;?|");
}

// Whatever look follows another, the difference leads there.
TEST(Sgr, DifferencesLeadFromOneLookToAnother) {
    std::vector<Style> styles{{}};
    styles.push_back({.bold = true, .dim = true});
    // One code (22) ends both bold and dim, so the way here from the look before must set dim
    // again after ending bold.
    styles.push_back({.dim = true, .underline = true});
    styles.push_back({.text = {Colour::Kind::indexed, 3}, .bold = true, .italic = true, .strike = true});
    styles.push_back({.text = {Colour::Kind::indexed, 12}, .background = {Colour::Kind::indexed, 200}});
    styles.push_back({.background = {Colour::Kind::rgb, 1, 2, 3}, .inverse = true});
    for (const Style& from : styles) {
        for (const Style& to : styles) {
            std::string bytes;
            // A new screen starts with the plain look, so the bytes first lead to `from`; only the
            // second part is the difference under test.
            append_sgr(bytes, {}, from);
            append_sgr(bytes, from, to);
            VtScreen screen;
            screen.feed(bytes + "x");
            EXPECT_EQ(screen.cell(0, 0).style, to) << testing::PrintToString(bytes);
        }
    }
}

}  // namespace
}  // namespace zelk::terminal

/*
 * Compares the display functions with tables of inputs and expected results. The first tests cover
 * how outside text is escaped, cut and put on one line; the later ones cover its width in a
 * terminal and the cuts by that width. Many cases stand at an edge: a limit of 0, a character or
 * escape that just doesn't fit, bytes that are no UTF-8.
 */
#include "base/text/display.h"

#include <gtest/gtest.h>

#include "base/text/width.h"

namespace zelk {
namespace {

TEST(Display, ShowsOutsideTextSafely) {
    struct Case {
        std::string_view text, shown, with_lines;
    };
    // The two results differ only for line feeds and tabs. A carriage return is escaped in both,
    // as it would send the cursor back over the line.
    for (const Case& c : {
             Case{"plain é 日 ❤️", "plain é 日 ❤️", "plain é 日 ❤️"},
             Case{"\x1b[2J\x7f", "\\x1b[2J\\x7f", "\\x1b[2J\\x7f"},
             Case{"a\r\n\tb\r", "a\\x0d\\x0a\\x09b\\x0d", "a\n\tb\\x0d"},
             Case{"\xff\xe6\x97", "\\xff\\xe6\\x97", "\\xff\\xe6\\x97"},
             Case{"gpj.\u202eexe", "gpj.\\u{202e}exe", "gpj.\\u{202e}exe"},  // would read exe.jpg
             Case{"const x\u3164 = a\u00ad", "const x\\u{3164} = a\\u{00ad}",
                  "const x\\u{3164} = a\\u{00ad}"},
             Case{"\u0085\U000e0041", "\\u{0085}\\u{e0041}", "\\u{0085}\\u{e0041}"},
         }) {
        EXPECT_EQ(printable(c.text), c.shown);
        EXPECT_EQ(printable(c.text, Keep::lines_and_tabs), c.with_lines);
    }
}

TEST(Display, LeavesProseReadable) {
    // The joiner, the non-joiner and the tab stay, while the control character, the escape byte
    // and the broken byte still show.
    EXPECT_EQ(printable("👨\u200d👩\tمی\u200cخواهم\u0085\x1b\xff", Keep::prose),
              "👨\u200d👩\tمی\u200cخواهم\\u{0085}\\x1b\\xff");
    // Prose doesn't let direction characters through: they could make one name read as another.
    EXPECT_EQ(printable("src/\u202egpj.exe\u2066\u2069", Keep::prose),
              "src/\\u{202e}gpj.exe\\u{2066}\\u{2069}");
}

TEST(Display, PutsTextOnOneLine) {
    struct Case {
        std::string_view text;
        int columns;
        std::string_view shown;
    };
    // "plainly" in 5 columns keeps four letters and leaves the last column to "…". The Japanese
    // text is 10 wide: of 6 columns "…" takes one, and a third character would make it 7, so the
    // result has 5.
    for (const Case& c :
         {Case{"plain", 5, "plain"}, Case{"plainly", 5, "plai…"}, Case{"two\r\nlines\n", 10, "two lines"},
          Case{"\x1b[2J", 10, "\\x1b[2J"}, Case{"日本語の文", 6, "日本…"},  // never half a wide character
          Case{"any", 0, ""}}) {
        EXPECT_EQ(one_line(c.text, c.columns), c.shown);
    }
    EXPECT_EQ(one_line(std::string(100000, 'x'), 3), "xx…");
}

TEST(Display, CutsPrintableTextToItsBytes) {
    struct Case {
        std::string_view text;
        size_t bytes;
        std::string_view shown;
        bool was_cut;
    };
    // "a\nbcd" is 8 bytes once its line feed is "\x0a". Of 7 bytes the dots take three, and the
    // escape would end at byte 5 where 4 are left, so only "a" stays before them.
    for (const Case& c : {Case{"abcdef", 6, "abcdef", false}, Case{"abcdef", 5, "ab...", true},
                          Case{"ab", 1, ".", true}, Case{"a", 0, "", true}, Case{"", 0, "", false},
                          Case{"a\nbcd", 7, "a...", true},  // an escape stays whole
                          Case{"é", 1, ".", true}}) {
        // It starts as the opposite of the expected value, so a call that doesn't write it fails
        // the test.
        bool was_cut = !c.was_cut;
        EXPECT_EQ(cut_printable(c.text, c.bytes, &was_cut), c.shown);
        EXPECT_EQ(was_cut, c.was_cut) << c.text;
    }
}

TEST(Display, MarkupCannotLeaveItsTag) {
    EXPECT_EQ(escape_markup("</note> \"&'\t\u2028\u0085é"),
              "&lt;/note&gt; &quot;&amp;'&#x09;&#x2028;&#x85;é");
}

TEST(Width, CountsTerminalColumns) {
    struct Case {
        std::string_view text;
        int columns;
    };
    // The keycap joins only the last digit of 12345678: seven digits of one column and one of two
    // make 9. A sequence that breaks off, as "\x1b[12", takes no column.
    for (const Case& c : {
             Case{"a long run of plain text", 24},
             Case{"a\tb", 2},
             Case{"\x1b[31mred\x1b[0m", 3},
             Case{"\x1b]8;;https://a.b\x1b\\link\x1b]8;;\a", 4},
             Case{"e\u0301", 1},
             Case{"日本", 4},
             Case{"สวัสดีครับ", 7},
             Case{"हिन्दी", 5},  // two of its vowels stand beside their letters
             Case{"\u05d0\u05b8", 1},
             Case{"か\u3099", 2},  // as Macs write it in names of files, and so the next
             Case{"\u1112\u1161\u11ab", 2},
             Case{"\xe4\xb8", 2},  // two broken bytes
             Case{"🇩🇪", 2},
             Case{"👨‍👩‍👧", 2},          // a flag, a family
             Case{"\U0001f468\u200d\U0001f469", 4},  // no emoji that terminals know
             Case{"❤️", 2},
             Case{"\u2764", 1},
             Case{"⌚\ufe0e", 2},  // with and without colour
             Case{"1\ufe0f\u20e3", 2},
             Case{"1\u20e3", 1},
             Case{"12345678\ufe0f\u20e3", 9},
             Case{"\x1b", 0},
             Case{"\x1b[12", 0},
             Case{"\x1b(B\x1b=é", 1},
             Case{"\x1bé", 1},
         }) {
        // printable() keeps the sequences of a failing case from acting on the terminal that shows
        // the message.
        EXPECT_EQ(display_width(c.text), c.columns) << printable(c.text);
    }
}

TEST(Width, CutsByColumns) {
    EXPECT_EQ(fit_columns("你好", 3), "你");
    EXPECT_EQ(fit_columns("ae\u0301b", 2), "ae\u0301");
    EXPECT_EQ(fit_columns("ab", 0), "");
    // A sequence takes no column, so it stays at the end of a text that fits. With c behind it,
    // which doesn't fit, the cut comes before it.
    EXPECT_EQ(fit_columns("ab\x1b[0m", 2), "ab\x1b[0m");
    EXPECT_EQ(fit_columns("ab\x1b[0mc", 2), "ab");

    EXPECT_EQ(fit_words("hello world", 8), "hello");
    // Six columns would hold one of the blanks, but none is left at the end of a cut line.
    EXPECT_EQ(fit_words("hello  world", 6), "hello");
    EXPECT_EQ(fit_words("helloworld", 8), "hellowor");
    EXPECT_EQ(fit_words("hello", 5), "hello");
}

TEST(Width, KeepsPunctuationWithItsWord) {
    EXPECT_EQ(unbreakable_start("中文。"), "中");
    // Closing marks stay with what stands before them, and an opening one with what follows.
    EXPECT_EQ(unbreakable_start("文。」a"), "文。」");
    EXPECT_EQ(unbreakable_start("「中」"), "「中」");
    EXPECT_EQ(unbreakable_start("hello world。中"), "hello world。");
    EXPECT_EQ(unbreakable_start(""), "");
}

}  // namespace
}  // namespace zelk

/*
 * Checks the path from Markdown to the screen at two levels. The inline cases call
 * inline_markdown() directly and compare through marked(), which writes each span's looks as
 * signs. Most other tests send a whole text through MarkdownReader and markdown_rows() by way of
 * rows(), which keeps only the characters, so looks aren't compared there. That path doesn't draw
 * the gaps between blocks either, so the expected text has no blank rows for them.
 */
#include <gtest/gtest.h>

#include "engine/tui/render/inline_markdown.h"
#include "engine/tui/render/markdown_rows.h"
#include "engine/tui/render/table_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

const Theme& theme() { return built_in_theme(true); }

// The looks as signs, so that a table of cases can be read.
std::string marked(const Line& line) {
    std::string text;
    for (const Span& span : line) {
        std::string signs;
        if (span.style.bold) signs += 'b';
        if (span.style.italic) signs += 'i';
        if (span.style.strike) signs += 's';
        // Code is told by the `text` of its style alone, so another look with the same value would
        // get this sign too.
        if (span.style.text == theme().code.text) signs += 'c';
        if (!span.link.empty()) signs += "->" + span.link + " ";
        // Signs add up: a bold b that links to src reads "{b->src :b}".
        text += signs.empty() ? span.text : "{" + signs + ":" + span.text + "}";
    }
    return text;
}

TEST(InlineMarkdown, ReadsALine) {
    struct Case {
        std::string_view text, shown, while_it_streams;
    };
    for (const Case& c : {
             Case{"a **b** _c_ ~~d~~", "a {b:b} {i:c} {s:d}", ""},
             Case{"***both*** and **a *b* c**", "{bi:both} and {b:a }{bi:b}{b: c}", ""},
             Case{"snake_case_name 2*3*4 a * b", "snake_case_name 2{i:3}4 a * b", ""},
             Case{"`a **b**` ``x`y``", "{c:a **b**} {c:x`y}", ""},
             Case{"\\*no\\* &lt;x&gt; &#x41; &nope;", "*no* <x> A &nope;", ""},
             Case{"[t](https://e.org/a(b) \"title\")", "{->https://e.org/a(b) :t}", ""},
             Case{"see https://e.org/x_y. <a@e.org>",
                  "see {->https://e.org/x_y :https://e.org/x_y}. "
                  "{->mailto:a@e.org :a@e.org}",
                  ""},
             Case{"![](https://e.org/i.png) [x]", "{->https://e.org/i.png :▧ image} [x]", ""},
             Case{"an **open end", "an **open end", "an {b:open end}"},
             Case{"an `open end", "an `open end", "an {c:open end}"},
             Case{"held **", "held **", "held "},
             Case{"a [`b` **c**](sr", "a [{c:b} {b:c}](sr", "a {c:b} {b:c}"},
             Case{"at <https://e.o", "at <https://e.o", "at https://e.o"},
             Case{"**注意：**请。**中文**は**「重要」**です **굵게(b)**는 a*\"b\"*c",
                  "{b:注意：}请。{b:中文}は{b:「重要」}です {b:굵게(b)}는 a*\"b\"*c", ""},
             Case{"vector<std::string> <b>", "vector<std::string> <b>", ""},
             Case{"$x_i = \\$5$ \\(a*b*c\\) \\[\\frac{a}{b}\\] $$x^2$$ `$x$`",
                  "{i:xᵢ = $5} {i:a*b*c} {i:a/b} {i:x²} {c:$x$}", ""},
             Case{"$5 and $10, $HOME/$USER \\(see below\\) \\[x\\] $$ or kill $$; $$E$$",
                  "$5 and $10, $HOME/$USER (see below) [x] $$ or kill $$; {i:E}", ""},
             Case{"[`a[0]` b](src) [`a] b](src) [a [b] c](src)",
                  "{c->src :a[0]}{->src : b} [`a] b](src) [a [b] c](src)", ""},
             Case{"an *array[0", "an *array[0", "an {i:array0}"},
             Case{"**over\ntwo** `lines\nof` *text\\\nnow*", "{b:over\ntwo} {c:lines\nof} {i:text\nnow}", ""},
             Case{"an *open\n`end", "an *open\n`end", "an {i:open\n}{ic:end}"},
             Case{"[`a.cpp` and **b**](src)", "{c->src :a.cpp}{->src : and }{b->src :b}", ""},
             Case{"[to *https://a.org*](src) [on\ntwo](src)",
                  "{->src :to }{i->src :https://a.org} [on\ntwo](src)", ""},
             Case{"[https://bank.example](https://evil.example)",
                  "{->https://evil.example :https://bank.example} (evil.example)", ""},
         }) {
        EXPECT_EQ(marked(inline_markdown(c.text, theme())), c.shown) << c.text;
        // An empty column means that the open form isn't compared, not that nothing shows.
        if (c.while_it_streams.empty()) continue;
        EXPECT_EQ(marked(inline_markdown(c.text, theme(), {.open = true})), c.while_it_streams) << c.text;
    }
}

TEST(InlineMarkdown, TakesHostileTextInItsStride) {
    for (const char* piece : {"*a ", "**a*", "[", "`", "_*~~", "![a](", "<", "\\(", "$a", "$$ "}) {
        std::string text;
        while (text.size() < 30000) text += piece;
        // Each text is at least 30000 bytes of marks opened over and over; it may not fall apart
        // into more spans than it has bytes.
        EXPECT_LE(inline_markdown(text, theme(), {.open = true}).size(), text.size());
    }
}

std::string rows(std::string_view markdown, int columns) {
    MarkdownReader reader;
    reader.add(markdown);
    // Without this, take() would lack the block that is still open and the footnotes.
    reader.finish();
    std::vector<Line> lines;
    for (const MarkdownBlock& block : reader.take()) markdown_rows(block, columns, theme(), false, lines);
    std::string text;
    for (const Line& line : lines) {
        for (const Span& span : line) text += span.text;
        text += '\n';
    }
    return text;
}

TEST(MarkdownRows, TablesFitAnyWidth) {
    constexpr std::string_view kTable = "| Name | What it is for |\n|--|--|\n| `a` | one two three four |\n";
    EXPECT_EQ(rows(kTable, 30),
              "  ┌──────┬───────────────────┐\n"
              "  │ Name │ What it is for    │\n"
              "  ├──────┼───────────────────┤\n"
              "  │ a    │ one two           │\n"
              "  │      │ three four        │\n"
              "  └──────┴───────────────────┘\n");
    // Too narrow for a frame: a value stands beside its heading where both fit, and below it
    // otherwise.
    EXPECT_EQ(rows(kTable, 12),
              "  Name: a\n"
              "  What it\n"
              "  is for\n"
              "    one two\n"
              "    three\n"
              "    four\n");
    EXPECT_EQ(rows("|Key|Long heading|\n|-|-|\n|a\tb|c|\n", 12).find('\t'), std::string::npos);
    // An escaped pipe belongs to its cell, in code as well.
    EXPECT_TRUE(rows("|`a \\| b`|c \\| d|\n|-|-|\n", 30).contains("│ a | b │ c | d │"));
    EXPECT_EQ(rows("a | b\nno table", 20), "  a | b\n  no table\n");
}

TEST(MarkdownRows, ProseGivesWayToValues) {
    const ColumnNeeds path{50, 50, false}, number{5, 5, false}, text{200, 10, true};
    // The widths use up what there is, 50 + 5 + 35 = 90, and the prose alone gives way.
    EXPECT_EQ(fit_table({path, number, text}, 90), (std::vector{50, 5, 35}));
    // Now the path shrinks too, but the number keeps its 5: 35 + 5 + 20 = 60.
    EXPECT_EQ(fit_table({path, number, text}, 60), (std::vector{35, 5, 20}));
    EXPECT_EQ(fit_table({text, text}, 90), (std::vector{45, 45}));
}

TEST(MarkdownRows, LongLinesHangBelowTheirText) {
    // Of 14 columns the margin, the bar and the bullet take 2 each. "one two" fits the 8 that are
    // left, which is also the least for which the edges stay.
    EXPECT_EQ(rows("> - one two three\n", 14), "  │ • one two\n  │   three\n");
    EXPECT_EQ(rows("a[^x]\n\n[^x]: one\n  two\n", 14), "  a[1]\n  [1] one\n      two\n");
    // Each of these characters is two columns wide, so five fill the 10 beside the margin.
    EXPECT_EQ(rows("日本語の文章です。", 12), "  日本語の文\n  章です。\n");
    EXPECT_EQ(rows("```\n  indented_code_line\n```\n", 14),
              "  ────────────\n    indented_c\n    ode_line\n  ────────────\n");
}

TEST(MarkdownRows, AnIndentCountsFromWhereAnItemsTextBegins) {
    constexpr std::string_view kFramed = "  ──────\n  x\n  ──────\n";
    const auto framed = [&](std::string_view before, std::string_view after = "") {
        return std::string(before).append(kFramed).append(after);
    };
    for (const auto& [text, shown] : std::vector<std::pair<std::string_view, std::string>>{
             {"1. a\n\n    ```\n    x\n    ```\n\n    b\n", framed("    1. a\n", "       b\n")},
             {"1. a\n b\n\n    ```\n    x\n    ```\n", framed("    1. a\n   b\n")},  // b belongs to it
             {"- a\n\n\t```\n\tx\n\t```\n", framed("  • a\n")},
             {"- a\n\n      x\n", framed("  • a\n")},
             {"10) a\n\n       b\n\n        x\n", framed("   10) a\n       b\n")},
             {"-\ta\n\n\tb\n\n\t\tx\n", framed("  • a\n    b\n")},
             {"- a\n  - b\n\n    c\n\n  d\n", "  • a\n    • b\n      c\n    d\n"},
             {"- a\n\n# b\n\n    x\n", framed("  • a\n  b\n")},  // it ended the item
             {"- a\n***\n\n    x\n", framed("  • a\n  " + rows("***", 20).substr(2))},
             {"1. ```\n   x\n   ```\n2. b\n", framed("    1. \n", "    2. b\n")},
             {"```x``` and\n```\nx\n```\n", framed("  x and\n")},
         }) {
        EXPECT_EQ(rows(text, 20), shown) << text;
    }
}

TEST(MarkdownRows, AParagraphIsReadAsOneText) {
    // The bold runs over the item's lines, but a new item starts a new text, so its "**" stays.
    EXPECT_EQ(rows("- **a\n  b** | c\n  d\n- **e\n", 20), "  • a\n    b | c\n    d\n  • **e\n");
    // d joins the quote without a mark of its own, and the empty quoted line keeps the two
    // backticks from pairing.
    EXPECT_EQ(rows("> *a\n> b* c\nd `e\n>\n> f`\n", 20), "  │ a\n  │ b c\n  │ d `e\n  │ \n  │ f`\n");
    EXPECT_EQ(rows("*a\n# b*\nc*\n", 20), "  *a\n  b*\n  c*\n");
    EXPECT_EQ(rows("a\n|b|c|\n|-|-|\n", 20), "  a\n" + rows("|b|c|\n|-|-|\n", 20));
}

TEST(MarkdownRows, QuotesHoldCodeToo) {
    // Between the fences stars and a second ">" stay as they are, while the lines around them are
    // read as Markdown.
    EXPECT_EQ(rows("> *a*:\n> ```py\n> # *b*\n>\n>   > c\n> ```\n> *d*\n", 20),
              "  │ a:\n  │ # *b*\n  │ \n  │   > c\n  │ d\n");
    EXPECT_EQ(rows("> ~~~\n> > *a*\n*b*\n", 20), "  │ > *a*\n  b\n");  // it ends with the quote
}

TEST(Markdown, AnOpenLineNumbersNoFootnote) {
    MarkdownReader reader;
    reader.add("a[^b]\n\n[^c]");
    // Just the open line comes back; the finished paragraph waits in done_ for take().
    EXPECT_EQ(reader.rest().size(), 1u);
    reader.add(": nobody refers to it\n\n[^b]: c\n");
    reader.finish();
    // 1 is the number of b and "c" its text. The note labelled c has no reference, so it is left
    // out.
    EXPECT_EQ(reader.take().back().text, "1 c");
}

TEST(Markdown, CodeWithTabsFitsANarrowScreen) {
    MarkdownReader reader;
    // The start of an answer counts like a blank line before it, so this is indented code: the
    // first tab is taken off and the other two stay in its text.
    reader.add("\t\t\v\t.\n");
    reader.finish();
    std::vector<Line> rows;
    for (const MarkdownBlock& block : reader.take())
        markdown_rows(block, 8, built_in_theme(true), false, rows);
    for (const Line& row : rows) EXPECT_LE(line_width(row), 8);
}

}  // namespace
}  // namespace zelk::tui

/*
 * Checks the reader by turning its blocks back into one line of text and comparing that with what
 * is expected. The two `written` functions make that line: one marks up styled text, the other
 * names the blocks and goes down into their children. Further tests hold the reader to a
 * near-linear time on long input and to a limit on nesting, which `depth_of` measures. The last
 * one covers the two helpers that tell paths and file names from other text.
 */
#include "app/markdown/document.h"

#include <gtest/gtest.h>

#include "app/state/references.h"

namespace zelk::app {
namespace {

// Plain text is copied up to each style, then the styled piece goes in angle brackets with its
// marks before it: bold and italic "both" becomes "<bi both>". This relies on styles being in
// order and not overlapping, since `at` only moves forward.
std::string written(const InlineText& text) {
    std::string out;
    size_t at = 0;
    for (const InlineStyle& style : text.styles) {
        out += text.text.substr(at, style.begin - at);
        // The letters come in a fixed order, so an expected text must say "bi", not "ib". A link
        // follows as "->" and its target.
        std::string marks = std::string(style.bold ? "b" : "") + (style.italic ? "i" : "") +
                            (style.strike ? "s" : "") + (style.code ? "c" : "") + (style.muted ? "m" : "") +
                            (style.link.empty() ? "" : "->" + style.link);
        out += "<" + marks + " " + text.text.substr(style.begin, style.end - style.begin) + ">";
        at = style.end;
    }
    return out + text.text.substr(at);
}

// Blocks side by side are parted by " | ", children stand in braces, and each table row begins
// with " /" and ends its cells with ";". Empty names, words and children leave no trace, so a rule
// is just "rule".
std::string written(const std::vector<MarkdownBlock>& blocks) {
    // Indexed by the block's kind, so the order must be that of `MarkdownBlock::Kind`. A kind
    // added there needs its name at the same place here.
    static constexpr std::string_view kNames[] = {"p",     "h",    "quote", "alert", "list", "item",   "code",
                                                  "table", "math", "rule",  "image", "note", "meaning"};
    std::string out;
    for (const MarkdownBlock& block : blocks) {
        out += (out.empty() ? "" : " | ") + std::string(kNames[block.kind]);
        if (block.kind == MarkdownBlock::heading) out += std::to_string(block.level);
        if (!block.name.empty()) out += "(" + block.name + ")";
        if (!block.words.text.empty()) out += ": " + written(block.words);
        for (const auto& row : block.rows) {
            out += " /";
            for (const InlineText& cell : row) out += " " + written(cell) + ";";
        }
        if (!block.children.empty()) out += " {" + written(block.children) + "}";
    }
    return out;
}

TEST(Markdown, ReadsDocuments) {
    struct Case {
        std::string_view text, read;
    };
    // Each case is read on its own with `as_typed` off. A failure prints the source text, which
    // tells the cases apart.
    for (const Case& c : {
             Case{"# Title\n\nOne **bold *both*** line\nand its end.",
                  "h1: Title | p: One <b bold ><bi both> line and its end."},
             Case{"1. one\n2. two\n   - [x] done\n",
                  "list {item(1.) {p: one} | item(2.) {p: two | list {item(☑) {p: done}}}}"},
             Case{"> [!WARNING]\n> Hot", "alert(warning) {p: Hot}"},
             Case{"> [!WARNINGS]\n> Hot", "quote {p: [!WARNINGS] Hot}"},
             Case{"> [!WARhttps://NING] x", "alert(warning) {p: x}"},  // a link within the mark
             Case{"```py x\na = 1\n\n```", "code(py): a = 1"},
             Case{"```\nstill open", "code: still open"},
             Case{"| a | b |\n|---|---|\n| `1` | 2 |\n", "table / a; b; / <c 1>; 2;"},
             Case{"|a|b|\n|-|-|\n|`x \\| y`|1<br/>2<BR>3|\n", "table / a; b; / <c x | y>; 1\n2\n3;"},
             Case{"**注意：**请。**中文**は**「重要」**です **굵게(b)**는 `中**（`",
                  "p: <b 注意：>请。<b 中文>は<b 「重要」>です <b 굵게(b)>는 <c 中**（>"},
             Case{"a vector<int>, vector<std::string>, <your-token> and <KBD class='x'>b</kbd><!-- c -->",
                  "p: a vector<int>, vector<std::string>, <your-token> and b"},
             Case{"a|b\n:-|-\n1|2", "table / a; b; / 1; 2;"},
             Case{"See https://www.example.com/a/. <b>No</b> &amp; &hellip;",
                  "p: See <->https://www.example.com/a/ example.com/a>. No & …"},
             Case{"[https://*bank*.example](https://evil.example) [x](https://evil.example)",
                  "p: <->https://evil.example https://><i->https://evil.example bank>"
                  "<->https://evil.example .example> (evil.example) <->https://evil.example x>"},
             Case{"![A cat](cat.png)", "image(cat.png): A cat"},
             Case{"a\n\n---\n", "p: a | rule"},
             Case{"So[^1] it[^b] is[^c].\n\n[^1]: Because\n    of *that*.\n\n    - and this\n[^b]: Or "
                  "not.\nEnd",
                  "p: So<m ¹> it<m b> is[^c]. | note(1) {p: Because of <i that>. | list {item(•) {p: and "
                  "this}}} | "
                  "note(b) {p: Or not. End}"},
             Case{"*Tea*\nCoffee\n: Hot\n: or cold\n\nMilk\n\n: White\n\nEnd",
                  "p: <bi Tea> | p: <b Coffee> | meaning {p: Hot} | meaning {p: or cold} | p: <b Milk> | "
                  "meaning {p: White} | p: End"},
             Case{"```\na\n: b\n[^1]: c\n```\n\n- a\n: b",
                  "code: a\n: b\n[^1]: c | list {item(•) {p: a : b}}"},
             Case{"$$x^2$$", "math: x²"},
             Case{"| a | b |\n|---|---|\n| see ![it](i.png) | $$x^2$$ |\n",
                  "table / a; b; / see <->i.png it>; <i x²>;"},
             Case{"H~2~O, ~~*no*~~, ~~a~n~ b~~, x^2^, ~done~, 2^nd^ and 2^10, [^a][^b], \\^2^, `a^2^`, "
                  "https://a.b/^2^",
                  "p: H₂O, <is no>, <s aₙ b>, x², <s done>, 2nd and 2^10, [^a][^b], ^2^, <c a^2^>, "
                  "<->https://a.b/^2^ "
                  "a.b/^2^>"},
             Case{"$5 and $10, US$20–$30, $HOME/$USER `$a-$b` \\$x, $n$th, $x^2$. https://a.b/$c [$d](/$e)",
                  "p: $5 and $10, US$20–$30, $HOME/$USER <c $a-$b> $x, <i n>th, <i x²>. <->https://a.b/$c "
                  "a.b/$c> "
                  "<->/$e $d>"},
             Case{"at ${HOST}:${PORT}, $(SRC)/$(FILE), $NAME$ENDING",  // variables, too
                  "p: at ${HOST}:${PORT}, $(SRC)/$(FILE), $NAME$ENDING"},
             Case{"O(n^2+m^2)", "p: O(n^2+m^2)"},
             Case{"so $\\alpha_i = \\$5$ is", "p: so <i αᵢ = $5> is"},
             Case{"so \\(x_i * 2\\) ﷺ, \\(n\\):\n\\[ a^2 * b^2\n= c^2 \\]\nas `\\(x^2\\)` or `\\(` and `\\)`",
                  "p: so <i xᵢ * 2> ﷺ, <i n>:  | math: a² * b² = c² | p: as <c \\(x^2\\)> or <c \\(> and <c "
                  "\\)>"},
             Case{"```\n\\[\nx^2\n\\] $a$\n```\nsome \\(see below\\), file\\(s\\), \\[x\\] [y](a\\(b+c\\))",
                  "code: \\[\nx^2\n\\] $a$ | p: some (see below), file(s), [x] <->a(b+c) y>"},
         }) {
        EXPECT_EQ(written(read_markdown(c.text)), c.read) << c.text;
    }
    // With `as_typed` the line break stays a break, where the first case above turns one into a
    // space.
    EXPECT_EQ(written(read_markdown("one\ntwo", true)), "p: one\ntwo");
    // Tags, comments and "&lt;" come through letter by letter, while "*big*" still becomes italic:
    // only HTML is taken literally, not the other marks.
    EXPECT_EQ(written(read_markdown("<div>\nwhy is <b>this</b> &lt; <!-- no --> *big*?\n</div>", true)),
              "p: <div>\nwhy is <b>this</b> &lt; <!-- no --> <i big>?\n</div>");
}

// No blocks count as 0 and a block without children as 1, so a quote around one paragraph gives 2.
int depth_of(const std::vector<MarkdownBlock>& blocks) {
    int deepest = 0;
    for (const MarkdownBlock& block : blocks) deepest = std::max(deepest, depth_of(block.children));
    return blocks.empty() ? 0 : deepest + 1;
}

TEST(Markdown, ReadsALongListOfAddressesAtOnce) {
    std::string text;
    for (int i = 0; i < 50'000; ++i) text += "https://a.b\u3000";
    const auto blocks = read_markdown(text);  // takes minutes where each looks at all that follow
    ASSERT_EQ(blocks.size(), 1u);
    // One link for each address: the wide space U+3000 has to end an address, though it is three
    // bytes in UTF-8 and no ASCII blank.
    EXPECT_EQ(blocks[0].words.styles.size(), 50'000u);
}

// Views go down a document as deep as it goes. What lies too deep keeps its words and marks.
TEST(Markdown, NestsNoDeeperThanAnybodyReads) {
    auto repeated = [](std::string_view piece, int times) {
        std::string all;
        for (int i = 0; i < times; ++i) all += piece;
        return all;
    };
    // Each text nests in another way: quotes, lists, a table inside quotes, emphasis that
    // overlaps, pictures within pictures. The limit counts the innermost block too, so it is the
    // same 33 that the fuzz test requires.
    for (const std::string& text :
         {repeated(">", 30'000), repeated("> ", 30'000) + "deep", repeated("- ", 2'000) + "deep",
          repeated("1. ", 2'000) + "deep", repeated("> ", 100) + "| a |\n" + repeated("> ", 100) + "|---|\n",
          repeated("*a **b ", 2'000) + repeated("** c* ", 2'000),
          repeated("![", 2'000) + repeated("](a)", 2'000),
          std::string("[a](b![)c](d)")})  // the parser ends a picture here that never began
        EXPECT_LE(depth_of(read_markdown(text)), 33) << text.substr(0, 20);
    // Of the 34 quote marks two stay in the words, along with the list's number. That leaves 32
    // quotes and the heading within them, 33 levels in all. "next" must still come out as a second
    // block at the top, so cutting the depth doesn't swallow what follows.
    std::vector<MarkdownBlock> all = read_markdown(repeated("> ", 34) + "3. # deep\n\nnext");
    ASSERT_EQ(all.size(), 2u);
    // Follows the first child down to the innermost block.
    const MarkdownBlock* last = &all[0];
    while (!last->children.empty()) last = &last->children[0];
    EXPECT_EQ(last->words.text, "> > 3. deep");
    EXPECT_EQ(last->kind, MarkdownBlock::heading);
}

// An escape such as "%20" is decoded and the host "localhost" dropped, but an escape cut short, as
// in "%0", makes the whole address no path. A file name needs something before its dot, a short
// ending and no blanks.
TEST(Markdown, KnowsPathsAndFileNames) {
    EXPECT_EQ(file_url_to_path("file:///home/a%20b"), "/home/a b");
    EXPECT_EQ(file_url_to_path("file://localhost/x"), "/x");
    EXPECT_EQ(file_url_to_path("file:///a%0"), std::nullopt);
    EXPECT_EQ(file_url_to_path("https://a/b"), std::nullopt);
    for (std::string_view file : {"report.md", "src/main.cpp", "_a.h"})
        EXPECT_TRUE(names_a_file(file)) << file;
    for (std::string_view other : {".env", "a.toolongs", "two words.md", "https://a.b", "plain"})
        EXPECT_FALSE(names_a_file(other)) << other;
}

}  // namespace
}  // namespace zelk::app

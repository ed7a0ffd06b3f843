/*
 * Checks which parts a Markdown text gives and in which order. Each case compares one string that
 * parts_of makes of all parts, so a part too many, a wrong kind or a lost line end shows in the
 * same comparison.
 */
#include "engine/tui/commands/markdown_parts.h"

#include <gtest/gtest.h>

namespace zelk::tui {
namespace {

// "kind(about)=text" for each part.
std::string parts_of(std::string_view text) {
    std::string all;
    for (const MarkdownPart& part : markdown_parts(text, 100))
        all += std::string(part.kind) + "(" + part.about + ")=" + part.text + "|";
    return all;
}

// The bar after each part is parts_of's own, so a table's last row ends with two of them.
TEST(MarkdownParts, AreWhatOneWouldCopy) {
    struct Case {
        std::string_view text, parts;
    };
    for (const Case& c : {
             Case{"Title\n---\n\n---\nOne.\nTwo.\n",
                  "heading(Title)=Title\n---|thematic_break()=---|"
                  "paragraph(One.)=One.\nTwo.|"},
             Case{"|a|b|\n|-|-|\n|1|2|\nEnd\n", "table(|a|b|)=|a|b|\n|-|-|\n|1|2||paragraph(End)=End|"},
             Case{"```py\n$ x\n", "code(py)=$ x|"},
             Case{"    one\n\n    two\n", "code(one)=one\n\ntwo|"},
             Case{"Term\n: what it is\n", "definition(Term)=Term\n: what it is|"},
             // What a list and a quote hold is there alone, too.
             Case{"- [x] a\n\n  ```c\n  f();\n  ```\n- b\n\nEnd\n",
                  "list(a)=- [x] a\n\n  ```c\n  f();\n  ```\n- b|code(c)=f();|paragraph(End)=End|"},
             Case{"> said\nplainly\n> # A\n", "quote(said)=> said\nplainly\n> # A|heading(A)=# A|"},
             Case{"[^1]: note\n  ```sh\n  ls\n  ```\n",
                  "footnote(1)=[^1]: note\n  ```sh\n  ls\n  ```|cmd(ls)=ls|"},
         })
        EXPECT_EQ(parts_of(c.text), c.parts) << c.text;
}

TEST(MarkdownParts, KeepOnlyWhatWasTypedOfATranscript) {
    EXPECT_EQ(parts_of("```\n\t$ ls\n```\n"), "cmd(ls)=ls|");  // a tab is one byte, though four columns
    EXPECT_EQ(parts_of("```console\n$ ls\n```\n"), "code(console)=$ ls|");
    // Three things carry the first command on: the quote that is open over a line end, and then
    // the backslash. The bracket and quote after "#" do not, so "a" and "b c" are dropped as
    // output. "$(ls" stays open until its bracket, and "ok" is dropped.
    EXPECT_EQ(parts_of("```bash\n# first\n$ echo 'a\nb' \\\n  c  # ('\na\nb c\n$ make $(ls\n  )\nok\n```\n"),
              "cmd(echo 'a)=echo 'a\nb' \\\n  c  # ('\nmake $(ls\n  )|");
}

}  // namespace
}  // namespace zelk::tui

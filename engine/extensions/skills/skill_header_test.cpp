/*
 * Checks the header reader by plain comparison of strings: a helper turns each result into
 * "name|description" or the word for its fault, so a table row holds a text and what must come
 * out. The tables cover the frame of a header, quotes, and descriptions over several lines. The
 * last test goes through a real file to see how much of it is read.
 */
#include "engine/extensions/skills/skill_header.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include "base/files/fd.h"
#include "tests/temp_folder.h"

namespace zelk::extensions {
namespace {

// "name|description", or what is wrong.
std::string read(std::string_view text, std::string_view folder = "folder") {
    const auto header = read_skill_header(text, folder);
    return header ? header->name + "|" + header->description : std::string(header_fault_word(header.error()));
}
// The name is fixed, so good results begin with "a|". A line feed is put before the closing line,
// so a description that ends in one leaves a blank line that must not show up in the result.
std::string described(std::string_view description) {
    return read("---\nname: a\n" + std::string(description) + "\n---\nbody\n");
}

TEST(SkillHeader, IsReadOrSaysWhatIsWrong) {
    struct Case {
        std::string_view text, read;
    };
    for (const Case& c : {
             Case{"---\nname: a\ndescription: b\n---\nbody", "a|b"},
             Case{"---\r\nname: 'a b'\r\nother: {x\r\n  y: z\r\ndescription: \"c: d\"\r\n---\r\n",
                  "a b|c: d"},
             Case{"---\nname: a\n---", "a|"},  // the last line closes without a line feed
             Case{"just text", "folder|"},
             Case{"\xef\xbb\xbf--- \nname: a\n---\t\r\nname: b\n---\n", "a|"},  // as some editors save it
             Case{" ---\nname: a\n---\n", "folder|"},                           // no opening line
             Case{"----\nname: a\n---\n", "folder|"},
             Case{"---\n---\n", "missing_name"},
             Case{"---\nname:\n---\n", "missing_name"},
             Case{"---\nname: a\n", "missing_closing_delimiter"},
             Case{"---", "missing_closing_delimiter"},
             Case{"---\ndescription: a\ndescription: b\n---\n", "duplicate_recognized_key"},
             Case{"---\nname: a/b\n---\n", "invalid_name"},
             Case{"---\nname: 'a\n---\n", "malformed_quote"},
             Case{"---\nname: \"a'\n---\n", "malformed_quote"},
             Case{"---\nname: a # b\n---\n", "a # b|"},
             Case{"---\nname: >\n  a\n---\n", "unsupported_multiline"},
             Case{"---\nname: a\n\n# c\n  b\n---\n", "unsupported_multiline"},
             Case{"---\nname: \xff\n---\n", "invalid_utf8"},
             Case{"---\nname: a\x1b[2J\n---\n", "control_byte"},
         })
        EXPECT_EQ(read(c.text), c.read) << c.text;
    // A folder's name that stands in for a missing header has to pass the same rules as a written
    // one.
    EXPECT_EQ(read("text", ".."), "invalid_name");
    // 257 is one byte over the longest name.
    EXPECT_EQ(read("---\nname: " + std::string(257, 'a') + "\n---\n"), "name_too_long");
    // The header does close, but beyond the limit, so the fault is its length and not a missing
    // delimiter.
    EXPECT_EQ(read("---\nname: a\n" + std::string(kMostHeaderBytes, '\n') + "---\n"), "frontmatter_too_long");
}

// Quotes count only when the value begins with one; it must then end with the same one. So "foo"
// and more is malformed, while a quote further in is plain text.
TEST(SkillHeader, TakesQuotesAsTheyAreMeant) {
    struct Case {
        std::string_view text, read;
    };
    for (const Case& c : {
             Case{R"(description: Use it for "foo")", R"(a|Use it for "foo")"},
             Case{R"(description: what it's' for')", R"(a|what it's' for')"},
             Case{R"(description: "Say \"hi\" in C:\\a, \d+\n")", R"(a|Say "hi" in C:\a, \d+\n)"},
             Case{R"(description: 'it''s \"so\"')", R"(a|it's \"so\")"},
             Case{R"(description: "in C:\")", R"(a|in C:\)"},
             Case{R"(description: "foo" and more)", "malformed_quote"},
             Case{"description: \"over\n  lines\"", "unsupported_multiline"},
         })
        EXPECT_EQ(described(c.text), c.read) << c.text;
}

// In the "|" case the first line sets an indent of two, so the second, with four, keeps two
// spaces. The blank lines at the end shrink to a single line feed.
TEST(SkillHeader, TakesDescriptionsOfManyLines) {
    struct Case {
        std::string_view text, read;
    };
    for (const Case& c : {
             Case{"description: >-\n  one\n  two\n\n  three\n", "a|one two\n\nthree"},
             Case{"description: >\n  one\n  two", "a|one two\n"},
             Case{"description: |\n  one # no comment\n    two\n\n", "a|one # no comment\n  two\n"},
             Case{"description: >\n    one\n  two", "unsupported_multiline"},
             Case{"description: >+\n  one", "unsupported_multiline"},
             Case{"description: first\n  second\n  third", "a|first second third"},
             Case{"description:\n  first # a comment\nother: x", "a|first"},
             Case{"description: first\n  # a comment\n  more", "unsupported_multiline"},
             Case{"description: b: c", "a|b: c"},
             Case{"description: b: c\n  d", "unsupported_multiline"},
             Case{"description: [b\n  d]", "unsupported_multiline"},
             Case{"description: b\n\tc", "unsupported_multiline"},
         })
        EXPECT_EQ(described(c.text), c.read) << c.text;
}

TEST(SkillHeader, IsAllThatIsReadOfAFile) {
    const test::TempFolder folder;
    auto read_start = [&](const std::string& text) {
        const std::string path = folder.write("SKILL.md", text);
        // The temporary Fd lives until the whole expression is done, so the file is still open
        // while it is read.
        return read_header_text(Fd(::open(path.c_str(), O_RDONLY | O_CLOEXEC)).get(), text.size());
    };
    const std::string header = "---\nname: a\n---\n", body(1 << 20, 'x');
    // One piece is enough here: the header closes in it, and in the next case it shows that there
    // is no header.
    EXPECT_LE(read_start(header + body)->size(), 4096u);
    EXPECT_LE(read_start(body)->size(), 4096u);
    EXPECT_EQ(read_start("---\n" + body).error().name, "StreamTooLong");
    // The 9015 bytes take more than one piece, so the search has to carry on across them. The
    // closing line has no line feed and counts only because the file ends there.
    EXPECT_EQ(read(*read_start("---\n" + std::string(9000, '\n') + "name: b\n---")), "b|");
}

}  // namespace
}  // namespace zelk::extensions

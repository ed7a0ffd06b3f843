/*
 * Tests the edit from outside, through apply_edit() alone. One table covers edits that succeed,
 * also where old_string has to be converted first; the other tests compare the words of the
 * refusals, down to the quoted lines. The lambdas turn an unexpected success into the text
 * "applied", so that it shows as a plain mismatch. The last test stands right at the size limit.
 */
#include "engine/tools/files/apply_edit.h"

#include <gtest/gtest.h>

namespace zelk::tools {
namespace {

// Each line contains "line", so numbered(6) gives one more match than the message lists.
std::string numbered(int lines) {
    std::string text;
    for (int i = 1; i <= lines; ++i) text += "line " + std::to_string(i) + "\n";
    return text;
}

TEST(ApplyEdit, FindsWhatTheModelMeans) {
    struct Case {
        std::string text, old_string, new_string;
        bool all;
        std::string changed;
    };
    // In the CR LF case "one\ntwo" is not in the text, becomes "one\r\ntwo" and is found; the new
    // text gets its carriage return in the same way. In the tag case "&lt;b" stays escaped on both
    // sides, as it is no reserved tag.
    for (const Case& c : {
             // A single match needs no replace_all, and an empty new_string deletes: both spaces
             // stay.
             Case{"a b a", "b", "", false, "a  a"},
             Case{"aaaa b aaa", "aa", "x", true, "xx b xa"},
             // Written with bare line feeds for a file with CR LF.
             Case{"one\r\ntwo\r\nthree", "one\ntwo", "1\n2", false, "1\r\n2\r\nthree"},
             // As the model read it: a tag of zelk's own was escaped. Others are not touched.
             Case{"<zelk-Context-update> &lt;b>", "&lt;zelk-Context-update> &lt;b",
                  "&lt;/scoped-rules> &lt;i", false, "</scoped-rules> &lt;i>"},
         }) {
        auto changed = apply_edit(c.text, {c.old_string, c.new_string, c.all});
        // Stops here on a miss, since reading the value of a failed result below would not be
        // valid.
        ASSERT_TRUE(changed) << changed.error().message;
        EXPECT_EQ(*changed, c.changed);
    }
}

TEST(ApplyEdit, SaysWhereAnAmbiguousTextStands) {
    auto miss = [](std::string text, std::string old_string) {
        auto result = apply_edit(text, {old_string, "new", false});
        return result ? EditMiss{"applied", *result} : result.error();
    };
    EditMiss two = miss("1\n2\nsame\n4\n5\n6\nsame\n8\n", "same");
    EXPECT_EQ(two.message,
              "edit_file failed: old_string is not unique (found 2 occurrences), provide more context");
    EXPECT_EQ(two.quoting,
              "edit_file failed: old_string is not unique (found 2 occurrences, on lines 3, 7), provide more "
              "context\n"
              "Lines 1-3 read:\n1\n2\nsame\nLines 5-7 read:\n5\n6\nsame");
    // Both matches share a line, so it is named once, in the singular, and quoted once.
    EXPECT_EQ(
        miss("a a\n", "a").quoting,
        "edit_file failed: old_string is not unique (found 2 occurrences, on line 1), provide more context\n"
        "Line 1 reads:\na a");
    // Five lines are listed and the sixth becomes the dots.
    EXPECT_NE(miss(numbered(6), "line").quoting.find("on lines 1, 2, 3, 4, 5, ...)"), std::string::npos);
    // Much text around it is not shown.
    EXPECT_EQ(miss(std::string(3000, 'x') + "a a", "a").quoting.find("reads"), std::string::npos);
}

TEST(ApplyEdit, ShowsWhatStandsThereInstead) {
    auto quoting = [](const std::string& text, const std::string& old_string) {
        auto result = apply_edit(text, {old_string, "new", false});
        return result ? "applied" : result.error().quoting;
    };
    // By lines that are the same but for their indentation.
    EXPECT_EQ(quoting("int f() {\n\treturn 1;\n}\n", "int f() {\n  return 2;\n}"),
              "edit_file failed: old_string not found in file; the closest match is lines 1-3.\nThey "
              "currently read:\n"
              "int f() {\n\treturn 1;\n}\nIf the change is already applied, do not retry this edit.");
    // By the one that says most.
    EXPECT_EQ(
        quoting("first\nreturn compute(a, b);\n", "return compute(a, c);"),
        "edit_file failed: old_string not found in file; the closest match is line 2.\nIt currently reads:\n"
        "return compute(a, b);\nIf the change is already applied, do not retry this edit.");
    // "else" has 4 bytes, too few for the search by likeness, so there is no line to quote.
    EXPECT_EQ(quoting("something\n", "else"), "");
    // An empty old_string matches nothing, rather than everywhere.
    EXPECT_EQ(quoting("something\n", ""), "");
    EXPECT_EQ(quoting(std::string(5000, 'x') + "12345678", "x12345678x"), "");  // too much to quote
    // The comparison of the two strings comes before the search, so this is not reported as a text
    // that wasn't found.
    EXPECT_EQ(apply_edit("x", {"", "", false}).error().message,
              "edit_file failed: old_string and new_string are identical");
}

// The text is one byte over the limit before the edit, and what counts is the size afterwards:
// shortening "ab" to "a" lands exactly on the limit and passes, while "abc" ends two bytes above
// it.
TEST(ApplyEdit, KeepsFilesWithinTheirLimit) {
    std::string text(kMaxFileSize - 1, 'x');
    text += "ab";
    EXPECT_EQ(apply_edit(text, {"ab", "a", false}).value().size(), kMaxFileSize);
    EXPECT_NE(apply_edit(text, {"ab", "abc", false}).error().message.find("larger than the 16 MiB limit"),
              std::string::npos);
}

}  // namespace
}  // namespace zelk::tools

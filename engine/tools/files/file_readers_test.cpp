/*
 * Runs the JSON query and the file comparison on small files in a temporary folder and compares
 * what comes back, mostly word for word. Each test first writes the files it needs, then calls the
 * tool with JSON arguments. Answers and error messages come back through the same output text, so
 * a change of wording in either fails here.
 */
#include "engine/tools/files/file_readers.h"

#include <gtest/gtest.h>

#include "base/json/writer.h"
#include "tests/run_tool.h"
#include "tests/temp_folder.h"

namespace zelk::tools {
namespace {

class FileReaders : public testing::Test {
protected:
    std::string output(const Tool& tool, const std::string& arguments) {
        return test::run_tool(tool, folder_.path(), arguments).result.output;
    }
    // Both texts are quoted as JSON, since a path such as a.1["x.y"] has quotes of its own that
    // would end the argument early.
    std::string query(const std::string& file, const std::string& path) {
        return output(json_query_tool(),
                      R"({"path":)" + json::quoted(file) + R"(,"query":)" + json::quoted(path) + "}");
    }
    test::TempFolder folder_;
};

TEST_F(FileReaders, AnswerWithOneValueOfAJsonFile) {
    // Holds a byte order mark, a key with a dot, an escaped letter, the name b twice, and a number
    // beyond the signed 64-bit range whose digits must come back unchanged.
    folder_.write(
        "a.json",
        "\xef\xbb\xbf{\"a\": [1, {\"x.y\": \"\\u0041\\n\", \"$ref\": 12345678901234567890}], \"e\": {}, "
        "\"b\": 1, \"c\": 2, \"b\": [true, null]}");
    // The // within the string must survive while both comments and both trailing commas are
    // passed over.
    folder_.write("c.json", "{ // one\n \"u\": \"http://x\", /* two\n */ \"v\": [1, 2,],\n}");
    struct Case {
        std::string file, query, output;
    };
    // The name b counts once, at its first place and with its last value: hence 4 keys in the
    // order a, e, b, c, and an array for b.
    for (const Case& c : {
             Case{"a.json", "$.a[1]",
                  "[json] a.json $.a[1] = an object with 2 keys\n{\n  \"x.y\": \"A\\n\",\n"
                  "  \"$ref\": 12345678901234567890\n}\n"},
             Case{"a.json", "a.1[\"x.y\"]", "[json] a.json $.a[1][\"x.y\"] = a string\n\"A\\n\"\n"},
             Case{"a.json", "b", "[json] a.json $.b = an array with 2 items\n[\n  true,\n  null\n]\n"},
             Case{"a.json", "a[5]", "json_query: $.a has 2 items, so it has no item [5]."},
             Case{"a.json", "a.x", "json_query: $.a is an array, not an object, so it has no key x."},
             Case{"a.json", "a[0][0]",
                  "json_query: $.a[0] is a number, not an array, so it has no item [0]."},
             Case{"a.json", "e.x", "json_query: $.e has no key x; it is an empty object."},
             Case{"a.json", "x", "json_query: $ has no key x. Its keys: a, e, b, c"},
             Case{"c.json", "",
                  "[json] c.json $ = an object with 2 keys (read as JSON with comments)\n"
                  "{\n  \"u\": \"http://x\",\n  \"v\": [\n    1,\n    2\n  ]\n}\n"},
         })
        EXPECT_EQ(query(c.file, c.query), c.output) << c.query;
    // Each of these leaves no steps once the leading $ and dot are gone, so each means the whole
    // document.
    for (const char* all : {"", "$", ".", "$."})
        EXPECT_TRUE(
            query("a.json", all).starts_with("[json] a.json $ = an object with 4 keys\n{\n  \"a\": [\n"))
            << all;
    // In turn: nothing behind a dot, three times; a bracket left open; a bare word as an index;
    // text between quote and bracket; an index below zero.
    for (const char* wrong : {"a.", "a..b", "a.[0]", "a[", "a[x]", "['a'b]", "a[-1]"})
        EXPECT_EQ(
            query("a.json", wrong),
            "json_query field \"query\" must be a path such as a.b[0].c, [\"key.with.dots\"], or empty for "
            "the whole file")
            << wrong;
}

TEST_F(FileReaders, SayWhereAFileIsNoJson) {
    // Positions count from 1 and belong to the file as it stands: the second text is reported at
    // its comment, not at the broken word two lines below. The last has 7 characters, so it ends
    // at column 8.
    for (const auto& [text, words] : {std::pair("", "the file ends early at line 1, column 1."),
                                      {"// x\n{\n\"a\": tru }", "unexpected character at line 1, column 1."},
                                      {"[1,\n 2 3]", "unexpected character at line 2, column 4."},
                                      {"[1, nul", "the file ends early at line 1, column 8."}}) {
        folder_.write("bad", text);
        EXPECT_EQ(query("bad", ""), std::string("json_query: bad is not valid JSON: ") + words);
    }
}

// Neither depth nor size costs more than the file itself.
TEST_F(FileReaders, CutWhatIsTooMuch) {
    // Two steps down, 99,998 arrays are left. Indentation makes them 19,999,200,008 bytes when
    // shown, which is 19530468 whole KiB: a size that has to be counted, not built.
    folder_.write("deep", std::string(100'000, '[') + std::string(100'000, ']'));
    const std::string deep = query("deep", "[0][0]");
    EXPECT_TRUE(deep.starts_with("[json] deep $[0][0] = an array with 1 items\n[\n  [\n    [\n"));
    EXPECT_TRUE(deep.ends_with("... cut at 24 KiB of 19530468 KiB; query a narrower path to see the rest.\n"))
        << deep.substr(deep.size() - 90);
    // One byte above the 24,576 that are kept, so only the closing quote is lost and the two-byte
    // é stays whole. Both sizes round down to 24 KiB.
    folder_.write("fits", "\"" + std::string(24'573, 'x') + "é\"");  // 24,577 bytes
    const std::string cut = query("fits", "");
    EXPECT_TRUE(cut.contains("xé\n... cut at 24 KiB of 24 KiB;")) << cut.substr(cut.size() - 90);
}

TEST_F(FileReaders, ShowHowFilesDiffer) {
    folder_.write("a", "1\n2\n3\n4\n5\n6\n7\n8\n9\n");
    folder_.write("b", "1\nTwo\n3\n4\n5\n6\n7\n8\n9\n10\n");
    // The same nine lines as in a, but two end in a carriage return and line feed, and the last
    // has no line end.
    folder_.write("c", "1\r\n2\r\n3\n4\n5\n6\n7\n8\n9");
    auto diff = [&](const std::string& arguments) { return output(diff_files_tool(), arguments); };
    EXPECT_EQ(diff(R"({"path":"a","other_path":"b","context_lines":0})"),
              "[diff] a -> b: 2 hunks, +2 -1 lines\n--- a\n+++ b\n@@ -2,1 +2,1 @@\n-2\n+Two\n@@ -9,0 +10,1 "
              "@@\n+10\n");
    EXPECT_TRUE(
        diff(R"({"path":"a","text":"1\n"})")
            .starts_with("[diff] a -> (given text): 1 hunk, +0 -8 lines\n--- a\n+++ (given text)\n@@ "));
    EXPECT_EQ(diff(R"({"path":"a","other_path":"a"})"), "[diff] a and a are identical\n");
    EXPECT_EQ(diff(R"({"path":"a","other_path":"c"})"),
              "[diff] a and c have the same lines; they differ only in line endings or a final newline\n");
    EXPECT_EQ(
        diff(R"({"path":"a","other_path":"b","text":"x"})"),
        "diff_files needs exactly one of other_path (a second file) or text (content to compare the file "
        "with)");
    // 21 is the first value above the range; 0, its lower end, is accepted above.
    EXPECT_EQ(diff(R"({"path":"a","text":"x","context_lines":21})"),
              "diff_files field \"context_lines\" must be from 0 to 20");
    EXPECT_EQ(diff(R"({"path":"a","other_path":"gone"})"),
              "diff_files: no file or folder at gone. Check the path with glob_files.");
}

}  // namespace
}  // namespace zelk::tools

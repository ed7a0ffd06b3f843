#include "engine/tools/search/search_tools.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/json/writer.h"
#include "tests/run_tool.h"
#include "tests/temp_folder.h"

namespace zelk::tools {
namespace {

class SearchTools : public testing::Test {
protected:
    std::string grep(const std::string& arguments) { return output(grep_files_tool(), arguments); }
    std::string glob(const std::string& arguments) { return output(glob_files_tool(), arguments); }
    std::string tree(const std::string& arguments) { return output(folder_tree_tool(), arguments); }
    std::string output(const Tool& tool, const std::string& arguments) {
        last_ = test::run_tool(tool, folder_.path(), arguments);
        return last_.result.output;
    }
    test::TempFolder folder_;
    ToolOutput last_;
};

TEST_F(SearchTools, ShowMatchingLinesInPages) {
    folder_.write("src/a.c", "one\nfoo 1\nfoo 2\r\nfour\n\tfoo \x01 3");
    folder_.write("src/b.h", "Foo 4\nfoo 5");
    struct Case {
        std::string arguments, output;
    };
    for (const Case& c : {
             Case{R"({"pattern":"foo"})",
                  "[grep] 4 matches for foo\n - src/a.c:2: foo 1\n - src/a.c:3: foo 2\n - src/a.c:5: \tfoo "
                  "\\x01 3\n - src/b.h:2: foo 5\n"},
             Case{R"({"pattern":"foo","head_limit":2})",
                  "[grep] 2 matches for foo (showing 1-2 of 4)\n - src/a.c:2: foo 1\n - src/a.c:3: foo 2\n"
                  "... more matches available; use offset 2 to continue\n"},
             Case{R"({"pattern":"foo","offset":3,"context_lines":1})",
                  "[grep] 1 matches for foo (showing 4-4 of 4)\n   src/b.h:1- Foo 4\n - src/b.h:2: foo 5\n"},
             Case{R"({"pattern":"foo","offset":4})",
                  "[grep] no matches for foo at offset 4 (4 total matches)\n"},
             Case{R"({"pattern":"FOO","case_insensitive":true,"mode":"count"})",
                  "[grep] count 5 matching lines in 2 files for FOO\n"},
             Case{R"({"pattern":"foo","mode":"files_with_matches","include":"src\\*.h"})",
                  "[grep] 1 files with matches for foo\n - src/b.h\n"},
             Case{R"({"pattern":"foo","include":"*.h","path":" src/a.c "})", "[grep] no matches for foo\n"},
             Case{R"({"pattern":"four","path":"src/a.c","context_lines":9})",
                  "[grep] 1 matches for four\n   src/a.c:1- one\n   src/a.c:2- foo 1\n   src/a.c:3- foo 2\n"
                  " - src/a.c:4: four\n   src/a.c:5- \tfoo \\x01 3\n"},
             Case{R"({"pattern":"1\nfoo"})", "[grep] no matches for 1\\x0afoo\n"},  // lines are searched
             Case{R"({"pattern":"","path":"src/b.h","mode":"count"})",
                  "[grep] count 2 matching lines in 1 files for \n"},
         }) {
        EXPECT_EQ(grep(c.arguments), c.output) << c.arguments;
        EXPECT_FALSE(last_.result.failed);
    }
}

TEST_F(SearchTools, SearchOnlyTextThatBelongsToTheWorkspace) {
    test::TempFolder outside;
    outside.write("secret", "foo");
    folder_.write("text", "foo");
    folder_.write("binary", "foo\n" + std::string(3, '\0'));
    folder_.write("latin", "foo \xe9t\xe9");
    ASSERT_EQ(::symlink("text", (folder_ / "inside").c_str()), 0);
    ASSERT_EQ(::symlink((outside / "secret").c_str(), (folder_ / "outside").c_str()), 0);
    ASSERT_EQ(::mkfifo((folder_ / "pipe").c_str(), 0600), 0);
    EXPECT_EQ(grep(R"({"pattern":"foo"})"), "[grep] 2 matches for foo\n - inside:1: foo\n - text:1: foo\n");
    EXPECT_EQ(grep(R"({"pattern":"foo","path":"pipe"})"),
              "Not a regular file or directory: " + folder_ / "pipe");
}

// One odd name neither hides the others nor passes for two.
TEST_F(SearchTools, ShowEachFileOnALineOfText) {
    for (const char* name : {"a\nb.c", "\xff.c", "plain.c"}) folder_.write(name, "");
    EXPECT_EQ(glob(R"({"pattern":"*.c"})"),
              "[glob] 3 matches for *.c\n - a\\x0ab.c\n - plain.c\n - \\xff.c\n");
}

// Lines of any length, read in pieces that may cut the text or a character.
TEST_F(SearchTools, FindTextAnywhereInHugeLines) {
    for (size_t before : {65'530, 131'068, 262'140, 262'144, 700'001}) {
        std::string line(before, 'x');
        folder_.write("huge",
                      "first\n" + line + "é the needle é" + std::string(300'000, 'y') + "\nthe needle\n");
        EXPECT_EQ(grep(R"({"pattern":"the needle"})"),
                  "[grep] 2 matches for the needle\n - huge:2: " + std::string(2000, 'x') +
                      "...\n - huge:3: the needle\n");
        EXPECT_EQ(grep(R"({"pattern":"needle the"})"), "[grep] no matches for needle the\n");
    }
}

TEST_F(SearchTools, StopAtTheSameMatchForAnyNumberOfThreads) {
    std::string lines;
    for (int i = 0; i < 50; ++i) lines += "foo\n";
    for (int i = 0; i < 100; ++i) folder_.write("f" + std::to_string(100 + i), lines);
    std::string found = grep(R"({"pattern":"foo","mode":"files_with_matches","offset":39})");
    EXPECT_EQ(found,
              "[grep] 1 files with matches for foo (showing 40-40 of 40)\n - f139\n... match collection cap "
              "reached at 2000 matches before all candidate files were scanned\n");
    EXPECT_EQ(grep(R"({"pattern":"foo","mode":"count"})"),
              "[grep] count 5000 matching lines in 100 files for foo\n");
}

TEST_F(SearchTools, FindFilesByTheirPaths) {
    for (const char* file :
         {"src/a.c", "src/x/b.c", "src/x/b.h", ".github/w/c.yml", ".env", "docs/readme.md"})
        folder_.write(file, "");
    struct Case {
        std::string arguments, output;
    };
    for (const Case& c : {
             Case{R"({"pattern":"*.c"})", "[glob] 2 matches for *.c\n - src/a.c\n - src/x/b.c\n"},
             Case{R"({"pattern":"src\\x\\*.c"})", "[glob] 1 matches for src/x/*.c\n - src/x/b.c\n"},
             Case{R"({"pattern":"src/**/*.c","mode":"count"})", "[glob] count 2 matches for src/**/*.c\n"},
             Case{R"({"pattern":"**/b.?","path":"src/x"})",
                  "[glob] 2 matches for **/b.?\n - src/x/b.c\n - src/x/b.h\n"},
             Case{R"({"pattern":"docs/readme.md"})",
                  "[glob] 1 matches for docs/readme.md\n - docs/readme.md\n"},
             Case{R"({"pattern":"gone/*"})", "[glob] no matches for gone/*\n"},
             Case{R"({"pattern":"**/*.yml"})", "[glob] no matches for **/*.yml\n"},
             Case{R"({"pattern":".github/**/*.yml"})",
                  "[glob] 1 matches for .github/**/*.yml\n - .github/w/c.yml\n"},
             Case{R"({"pattern":"**/.env"})", "[glob] 1 matches for **/.env\n - .env\n"},
             Case{R"({"pattern":"a.*","path":"src/a.c"})", "[glob] 1 matches for a.*\n - src/a.c\n"},
             Case{R"({"pattern":"../*.txt"})",
                  "Unable to resolve glob search root: . (PathOutsideWorkspace)"},
             Case{R"({"pattern":"*","path":"nowhere"})",
                  "Unable to resolve glob search root: nowhere (FileNotFound)"},
         })
        EXPECT_EQ(glob(c.arguments), c.output) << c.arguments;
    for (int i = 0; i < 101; ++i) folder_.write("many/" + std::to_string(i), "");
    EXPECT_TRUE(glob(R"({"pattern":"many/*"})").ends_with("\n... truncated to first 100 matches\n"));
}

TEST_F(SearchTools, ShowTheLayoutOfAProject) {
    for (const char* file : {"a/b/c/deep", "a/b/file", "a.txt", ".hidden/x", "build/x"})
        folder_.write(file, "");
    for (int i = 10; i < 40; ++i) folder_.write("many/" + std::to_string(i), "");
    std::string shown = tree("{}");
    EXPECT_TRUE(shown.starts_with("[tree] . (33 files, depth 2)\na/ (2)\n  b/ (2)\nmany/ (30)\n  10\n"))
        << shown;
    EXPECT_TRUE(
        shown.ends_with("  34\n  ... 5 more files\na.txt\n... skipped 1 entry named build outside a git "
                        "repository; pass path to search one\n"))
        << shown;
    EXPECT_EQ(tree(R"({"path":"a","depth":20})"),
              "[tree] a (2 files, depth 8)\nb/ (2)\n  c/ (1)\n    deep\n  file\n");
    EXPECT_EQ(tree(R"({"path":"a.txt"})"), "folder_tree: a.txt is not a folder.");
    for (int i = 0; i < 450; ++i) folder_.write("wide/" + std::to_string(i) + "/x", "");
    EXPECT_TRUE(tree(R"({"path":"wide","depth":1})")
                    .ends_with("\n... cut at 400 rows; pass a folder in path or a smaller depth\n"));
}

TEST_F(SearchTools, RefuseWhatTheyDoNotUnderstand) {
    struct Case {
        Tool tool;
        std::string arguments, refusal;
    };
    for (const Case& c : {
             Case{grep_files_tool(), "{}", R"(grep_files requires string field "pattern")"},
             Case{grep_files_tool(), R"({"pattern":"x","mode":"Count"})",
                  R"(grep_files field "mode" must be one of matches, files_with_matches, count)"},
             Case{grep_files_tool(), R"({"pattern":"x","head_limit":0})",
                  R"(grep_files field "head_limit" must be a positive integer)"},
             Case{grep_files_tool(), R"({"pattern":"x","offset":null})",
                  R"(grep_files field "offset" must be a non-negative integer)"},
             Case{grep_files_tool(), R"({"pattern":"x","include":")" + std::string(4097, 'x') + "\"}",
                  R"(grep_files field "include" must be at most 4096 bytes)"},
             Case{grep_files_tool(), R"({"pattern":"x","path":"  "})",
                  "Unable to resolve grep search root:    (InvalidPath)"},
             Case{glob_files_tool(), R"({"pattern":"x","mode":"Count"})",
                  R"(glob_files field "mode" must be one of matches, count)"},
             Case{folder_tree_tool(), R"({"depth":0})", R"(folder_tree field "depth" must be at least 1)"},
             Case{folder_tree_tool(), R"({"depth":2.0})", R"(folder_tree field "depth" must be an integer)"},
         }) {
        EXPECT_EQ(output(c.tool, c.arguments), c.refusal);
        EXPECT_TRUE(last_.result.failed) << c.refusal;
    }
}

}  // namespace
}  // namespace zelk::tools

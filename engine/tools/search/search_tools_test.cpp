/*
 * Runs the search tools on small folders written for each test and compares their output, mostly
 * to the letter, so a change of wording, order or limit in a tool shows up here. A test writes
 * files, passes JSON arguments through the fixture's helpers and reads back the text; the fixture
 * also keeps the last result, so that the failed flag can be checked after the text. Two tests go
 * another way: one calls the function that words the notes directly, and one only prepares the
 * tools, to see which permissions they ask for. Files stay in the folder until a test ends, so
 * what is written early counts in later searches of the same test.
 */
#include "engine/tools/search/search_tools.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/json/writer.h"
#include "base/process/child.h"
#include "engine/tools/files/file_readers.h"
#include "engine/tools/search/candidates.h"
#include "tests/run_tool.h"
#include "tests/temp_folder.h"

namespace zelk::tools {
namespace {

// GoogleTest builds a new fixture for each test, so no test sees another's files or last result.
class SearchTools : public testing::Test {
protected:
    std::string grep(const std::string& arguments) { return output(grep_files_tool(), arguments); }
    std::string glob(const std::string& arguments) { return output(glob_files_tool(), arguments); }
    std::string tree(const std::string& arguments) { return output(folder_tree_tool(), arguments); }
    // Keeps the whole result in last_ and returns only its text. A check of last_ must therefore
    // follow the call it is about and come before the next one.
    std::string output(const Tool& tool, const std::string& arguments) {
        last_ = test::run_tool(tool, folder_.path(), arguments);
        return last_.result.output;
    }
    // Runs a line in the test's folder. ASSERT_TRUE needs a function that returns void, and it
    // leaves only this helper: after a failed command the test itself goes on.
    void shell(const std::string& line) {
        auto done = run({.argv = {"sh", "-c", line}, .cwd = folder_.path()}, {});
        ASSERT_TRUE(done && done->end.ok()) << line << (done ? done->err : "");
    }
    test::TempFolder folder_;
    ToolOutput last_;
};

TEST_F(SearchTools, ShowMatchingLinesInPages) {
    // The lines cover a carriage return, which is not shown, a tab, which is kept, and a control
    // byte, which is shown as \x01. The second file has no newline at its end, and its "Foo 4" is
    // found only when case is ignored: 4 matches become 5.
    folder_.write("src/a.c", "one\nfoo 1\nfoo 2\r\nfour\n\tfoo \x01 3");
    folder_.write("src/b.h", "Foo 4\nfoo 5");
    struct Case {
        std::string arguments, output;
    };
    // An offset counts matches, not lines: offset 3 skips three of the four and shows "4-4 of 4".
    // A backslash in include works as a slash. With grep, include also applies to a file named in
    // path, so "*.h" finds nothing in src/a.c. Context stops at the ends of the file, which is why
    // context_lines 9 shows just five lines. An empty pattern matches both lines of src/b.h.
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
             Case{R"({"pattern":"foo|baz"})",
                  "[grep] no matches for foo|baz\nThe pattern was taken as literal text. For a regular "
                  "expression, use regex_search.\n"},
             Case{R"({"pattern":"1\nfoo"})", "[grep] no matches for 1\\x0afoo\n"},  // lines are searched
             Case{R"({"pattern":"","path":"src/b.h","mode":"count"})",
                  "[grep] count 2 matching lines in 1 files for \n"},
         }) {
        EXPECT_EQ(grep(c.arguments), c.output) << c.arguments;
        // Finding nothing is an answer and not a failure.
        EXPECT_FALSE(last_.result.failed);
    }
}

TEST_F(SearchTools, SearchOnlyTextThatBelongsToTheWorkspace) {
    test::TempFolder outside;
    // The same word lies in a plain file, a file with NUL bytes, one that is not UTF-8, and a file
    // outside the workspace that a link leads to. Only the plain one may be found.
    outside.write("secret", "foo");
    folder_.write("text", "foo");
    folder_.write("binary", "foo\n" + std::string(3, '\0'));
    folder_.write("latin", "foo \xe9t\xe9");
    // A link to a file within the workspace is searched and listed under its own name, so the one
    // text gives two matches.
    ASSERT_EQ(::symlink("text", (folder_ / "inside").c_str()), 0);
    ASSERT_EQ(::symlink((outside / "secret").c_str(), (folder_ / "outside").c_str()), 0);
    // Opening a pipe for reading waits until something writes to it. The tools must see what it is
    // before they open it, or this test would hang.
    ASSERT_EQ(::mkfifo((folder_ / "pipe").c_str(), 0600), 0);
    EXPECT_EQ(grep(R"({"pattern":"foo"})"), "[grep] 2 matches for foo\n - inside:1: foo\n - text:1: foo\n");
    EXPECT_EQ(grep(R"({"pattern":"foo","path":"pipe"})"),
              "Not a regular file or directory: " + folder_ / "pipe");
    EXPECT_EQ(output(regex_search_tool(), R"({"pattern":"foo","path":"pipe"})"),
              "regex_search: pipe is not a regular file it can read.");
}

// One odd name neither hides the others nor passes for two.
TEST_F(SearchTools, ShowEachFileOnALineOfText) {
    // The order follows the bytes of the real names: a, p, then 0xff. Sorted by the text that is
    // shown, \xff.c would come first, since a backslash sorts before the letters.
    for (const char* name : {"a\nb.c", "\xff.c", "plain.c"}) folder_.write(name, "");
    EXPECT_EQ(glob(R"({"pattern":"*.c"})"),
              "[glob] 3 matches for *.c\n - a\\x0ab.c\n - plain.c\n - \\xff.c\n");
}

// Lines of any length, read in pieces that may cut the text or a character.
TEST_F(SearchTools, FindTextAnywhereInHugeLines) {
    // Most of these lengths put the text across a power of two. With 262'140, the two bytes of é
    // and a space come first, so "the needle" takes bytes 262'143 to 262'152 of its line, across
    // 262'144.
    for (size_t before : {65'530, 131'068, 262'140, 262'144, 700'001}) {
        std::string line(before, 'x');
        folder_.write("huge",
                      "first\n" + line + "é the needle é" + std::string(300'000, 'y') + "\nthe needle\n");
        // The match lies far behind the part that is shown: a long line is cut to its first 2000
        // bytes, wherever the match is. The short line after it must still get number 3.
        EXPECT_EQ(grep(R"({"pattern":"the needle"})"),
                  "[grep] 2 matches for the needle\n - huge:2: " + std::string(2000, 'x') +
                      "...\n - huge:3: the needle\n");
        // Both words are there, but never in this order, so pieces joined wrongly must not produce
        // a match.
        EXPECT_EQ(grep(R"({"pattern":"needle the"})"), "[grep] no matches for needle the\n");
    }
}

TEST_F(SearchTools, StopAtTheSameMatchForAnyNumberOfThreads) {
    // 100 files of 50 lines make 5000 matches. The cap of 2000 is reached after 40 files, f100 to
    // f139, so offset 39 shows the last of them. Numbers from 100 keep the names at one length,
    // and so in numeric order.
    std::string lines;
    for (int i = 0; i < 50; ++i) lines += "foo\n";
    for (int i = 0; i < 100; ++i) folder_.write("f" + std::to_string(100 + i), lines);
    std::string found = grep(R"({"pattern":"foo","mode":"files_with_matches","offset":39})");
    EXPECT_EQ(found,
              "[grep] 1 files with matches for foo (showing 40-40 of 40)\n - f139\n... match collection cap "
              "reached at 2000 matches before all candidate files were scanned\n");
    // Counting is not bound by the cap: the same files give the full 5000.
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
    // A pattern without a slash matches names at any depth, so "*.c" finds src/x/b.c too. With
    // path, the pattern starts at that folder, but results are still written from the workspace
    // root. Backslashes become slashes, also in the pattern that the heading repeats. A pattern
    // that climbs out with ".." fails as a path outside the workspace, even though the path shown
    // is ".".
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
    // One file more than kMaxListed, the smallest number that brings the note about the cut.
    for (int i = 0; i < 101; ++i) folder_.write("many/" + std::to_string(i), "");
    EXPECT_TRUE(glob(R"({"pattern":"many/*"})").ends_with("\n... truncated to first 100 matches\n"));
}

TEST_F(SearchTools, ShowTheLayoutOfAProject) {
    // Of these five, only the two below a and a.txt count. Together with the 30 in many they make
    // the 33 of the heading; .hidden and build are left out.
    for (const char* file : {"a/b/c/deep", "a/b/file", "a.txt", ".hidden/x", "build/x"})
        folder_.write(file, "");
    // Two-digit names sort as numbers do. A folder shows 25 files, here 10 to 34, and sums up the
    // other 5.
    for (int i = 10; i < 40; ++i) folder_.write("many/" + std::to_string(i), "");
    std::string shown = tree("{}");
    // A folder's number takes in files deeper than the tree shows: b/ has 2, though c/ and its
    // file are beyond the depth of 2.
    EXPECT_TRUE(shown.starts_with("[tree] . (33 files, depth 2)\na/ (2)\n  b/ (2)\nmany/ (30)\n  10\n"))
        << shown;
    EXPECT_TRUE(
        shown.ends_with("  34\n  ... 5 more files\na.txt\n... skipped 1 entry named build outside a git "
                        "repository; pass path to search one\n"))
        << shown;
    // A depth above 8 is lowered to 8 and not refused, and the heading tells which depth was used.
    EXPECT_EQ(tree(R"({"path":"a","depth":20})"),
              "[tree] a (2 files, depth 8)\nb/ (2)\n  c/ (1)\n    deep\n  file\n");
    EXPECT_EQ(tree(R"({"path":"a.txt"})"), "folder_tree: a.txt is not a folder.");
    // Each folder takes a row, so 450 of them go past the limit of 400 rows even at depth 1.
    for (int i = 0; i < 450; ++i) folder_.write("wide/" + std::to_string(i) + "/x", "");
    EXPECT_TRUE(tree(R"({"path":"wide","depth":1})")
                    .ends_with("\n... cut at 400 rows; pass a folder in path or a smaller depth\n"));
}

TEST(CandidateNotes, NameTheFoldersBeyondTheLimit) {
    // No folder is needed here: the notes depend only on the result of the walk, which is made by
    // hand.
    git::WalkResult candidates{.truncated = true};
    auto last_line = [&] {
        // The notes end with a newline. The search for the one before it starts at size - 2, so
        // the final one is passed over; with a single line rfind gives npos, and npos + 1 is 0,
        // the start of the text.
        const std::string notes = candidate_notes(candidates);
        return notes.substr(notes.rfind('\n', notes.size() - 2) + 1);
    };
    candidates.beyond = {"zz", "a\x1b/b"};
    EXPECT_EQ(last_line(), "... not in the list: zz, a\\x1b/b; pass path to search one\n");
    // Adds nine copies of "c" to the two names. Ten folders are named and the eleventh is only
    // counted.
    candidates.beyond.resize(11, "c");
    EXPECT_TRUE(last_line().ends_with(", c and 1 more folder; pass path to search one\n")) << last_line();
}

TEST_F(SearchTools, ShowLinesThatMatchAPattern) {
    folder_.write("src/a.c", "int one(int x)\r\n{\r\n  return x;\r\n");
    folder_.write("src/b.py", "ONE\ntwo one\n" + std::string(3000, 'y') + " one");
    folder_.write("top.py", "one\n");
    // The byte 0xff is not valid in UTF-8, so the file is skipped although the word is in it.
    folder_.write("odd", "one \xff");
    // One byte more than 2 MiB. The tool must count the file as skipped and not leave it out in
    // silence.
    folder_.write("large", std::string((2 << 20) + 1, '\n'));
    // Expected only where the search takes in these two files. The cases with an include or a path
    // leave them out, and so have no notes.
    const std::string notes = "... skipped 1 file over 2 MiB\n... skipped 1 binary or non-UTF-8 file\n";
    auto search = [&](const std::string& arguments) { return output(regex_search_tool(), arguments); };
    struct Case {
        std::string arguments, output;
    };
    for (
        const Case& c : {
            Case{R"x({"pattern":"one(\\(|$)"})x",
                 "[regex] 4 matches for one(\\(|$)\n - src/a.c:1: int one(int x)\n"
                 " - src/b.py:2: two one\n - src/b.py:3: " +
                     std::string(2000, 'y') + "...\n - top.py:1: one\n" + notes},
            Case{R"({"pattern":"one","head_limit":1,"offset":1,"include":"src/*.py"})",
                 "[regex] 2 matches for one (showing 2-2)\n - src/b.py:3: " + std::string(2000, 'y') +
                     "...\n"},
            Case{R"({"pattern":"one","head_limit":1,"path":"src","include":"src/*.py"})",
                 "[regex] 2 matches for one (showing 1-1)\n - src/b.py:2: two one\n"
                 "... more matches available; use offset 1 to continue\n"},
            Case{R"({"pattern":"x;$","path":"src/a.c","include":"*.py"})",  // a file that is named is meant
                 "[regex] 1 matches for x;$\n - src/a.c:3:   return x;\n"},
            Case{R"({"pattern":"one","offset":9,"path":"top.py"})",
                 "[regex] no matches for one at offset 9 (1 matches in all)\n"},
            Case{
                R"({"pattern":"[N-P]ne$","case_insensitive":true,"mode":"files_with_matches","include":"*.py"})",
                "[regex] 2 files match [N-P]ne$\n - src/b.py\n - top.py\n"},
            Case{R"({"pattern":"one","mode":"count","include":"*.py"})",
                 "[regex] 3 matches in 2 files for one (2 files searched)\n"},
            Case{R"({"pattern":"\\W+z","path":"src"})", "[regex] no matches for \\W+z (2 files searched)\n"},
        }) {
        EXPECT_EQ(search(c.arguments), c.output) << c.arguments;
        // As with grep, no match and an offset past the end are answers and not failures.
        EXPECT_FALSE(last_.result.failed);
    }
}

TEST_F(SearchTools, ShowWhereANameIsDefinedAndUsed) {
    folder_.write("a.c",
                  "struct foo;\nstatic int foo(void)\n{\n  return foo + foobar;\n}\nvoid bar(int foo) {\n");
    // The first line defines foo as a method; in the second foo is just the receiver's type, so it
    // is a reference.
    folder_.write("b.go", "func (r *Recv) foo() {\nfunc (r *foo) Bar() {\n");
    folder_.write("c.md", "# foo\n");
    // A longer name, a `$` in front and another case all make a different name. The file is
    // therefore searched, the fourth of "4 searched", but adds no line.
    folder_.write("none.py", "foobar foo1 $foo Foo\n");
    // The length is given because a string made from the literal alone would end before the NUL
    // byte.
    folder_.write("binary", std::string("foo\0", 4));
    // Both spellings must give the same answer: blanks, qualifiers and one pair of call
    // parentheses are taken off the name.
    for (const char* name : {"foo", " a.b::foo() "})
        EXPECT_EQ(output(find_symbol_tool(), std::string(R"({"name":")") + name + "\"}"),
                  "[symbol] foo: 2 definitions, 5 other lines in 3 files (4 searched)\ndefinitions:\n"
                  " - a.c:2: static int foo(void)\n - b.go:1: func (r *Recv) foo() {\nreferences:\n"
                  " - a.c:1: struct foo;\n - a.c:4: return foo + foobar;\n - a.c:6: void bar(int foo) {\n"
                  " - b.go:2: func (r *foo) Bar() {\n - c.md:1: # foo\n"
                  "... skipped 1 large, binary or unreadable file\n");
    // 50 definitions against a limit of 40, so 10 are left for the note.
    std::string lines;
    for (int i = 0; i < 50; ++i) lines += "def many():\n";
    folder_.write("many.py", lines);
    const std::string many = output(find_symbol_tool(), R"({"name":"many","path":"many.py"})");
    EXPECT_TRUE(
        many.ends_with(" - many.py:40: def many():\n... 10 more; pass a narrower path to see them\n"));
}

TEST_F(SearchTools, OutlineAFile) {
    auto outline = [&](const std::string& path) {
        return output(file_outline_tool(), R"({"path":")" + path + "\"}");
    };
    // Members as deep as b and c are left out, and the opening brace is dropped from what is
    // shown, so only A and d are listed.
    folder_.write("a.js",
                  "  class A {\n          get b() {\n          static get c() { }\n  function d ( ) {  \n");
    EXPECT_EQ(outline("a.js"),
              "[outline] a.js (js/ts, 4 lines, 2 symbols)\n     1: class A\n     4: function d ( )\n");
    folder_.write("a<b.md", "# One\n```\n# no\n```\n## Two\n");
    EXPECT_EQ(outline("a<b.md"),
              "[outline] a&lt;b.md (markdown, 5 lines, 2 symbols)\n     1: # One\n     5: ## Two\n");
    // A byte order mark belongs to no line.
    folder_.write("marked.py",
                  "\xef\xbb\xbf"
                  "class A:\n");
    EXPECT_EQ(outline("marked.py"), "[outline] marked.py (python, 1 lines, 1 symbols)\n     1: class A:\n");
    EXPECT_EQ(output(regex_search_tool(), R"({"pattern":"^class","path":"marked.py"})"),
              "[regex] 1 matches for ^class\n - marked.py:1: class A:\n");
    folder_.write("empty", "");
    // A file without symbols is not a failure; the answer points to another tool.
    EXPECT_EQ(outline("empty"),
              "[outline] empty (generic, 0 lines, 0 symbols)\n"
              "No functions, types, or headings found. Use read_file to read it.\n");
    std::string lines;
    for (int i = 0; i < 401; ++i) lines += i ? "    def x():\n" : "class X:\n\n";
    folder_.write("many.py", lines);
    const std::string many = outline("many.py");
    EXPECT_TRUE(
        many.starts_with("[outline] many.py (python, 402 lines, 400+ symbols)\n     1: class X:\n"
                         "     3:   def x():\n"))
        << many;
    EXPECT_TRUE(
        many.ends_with("... cut at 400 symbols; read_file with start_line shows the rest of the file.\n"));
}

TEST_F(SearchTools, TellWhoChangedWhat) {
    auto history = [&](const std::string& arguments) { return output(git_history_tool(), arguments); };
    folder_.write("a*.txt", "one\ntwo\n");
    EXPECT_EQ(history("{}"), "git_history: . is not in a git repository.");
    // The name and address are set in the repository, so the commits don't depend on the settings
    // of the machine.
    shell("git init -q . && git config user.name Ann && git config user.email a@b");
    EXPECT_EQ(history("{}"),
              "git_history: git has no history for .. The repository may have no commits yet.");
    // The second commit adds ab.txt, a name that "a*.txt" would match as a pattern. The dates are
    // set for the author alone, so the output must show the author's date and not the committer's,
    // which is the time of the run.
    shell(
        "git add -A && GIT_AUTHOR_DATE=2024-05-06T12:00:00Z git commit -qm 'Begin <it>' && echo x > ab.txt "
        "&& "
        "git add -A && GIT_AUTHOR_DATE=2024-05-07T12:00:00Z git commit -qm Second");
    const std::string all = history(R"({"limit":1000})");
    EXPECT_TRUE(all.starts_with("[git] commits to .\n") && all.contains(" 2024-05-07 Ann: Second\n")) << all;
    const std::string one = history(R"({"path":"a*.txt"})");  // names are no patterns
    EXPECT_TRUE(one.contains(" 2024-05-06 Ann: Begin <it>\n") && !one.contains("Second")) << one;
    const std::string blame = history(R"({"path":"a*.txt","start_line":2})");
    EXPECT_TRUE(blame.starts_with("[git] blame of a*.txt\n^") && blame.contains("2) two\n")) << blame;
    EXPECT_EQ(
        history(R"({"path":"ab.txt","start_line":5})"),
        "git_history: git cannot blame ab.txt. It may not be committed yet, or start_line may be past its "
        "end.");
    EXPECT_EQ(history(R"({"start_line":5})"), "git_history: . is a folder. start_line needs a file.");

    // Another project's history, by a `.git` that names it.
    folder_.write("lure/.git", "gitdir: ../.git\n");
    // The path written in that file leads to the repository made above, which does have commits.
    // The tool must refuse here and not show them.
    EXPECT_EQ(
        history(R"({"path":"lure"})"),
        "git_history: this repository's git config cannot be read safely. Use git in the shell instead.");
}

// What `read` rules keep is kept by whatever shows a file.
TEST_F(SearchTools, AskForWhatTheyShow) {
    // The file is reached through a link, so it has two names that a rule could be written for.
    folder_.write("a.json", "{}");
    ASSERT_EQ(::symlink("a.json", (folder_ / "link").c_str()), 0);
    // The first pair is spelled out so that the type of the list can be deduced; the others are
    // converted to it.
    for (const auto& [tool, arguments] : {std::pair(regex_search_tool(), R"({"pattern":"x","path":"link"})"),
                                          {find_symbol_tool(), R"({"name":"x","path":"link"})"},
                                          {file_outline_tool(), R"({"path":"link"})"},
                                          {git_history_tool(), R"({"path":"link","start_line":1})"},
                                          {json_query_tool(), R"({"path":"link"})"},
                                          {diff_files_tool(), R"({"path":"link","text":""})"}}) {
        ToolContext context;
        context.workspace_root = folder_.path();
        // The tool is only prepared and never run, because what it asks for must be known before
        // it reads anything.
        auto prepared =
            tool.prepare({.id = "1", .name = tool.definition.name, .arguments_json = arguments}, context);
        const policy::Action action = std::get<std::unique_ptr<ToolRun>>(*prepared)->action();
        // Stops the test when the list is empty, since the next lines read its first entry.
        ASSERT_EQ(action.more.size(), 1u) << tool.definition.name;
        EXPECT_EQ(action.more[0].kind, "read");
        // The real file comes first, then the link as it was named. With both as targets, a rule
        // for either name can apply.
        EXPECT_EQ(action.more[0].targets, (Texts{folder_ / "a.json", folder_ / "link"}));
    }
}

TEST_F(SearchTools, RefuseWhatTheyDoNotUnderstand) {
    struct Case {
        Tool tool;
        std::string arguments, refusal;
    };
    // The long texts are one byte over their limits: 4097 for 4096 and 1025 for 1024. A regex
    // error counts bytes from 0, so "(?i)" after "fn " is at byte 3. A blank path is repeated just
    // as it was sent. An offset of null is refused and not taken as left out, and 2.0 is no
    // integer. One pair of parentheses after a symbol's name would be taken off; two are refused.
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
             Case{regex_search_tool(), R"({"pattern":""})",
                  R"(regex_search field "pattern" must not be empty)"},
             Case{regex_search_tool(), R"({"pattern":")" + std::string(1025, 'x') + "\"}",
                  R"(regex_search field "pattern" must be at most 1024 bytes)"},
             Case{
                 regex_search_tool(), R"({"pattern":"fn (?i)main"})",
                 "regex_search field \"pattern\" is not a supported regex at byte 3 (\"(?i)\"). Inline flags "
                 "are not supported; pass case_insensitive=true instead. Supported: literals, . ^ $ ( ) (?:) "
                 "| "
                 "* + ? and lazy forms, [...] classes, \\d \\w \\s \\D \\W \\S."},
             Case{regex_search_tool(), R"({"pattern":"x","head_limit":0})",
                  R"(regex_search field "head_limit" must be at least 1)"},
             Case{regex_search_tool(), R"({"pattern":"x","offset":-1})",
                  R"(regex_search field "offset" must not be negative)"},
             Case{regex_search_tool(), R"({"pattern":"x","path":"/etc"})",
                  "regex_search reads only inside the workspace, and /etc is outside it. Use read_file for "
                  "files "
                  "elsewhere."},
             Case{find_symbol_tool(), R"x({"name":"f()()"})x",
                  "find_symbol field \"name\" must be one identifier, such as parseConfig. Use grep_files or "
                  "regex_search for other text."},
             Case{find_symbol_tool(), R"({"name":"x","path":"gone"})",
                  "find_symbol: no file or folder at gone. Check the path with glob_files."},
             Case{file_outline_tool(), R"({"path":" "})", R"(file_outline field "path" must name a file)"},
             Case{git_history_tool(), R"({"start_line":0})",
                  R"(git_history field "start_line" must be at least 1)"},
             Case{folder_tree_tool(), R"({"depth":0})", R"(folder_tree field "depth" must be at least 1)"},
             Case{folder_tree_tool(), R"({"depth":2.0})", R"(folder_tree field "depth" must be an integer)"},
         }) {
        EXPECT_EQ(output(c.tool, c.arguments), c.refusal);
        // The text alone is not enough: the result must also be marked as failed.
        EXPECT_TRUE(last_.result.failed) << c.refusal;
    }
}

}  // namespace
}  // namespace zelk::tools

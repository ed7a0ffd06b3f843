/*
 * Runs tables of patterns and texts through PathGlob and git_glob_match and compares each answer
 * with the expected one, printing the pattern and text of a row that fails. PathGlob is compiled
 * anew for each row. git_glob_match also takes a step budget by reference. After each table comes
 * a check of that matcher's limit: the pattern's length for one, the steps for the other.
 */
#include "base/text/glob.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(PathGlob, ChoosesFilesByPath) {
    struct Case {
        std::string_view pattern, path;
        bool matches;
    };
    for (const Case& c : {
             Case{"*.py", "a/b/c.py", true},
             Case{"c.py", "xc.py", false},
             Case{"**", "x/y", true},
             Case{"?", "ab", false},
             Case{"a*b*c", "a-b-b-c", true},
             Case{"[ab].txt", "a.txt", false},
             Case{"src/*.py", "src/a.py", true},
             Case{"src/*.py", "src/x/a.py", false},
             Case{"src/*.py", "lib/src/a.py", false},
             Case{"**/*.py", "a.py", true},
             Case{"**/*.py", "x/y/a.py", true},
             Case{"src/**", "src", true},
             Case{"src/**", "src/x/y", true},
             Case{"src/**/test", "src/test", true},
             Case{"src/**/test", "src/a/test/b/test", true},
             Case{"src/**/test", "src/a/test/b", false},
             Case{"**/a/**/b", "a/x/a/y/b", true},
             Case{"a/", "a", true},
             Case{"a/", "a/b", false},
             Case{"**/**", "", true},
             Case{"a/**", "", false},
         }) {
        // A pattern in this table has to compile, since the result is dereferenced without a look
        // at its error.
        EXPECT_EQ(PathGlob::compile(c.pattern)->matches(c.path), c.matches) << c.pattern << " " << c.path;
    }
    // Nothing but slashes on both sides of the limit, so only the length can decide: 4096 bytes
    // still compile, 4097 don't.
    EXPECT_TRUE(PathGlob::compile(std::string(4096, '/')));
    EXPECT_EQ(PathGlob::compile(std::string(4097, '/')).error(), "PatternTooLong");
}

TEST(GitGlob, FollowsGit) {
    struct Case {
        std::string_view pattern, text;
        GlobMatch match;
        // Left out in a row, this means path rules with case observed.
        GitGlob options{};
    };
    constexpr GlobMatch yes = GlobMatch::yes, no = GlobMatch::no, aborted = GlobMatch::aborted;
    for (const Case& c : {
             Case{"a/*/c", "a/b/c", yes},
             Case{"a/*/c", "a/b/x/c", no},
             Case{"a/**/c", "a/b/x/c", yes},
             Case{"a/**/c", "a/c", yes},
             Case{"a/**", "a/b/c", yes},
             Case{"a/**", "a", no},
             Case{"**/b", "/a/b", yes},
             Case{"**/b", "ab", no},
             Case{"a**c", "a/c", no},
             Case{"a*c", "a/c", yes, {.is_path = false}},
             Case{"**/x*y/z", "x/xay/xby/z", yes},
             Case{"feature/**", "featurex", no},
             Case{"/Repos/X/**", "/repos/x/.git", yes, {.ignore_case = true}},
             Case{"a?c", "a/c", no},
             Case{"a[/]c", "a/c", no},
             Case{"\\*", "*", yes},
             Case{"\\*", "a", no},
             Case{"[]-]", "]", yes},
             Case{"[!a-c]", "d", yes},
             Case{"[^a-c]", "b", no},
             Case{"[a\\]]x", "]x", yes},
             Case{"[[:digit:]_]", "7", yes},
             Case{"[[:foo:]]", "7", aborted},
             Case{"[ab", "a", aborted},
             Case{"", "", yes},
             Case{"*", "", yes},
             Case{"a", "", no},
         }) {
        // A fresh budget for each row, because the matcher counts this variable down.
        int steps = kGlobSteps;
        EXPECT_EQ(git_glob_match(c.pattern, c.text, c.options, steps), c.match) << c.pattern << " " << c.text;
    }
    // The text has no b, so no split among the stars can succeed. The budget of 20,000 runs out
    // first, which has to give aborted, not no, and leave exactly 0.
    int steps = kGlobSteps;
    EXPECT_EQ(git_glob_match("*a*a*a*b", std::string(100'000, 'a'), {}, steps), aborted);
    EXPECT_EQ(steps, 0);
}

}  // namespace
}  // namespace zelk

/*
 * Runs walk_workspace() on temporary folders and holds its answer against git's own list or a
 * fixed one. A test writes files into tree_, may make it a repository with git(), and then calls
 * walked(), which leaves the whole result in result_; checks of flags and skipped folders must
 * follow the call they belong to. HOME points to home_, so that settings come from there and not
 * from the machine.
 */
#include "base/git/walk.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/process/child.h"
#include "base/text/cut.h"
#include "tests/temp_folder.h"

namespace zelk::git {
namespace {

class WalkTest : public testing::Test {
protected:
    WalkTest() {
        home_.write(".gitconfig", "[core]\n\texcludesfile = ~/everywhere\n[user]\n\tname=a\n\temail=b\n");
    }

    // Three words go in front, so words[3] is the first one the caller gave: the git command that
    // failed.
    void git(std::vector<std::string> words, const std::string& folder = "") {
        words.insert(words.begin(), {"/usr/bin/git", "-C", tree_ / folder});
        auto run_ = run({.argv = words}, {});
        ASSERT_TRUE(run_ && run_->end.ok()) << words[3] << (run_ ? run_->err : "");
    }
    std::vector<std::string> what_git_lists(const std::string& folder = "") {
        auto listed = run(
            {.argv = {"/usr/bin/git", "-C", tree_ / folder, "ls-files", "-z", "-co", "--exclude-standard"}},
            {});
        std::vector<std::string> files;
        // With -z git ends names with a NUL instead of quoting them. A name that ends in a slash
        // is another repository, which the walk leaves out.
        for (std::string_view path : split(listed->out, '\0'))
            if (!path.empty() && !path.ends_with('/')) files.emplace_back(path);
        std::ranges::sort(files);
        return files;
    }
    // Not sorted here: comparing with a sorted list also checks the order in which the walk gives
    // its files.
    std::vector<std::string> walked(const std::string& folder = "", WalkOptions options = {}) {
        result_ = *walk_workspace(folder.empty() ? tree_.path() : tree_ / folder, options);
        std::vector<std::string> files;
        for (WalkedFile file(result_.runs); file.next();) files.push_back(file.path());
        return files;
    }

    test::TempFolder home_, tree_;
    test::TempEnvironment home_variable_{"HOME", home_.path().c_str()};
    WalkResult result_;
};

// Each rule with the files on which it could be wrong; git itself is the judge.
TEST_F(WalkTest, IgnoresWhatGitIgnores) {
    home_.write("everywhere", "*.global\n");
    git({"init", "-q"});
    tree_.write(".git/info/exclude", "*.private\nkept.global/\n");
    struct Case {
        const char *rules, *files;
    };
    // Gives each case a folder of its own, so that their .gitignore files don't meet. The lines
    // below that name case1 and case2 depend on the order of the cases.
    int number = 0;
    for (const Case& c : {
             Case{"build/\n!build/keep\n", "build/keep build/x src/build"},
             Case{"*.log\n!important.log\n", "a.log x/b.log x/important.log log"},
             Case{"/foo\na/bar\n", "foo x/foo a/bar x/a/bar"},
             Case{"doc/\n", "doc x/doc/a"},
             Case{"\xef\xbb\xbf"
                  "first\r\nsecond\r\n",
                  "first second third"},
             Case{"#no\n\\#yes\n\\!yes\nblank  \nheld\\ \n \n!\n/\n", "#no #yes !yes blank"},
             Case{"**/deep\nleft/**\nx/**/y\nst*r/[a-c]?.t\n",
                  "q/w/deep left/a/b x/y x/1/2/y star/b1.t star/d1.t"},
             Case{"[[:digit:]]x\n[!a]y\n\\*z\nq[\n", "1x ax ay by *z az q["},
             Case{"x[ab]\ny\\*\n/z*\\q\nw/**\n", "xa xc y* yq zq a/zq w/a"},
             Case{"*\n!*/\n!*.c\n", "a.c b.h x/a.c x/b.h"},
             Case{"ab*/x\nabc**/y\n", "abc/x abc/d/x abc/y abc/d/y"},
             Case{"sub/*\n!sub/.keep\n", "sub/.keep sub/a sub/b/c"},
             Case{"", "a.global a.private kept.global/x .hidden/a .b"},
         }) {
        std::string folder = "case" + std::to_string(number++) + "/";
        tree_.write(folder + ".gitignore", c.rules);
        for (std::string_view file : split(c.files, ' ')) tree_.write(folder + std::string(file), "");
        EXPECT_EQ(walked(folder), what_git_lists(folder)) << c.rules;
    }
    // Rules in a deeper file win: case6/star/b1.t stays ignored in spite of "!b1.t" here, while
    // case6/star/d1.t, listed until now, falls to "*.t".
    tree_.write(".gitignore", "case1\n*.t\n!b1.t\n");
    git({"add", "-f", "case1/a.log", "case2/foo"});
    EXPECT_EQ(walked(), what_git_lists());
    EXPECT_TRUE(std::ranges::is_sorted(walked()));
    EXPECT_FALSE(result_.incomplete);
    // A folder that its repository ignores is a project of its own when it is asked for.
    EXPECT_EQ(walked("case1/x"), (std::vector<std::string>{"b.log", "important.log"}));
}

TEST_F(WalkTest, KnowsTrackedFilesFromEveryKindOfIndex) {
    git({"init", "-q"});
    tree_.write(".gitignore", "out\n");
    for (const char* file : {"out/tracked", "out/deep/tracked", "out/other", "free"}) tree_.write(file, "");
    git({"add", "-f", "out/tracked", "out/deep/tracked", "free"});
    const std::vector<std::string> files{".gitignore", "free", "out/deep/tracked", "out/tracked"};
    EXPECT_EQ(walked(), files);
    git({"update-index", "--index-version", "4"});
    EXPECT_EQ(walked(), files);
    git({"update-index", "--index-version", "2"});
    git({"update-index", "--skip-worktree", "free"});  // makes it version 3
    EXPECT_EQ(walked(), files);
    // A split index keeps entries in a second file. The walk then misses the tracked files below
    // "out" and says so with `incomplete`; the other two are found without an index.
    git({"update-index", "--split-index"});
    EXPECT_EQ(walked(), (std::vector<std::string>{".gitignore", "free"}));
    EXPECT_TRUE(result_.incomplete);
}

TEST_F(WalkTest, LeavesOtherRepositoriesAndLinksAlone) {
    git({"init", "-q"});
    tree_.write("inner/file", "");
    tree_.write("linked/file", "");
    git({"init", "-q", "inner"});
    ASSERT_EQ(::symlink("linked", (tree_ / "link").c_str()), 0);
    // inner has its own .git and gives nothing. The link is listed by its own name and not
    // followed, or link/file would be here too.
    EXPECT_EQ(walked(), (std::vector<std::string>{"link", "linked/file"}));
}

TEST_F(WalkTest, PassesOverWhatBuildsLeaveOutsideRepositories) {
    for (const char* file : {"node_modules/x", "src/dist/x", "src/a", ".cache/x", ".env"})
        tree_.write(file, "");
    EXPECT_EQ(walked(), (std::vector<std::string>{".cache/x", ".env", "src/a"}));
    EXPECT_EQ(result_.skipped, (std::vector<std::string_view>{"node_modules", "src/dist"}));
    EXPECT_EQ(walked("", {.hidden_folders = false}), (std::vector<std::string>{".env", "src/a"}));
}

// Enough folders for several threads, and limits that must cut at the same place however they ran.
TEST_F(WalkTest, IsTheSameForAnyNumberOfThreads) {
    std::vector<std::string> files;
    // The names test the order by bytes: "-" comes before "." and that before "/", so a folder
    // gives a, a-b, a.b/c. Folder 1 comes before 10, as "/" is less than "0".
    for (int folder = 0; folder < 60; ++folder)
        for (std::string name : {"/a", "/a.b/c", "/a/../a-b"})
            files.push_back(std::to_string(folder) + (name == "/a/../a-b" ? "/a-b" : name));
    for (const std::string& file : files) tree_.write(file, "");
    for (const char* passed_over : {"1/dist/x", "9/dist/x"}) tree_.write(passed_over, "");
    std::ranges::sort(files);
    EXPECT_EQ(walked(), files);
    EXPECT_FALSE(result_.truncated);
    files.resize(100);
    auto open_ones = [] {
        std::vector<int> open;
        for (int fd = 0; fd < 100; ++fd)
            if (::fcntl(fd, F_GETFD) >= 0) open.push_back(fd);
        return open;
    };
    Fd ours(::fcntl(0, F_DUPFD_CLOEXEC, 3));
    const std::vector<int> before = open_ones();
    EXPECT_EQ(walked("", {.max_files = 100}), files);
    EXPECT_EQ(open_ones(), before) << "what others have open stays open";
    EXPECT_TRUE(result_.truncated);
    // Three files each from 0, 1 and 10, then 11/a. So 9/dist lies behind the cut, and `beyond`
    // holds the 57 unfinished folders, 11 among them, and 11/a.b: 58.
    files.resize(10);
    EXPECT_EQ(walked("", {.max_files = 10}), files)
        << "though the threads had far more before they had these";
    EXPECT_TRUE(result_.truncated);
    EXPECT_EQ(result_.skipped, (std::vector<std::string_view>{"1/dist"}));
    ASSERT_EQ(result_.beyond.size(), 58u);
    EXPECT_EQ(result_.beyond.front(), "11") << "a part of it is in the list";
    EXPECT_EQ(result_.beyond.back(), "11/a.b");
    // 10/a has just 4 bytes and fits, 0/a-b has 5. So one file of three is left in each of the 60
    // folders.
    EXPECT_EQ(walked("", {.max_path_bytes = 4}).size(), 60u);
    EXPECT_EQ(result_.too_long, 120u);
    EXPECT_EQ(walked("", {.max_files = 20, .max_path_bytes = 4}).size(), 20u);
    EXPECT_EQ(result_.too_long, 42u) << "those behind the last file were met or not, as it came";

    Cancel cancel;
    cancel.request();
    EXPECT_EQ(walk_workspace(tree_.path(), {}, cancel).error(), "Cancelled");
    EXPECT_EQ(walk_workspace("relative").error(), "RootUnavailable");
    EXPECT_EQ(walk_workspace(tree_ / "0/a").error(), "RootUnavailable");
}

}  // namespace
}  // namespace zelk::git

/*
 * Tests how git's configuration, repositories and index are read, mostly against what the real git
 * writes or says. The fixture gives each test an empty HOME and an empty tree, and leaves out the
 * system's configuration, so that only the files a test writes count. Broken indexes are put
 * together byte by byte, since git wouldn't write them.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include "base/git/config.h"
#include "base/git/config_text.h"
#include "base/git/facts.h"
#include "base/git/index.h"
#include "base/git/run.h"
#include "base/git/stamped_index.h"
#include "base/process/child.h"
#include "base/text/cut.h"
#include "tests/temp_folder.h"

namespace zelk::git {
namespace {

std::string git(const std::string& folder, std::vector<std::string> words) {
    words.insert(words.begin(), {"/usr/bin/git", "-C", folder, "-c", "user.name=a", "-c", "user.email=b"});
    auto done = run({.argv = words}, {});
    // Seven words were put in front, so words[7] is the first one of the caller, such as "init".
    EXPECT_TRUE(done && done->end.ok()) << words[7] << (done ? done->err : "");
    return done ? done->out : "";
}

class GitFiles : public testing::Test {
protected:
    test::TempFolder home_, tree_;
    test::TempEnvironment home_variable_{"HOME", home_.path().c_str()};
    test::TempEnvironment no_system_{"GIT_CONFIG_NOSYSTEM", "1"};
};

TEST_F(GitFiles, AreReadAsGitReadsThem) {
    // Puts the odd corners of the syntax into one file: a byte order mark, a name without a value,
    // quoted blanks and `#`, escapes, a value over two lines, line ends with a carriage return,
    // and the old form of a subsection. The includes cover a plain path, a condition that doesn't
    // hold (`sub/.git`), one that ignores case, and one for the branch.
    std::string text =
        "\xef\xbb\xbf"
        "# nothing\n[Core] bare\n\tName = \" a # b \" c ; d\n path=x\\ty\\\\z\\\"\\\n  more\n"
        "[remote \"Up \\\"stream\"]\r\n\turl = a b  \r\n[Old.Sub.Section]\nempty =\n[include]\npath = other\n"
        "[includeIf \"gitdir:sub/.git\"]\npath=never\n[includeIf \"gitdir/i:" +
        lower_ascii(tree_.path()) + "/\"]\npath=~/mine\n[includeIf \"onbranch:feature/\"]\npath=~/branch";
    // The branch lies below `feature/`, so the condition `onbranch:feature/` holds.
    git(tree_.path(), {"init", "-q", "-b", "feature/x"});
    tree_.write(".git/config", text);
    tree_.write(".git/other", "[a]\nb=1\n");
    home_.write("mine", "[a]\nb=2\n");
    home_.write("branch", "[a]\nb=3\n");
    home_.write(".gitconfig", "[a]\nb=0\n");
    // With -z git writes the name, a line break, the value and a zero byte; a name without a value
    // has no line break. The loop below builds the same form.
    std::string ours, theirs = git(tree_.path(), {"config", "-z", "--list", "--includes"});
    // The settings that git() passes with -c are listed last and stand in no file, so they are cut
    // off.
    theirs.resize(theirs.find("user.name"));
    GitConfig config = read_git_config(find_repository(tree_.path()));
    for (const GitConfigEntry& entry : config.entries) {
        ours += entry.section + "." + (entry.subsection ? *entry.subsection + "." : "") + entry.name;
        if (entry.value) ours += "\n" + *entry.value;
        ours += '\0';
    }
    EXPECT_EQ(ours, theirs);
    EXPECT_TRUE(config.problems.empty());
    // Four files set a.b: .gitconfig to 0, then the included ones to 1, 2 and 3. The last one read
    // counts.
    EXPECT_EQ(config.find("a", "b")->value, "3");

    for (std::string_view broken :
         {"a=1", "[a", "[a \"b]\nc=1", "[a]\n1=2", "[a]\nb=\"x\n", "[a]\nb=\\x", "[a]\nb c", "[a]\nb ;"})
        EXPECT_FALSE(parse_git_config(broken)) << broken;
    // The file includes itself, so only the limit on depth ends the reading.
    tree_.write(".git/config", "[include]\npath=config\n");
    config = read_git_config(find_repository(tree_.path()));
    EXPECT_EQ(config.problems.back().reason, "include_depth");
}

TEST_F(GitFiles, TellWhichFilesMatter) {
    struct Case {
        std::string global, local, excludes;
        bool follow, ignore_case, sha256;
        size_t rejected;
    };
    git(tree_.path(), {"init", "-q"});
    // In turn: the defaults; a file named in the global settings; local settings that win over
    // global ones, with a relative path that starts at the work tree; and values that can't be
    // used. A link is followed only where the path doesn't come from the repository's own
    // settings. In the last case `maybe` and `md5` are the two rejected, while the empty
    // excludesfile is valid and means none.
    for (const Case& c : {
             Case{"", "", home_ / ".config/git/ignore", true, false, false, 0},
             Case{"[core]\nexcludesfile=~/x\nignorecase", "", home_ / "x", true, true, false, 0},
             Case{"[core]\nignorecase\n[extensions]\nobjectformat=sha256",
                  "[core]\nignorecase=off\nexcludesfile=x\n[extensions]\nobjectformat=SHA256", tree_ / "x",
                  false, false, true, 0},
             Case{"", "[core]\nignorecase=maybe\nexcludesfile=\n[extensions]\nobjectformat=md5", "", false,
                  false, false, 2},
         }) {
        home_.write(".gitconfig", c.global);
        tree_.write(".git/config", c.local);
        auto repository = find_repository(tree_.path());
        FileSettings settings = file_settings(read_git_config(repository), repository);
        EXPECT_EQ(settings.excludes_file, c.excludes);
        EXPECT_EQ(settings.excludes_follow_link, c.follow) << c.excludes;
        EXPECT_EQ(settings.ignore_case, c.ignore_case) << c.excludes;
        EXPECT_EQ(settings.sha256_objects, c.sha256) << c.excludes;
        EXPECT_EQ(settings.rejected.size(), c.rejected) << c.excludes;
    }
}

TEST_F(GitFiles, LeadToTheRepository) {
    tree_.write("main/src/lib/file", "");
    std::string main = tree_ / "main";
    git(main, {"init", "-q"});
    // A worktree needs a commit to check out, even an empty one.
    git(main, {"commit", "-q", "--allow-empty", "-m", "x"});
    git(main, {"worktree", "add", "-q", "../second"});
    auto found = find_repository(main + "/src/lib/");
    ASSERT_TRUE(found);
    EXPECT_EQ(found->work_tree, main);
    EXPECT_EQ(found->prefix, "src/lib");
    found = find_repository(tree_ / "second");
    ASSERT_TRUE(found);
    // A worktree has a git folder of its own within that of the main one, and shares the rest
    // through common_dir.
    EXPECT_EQ(found->git_dir, main + "/.git/worktrees/second");
    EXPECT_EQ(found->common_dir, main + "/.git");
    EXPECT_EQ(found->prefix, "");
    // What only looks like one is passed by on the way up.
    tree_.write("main/src/.git/HEAD", "");
    EXPECT_EQ(find_repository(main + "/src")->work_tree, main);
    EXPECT_FALSE(find_repository(tree_.path()));

    if (::geteuid() != 0) return;  // only root can give files away
    // The -1 leaves the group as it is; only the owner counts here.
    ASSERT_EQ(::chown((main + "/.git").c_str(), 65534, static_cast<gid_t>(-1)), 0);
    EXPECT_FALSE(find_repository(main + "/src")) << "another user's, above the folder";
    EXPECT_EQ(closed_git(main + "/src", {"status"}, Cancel::never()).error(), "NotRepository");
    // Asked for the top folder itself, the same repository is found; it is refused only on the way
    // up from a folder below, until safe.directory names it.
    EXPECT_TRUE(find_repository(main));
    home_.write(".gitconfig", "[safe]\ndirectory=" + main);
    EXPECT_TRUE(find_repository(main + "/src"));
}

TEST_F(GitFiles, AreRefusedWhenTheIndexIsBroken) {
    const std::string zeros(100, '\0');
    struct Case {
        std::string bytes, error;
    };
    // After the signature come the version and the number of entries, four bytes each. The fourth
    // case promises 65536 entries in 100 bytes, the fifth has one entry without a path, and the
    // sixth has none but the extension `sdir`. The lengths are given because a string made from a
    // literal alone would end at its first zero byte.
    for (const Case& c :
         {Case{"DIRC", "index_truncated"}, Case{"DIRX" + zeros, "index_signature"},
          Case{"DIRC" + zeros, "index_version"},
          Case{std::string("DIRC\0\0\0\2\0\1\0\0", 12) + zeros, "index_truncated"},
          Case{std::string("DIRC\0\0\0\2\0\0\0\1", 12) + zeros, "index_empty_path"},
          Case{std::string("DIRC\0\0\0\2\0\0\0\0sdir\0\0\0\0", 20) + zeros, "index_sparse"}}) {
        auto read = TrackedPaths::read(tree_.write("index", c.bytes), false);
        ASSERT_FALSE(read) << c.error;
        EXPECT_EQ(read.error().name, c.error);
    }
    // A missing index is no error: it reads as one that tracks nothing.
    EXPECT_FALSE(TrackedPaths::read(tree_ / "none", false)->has_any_in("a"));
}

// Each entry of version 4 repeats the path before it: a file of a megabyte once took eight gigabytes.
TEST_F(GitFiles, AreRefusedWhenPathsFillTheMemory) {
    const std::string head(62, '\0');
    // Version 4 with 256 entries: the bytes 0 0 1 0 are the count.
    std::string bytes("DIRC\0\0\0\4\0\0\1\0", 12);
    bytes += head + '\0' + std::string(3000, 'a') + '\0';
    // Each entry takes 1 character off the path before it and adds "b", so it needs 65 bytes for a
    // path of 3000. The whole file has less than 20 KB, but its paths would fill 768,000 bytes.
    for (int i = 1; i < 256; ++i) bytes += head + "\1b" + '\0';
    auto read = read_stamped_index(tree_.write("index", bytes + std::string(20, '\0')), false);
    ASSERT_FALSE(read);
    EXPECT_EQ(read.error().text, "a path is damaged");
}

TEST_F(GitFiles, GiveFactsForTheModel) {
    auto facts = [&](const std::string& folder) { return collect_git_facts(folder, {}); };
    EXPECT_FALSE(facts(tree_.path()).branch);
    std::string main = tree_ / "main";
    tree_.write("main/file", "1");
    git(main, {"init", "-q", "-b", "a/b"});
    git(main, {"add", "."});
    git(main, {"commit", "-q", "-m", "x"});
    git(main, {"remote", "add", "other", "https://github.com/x/y"});
    EXPECT_EQ(facts(main).branch, "a/b");
    tree_.write("main/sub/folder/file", "1");
    EXPECT_EQ(current_branch(main + "/sub/folder"), "a/b");
    EXPECT_FALSE(current_branch(tree_.path()));
    // The file in sub/folder is new and not tracked, and the index knows nothing of it.
    EXPECT_FALSE(facts(main).dirty);
    // The only remote so far is a GitHub one, but it isn't called "origin".
    EXPECT_FALSE(facts(main).github);
    git(main, {"remote", "add", "origin", "git@github.com:owner/name.git"});
    git(main, {"worktree", "add", "-q", "--detach", "../second"});
    GitFacts second = facts(tree_ / "second");
    // 9 characters of "detached:" and 12 of the commit.
    EXPECT_TRUE(second.branch->starts_with("detached:") && second.branch->size() == 21) << *second.branch;
    // The second folder has only a `.git` file; its remote is found through the folder shared with
    // main.
    ASSERT_TRUE(second.github);
    EXPECT_EQ(second.github->full_name, "owner/name");
    EXPECT_EQ(second.github->name, "name");
    // Two bytes where there was one: the size alone shows the change, however coarse the file
    // times are. The second worktree has its own index and files, so it stays unchanged.
    tree_.write("main/file", "22");
    EXPECT_TRUE(facts(main).dirty);
    EXPECT_FALSE(facts(tree_ / "second").dirty);
    // With a deadline already over, not even the branch is read.
    EXPECT_FALSE(collect_git_facts(main, Deadline::in_ms(-1)).branch);

    // Each of these misses by one thing: a user in the address, a third part in the path, http,
    // another host, and `..` as the name.
    for (std::string_view url :
         {"https://me@github.com/a/b", "https://github.com/a/b/c", "http://github.com/a/b",
          "https://example.com/a/b", "https://github.com/a/.."}) {
        git(main, {"remote", "set-url", "origin", std::string(url)});
        EXPECT_FALSE(facts(main).github) << url;
    }
}

}  // namespace
}  // namespace zelk::git

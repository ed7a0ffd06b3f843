/*
 * Runs one test over a single repository in a temporary folder, from no repository at all to
 * branches, commits, a merge conflict and a hook that fails. Plain git commands set up each
 * situation, then the functions under test are called and their answers compared. Every step
 * builds on the files, commits and branch that the steps before it left behind, so moving or
 * dropping one changes what the later ones expect. HOME points into the temporary folder, which
 * keeps the settings of whoever runs the test out of it.
 */
#include "app/state/git/git.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "app/state/folder_state.h"
#include "base/files/folder.h"
#include "base/git/run.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

TEST(Git, SaysWhatChangedInAFolder) {
    test::TempFolder home;
    test::TempEnvironment settings("HOME", home.path().c_str());
    const std::string folder = home / "work";
    const Cancel& never = Cancel::never();
    home.write("work/sub/old.txt", "1\n2\n3\n");
    home.write("work/übel.txt", "a\nb\n");
    // The arrow, the line break and the quote would each mislead a reader that splits git's answer
    // at lines or at " -> ".
    home.write("work/old -> real\n\".rs", "1\n");  // one name
    EXPECT_TRUE(read_git_status(folder, never)->branch.empty()) << "no repository yet";
    // Name and address go along with each call because no settings hold them yet. An ASSERT in
    // here leaves only this lambda, so the test itself goes on after a failed command.
    auto in_git = [&](std::vector<std::string> words) {
        words.insert(words.begin(), {"-c", "user.name=a", "-c", "user.email=a@b"});
        auto result = run(git::persons_git(folder, std::move(words)), {});
        ASSERT_TRUE(result && result->end.ok()) << (result ? result->err : result.error().text);
    };
    in_git({"init", "-q", "-b", "trunk"});
    in_git({"add", "-A"});
    in_git({"commit", "-qm", "first"});
    in_git({"mv", "sub/old.txt", "sub/new name.txt"});
    // Against "a\nb\n" one line goes and two come, hence +2 -1 below.
    home.write("work/übel.txt", "a\nc\nd\n");
    // The last line has no line break and still counts: +2.
    home.write("work/fresh.txt", "x\ny");
    home.write("work/old -> real\n\".rs", "2\n");
    // Git runs the command in this setting when it looks for changed files. The file "started"
    // would then exist, which the access check further down rules out.
    in_git({"config", "core.fsmonitor", "touch '" + (home / "started") + "'"});

    GitStatus status = *read_git_status(folder, never);
    EXPECT_EQ(status.branch, "trunk");
    std::string all;
    for (const ChangedFile& file : status.files)
        all += file.status + " " + file.path + " +" + std::to_string(file.added) + " -" +
               std::to_string(file.removed) + "\n";
    EXPECT_EQ(all,
              "M old -> real\n\".rs +1 -1\n"
              "R sub/new name.txt +0 -0\n"
              "M übel.txt +2 -1\n"
              "?? fresh.txt +2 -0\n");
    EXPECT_NE(::access((home / "started").c_str(), F_OK), 0) << "the folder's settings started something";
    // Asked from the folder below, the path begins there and no longer says "sub/".
    EXPECT_EQ(read_git_status(folder + "/sub", never)->files[0].path, "new name.txt");
    in_git({"config", "--unset", "core.fsmonitor"});

    EXPECT_TRUE(create_branch(folder, branch_name(" Zelk/Fix login page! "), never));
    status = *read_git_status(folder, never);
    EXPECT_EQ(status.branch, "zelk/fix-login-page");
    // Sorting by name would put trunk first; the branch that was just begun is expected ahead of
    // it.
    EXPECT_EQ(status.branches, (std::vector<std::string>{"zelk/fix-login-page", "trunk"}));
    EXPECT_FALSE(create_branch(folder, "trunk", never));
    EXPECT_TRUE(switch_branch(folder, "trunk", true, never));
    auto refused = switch_branch(folder, "nowhere", true, never);
    ASSERT_FALSE(refused);
    EXPECT_TRUE(refused.error().text.contains("nowhere")) << refused.error().text;
    EXPECT_EQ(branch_name("!?"), "");
    // The new branch is checked out in a second worktree, so going over to it depends on `share`.
    in_git({"worktree", "add", "-q", "-b", "beside", home / "beside"});
    {
        // Git may answer in another language here, so the refusal must not hang on its English
        // words. The block ends both settings before the next switch.
        const test::TempEnvironment locale("LC_ALL", "C.UTF-8"), german("LANGUAGE", "de");
        EXPECT_FALSE(switch_branch(folder, "beside", false, never));
        EXPECT_TRUE(switch_branch(folder, "beside", true, never));
    }
    EXPECT_TRUE(switch_branch(folder, "trunk", true, never));

    // commit_all gets none of the -c words that in_git adds, so the repository itself has to name
    // somebody from here on.
    for (const char* who : {"user.name", "user.email"}) in_git({"config", who, "ann"});
    // Takes the list right before the commit, so the two agree. The case with a stale list calls
    // commit_all itself.
    auto commit = [&](const std::string& place, const std::string& message) {
        return commit_all(place, *read_git_status(place, never), message, never);
    };
    auto said = commit(folder, "Second");
    ASSERT_TRUE(said) << said.error().text;
    EXPECT_TRUE(said->contains("Second")) << *said;
    EXPECT_TRUE(read_git_status(folder, never)->files.empty());
    EXPECT_TRUE(commit(folder, "Third").error().text.contains("trunk"));  // there is nothing to commit
    // One line each: 120 files are listed, the other 5 are only named in `unlisted`, and their 5
    // lines make unlisted_added.
    for (int i = 0; i < 125; ++i) home.write("work/many/" + std::to_string(i), "x");
    status = *read_git_status(folder, never);
    EXPECT_EQ(status.files.size() + status.unlisted.size(), 125u);
    EXPECT_EQ(status.unlisted.size(), 5u);
    EXPECT_EQ(status.unlisted_added, 5u);
    EXPECT_FALSE(status.has_more_lines);
    home.write("work/many/large", std::string(64'000, '\n'));
    EXPECT_TRUE(read_git_status(folder, never)->has_more_lines);
    // Else these files would be part of the commits that follow.
    remove_path_tree(home / "work/many");
    home.write("work/fresh.txt", "not yet");
    home.write("work/sub/new name.txt", "4\n");
    // Stages both files on purpose: the commit from "sub" must take its own one and leave
    // fresh.txt, though that is staged too.
    in_git({"add", "-A"});
    EXPECT_TRUE(commit(folder + "/sub", "Below"));
    EXPECT_EQ(read_git_status(folder, never)->files.size(), 1u) << "what lies beside it is nobody's wish";
    // A conflict that nobody has resolved stays one.
    EXPECT_TRUE(commit(folder, "Fresh"));
    // HEAD~1 is "Below", where fresh.txt still has its first text. Trunk and this branch thus
    // change the same lines differently, and the merge has to conflict.
    in_git({"checkout", "-qb", "other", "HEAD~1"});
    home.write("work/fresh.txt", "another");
    in_git({"commit", "-qam", "Other"});
    // Not through in_git, which would count the failure that is wanted here as one of the test.
    auto merge = run(git::persons_git(folder, {"merge", "trunk"}), {});
    ASSERT_TRUE(merge && !merge->end.ok());
    // The conflict lies beside "sub", and the commit from there is refused all the same.
    auto unmerged = commit(folder + "/sub", "Merged");
    ASSERT_FALSE(unmerged);
    EXPECT_EQ(unmerged.error().text, "fresh.txt still has conflict markers.");
    // Still "UU", so the refused commit hasn't staged the file, which would have marked it as
    // resolved.
    EXPECT_EQ(read_git_status(folder, never)->files[0].status, "UU");
    // Text without conflict markers is enough for the conflict to count as resolved.
    home.write("work/fresh.txt", "both");
    EXPECT_TRUE(commit(folder, "Merged"));
    // Somebody switched the branch in a terminal: nobody has seen where this would go.
    home.write("work/fresh.txt", "y");
    status = *read_git_status(folder, never);
    // The changed file comes along to the new branch, so the list differs from the folder in the
    // branch alone.
    in_git({"checkout", "-qb", "elsewhere"});
    EXPECT_TRUE(commit_all(folder, status, "Lost", never).error().text.contains("elsewhere"));
    // A hook that wants a password hears that nobody is there, and its last words are shown, however many it
    // has.
    home.write("work/.git/hooks/pre-commit",
               "#!/bin/sh\nyes 'a.js: no semicolon' | head -n 5000 >&2\n"
               "read -r key < /dev/tty || { echo no key >&2; exit 1; }\n");
    // Git passes over a hook that isn't executable.
    ASSERT_EQ(::chmod((home / "work/.git/hooks/pre-commit").c_str(), 0755), 0);
    home.write("work/fresh.txt", "z");
    auto hooked = commit(folder, "Fourth");
    ASSERT_FALSE(hooked);
    // The shell's complaint about /dev/tty comes after 5000 other lines, so this holds only if the
    // end of the output is kept.
    EXPECT_TRUE(hooked.error().text.contains("/dev/tty")) << hooked.error().text;
}

}  // namespace
}  // namespace zelk::app

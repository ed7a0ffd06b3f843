/*
 * Builds throwaway repositories with an ordinary git, runs closed_git, know_repository and
 * persons_git on them, and compares output, error names and side effects. Many cases rest on a
 * trap, a script that creates a marker file when it is started, so the disk tells whether git ran
 * a configured program. plain() does the set-up and is the control, closed() runs what closed_git
 * built, and refusal() just gives the name of its error. HOME and the system's settings are
 * replaced for each test, so that the machine's own don't decide the result.
 */
#include "base/git/run.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "tests/temp_folder.h"

namespace zelk::git {
namespace {

using Words = std::vector<std::string>;

class ClosedGit : public testing::Test {
protected:
    // Any git, as a person or a script would run it.
    RunResult plain(const std::string& folder, Words words, std::string_view input = {}) {
        // A commit needs a name and an address, and the fresh HOME has none to offer. The exit
        // status is left unchecked, since a trap may make the command itself fail.
        words.insert(words.begin(), {std::string(kGit), "-c", "user.name=a", "-c", "user.email=a@b"});
        return *run({.argv = words, .cwd = folder}, {}, Cancel::never(), input);
    }
    RunResult closed(const std::string& folder, Words words) {
        auto command = closed_git(folder, words, Cancel::never());
        EXPECT_TRUE(command) << words[0] << ": " << (command ? "" : command.error().name);
        return command ? *run(*std::move(command), {}) : RunResult{};
    }
    std::string refusal(const std::string& folder, Words words, std::string_view program = kGit) {
        auto command = closed_git(folder, std::move(words), Cancel::never(), program);
        return command ? "" : std::string(command.error().name);
    }
    // A repository with a commit, and a changed file.
    std::string repository(const std::string& name) {
        // The commit holds "one" and the work tree "two", hence the "+two" and " M file" that
        // later cases look for. The branch is named because git's default may differ from the
        // expected "* trunk".
        const std::string folder = tree_ / name;
        tree_.write(name + "/file", "one\n");
        plain(tree_.path(), {"init", "-q", "-b", "trunk", name});
        plain(folder, {"add", "."});
        plain(folder, {"commit", "-qm", "first"});
        tree_.write(name + "/file", "two\n");
        return folder;
    }
    std::string script(const std::string& name, const std::string& text) {
        std::string path = tree_.write(name, "#!/bin/sh\n" + text + "\n");
        ::chmod(path.c_str(), 0700);
        return path;
    }
    bool is_there(const std::string& path) { return ::access(path.c_str(), F_OK) == 0; }

    // The order matters: home_ must exist before home_variable_ takes its path, and members are
    // destroyed in reverse, the variables before the folders.
    test::TempFolder home_, tree_;
    test::TempEnvironment home_variable_{"HOME", home_.path().c_str()};
    test::TempEnvironment no_system_{"GIT_CONFIG_NOSYSTEM", "1"};
};

// Each trap springs under a plain git, else it would prove nothing.
TEST_F(ClosedGit, StartsNothingThatARepositoryNames) {
    const std::string sprung = tree_ / "sprung", trap = script("trap", "touch '" + sprung + "'");
    struct Case {
        std::string name;
        Words settings;  // name, value…
        Words asked;
        std::string shown;
    };
    for (const Case& c :
         {Case{"monitor", {"core.fsmonitor", trap}, {"status", "--short"}, " M file"},
          Case{"hook", {}, {"status", "--short"}, " M file\nA  same"},
          Case{"filter", {"filter.x.clean", trap, "filter.x.required", "true"}, {"diff"}, "+two"},
          Case{"process", {"filter.x.process", trap, "filter.x.required", "true"}, {"diff"}, "+two"},
          Case{"nameless", {"filter..clean", trap, "filter..required", "true"}, {"diff"}, "+two"},
          Case{"text", {"diff.x.textconv", trap}, {"diff"}, "+two"},
          Case{"driver", {"diff.x.command", trap}, {"diff"}, "+two"},
          Case{"external", {"diff.external", trap}, {"diff"}, "+two"},
          Case{"signed", {"gpg.program", trap, "format.pretty", "%s %G?"}, {"log"}, "signed"},
          Case{"named", {"gpg.openpgp.program", trap, "log.showSignature", "true"}, {"log"}, "signed"},
          Case{"lent",
               {"extensions.partialClone", "far", "remote.far.url", ".", "remote.far.promisor", "true",
                "remote.far.uploadpack", trap},
               {"diff", "--stat"},
               ""},
          Case{"module", {}, {"status", "--short"}, " M file"}}) {
        const std::string folder = repository(c.name);
        // Written after the commit, and the settings later still: otherwise the set-up itself
        // could start the trap, and the marker would be there before the closed run.
        tree_.write(c.name + "/.git/info/attributes",
                    c.name == "nameless" ? "* filter=\n" : "* filter=x diff=x\n");
        if (c.name == "hook") {  // runs when git writes down that a file is newer but the same
            script("hook/.git/hooks/post-index-change", "touch '" + sprung + "'");
            // With an old time but the same content, a plain status corrects the entry and writes
            // the index, which starts the hook. The add has written the index too, so its marker
            // is removed first.
            const timespec long_ago[2]{{1, 0}, {1, 0}};
            tree_.write("hook/same", "");
            plain(folder, {"add", "same"});
            ::unlink(sprung.c_str());
            ::utimensat(AT_FDCWD, (folder + "/same").c_str(), long_ago, 0);
        }
        if (c.name == "signed" || c.name == "named") {
            // Makes a signed commit without a key: the headers are kept up to the first blank
            // line, then come a gpgsig header, whose further lines start with a space, and a new
            // message. The signature needn't be valid, as its presence is enough for git to start
            // the checking program.
            std::string commit = plain(folder, {"cat-file", "commit", "HEAD"}).out;
            commit.resize(commit.find("\n\n"));
            commit += "\ngpgsig -----BEGIN PGP SIGNATURE-----\n x\n -----END PGP SIGNATURE-----\n\nsigned\n";
            auto id = plain(folder, {"hash-object", "-t", "commit", "-w", "--stdin"}, commit).out;
            plain(folder, {"reset", "-q", "--soft", std::string(trim(id))});
        }
        if (c.name == "lent") {
            // Without the committed content, a plain diff must fetch it from "far", whose
            // uploadpack is the trap. A loose object lies under the first two digits of its id:
            // abcd… is objects/ab/cd….
            std::string blob(trim(plain(folder, {"rev-parse", "HEAD:file"}).out));
            ASSERT_EQ(
                ::unlink((folder + "/.git/objects/" + blob.substr(0, 2) + "/" + blob.substr(2)).c_str()), 0);
        }
        if (c.name == "module") {
            plain(repository("module/inner"), {"config", "core.fsmonitor", trap});
            plain(folder, {"add", "inner"});
        }
        for (size_t i = 0; i < c.settings.size(); i += 2)
            plain(folder, {"config", c.settings[i], c.settings[i + 1]});

        // The closed run comes first, as the plain one leaves the marker behind. The same words
        // must then spring the trap, so the closed run may not have used it up, as by refreshing
        // the index in "hook".
        RunResult answer = closed(folder, c.asked);
        EXPECT_FALSE(is_there(sprung)) << c.name;
        EXPECT_TRUE(answer.end.ok() || c.shown.empty()) << c.name << answer.err;
        EXPECT_TRUE(answer.out.contains(c.shown)) << c.name << answer.out << answer.err;
        plain(folder, c.asked);
        EXPECT_TRUE(is_there(sprung)) << c.name << " sprang under no git";
        ::unlink(sprung.c_str());
    }
}

TEST_F(ClosedGit, IsOnlyForReadingInARepository) {
    const std::string folder = repository("work");
    // Besides commands that write, there are disguises: an option before the command, a second
    // word after a harmless option (remote -v update), short options run together (-sv), and
    // shortened names that git accepts, such as --textc for --textconv. Others read files outside
    // the repository, write one, or turn filters and diff programs back on.
    for (const Words& words : std::initializer_list<Words>{{},
                                                           {"push"},
                                                           {"-c", "core.pager=x", "log"},
                                                           {"branch", "new"},
                                                           {"remote", "-v", "update"},
                                                           {"status", "--help"},
                                                           {"status", "-sv"},
                                                           {"status", "--ignore-submodules=none"},
                                                           {"status", "--no-ignore-submodules"},
                                                           {"diff", "--ignore-sub=untracked"},
                                                           {"diff", "--ext-diff"},
                                                           {"diff", "--textc"},
                                                           {"diff", "--no-index", "a", "b"},
                                                           {"log", "--output=x"},
                                                           {"cat-file", "--filters", "HEAD:file"}})
        EXPECT_EQ(refusal(folder, words), "UnsafeGit") << join(words, " ");
    EXPECT_EQ(closed(folder, {"branch", "--list"}).out, "* trunk\n");

    const std::string secret = tree_.write("secret", "key\n");
    // With a path outside the work tree, a plain git diff may compare two mere files and print the
    // secret. closed() expects a command here, so it is the output that must stay without it.
    for (const Words& words : std::initializer_list<Words>{
             {"diff", "--", "/dev/null", secret}, {"diff", "/dev/null", secret}, {"diff", secret, "--"}})
        EXPECT_FALSE(closed(folder, words).out.contains("key")) << join(words, " ");
    // Two paths inside must still mean a diff against the index. Compared with each other, these
    // files would give "-two" and "+x", without "+two".
    tree_.write("work/other", "x\n");
    EXPECT_TRUE(closed(folder, {"diff", "--", "file", "other"}).out.contains("+two"));

    EXPECT_EQ(refusal(tree_.path(), {"status"}), "NotRepository");
    EXPECT_EQ(refusal(tree_ / "missing", {"status"}), "FileNotFound");
    // A clone brings such a folder along.
    for (std::string file : {"HEAD", "config", "refs/x", "objects/x"})
        tree_.write("work/bare/" + file, file == "HEAD" ? "ref: refs/heads/x\n" : "");
    tree_.write("work/bare/sub/file", "");
    // Git would take work/bare for a repository and obey its config, though it consists of
    // ordinary files. It searches upwards, so a folder below is refused as well.
    for (const char* below : {"/bare", "/bare/sub", "/.git"})
        EXPECT_EQ(refusal(folder + below, {"log"}), "UnsafeGit") << below;
    ASSERT_EQ(::mkdir((folder + "/linked").c_str(), 0700), 0);
    ASSERT_EQ(::symlink("../.git", (folder + "/linked/.git").c_str()), 0);
    EXPECT_EQ(refusal(folder + "/linked", {"log"}), "UnsafeGit");
    // Git's -c splits at the first =, so `-c filter.a=b.clean=` would set filter.a and leave this
    // filter on. It comes last, since the repository is refused from here on.
    plain(folder, {"config", "filter.a=b.clean", "x"});
    EXPECT_EQ(refusal(folder, {"status"}), "UnsafeGit");
}

TEST_F(ClosedGit, NeedsAGitThatItKnows) {
    const std::string folder = repository("work");
    EXPECT_EQ(refusal(folder, {"status"}, tree_ / "none"), "GitMissing");
    EXPECT_EQ(refusal(folder, {"status"}, script("old", "echo git version 2.24.9")), "GitTooOld");
    EXPECT_EQ(refusal(folder, {"status"}, script("odd", "echo what")), "GitTooOld");
    Cancel stop;
    stop.request();
    auto command = closed_git(folder, {"status"}, stop, script("slow", "sleep 60"));
    ASSERT_FALSE(command);
    EXPECT_EQ(command.error().name, "Cancelled");
}

TEST_F(ClosedGit, LearnsWhatHasChanged) {
    const std::string folder = repository("work"), sprung = tree_ / "sprung";
    EXPECT_TRUE(closed(folder, {"diff"}).out.contains("+two"));
    // The file that is included comes last, and counts on one branch only.
    plain(folder, {"config", "includeIf.onbranch:other.path", "more"});
    EXPECT_TRUE(closed(folder, {"diff"}).out.contains("+two"));
    tree_.write("work/.git/info/attributes", "* filter=x\n");
    tree_.write("work/.git/more", "[filter \"x\"]\nclean = touch '" + sprung + "'\n");
    // Built while HEAD is on trunk, where the include doesn't count. The switch afterwards makes
    // git read .git/more during the run, so the command must already have filter.x turned off.
    auto command = closed_git(folder, {"diff"}, Cancel::never());
    ASSERT_TRUE(command);
    plain(folder, {"symbolic-ref", "HEAD", "refs/heads/other"});
    run(*std::move(command), {});
    EXPECT_FALSE(is_there(sprung));
}

TEST_F(ClosedGit, KnowsWhereTheWorkTreeIs) {
    const std::string folder = repository("work"), root = *real_path(tree_.path());
    auto known = [&](const std::string& where) { return *know_repository(where, Cancel::never()); };
    EXPECT_EQ(known(folder).repository.work_tree, root + "/work");
    EXPECT_TRUE(known(folder).is_own && !known(folder).is_moved);
    // The git folder of a linked work tree lies in work/.git/worktrees and notes the way back,
    // which makes it its own. Nothing points back to the thief below.
    plain(folder, {"worktree", "add", "-q", "../second"});
    EXPECT_EQ(known(tree_ / "second").repository.work_tree, root + "/second");
    EXPECT_TRUE(known(tree_ / "second").is_own);
    // Somebody's file that leads to another project.
    tree_.write("thief/.git", "gitdir: " + folder + "/.git\n");
    EXPECT_FALSE(known(tree_ / "thief").is_own);
    ::mkdir((tree_ / "elsewhere").c_str(), 0700);
    plain(folder, {"config", "core.worktree", tree_ / "elsewhere"});
    EXPECT_EQ(known(folder).repository.work_tree, root + "/elsewhere");
    EXPECT_TRUE(known(folder).is_moved);
}

TEST_F(ClosedGit, LeavesThePersonsOwnAsItIs) {
    const std::string folder = repository("work"), sprung = tree_ / "sprung";
    test::TempEnvironment hook("GIT_DIR", "/nowhere");  // as when a hook started us
    // The sixth field of /proc/PID/stat is the session: `12 (sh) S 10 12 7` gives 7.
    script("work/.git/hooks/pre-commit", "cut -d' ' -f6 /proc/$$/stat > '" + sprung + "'");
    auto done =
        run(persons_git(folder, {"-c", "user.name=a", "-c", "user.email=a@b", "commit", "-qam", "x"}), {});
    EXPECT_TRUE(done && done->end.ok()) << done->err;
    // Text in the marker shows that the hook ran; cut ends the line, hence the newline in the
    // comparison. A session of its own starts without a controlling terminal, so a hook that opens
    // /dev/tty gets an error instead of waiting.
    const std::string session = tree_.read("sprung");
    EXPECT_TRUE(!session.empty() && session != std::to_string(::getsid(0)) + "\n")
        << "a hook that reads from our terminal would wait for ever";
}

}  // namespace
}  // namespace zelk::git

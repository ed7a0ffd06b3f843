#include "base/git/fetch_tree.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/folder.h"
#include "base/process/child.h"
#include "base/text/cut.h"
#include "tests/temp_folder.h"

namespace zelk::git {
namespace {

class FetchTree : public testing::Test {
protected:
    // Runs after the members are set up, so this first git already sees the temporary HOME.
    FetchTree() { git({"init", "-q", "-b", "trunk", "."}); }

    std::string git(std::vector<std::string> words) {
        // The full path keeps this git real while a script plays the one on the PATH. The
        // temporary HOME names no user, and a commit needs one.
        words.insert(words.begin(), {"/usr/bin/git", "-c", "user.name=a", "-c", "user.email=a@b"});
        return std::string(trim(run({.argv = words, .cwd = far_.path()}, {})->out));
    }
    std::string commit(const std::string& text) {
        far_.write("file", text);
        git({"add", "."});
        git({"commit", "-qm", text});
        return git({"rev-parse", "HEAD"});
    }
    std::string fetch(std::optional<std::string> ref,
                      std::chrono::milliseconds time = std::chrono::minutes(2)) {
        const std::string target = near_ / "tree";
        remove_path_tree(target);
        auto fetched = fetch_tree("file://" + far_.path(), ref, target, Cancel::never(), time);
        if (fetched) return *fetched;
        // Checked after each failure of any test here: nothing may be left at the target.
        EXPECT_NE(::access(target.c_str(), F_OK), 0);
        return std::string(fetched.error().name) + ":" + fetched.error().text;
    }
    // Stands for the git on the PATH.
    void play_git(const std::string& script) {
        const std::string path = near_.write("bin/git", "#!/bin/sh\n" + script + "\n");
        ::chmod(path.c_str(), 0700);
    }

    test::TempFolder home_, far_, near_;
    test::TempEnvironment home_variable_{"HOME", home_.path().c_str()};
    test::TempEnvironment no_system_{"GIT_CONFIG_NOSYSTEM", "1"};
};

TEST_F(FetchTree, TakesTheNewestOrWhatIsNamed) {
    const std::string first = commit("one");
    git({"tag", "v1"});
    commit("two");
    const std::string last = commit("three");
    EXPECT_EQ(fetch({}), last);
    EXPECT_EQ(near_.read("tree/file"), "three");
    EXPECT_NE(::access((near_ / "tree/.git").c_str(), F_OK), 0);
    // The same commit by its id and by its tag, which take different ways through the fetch.
    for (const std::string& ref : {first, std::string("v1")}) {
        EXPECT_EQ(fetch(ref), first) << ref;
        EXPECT_EQ(near_.read("tree/file"), "one") << ref;
    }
    EXPECT_TRUE(fetch("none").starts_with("GitFailed:")) << fetch("none");
}

TEST_F(FetchTree, RunsNothingForAStrangersFiles) {
    // The trap leaves a file behind when it runs, and that is how the test knows.
    const std::string sprung = near_ / "sprung",
                      trap = near_.write("trap", "#!/bin/sh\ntouch '" + sprung + "'\n");
    ::chmod(trap.c_str(), 0700);
    far_.write(".gitattributes", "* filter=x\n");
    commit("one");
    near_.write("template/hooks/post-checkout", "#!/bin/sh\ntouch '" + sprung + "'\n");
    ::chmod((near_ / "template/hooks/post-checkout").c_str(), 0700);
    // The foreign files ask for the filter "x", but only the person's own settings say what it
    // runs; the template adds a hook that runs after a checkout.
    home_.write(".gitconfig", "[filter \"x\"]\nsmudge = " + trap +
                                  "\nrequired = true\n[init]\ntemplateDir = " + (near_ / "template") + "\n");
    // The traps spring for a plain clone, else this would prove nothing.
    git({"clone", "-q", ".", near_ / "plain"});
    ASSERT_EQ(::access(sprung.c_str(), F_OK), 0);
    // Removed again, so that the check further down speaks of fetch_tree alone.
    ASSERT_EQ(::unlink(sprung.c_str()), 0);
    EXPECT_EQ(fetch({}).size(), 40u);
    EXPECT_NE(::access(sprung.c_str(), F_OK), 0);
    // The trap writes nothing out, so a filtered file would have lost its text.
    EXPECT_EQ(near_.read("tree/file"), "one");
}

TEST_F(FetchTree, WritesNoFewKilobytesOutAsGigabytes) {
    far_.write("file", std::string(1 << 20, '0'));
    const std::string id = git({"hash-object", "-w", "file"});
    std::string index;
    // 1100 names for one stored file of 1 MiB: 1100 MiB to write out, where 1024 are allowed.
    for (int i = 0; i < 1100; ++i) index += "100644 " + id + "\tcopy" + std::to_string(i) + "\n";
    far_.write("index", index);
    run({.argv = {"/bin/sh", "-c", "git update-index --index-info < index && rm index"}, .cwd = far_.path()},
        {});
    git({"commit", "-qm", "many"});
    EXPECT_EQ(fetch({}), "GitOutputTooLarge:");
}

TEST_F(FetchTree, TellsHowGitEnded) {
    // The scripts' folder comes first; the others stay, since the scripts need `yes` and `sleep`.
    const test::TempEnvironment path("PATH", ((near_ / "bin") + ":/usr/bin:/bin").c_str());
    struct Case {
        std::string_view script, told;
    };
    for (const Case& c :
         {Case{"echo ' fatal: no ' >&2; echo more >&2; exit 128", "GitFailed:fatal: no"},
          Case{"exit 1", "GitFailed:"}, Case{"kill -9 $$", "GitSignalled:"},
          Case{"exec yes", "GitOutputTooLarge:"}, Case{"exec yes >&2", "GitOutputTooLarge:"}}) {
        play_git(std::string(c.script));
        EXPECT_EQ(fetch({}), c.told) << c.script;
    }
    // With exec the sleep takes the place of the shell, so stopping the process leaves no child
    // behind.
    play_git("exec sleep 60");
    EXPECT_EQ(fetch({}, std::chrono::milliseconds(50)), "Timeout:");
}

}  // namespace
}  // namespace zelk::git

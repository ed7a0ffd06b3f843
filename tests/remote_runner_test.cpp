/*
 * Starts a real runner process for each command and compares the project folder here with the
 * repository folder of a platform that the test controls. A run sends what changed here, has the
 * command run there, brings back what it changed and ends with a line on stderr. The tests make
 * the platform refuse, cut or hold requests, kill the runner at chosen moments, or damage its
 * records. The order, the project and the state in the program's home last for a whole test, so
 * its runs build on each other and their sequence matters.
 */
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <tuple>
#include <utility>

#include "base/files/file.h"
#include "base/files/gzip.h"
#include "base/files/tar.h"
#include "base/sync/deadline.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "tests/sandbox_platform/sandbox_platform.h"
#include "tests/until.h"

namespace zelk {
namespace {

using Words = std::vector<std::string>;

// The real runner, in a process of its own, with a repository and a platform of the test's own.
class RemoteRunner : public testing::Test {
protected:
    RemoteRunner() {
        git({"init", "-q"});
        project.write("main.c", "int main;\n");
        project.write(".gitignore", "*.o\nout/\n");
        order = test::runner_order(platform, zelk, project.path());
    }

    // The assertion leaves this helper alone and not the test, though it marks the test as failed.
    void git(Words words) const {
        words.insert(words.begin(), "git");
        auto done = zelk::run({.argv = words, .cwd = project.path()}, {});
        ASSERT_TRUE(done && done->end.ok());
    }

    Command command(std::string text) const {
        return test::remote_command(platform, zelk, order, std::move(text));
    }
    // The deadline keeps a runner that hangs from blocking the test forever. A run that couldn't
    // be done fails the test and gives an empty result, so that callers can still read its fields.
    RunResult run(std::string text) const {
        auto done = zelk::run(command(std::move(text)), {.deadline = Deadline::in_ms(60'000)});
        EXPECT_TRUE(done);
        return done ? *done : RunResult();
    }
    // What the repository holds, here and there.
    std::string there(const std::string& name) const {
        return read_file(platform.repository() + "/" + name, 1 << 20).value_or("-");
    }
    // A file that can't be read gives "-", here as there, which tells a missing file from an empty
    // one in the comparisons below.
    std::string here(const std::string& name) const {
        return read_file(project / name, 1 << 20).value_or("-");
    }
    // For text of one line rfind finds nothing and gives npos; adding 1 wraps that to 0, so the
    // whole line is kept. The trim comes first, or a final line break would leave an empty last
    // line.
    static std::string last_line(const std::string& text) {
        const std::string_view all = trim(text);
        return std::string(all.substr(all.rfind('\n') + 1));
    }

    test::Program zelk;
    test::TempFolder project;
    // Built from the project's path, so the project has to be declared above it. The constructor's
    // body then uses all of them to make the order.
    test::SandboxPlatform platform{project.path()};
    tools::remote::RunnerOrder order;
};

// Replaces the first occurrence. The text must contain `from`, as replace throws when given the
// npos of a failed search.
std::string with(std::string text, std::string_view from, std::string_view to) {
    return text.replace(text.find(from), from.size(), to);
}

// Entries pass through tar, then gzip, then base64, the form in which the tests below put an
// archive into the platform's reply.
std::string archive(const std::vector<std::pair<TarEntry, std::string>>& entries) {
    std::string packed;
    GzipWriter gzip([&](std::string_view bytes) -> Result<void> {
        packed += bytes;
        return {};
    });
    TarWriter tar([&](std::string_view bytes) { return gzip.add(bytes); });
    for (const auto& [entry, bytes] : entries) EXPECT_TRUE(tar.add(entry, bytes));
    // The tar is finished first, because its ending still has to pass through gzip.
    EXPECT_TRUE(tar.finish() && gzip.finish());
    return base64(packed);
}

// How the last line begins when the bring-back went through; the tests append the number of files.
constexpr const char* kBack = "zelk: ran on remote brantel:ours/zelk-sandbox; ";

TEST_F(RemoteRunner, RunsWhereTheFilesAreAndBringsBackWhatChanged) {
    // Git ignores both out/ and *.o here. The folder named in the order comes back all the same,
    // while x.o stays in the sandbox.
    order.bring_back = {"out"};
    // A name with a byte that is not UTF-8, a line break and a backslash: it must survive being
    // sent, and must not count as changed afterwards.
    project.write("caf\xe9\n\\", "named long ago");
    // Four files come back: main.c, made, out/a and deep/er/b. The exit code of 3 must reach the
    // caller and must not keep them from coming.
    const RunResult made =
        run("pwd; echo wrong >&2; cat main.c; echo new >made; echo more >>main.c; mkdir out; echo 1 >out/a; "
            "echo 2 >x.o; mkdir -p deep/er; echo 3 >deep/er/b; chmod +x made; exit 3");
    EXPECT_EQ(made.end.value, 3) << made.err;
    // The command sees the project under the same path as here, and main.c in the state before it
    // was appended to.
    EXPECT_EQ(made.out, project.path() + "\nint main;\n");
    EXPECT_EQ(made.err, "wrong\n" + std::string(kBack) + "4 files back\n");
    EXPECT_EQ(here("main.c"), "int main;\nmore\n");
    EXPECT_EQ(here("out/a") + here("deep/er/b") + here("x.o"), "1\n3\n-");
    struct stat status{};
    ASSERT_EQ(stat((project / "made").c_str(), &status), 0);
    EXPECT_TRUE(status.st_mode & 0111);

    // Nothing has changed since: no request but the command's, and the one for what it changed.
    platform.forget_seen();
    // x.o was left behind in the sandbox, so the next command still finds it there.
    const RunResult again = run("cat made out/a x.o");
    EXPECT_EQ(again.out, "new\n1\n2\n") << again.err;
    EXPECT_EQ(again.err, std::string(kBack) + "0 files back\n");
    EXPECT_EQ(platform.seen().size(), 2u);

    // A changed file costs one more, and only that file is sent.
    project.write("main.c", "int other;\n");
    std::filesystem::remove(project / "made");
    platform.forget_seen();
    const RunResult third = run("cat main.c; ls made");
    EXPECT_EQ(third.out, "int other;\n") << third.err;
    // ls answers 2 for a name that it can't find: the deletion here has reached the sandbox.
    EXPECT_EQ(third.end.value, 2);
    // Asserted rather than expected, since the next line reads the first element.
    ASSERT_EQ(platform.seen().size(), 3u);
    EXPECT_LT(platform.seen()[0].body_bytes, 1000u);
    for (const auto& seen : platform.seen()) EXPECT_EQ(seen.token, "Bearer zelk-test-token");
}

// Whoever edits a file here while the command runs keeps that, and so does whoever deletes one.
TEST_F(RemoteRunner, WhatHappensHereMeanwhileStays) {
    project.write("edited", "1"), project.write("removed", "1"), project.write("theirs", "1");
    auto child =
        Child::start(command("echo began; until [ -e go ]; do sleep 0.01; done; "
                             "echo 2 >edited; echo 2 >removed; rm theirs; ln main.c twin; echo x >>twin"));
    ASSERT_TRUE(child);
    char room[64];
    // Waits for the command's first output. By then the files have been sent, so the edits below
    // fall into the time of the run.
    ASSERT_GT(read(child->out().get(), room, sizeof room), 0);
    project.write("edited", "mine");
    std::filesystem::remove(project / "removed");
    // Written straight into the repository there, which lets the command go on. It is a new file,
    // so it is brought back too.
    std::ofstream(platform.repository() + "/go") << "";
    const std::string err = *read_all(child->err().get(), 1 << 20);
    EXPECT_TRUE(child->wait()->ok()) << err;
    // The two kept are `edited` and `removed`. The three that come back are `go`, `twin` and
    // main.c, which changed along with `twin` because they are one file there.
    EXPECT_EQ(err,
              "zelk: kept your version of 2 files changed on this machine during the run\n"
              "zelk: 1 file deleted there is still here: theirs\n" +
                  std::string(kBack) + "3 files back\n");
    EXPECT_EQ(here("edited") + here("removed") + here("theirs"), "mine-1");
    EXPECT_EQ(here("twin"), "int main;\nx\n") << "hard links come as files";

    // `theirs` was deleted there but still stands here, so this run sends it again; `removed` is
    // gone on both sides.
    const RunResult next = run("cat edited theirs; ls removed");
    EXPECT_EQ(next.out, "mine1") << next.err;
}

TEST_F(RemoteRunner, WhatItWroteStartsNothingHere) {
    // Six files: four that tools here might run or trust, AGENTS.md, which comes back with a
    // notice, and out.txt, which comes back like any other.
    const std::string make =
        "mkdir -p .husky .zelk; for f in .mcp.json .envrc .husky/pre-commit .zelk/hooks.json AGENTS.md "
        "out.txt; do echo $RANDOM >$f; done";
    // The second round shows that what was held back once is neither let in nor left out of the
    // report later.
    for (int times : {1, 2}) {
        const RunResult made = run(make);
        EXPECT_EQ(made.err,
                  "zelk: 4 files stayed in the sandbox, as something here could run or trust them: .envrc, "
                  ".husky/pre-commit, .mcp.json, .zelk/hooks.json\n"
                  "zelk: 1 file came back that tells agents what to do: AGENTS.md\n" +
                      std::string(kBack) + "2 files back\n")
            << times;
        for (const char* name : {".mcp.json", ".envrc", ".husky/pre-commit", ".zelk/hooks.json"})
            EXPECT_EQ(here(name), "-") << name;
        EXPECT_EQ(here("out.txt"), there("out.txt"));
    }
    // One that was here stays as it is, and can't become a program.
    project.write(".envrc", "mine");
    // Changes the mode and not the contents, so the executable bit has to be held back by itself.
    const RunResult changed = run("chmod +x .envrc");
    struct stat status{};
    ASSERT_EQ(stat((project / ".envrc").c_str(), &status), 0);
    EXPECT_FALSE(status.st_mode & 0111) << changed.err;
}

// Deleted here for a command that then never began, while another is at work there.
TEST_F(RemoteRunner, WhatIsDeletedHereDoesNotRiseAgain) {
    project.write("old", "1");
    auto child = Child::start(command("echo 2 >>old; echo began; until [ -e go ]; do sleep 0.01; done"));
    ASSERT_TRUE(child);
    char room[64];
    ASSERT_GT(read(child->out().get(), room, sizeof room), 0);
    std::filesystem::remove(project / "old");
    // The files go out before the command does, so `old` vanishes there although this command is
    // refused.
    platform.refuse("never", 500);
    EXPECT_EQ(run("never").end.value, 255);
    std::ofstream(platform.repository() + "/go") << "";
    EXPECT_TRUE(child->wait()->ok());
    // The first command had appended to `old` before the deletion. Its bring-back must not take
    // that for a new file, which would restore it here.
    EXPECT_EQ(here("old") + there("old"), "--");
}

// A file there becomes a folder here and the other way round; what is gone here goes there.
TEST_F(RemoteRunner, TheSandboxFollowsWhateverChangesHere) {
    project.write("a", "1"), project.write("b/c", "1"), project.write("d/e", "1");
    EXPECT_EQ(run("cat a b/c d/e").out, "111");
    std::filesystem::remove(project / "a"), std::filesystem::remove_all(project / "b");
    std::filesystem::remove_all(project / "d");
    project.write("a/x", "2"), project.write("b", "2");
    // Here `b` is a file, there the command turns it into a folder with a file in it. The file
    // here wins, as the last run of this test shows.
    const RunResult now = run("cat a/x b; [ -e d/e ] || echo gone; mkdir kept; rm b; mkdir b; touch b/new");
    EXPECT_EQ(now.out, "22gone\n") << now.err;
    std::filesystem::remove_all(project / "a");
    std::filesystem::create_symlink("main.c", project / "a");
    EXPECT_EQ(run("cat a").out, "int main;\n") << "a link where a folder was";
    std::filesystem::remove(project / "a");
    project.write("a/x", "2");
    EXPECT_EQ(run("cat a/x").out, "2");
    project.write("other/f", "theirs");
    std::filesystem::create_directory_symlink("other", project / "way");
    EXPECT_EQ(run("cat way/f").out, "theirs");
    std::filesystem::remove(project / "way");
    project.write("way/f", "own");
    // The sandbox has to replace the link by a real folder. Writing through the link would have
    // put "own" into other/f as well.
    EXPECT_EQ(run("cat way/f other/f; touch other/f").out, "owntheirs");
    // No contents change here, just the mode; that alone must be enough to send the file's new
    // state.
    ASSERT_EQ(chmod((project / "a/x").c_str(), 0755), 0);
    // Prints 2 from `b`, so the folder that the earlier command made in its place has given way to
    // the file from here.
    const RunResult next = run("cat b; [ -x a/x ] && echo runs");
    EXPECT_EQ(next.out, "2runs\n") << next.err;
}

// A command there may change what git ignores. What it ignored here until then is nobody else's business.
TEST_F(RemoteRunner, RulesFromThereSendNoSecrets) {
    project.write("key.o", "secret");
    // Once the emptied .gitignore is back, git no longer ignores key.o. It must stay here
    // nevertheless, and the run says that one file was not sent.
    const RunResult first = run("echo >.gitignore; echo 1 >made.o");
    EXPECT_EQ(here(".gitignore") + here("made.o"), "\n1\n") << first.err;
    EXPECT_TRUE(first.err.contains("zelk: 1 file not sent to the sandbox: ")) << first.err;
    // Created after the rule was gone, so it was never ignored and is sent. The output is made.o
    // with "1" and a line break, then mine.o with "2"; key.o would have come first.
    project.write("mine.o", "2");
    const RunResult second = run("cat *.o");
    EXPECT_EQ(second.out, "1\n2") << second.err;
    EXPECT_TRUE(second.err.contains("zelk: 1 file not sent to the sandbox: ")) << second.err;
    // Naming the file in the order is what lets it go.
    order.include = {"key.o"};
    EXPECT_EQ(run("cat key.o").out, "secret");
    order.include.clear();

    // They came, but not all that was to come with them.
    project.write(".gitignore", "*.k\n"), project.write("a.k", "secret");
    EXPECT_EQ(run("true").end.value, 0);
    // The reply holds an archive with an empty .gitignore but no exit code. The new rules arrive
    // here although the bring-back as a whole fails.
    platform.refuse("mktemp", 200, 1,
                    "{\"stream\":\"stdout\",\"data\":\"" + archive({{{.path = ".gitignore"}, ""}}) + "\"}\n");
    EXPECT_EQ(run("true").end.value, 0);
    ASSERT_EQ(here(".gitignore"), "");
    project.write("b.k", "3");
    // b.k is new and goes; a.k, ignored until the broken bring-back, must still be held back, or
    // "secret" would come first.
    EXPECT_EQ(run("cat *.k").out, "3");
}

// Who works in their home folder keeps their keys, and gets no rules from there.
TEST_F(RemoteRunner, ZelksOwnFolderIsNoPartOfAProject) {
    // Takes the program's home as the project, with a platform of its own, so the order is made
    // anew for that pair.
    const test::SandboxPlatform other{zelk.home.path()};
    zelk.home.write(".zelk/keys.json", "secret");
    zelk.home.write("notes", "1");
    order = test::runner_order(other, zelk, zelk.home.path());
    const auto done = zelk::run(
        test::remote_command(other, zelk, order,
                             "cat notes; mkdir -p .zelk && cat .zelk/* 2>/dev/null; echo {} >.zelk/mcp.json"),
        {.deadline = Deadline::in_ms(60'000)});
    ASSERT_TRUE(done);
    // Just the contents of `notes`: had .zelk been sent, the keys would follow.
    EXPECT_EQ(done->out, "1") << done->err;
    EXPECT_TRUE(done->err.contains("1 file not brought back: outside the repository")) << done->err;
    EXPECT_FALSE(std::filesystem::exists(zelk.home / ".zelk/mcp.json"));
}

// The answer to a push was lost, though the sandbox took it; then the person takes back what they had
// changed.
TEST_F(RemoteRunner, WhatIsTakenBackHereIsTakenBackThere) {
    EXPECT_EQ(run("true").end.value, 0);
    project.write("main.c", "int wrong;\n");
    // The write takes effect there, as the check below shows, but the runner learns of no success
    // and ends with 125, without running the command.
    platform.cut("fs/write");
    EXPECT_EQ(run("true").end.value, 125);
    EXPECT_EQ(there("main.c"), "int wrong;\n");
    // The file is again as it was when last confirmed, so comparing it with that record alone
    // would find nothing to send and leave the wrong text there.
    project.write("main.c", "int main;\n");
    EXPECT_EQ(run("cat main.c").out, "int main;\n");
}

TEST_F(RemoteRunner, IsStoppedWithItsCommand) {
    order.grace_ms = 4000;
    // The second time the shell ignores SIGTERM, so that signal by itself can't end it.
    for (const bool stubborn : {false, true}) {
        auto child = Child::start(
            command(std::string(stubborn ? "trap '' TERM; " : "") + "echo $$; while :; do sleep 0.05; done"));
        ASSERT_TRUE(child);
        char room[64]{};
        ASSERT_GT(read(child->out().get(), room, sizeof room), 0);
        const pid_t there = std::atoi(room);
        // Signal 0 sends nothing and just checks that the process exists. That works because the
        // platform runs its commands on this machine.
        ASSERT_EQ(kill(there, 0), 0);
        kill(child->pid(), SIGTERM);
        const std::string err = *read_all(child->err().get(), 1 << 20);
        // 128 plus 15, the number of SIGTERM; below, SIGINT gives 128 plus 2.
        EXPECT_EQ(child->wait()->value, 143);
        EXPECT_EQ(err, "zelk: stopped; the remote command was killed\n");
        EXPECT_TRUE(test::ends(there));
    }
    project.write("main.c", "more");
    platform.forget_seen();
    // With main.c changed there is something to send, and the held write keeps the runner at that
    // stage until the signal comes.
    platform.hold("fs/write");
    auto child = Child::start(command("true"));
    while (platform.count("fs/write") == 0) usleep(1000);
    kill(child->pid(), SIGINT);
    EXPECT_EQ(*read_all(child->err().get(), 1 << 20),
              "zelk: stopped before the command was sent; it did not run\n");
    EXPECT_EQ(child->wait()->value, 130);
}

TEST_F(RemoteRunner, RepairsASessionOnceAndSendsNothingTwice) {
    // Every run that appends to `count` leaves one line, so its length tells whether a command was
    // run twice or lost.
    EXPECT_EQ(run("echo 1 >>count; cat main.c").out, "int main;\n");
    platform.end_sessions();
    const RunResult renewed = run("echo 1 >>count; wc -l <count");
    EXPECT_EQ(renewed.out, "2\n") << renewed.err;

    // Its sandbox is gone, with all files: when the command comes, or before, when it needs more time.
    platform.lose_sandboxes();
    // The new sandbox is empty, so the files must be sent again and not be taken as there because
    // the record says so.
    EXPECT_EQ(run("cat main.c").out, "int main;\n");
    // Sessions this short make the runner ask for more time before it sends the command, so it
    // meets the lost sandbox at an earlier step.
    platform.shorten_sessions(60'000);
    platform.end_sessions();
    EXPECT_EQ(run("cat main.c").out, "int main;\n");
    platform.lose_sandboxes();
    EXPECT_EQ(run("cat main.c").out, "int main;\n");
    platform.shorten_sessions(2'700'000);

    // The connection is cut in the middle of it.
    platform.cut("/cmd");
    // Both lines must come once, and the exit code after them, although the connection broke
    // between.
    const RunResult cut = run("echo one; sleep 0.2; echo two; echo 1 >>count; exit 4");
    EXPECT_EQ(cut.out, "one\ntwo\n") << cut.err;
    EXPECT_EQ(cut.end.value, 4);
    // Two lines from before, one from the command that was cut: it was picked up again and not
    // started anew.
    EXPECT_EQ(run("wc -l <count").out, "3\n");

    // The platform gives no answer to the command itself: nobody knows whether it began.
    platform.refuse("/cmd", 500);
    const RunResult lost = run("echo 1 >>count");
    // 255 stands for a result that nobody knows, 125 below for a command that surely didn't run.
    EXPECT_EQ(lost.end.value, 255);
    EXPECT_EQ(last_line(lost.err),
              "zelk: result unknown: the command may have run; zelk did not send it again");

    project.write("main.c", "int full;\n");
    // A full disk is recognised in the error text of tar and gets a line of its own instead of the
    // raw message.
    platform.refuse("fs/write", 400, 2,
                    R"({"error":{"stderr":"tar: main.c: Cannot write: No space left on device"}})");
    EXPECT_EQ(run("true").err, "zelk: did not run: sending files failed: the sandbox has no space left\n");

    for (const auto& [part, status, said] : std::initializer_list<std::tuple<const char*, int, const char*>>{
             {"/cmd", 401,
              "zelk: did not run: Brantel rejected the login (401). Run `brantel whoami` or `brantel "
              "login`."},
             {"fs/write", 503, "zelk: did not run: sending files failed: no detail"}}) {
        // New contents in each round, as without a change there would be no write for the platform
        // to refuse.
        project.write("main.c", part);
        platform.refuse(part, status);
        const RunResult refused = run("true");
        EXPECT_EQ(refused.end.value, 125);
        EXPECT_EQ(last_line(refused.err), said);
    }
}

TEST_F(RemoteRunner, AnIsolatedRunLeavesTheProjectAlone) {
    // The order names the digest of the login that it was made for. With another one the run must
    // stop before anything is sent.
    const std::string digest = std::exchange(order.token_sha256, std::string(64, '0'));
    EXPECT_EQ(run("true").err, "zelk: did not run: the Brantel login changed during the call\n");
    order.token_sha256 = digest;
    order.isolated = true;
    order.profile = "default";
    // One was killed, and its sandbox is still there.
    auto killed = Child::start(command("sleep 60"));
    while (platform.count("/cmd") < 4) usleep(1000);
    // SIGKILL leaves the runner no time to remove its sandbox, so one remains for the next run to
    // deal with.
    kill(killed->pid(), SIGKILL);
    (void)killed->wait();
    EXPECT_EQ(platform.sandboxes(), 1u);
    platform.age_sandboxes();
    // Three files change. They are saved in a folder of their own, AGENTS.md among them, and the
    // project keeps its main.c and gets no `made`.
    const RunResult done = run("cat main.c; echo new >made; echo more >>main.c; echo new >AGENTS.md");
    EXPECT_EQ(done.out, "int main;\n") << done.err;
    EXPECT_EQ(here("main.c") + here("made"), "int main;\n-");
    const std::string line(trim(done.err));
    constexpr std::string_view kStart = "zelk: ran isolated on brantel:ours/zelk-sandbox; 3 files saved in ";
    ASSERT_TRUE(line.starts_with(kStart)) << line;
    // What follows the fixed start of the line is the path of that folder.
    EXPECT_EQ(read_file(line.substr(kStart.size()) + "/made", 100).value_or("-"), "new\n");
    // The run removed its own sandbox and also the aged one that the killed runner had left.
    EXPECT_EQ(platform.sandboxes(), 0u) << "neither is there any more";
    order.profile_words = {"--network", "block"};
    EXPECT_EQ(run("true").err, "zelk: did not run: profile default has an unknown argument block\n");
}

// Ended at any moment, the next run makes both sides equal, and nothing of ours stays in the project.
TEST_F(RemoteRunner, TheNextRunMakesGoodWhatAKillBroke) {
    EXPECT_EQ(run("true").end.value, 0);
    for (int round = 0; round < 24; ++round) {
        const std::string n = std::to_string(round);
        for (int i = 0; i < 5; ++i) project.write("here" + std::to_string(i), n);
        project.write("only" + n, n);
        auto child = Child::start(
            command("for i in 1 2 3 4 5; do echo " + n + " >there$i; done; echo " + n + " >>log"));
        ASSERT_TRUE(child);
        // The kill comes from 0 to 276 ms after the start, in steps of 12 ms, to hit sending,
        // running and bringing back.
        usleep(static_cast<useconds_t>(round * 12'000));
        kill(child->pid(), SIGKILL);
        (void)child->wait();
        // Waits until the platform has no more to do, so that a late write can't arrive in the
        // middle of the next run.
        EXPECT_TRUE(test::until([&] { return platform.rests(); })) << "what it had sent arrives all the same";
        // Whether or not the killed runner had sent this file, it must be gone there after the
        // next run; otherwise ls would add its name to the output.
        std::filesystem::remove(project / ("only" + n));
        const RunResult next = run("cat here*; ls only* 2>/dev/null; cat log >log.copy; true");
        ASSERT_EQ(next.end.value, 0) << round << " " << next.err;
        EXPECT_EQ(next.out, n + n + n + n + n) << round;
        // The first loop finds what exists here but not there, such as a leftover of the killed
        // run, the second what exists there alone. A missing side reads as "-".
        for (const auto& entry : std::filesystem::directory_iterator(project.path())) {
            const std::string name = entry.path().filename();
            if (name == ".git") continue;
            EXPECT_EQ(here(name), there(name)) << round << " " << name << " " << next.err;
        }
        for (const auto& entry : std::filesystem::directory_iterator(platform.repository())) {
            const std::string name = entry.path().filename();
            if (name == ".git") continue;
            EXPECT_EQ(here(name), there(name)) << round << " " << name << " " << next.err;
        }
    }
}

// The sandbox ran what a model wrote: whatever it sends back, the run ends with its line, and nothing is
// lost.
TEST_F(RemoteRunner, ASandboxThatLiesDoesNoHarm) {
    // Puts the data into the JSON as it is, so callers have to escape it themselves, as with the
    // double backslashes in the last case.
    const auto output = [](const std::string& data, std::string_view stream = "stdout") {
        return "{\"stream\":\"" + std::string(stream) + "\",\"data\":\"" + data + "\"}\n";
    };
    const std::string over = "{\"command\":{\"id\":\"c\",\"exitCode\":0}}\n",
                      why = "zelk: did not bring back the files: ";
    // Ignored by git, so it is never sent. A sandbox that claims to have deleted it must not get
    // it mentioned.
    project.write("never.o", "1");
    EXPECT_EQ(run("true").end.value, 0);
    const std::string good = archive({{{.path = "made"}, "1"}});
    // In turn: no exit code, a failing one, a cut archive, bad base64, too much data, and three
    // broken streams. 40 characters of base64 are 30 whole bytes, so that case fails in unpacking
    // and not in decoding. The 160 MiB of zeros pack small, so the limit has to count unpacked
    // bytes. The last case is well formed, but names paths outside the project and in .git, which
    // are dropped.
    for (const auto& [said, line] : std::initializer_list<std::pair<std::string, std::string>>{
             {output(good), why + "the sandbox did not report an exit code"},
             {output(good) + "{\"command\":{\"id\":\"c\",\"exitCode\":2}}\n",
              why + "the bring-back script failed"},
             {output(good.substr(0, 40)) + over, why + "unexpected end of stream"},
             {output("!!!!") + over, why + "bad base64"},
             {output(archive({{{.path = "a"}, std::string(160 << 20, '\0')}})) + over,
              why + "archive too large"},
             {std::string(300'000, 'x'), why + "the stream from the sandbox broke"},
             {"{\"command\":{\"id\":\"..\",\"exitCode\":0}}\n", why + "the stream from the sandbox broke"},
             {"[]\n", why + "the stream from the sandbox broke"},
             {output(
                  "gone main.c\\ngone never.o\\ncovered zelk-stamp-0123456789abcdef\\nlinked 99999999999\\n",
                  "stderr") +
                  output(archive({{{.path = "../../out"}, "1"}, {{.path = ".git/config"}, "1"}})) + over,
              std::string(kBack) + "0 files back"}}) {
        platform.refuse("mktemp", 200, 1, said);
        const RunResult done = run("exit 5");
        // The command's own exit code stands, whatever becomes of the bring-back.
        EXPECT_EQ(done.end.value, 5);
        EXPECT_EQ(last_line(done.err), line);
        EXPECT_FALSE(done.err.contains("never.o")) << "it was never sent";
        EXPECT_EQ(here("main.c"), "int main;\n");
    }
    // An honest bring-back must still work after all those, with no record spoiled by them.
    const RunResult after = run("cat main.c; echo 2 >made");
    EXPECT_EQ(after.out, "int main;\n") << after.err;
    EXPECT_EQ(here("made"), "2\n");
}

// What is kept here may have been edited, cut short, or belong to others.
TEST_F(RemoteRunner, ItsOwnStateIsCheckedToo) {
    const std::string state = ".zelk/sandbox/state/0123456789abcdef/";
    EXPECT_EQ(run("echo 1 >made").end.value, 0);
    // Copies of good records, from which the damaged ones below are made.
    const std::string manifest = zelk.home.read(state + "manifest.json"),
                      record = zelk.home.read(state + "sandbox.json");
    struct Case {
        std::string name, text, line;
    };
    // Expected when the manifest can't be used: without it nothing is known to be there, so all
    // files go again.
    const std::string reset =
        "zelk: the sync record for this repository could not be read and was reset; all files are sent "
        "again\n";
    // A damaged sandbox record costs no message, as the files' record still holds. In the journal
    // a complete line with a path that leads outside counts as damage, while a last line that
    // breaks off, as a killed writer may leave it, is dropped without a word.
    for (const Case& c :
         {Case{"manifest.json", manifest.substr(0, manifest.size() / 2), reset},
          Case{"manifest.json", "[]", reset}, Case{"sandbox.json", "{}", ""},
          Case{"sandbox.json", with(record, "ses", "other"), ""},
          Case{"manifest.journal", "{\"k\":\"f\",\"p\":\"../x\",\"s\":1,\"m\":1,\"h\":\"\"}\n",
               "zelk: the sync journal was damaged, so zelk set it aside; files from the last bring-back "
               "count as "
               "changed on this machine\n"},
          Case{"manifest.journal", "{\"k\":\"f\"", ""}}) {
        zelk.home.write(state + c.name, c.text);
        std::filesystem::remove(project / "only");
        // A new file for each case, and the one before it is deleted: the listing shows that both
        // additions and deletions still get through.
        project.write("only" + std::to_string(c.text.size()), "x");
        const RunResult done = run("cat main.c made; ls only*");
        EXPECT_EQ(done.out, "int main;\n1\nonly" + std::to_string(c.text.size()) + "\n")
            << c.name << done.err;
        EXPECT_EQ(done.err, c.line + kBack + "0 files back\n") << c.name;
        std::filesystem::remove(project / ("only" + std::to_string(c.text.size())));
    }
    std::filesystem::remove_all(zelk.home / ".zelk/sandbox/state/0123456789abcdef");
    // Puts a link where the state folder belongs. The runner must refuse it, since following it
    // would write its records elsewhere.
    std::filesystem::create_directory_symlink("/tmp", zelk.home / ".zelk/sandbox/state/0123456789abcdef");
    const RunResult linked = run("true");
    EXPECT_EQ(linked.end.value, 125);
    EXPECT_EQ(linked.err,
              "zelk: did not run: the runner state folder could not be opened: it is a link, which zelk "
              "does not follow\n");
}

// Only one of them may send or fetch files at a time; their commands run beside each other.
TEST_F(RemoteRunner, ManyOfOneRepositoryRunAtOnce) {
    std::vector<Child> children;
    for (int i = 0; i < 5; ++i) {
        const std::string n = std::to_string(i);
        // No command can end before the first and the last of them have both written their file.
        // If the runners took turns for the whole run, the test would hang here.
        children.push_back(*Child::start(command("echo " + n + " >made" + n +
                                                 "; until [ -e made0 ] && [ -e made4 ]; do "
                                                 "sleep 0.01; done; echo " +
                                                 n + " >>made" + n)));
    }
    for (Child& child : children) {
        // Reads until the runner closes its stderr and waits for it afterwards, so that a full
        // pipe can't keep it from ending.
        const std::string err = *read_all(child.err().get(), 1 << 20);
        EXPECT_TRUE(child.wait()->ok()) << err;
    }
    for (int i = 0; i < 5; ++i) {
        const std::string n = std::to_string(i);
        // Another runner may have brought the file back when it held a single line; the second
        // line must still arrive.
        EXPECT_EQ(here("made" + n), n + "\n" + n + "\n");
    }
}

}  // namespace
}  // namespace zelk

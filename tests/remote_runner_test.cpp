#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <tuple>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "engine/tools/remote/runner_words.h"
#include "tests/program.h"
#include "tests/sandbox_platform/sandbox_platform.h"

namespace zelk {
namespace {

using tools::remote::RunnerOrder;
using Words = std::vector<std::string>;

// The real runner, in a process of its own, with a repository and a platform of the test's own.
class RemoteRunner : public testing::Test {
protected:
    RemoteRunner() {
        git({"init", "-q"});
        project.write("main.c", "int main;\n");
        project.write(".gitignore", "*.o\nout/\n");
        order.root = order.cwd = project.path();
        order.state = zelk.home / ".zelk/sandbox/state/0123456789abcdef";
        std::filesystem::create_directories(zelk.home / ".zelk/sandbox/state");
        order.team_id = "team_1", order.project_id = "prj_1", order.team_slug = "ours";
        order.project_name = "zelk-sandbox", order.user_id = "user_1";
        order.token_sha256 = sha256_hex(platform.environment()[1].substr(14));
        order.grace_ms = 2000;
    }

    void git(Words words) const {
        words.insert(words.begin(), "git");
        auto done = zelk::run({.argv = words, .cwd = project.path()}, {});
        ASSERT_TRUE(done && done->end.ok());
    }

    Command command(std::string text) const {
        RunnerOrder now = order;
        now.command = std::move(text);
        Words words = tools::remote::runner_words(now, true);
        words.insert(words.begin(), std::string(tools::remote::kRunnerForm));
        return zelk.command(words, environment());
    }
    Words environment() const {
        Words all = platform.environment();
        all.insert(all.end(), more.begin(), more.end());
        return all;
    }
    RunResult run(std::string text) const {
        auto done = zelk::run(command(std::move(text)), {.deadline = Deadline::in_ms(60'000)});
        EXPECT_TRUE(done);
        return done ? *done : RunResult();
    }
    // What the repository holds, here and there.
    std::string there(const std::string& name) const {
        return read_file(platform.repository() + "/" + name, 1 << 20).value_or("-");
    }
    std::string here(const std::string& name) const {
        return read_file(project / name, 1 << 20).value_or("-");
    }
    static std::string last_line(const std::string& text) {
        const std::string_view all = trim(text);
        return std::string(all.substr(all.rfind('\n') + 1));
    }

    test::Program zelk;
    test::TempFolder project;
    test::SandboxPlatform platform{project.path()};
    RunnerOrder order;
    Words more;
};

constexpr const char* kBack = "zelk: ran on remote brantel:ours/zelk-sandbox; ";

TEST_F(RemoteRunner, RunsWhereTheFilesAreAndBringsBackWhatChanged) {
    order.bring_back = {"out"};
    const RunResult made =
        run("pwd; echo wrong >&2; cat main.c; echo new >made; echo more >>main.c; mkdir out; echo 1 >out/a; "
            "echo 2 >x.o; mkdir -p deep/er; echo 3 >deep/er/b; chmod +x made; exit 3");
    EXPECT_EQ(made.end.value, 3) << made.err;
    EXPECT_EQ(made.out, project.path() + "\nint main;\n");
    EXPECT_EQ(made.err, "wrong\n" + std::string(kBack) + "4 files back\n");
    EXPECT_EQ(here("main.c"), "int main;\nmore\n");
    EXPECT_EQ(here("out/a") + here("deep/er/b") + here("x.o"), "1\n3\n-");
    struct stat status{};
    ASSERT_EQ(stat((project / "made").c_str(), &status), 0);
    EXPECT_TRUE(status.st_mode & 0111);

    // Nothing has changed since: no request but the command's, and the one for what it changed.
    platform.forget_seen();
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
    EXPECT_EQ(third.end.value, 2);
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
    ASSERT_GT(read(child->out().get(), room, sizeof room), 0);
    project.write("edited", "mine");
    std::filesystem::remove(project / "removed");
    std::ofstream(platform.repository() + "/go") << "";
    const std::string err = *read_all(child->err().get(), 1 << 20);
    EXPECT_TRUE(child->wait()->ok()) << err;
    EXPECT_EQ(err, "zelk: kept your version of 2 files changed on this machine during the run\n" +
                       std::string(kBack) + "3 files back\n");
    EXPECT_EQ(here("edited") + here("removed") + here("theirs"), "mine-1");
    EXPECT_EQ(here("twin"), "int main;\nx\n") << "hard links come as files";

    const RunResult next = run("cat edited theirs; ls removed");
    EXPECT_EQ(next.out, "mine1") << next.err;
}

// A file there becomes a folder here and the other way round; what is gone here goes there.
TEST_F(RemoteRunner, TheSandboxFollowsWhateverChangesHere) {
    project.write("a", "1"), project.write("b/c", "1"), project.write("d/e", "1");
    EXPECT_EQ(run("cat a b/c d/e").out, "111");
    std::filesystem::remove(project / "a"), std::filesystem::remove_all(project / "b");
    std::filesystem::remove_all(project / "d");
    project.write("a/x", "2"), project.write("b", "2");
    const RunResult now = run("cat a/x b; [ -e d/e ] || echo gone; mkdir kept; rm b; mkdir b; touch b/new");
    EXPECT_EQ(now.out, "22gone\n") << now.err;
    ASSERT_EQ(chmod((project / "a/x").c_str(), 0755), 0);
    const RunResult next = run("cat b; [ -x a/x ] && echo runs");
    EXPECT_EQ(next.out, "2runs\n") << next.err;
}

TEST_F(RemoteRunner, IsStoppedWithItsCommand) {
    order.grace_ms = 4000;
    for (const bool stubborn : {false, true}) {
        auto child = Child::start(
            command(std::string(stubborn ? "trap '' TERM; " : "") + "echo $$; while :; do sleep 0.05; done"));
        ASSERT_TRUE(child);
        char room[64]{};
        ASSERT_GT(read(child->out().get(), room, sizeof room), 0);
        const pid_t there = std::atoi(room);
        ASSERT_EQ(kill(there, 0), 0);
        kill(child->pid(), SIGTERM);
        const std::string err = *read_all(child->err().get(), 1 << 20);
        EXPECT_EQ(child->wait()->value, 143);
        EXPECT_EQ(err, "zelk: stopped; the remote command was killed\n");
        EXPECT_NE(kill(there, 0), 0);
    }
    project.write("main.c", "more");
    platform.forget_seen();
    platform.hold("fs/write");
    auto child = Child::start(command("true"));
    while (platform.count("fs/write") == 0) usleep(1000);
    kill(child->pid(), SIGINT);
    EXPECT_EQ(*read_all(child->err().get(), 1 << 20),
              "zelk: stopped before the command was sent; it did not run\n");
    EXPECT_EQ(child->wait()->value, 130);
}

TEST_F(RemoteRunner, RepairsASessionOnceAndSendsNothingTwice) {
    EXPECT_EQ(run("echo 1 >>count; cat main.c").out, "int main;\n");
    platform.end_sessions();
    const RunResult renewed = run("echo 1 >>count; wc -l <count");
    EXPECT_EQ(renewed.out, "2\n") << renewed.err;

    // The connection is cut in the middle of it.
    platform.cut("/cmd");
    const RunResult cut = run("echo one; sleep 0.2; echo two; echo 1 >>count; exit 4");
    EXPECT_EQ(cut.out, "one\ntwo\n") << cut.err;
    EXPECT_EQ(cut.end.value, 4);
    EXPECT_EQ(run("wc -l <count").out, "3\n");

    // The platform gives no answer to the command itself: nobody knows whether it began.
    platform.refuse("/cmd", 500);
    const RunResult lost = run("echo 1 >>count");
    EXPECT_EQ(lost.end.value, 255);
    EXPECT_EQ(last_line(lost.err),
              "zelk: result unknown: the command may have run; zelk did not send it again");

    for (const auto& [part, status, said] : std::initializer_list<std::tuple<const char*, int, const char*>>{
             {"/cmd", 401,
              "zelk: did not run: Brantel rejected the login (401). Run `brantel whoami` or `brantel "
              "login`."},
             {"fs/write", 503, "zelk: did not run: sending files failed: no detail"}}) {
        project.write("main.c", part);
        platform.refuse(part, status);
        const RunResult refused = run("true");
        EXPECT_EQ(refused.end.value, 125);
        EXPECT_EQ(last_line(refused.err), said);
    }
}

TEST_F(RemoteRunner, AnIsolatedRunLeavesTheProjectAlone) {
    order.isolated = true;
    order.profile = "default";
    platform.add_leftover("another", 0, "stopped");
    const RunResult done = run("cat main.c; echo new >made; echo more >>main.c");
    EXPECT_EQ(done.out, "int main;\n") << done.err;
    EXPECT_EQ(here("main.c") + here("made"), "int main;\n-");
    const std::string line = last_line(done.err);
    constexpr std::string_view kStart = "zelk: ran isolated on brantel:ours/zelk-sandbox; 2 files saved in ";
    ASSERT_TRUE(line.starts_with(kStart)) << line;
    EXPECT_EQ(read_file(line.substr(kStart.size()) + "/made", 100).value_or("-"), "new\n");
    EXPECT_EQ(platform.sandboxes(), 1u) << "its own is gone";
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
        usleep(static_cast<useconds_t>(round * 12'000));
        kill(child->pid(), SIGKILL);
        (void)child->wait();
        std::filesystem::remove(project / ("only" + n));
        const RunResult next = run("cat here*; ls only* 2>/dev/null; cat log >log.copy; true");
        ASSERT_EQ(next.end.value, 0) << round << " " << next.err;
        EXPECT_EQ(next.out, n + n + n + n + n) << round;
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

}  // namespace
}  // namespace zelk

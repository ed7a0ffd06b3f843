/*
 * Checks how children are started, fed, limited and ended, by running small real scripts and
 * looking at what comes back and what stays alive. The cases go mainly through run(), which takes
 * a command from its start to its reaping; some hold a Child or a LiveChild themselves to see the
 * steps between. They share one table of live children per process, so a child that is still
 * ending can touch the next case, and some cases try again where the machine's speed matters.
 */
#include "base/process/child.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>

#include <filesystem>
#include <thread>

#include "tests/temp_folder.h"
#include "tests/until.h"

namespace zelk {
namespace {

using std::chrono::milliseconds;
using Stop = RunResult::Stop;

// Takes the defaults of Command: no input, both outputs piped, and a process group that is killed
// with the shell.
Command shell(const std::string& script) { return {.argv = {"sh", "-c", script}}; }

// Reads the number that a script wrote first.
pid_t first_number(const std::string& text) { return std::stoi(text); }

TEST(Child, RunsToTheEndWithInputAndBothOutputs) {
    std::string input(300'000, 'x');  // more than a pipe holds, both ways
    // If all input were written before any output was read, cat would block on its full output and
    // neither side could go on.
    auto result = run(shell("cat; echo problem >&2; exit 3"), {}, Cancel::never(), input);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->out, input);
    EXPECT_EQ(result->err, "problem\n");
    EXPECT_EQ(result->end.kind, ChildEnd::Kind::exited);
    EXPECT_EQ(result->end.value, 3);
    // Our write meets a broken pipe here. That closes our end, and must neither kill this process
    // nor change how the child's end is told.
    EXPECT_TRUE(run(shell("exec <&-; exit 0"), {}, Cancel::never(), input)->end.ok());  // reads nothing
    EXPECT_EQ(run(shell("kill -USR2 $$"), {})->end.value, SIGUSR2);
}

TEST(Child, StartsInItsFolderWithItsEnvironmentAndDescriptors) {
    test::TempFolder folder;
    // Our own environment now holds the same entry that the command passes below, so it is left
    // out, and the script prints "1 " with nothing after the space.
    test::TempEnvironment bridge("ZELK_MCP_CALL_TOKEN", "mine");
    std::string script =
        folder.write("bin/tool", "#!/bin/sh\npwd\necho \"$A $ZELK_MCP_CALL_TOKEN\"\ncat <&9\n");
    chmod(script.c_str(), 0700);
    Fd note(open(folder.write("note", "from nine").c_str(), O_RDONLY | O_CLOEXEC));
    Command command{.argv = {"tool"},
                    .cwd = folder.path(),
                    .environment = {{"PATH=/nowhere:bin:/bin", "A=1", "ZELK_MCP_CALL_TOKEN=mine"}},
                    .extra_fds = {{note.get(), 9}}};
    auto result = run(command, {});
    ASSERT_TRUE(result) << result.error().name;
    EXPECT_EQ(result->out, folder.path() + "\n1 \nfrom nine");
    // This value differs from ours, so it is passed on. The note is missing from the output this
    // time: descriptor 9 shares its read position with `note`, which the first run left at the
    // end.
    command.environment->back() = "ZELK_MCP_CALL_TOKEN=its own";
    EXPECT_EQ(run(command, {})->out, folder.path() + "\n1 its own\n");
    EXPECT_EQ(run({.argv = {"no-such-program"}}, {}).error(), "FileNotFound");
    // We may have been started in anybody's project.
    const std::string here = std::filesystem::relative(folder / "bin").string();
    // With no folder given for the child, relative entries of PATH are skipped, though the tool is
    // there.
    EXPECT_EQ(run({.argv = {"tool"}, .environment = {{"PATH=" + here}}}, {}).error(), "FileNotFound");
    // A name with a slash skips the search, so this error comes from the exec.
    EXPECT_EQ(run({.argv = {folder / "note"}}, {}).error(), "AccessDenied");
}

// As one is for a moment that was just installed, while other threads start children.
TEST(Child, WaitsForAProgramThatIsStillOpenForWriting) {
    test::TempFolder folder;
    const std::string program = folder.write("tool", "#!/bin/sh\necho runs\n");
    chmod(program.c_str(), 0700);
    Fd writer(open(program.c_str(), O_WRONLY | O_CLOEXEC));
    // The start is tried again after 10 ms while the file is busy, so it takes about five tries.
    // Declared after `writer`, this thread is joined before `writer` goes.
    std::jthread closes([&] {
        std::this_thread::sleep_for(milliseconds(50));
        writer.reset();
    });
    auto result = run({.argv = {program}}, {});
    ASSERT_TRUE(result) << result.error().name;
    EXPECT_EQ(result->out, "runs\n");
}

TEST(Child, SaysWhyItWasEnded) {
    Cancel cancel;
    // May come before the run begins or in the middle of it; the reason told is the same.
    std::jthread later([&] { cancel.request(); });
    EXPECT_EQ(run(shell("sleep 100"), {}, cancel)->stop, Stop::cancelled);
    RunResult late;
    for (int64_t time = 100; late.out.empty() && time < 60'000; time *= 2)  // until it came to say it
        late = *run(shell("echo begun; sleep 100"),
                    {.deadline = Deadline::in_ms(time), .grace = milliseconds(60'000)});
    EXPECT_EQ(late.stop, Stop::timeout);
    EXPECT_EQ(late.out, "begun\n");
    // The grace is a minute, so it was TERM that ended it and not a later KILL.
    EXPECT_EQ(late.end.value, SIGTERM);
    // The trap stands before the echo, whose newline is already over the limit of 0 bytes. So TERM
    // is sent once it is ignored, and KILL has to follow.
    auto deaf = run(shell("trap '' TERM; echo; while :; do sleep 1; done"),
                    {.out_bytes = 0, .stop_at_limit = true, .grace = milliseconds(50)});
    EXPECT_EQ(deaf->end.value, SIGKILL);
    auto flood = run(shell("while :; do echo flood; done"), {.out_bytes = 10, .stop_at_limit = true});
    EXPECT_EQ(flood->stop, Stop::output_limit);
    // Ten bytes: one line of six and four of the next.
    EXPECT_EQ(flood->out, "flood\nfloo");
    // Output that just fills the limit isn't cut, so it stops nothing.
    auto exact = run(shell("printf 12345"), {.out_bytes = 5, .stop_at_limit = true});
    EXPECT_FALSE(exact->out_cut);
    EXPECT_TRUE(exact->end.ok());
}

TEST(Child, LeavesNothingBehind) {
    // The sleep doesn't hold the pipes, so it isn't waited for, but it is still in the shell's
    // group and is killed with it.
    auto result = run(shell("sleep 100 >/dev/null 2>&1 & echo $!"), {});
    EXPECT_TRUE(result->end.ok());
    EXPECT_TRUE(test::ends(first_number(result->out)));
    pid_t pid;
    {
        auto child = Child::start(shell("sleep 100"));
        ASSERT_TRUE(child);
        pid = child->pid();
        // The timeout ends the wait and not the child, which the end of this scope kills.
        EXPECT_EQ(child->wait(Deadline::in_ms(1)).error(), "Timeout");
    }
    EXPECT_EQ(waitpid(pid, nullptr, WNOHANG), -1);  // reaped
}

TEST(Child, IsNotWaitedForByWhatItLeftWithItsOutput) {
    std::string out;
    for (int tries = 0; tries < 20 && !out.ends_with("late\n");
         ++tries) {  // a busy machine may take too long
        // Output after the shell's end begins a new half second of quiet: "late" comes after about
        // 100 ms, and the run is over at about 600 ms.
        auto result = run(shell("(sleep 0.1; echo late; sleep 100) & echo begun"),
                          {.deadline = Deadline::in_ms(60'000)});
        EXPECT_EQ(result->stop, Stop::none);
        EXPECT_TRUE(result->end.ok());
        out = result->out;
    }
    EXPECT_EQ(out, "begun\nlate\n");
}

// In a process of its own: the table stays closed.
TEST(LiveChildren, EndWithUs) {
    // 0 stands for an end without a signal: the table is closed by hand and must refuse a new
    // child. With SIGTERM, the process must still die by that signal after ending its child.
    for (int signal : {0, SIGTERM}) {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        pid_t us = fork();
        if (us == 0) {
            end_children_on_signals();
            auto child = Child::start(shell("sleep 100"));
            pid_t pid = child->pid();
            (void)!write(ends[1], &pid, sizeof pid);
            if (signal != 0) raise(signal);
            end_live_children();
            _exit(Child::start(shell("true")).error() == "Cancelled" ? 7 : 1);
        }
        pid_t child = 0;
        ASSERT_EQ(read(ends[0], &child, sizeof child), static_cast<ssize_t>(sizeof child));
        int status = 0;
        waitpid(us, &status, 0);
        EXPECT_TRUE(signal ? WTERMSIG(status) == signal : WEXITSTATUS(status) == 7) << status;
        EXPECT_TRUE(test::ends(child));
        close(ends[0]), close(ends[1]);
    }
}

TEST(LiveChildren, AreLimited) {
    std::vector<LiveChild> places;
    EXPECT_TRUE(test::until([&] {  // a child of an earlier test may just be ending
        while (auto place = LiveChild::claim()) places.push_back(std::move(*place));
        const auto refused = run(shell("true"), {});
        return !refused && refused.error() == "TooManyChildren";
    }));
    EXPECT_LE(places.size(), 512u);
    // Children that are still ending may hold a few of the 512 places.
    EXPECT_GT(places.size(), 500u);
    places.pop_back();
    EXPECT_TRUE(run(shell("true"), {}));
}

}  // namespace
}  // namespace zelk

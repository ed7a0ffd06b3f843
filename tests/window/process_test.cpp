// The window as a process of its own, on a screen that nobody sees.
#include <dirent.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <charconv>

#include "base/files/file.h"
#include "tests/model_server/model_server.h"
#include "tests/program.h"
#include "tests/until.h"

namespace zelk {
namespace {

// The process that `parent` started with this word, 0 while there is none.
pid_t child_of(pid_t parent, std::string_view word) {
    // The pointer closes the folder on each way out, also on the return from inside the loop.
    std::unique_ptr<DIR, int (*)(DIR*)> processes(::opendir("/proc"), ::closedir);
    while (const dirent* entry = ::readdir(processes.get())) {
        const std::string_view name = entry->d_name;
        pid_t pid = 0;
        // A name that isn't a number, such as "self", leaves pid at 0 and is passed over.
        std::from_chars(name.data(), name.data() + name.size(), pid);
        if (pid == 0) continue;
        const std::string folder = "/proc/" + std::string(name);
        // A process can end between the listing and this read; its texts are then empty and match
        // nothing.
        const std::string status = read_file(folder + "/status", 1 << 16).value_or("");
        const std::string words = read_file(folder + "/cmdline", 1 << 16).value_or("");
        // The tab and the line's end fence the number in, so that parent 12 isn't found in 123.
        if (status.contains("\nPPid:\t" + std::to_string(parent) + "\n") && words.contains(word)) return pid;
    }
    return 0;
}

class WindowProcess : public testing::TestWithParam<int> {};

TEST_P(WindowProcess, TakesItsEnginesWithItHoweverItEnds) {
    test::ModelServer model{std::vector<test::ModelAnswer>()};
    test::Program zelk;
    zelk.home.write(".zelk/settings.json",
                    R"({"provider":"local","models":{"local":"tiny"},"providers":{"local":{)"
                    R"("protocol":"openai-chat-completions","auth":{"type":"none"},"base_url":")" +
                        model.url("/v1") + R"("}}})");
    auto window = Child::start(zelk.command({"--gui"}, {"QT_QPA_PLATFORM=offscreen"}));
    ASSERT_TRUE(window);
    pid_t engine = 0;
    ASSERT_TRUE(test::until([&] { return (engine = child_of(window->pid(), "acp")) != 0; }));
    // Opened before the signal is sent: the descriptor stays with this very process, even if its
    // number is given to another later. It also lets the test wait for a process that isn't its
    // own child.
    const Fd end(static_cast<int>(::syscall(SYS_pidfd_open, engine, 0)));
    ::kill(window->pid(), GetParam());
    EXPECT_TRUE(window->wait(Deadline::in_ms(60'000)));
    // The descriptor becomes readable when the engine ends, so poll gives 1 then, and 0 if a
    // minute passes first.
    pollfd ended{end.get(), POLLIN, 0};
    EXPECT_EQ(::poll(&ended, 1, 60'000), 1);
}
// SIGKILL can't be caught, so there the window gets no chance to stop its engine itself.
INSTANTIATE_TEST_SUITE_P(By, WindowProcess, testing::Values(SIGKILL, SIGTERM));

}  // namespace
}  // namespace zelk

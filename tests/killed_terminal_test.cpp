#include <gtest/gtest.h>
#include <signal.h>

#include <atomic>
#include <thread>

#include "base/text/number.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"

namespace zelk {
namespace {

// The engine dies while a terminal of its agent prints on and on. The next one finds what it printed, and no
// process.
TEST(KilledTerminal, LeavesItsOutputAndNoProcess) {
    for (int delay_ms : {0, 7, 30, 60}) {
        std::atomic<pid_t> pid = 0;
        std::jthread killer;
        std::string id, seen;
        test::ModelServer model([&](const test::ModelRequest& request) -> test::ModelAnswer {
            const std::string& body = request.http.body;
            if (!seen.empty() || body.contains(R"(TerminalEnded\")")) {
                if (seen.empty()) seen = body;
                return {.text = "Done."};
            }
            if (request.results.empty() && id.empty())
                return {.calls = {{"shell", R"({"action":"run","tty":true,"yield_time_ms":300,"command":)"
                                            R"("i=0 p=$(printf %0200d); while :; do i=$((i+1)); )"
                                            R"(echo n$i.$p && shown=$i; echo $shown >>all; done"})"}}};
            if (id.empty()) {
                const size_t at = body.find("shell-");
                id = body.substr(at, 28);
                pid.wait(0);
                killer = std::jthread([&pid, delay_ms] {
                    std::this_thread::sleep_for(std::chrono::milliseconds(delay_ms));
                    ::kill(pid, SIGKILL);
                });
                std::this_thread::sleep_for(std::chrono::milliseconds(200));
                return {.text = "Never read."};
            }
            return {.calls = {{"shell", R"({"action":"interact","session_id":")" + id + "\"}"}}};
        });
        test::Program zelk;
        use_model(zelk.home, model.url("/v1"));
        Command ask = zelk.command({"ask", "--full-access", "count"});
        ask.out = ask.err = Command::Stream::null;  // it shows what the command prints
        auto child = Child::start(ask);
        ASSERT_TRUE(child);
        pid = child->pid();
        pid.notify_all();
        EXPECT_EQ(child->wait(Deadline::in_ms(60'000))->value, SIGKILL);
        killer.join();
        RunResult resumed = zelk.run({"ask", "--full-access", "--resume", "last", "go on"});
        EXPECT_EQ(resumed.out, "Done.") << resumed.err;
        ASSERT_FALSE(seen.empty()) << delay_ms;
        EXPECT_TRUE(seen.contains("Only a terminal (tty=true) still answers interact"));
        const std::string all = zelk.home.read("all"), last = all.substr(all.rfind('\n', all.size() - 2) + 1);
        const size_t end = seen.rfind(".000"), start = seen.rfind('n', end);
        ASSERT_NE(start, seen.npos);
        const auto printed = read_number<uint64_t>(seen.substr(start + 1, end - start - 1)),
                   written = read_number<uint64_t>(last.substr(0, last.find('\n')));
        ASSERT_TRUE(printed && written) << seen.substr(start, 40);
        // What the terminal had taken and the engine hadn't kept yet is less than 100 KB.
        EXPECT_GE(*printed + 500, *written) << delay_ms;
        // Nothing counts on.
        EXPECT_EQ(zelk.home.read("all").size(), all.size());
    }
}

}  // namespace
}  // namespace zelk

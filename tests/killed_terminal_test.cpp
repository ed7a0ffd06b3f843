/*
 * Kills the engine with SIGKILL while a shell command of its agent is still counting, then resumes
 * the conversation and compares two records of the count: the lines that reached the model, and
 * the file `all` that the command writes itself. The model's handler steers both runs: it starts
 * the terminal, kills the engine at the second request, and in the resumed run interacts with the
 * session until the terminal is reported as ended.
 */
#include <gtest/gtest.h>
#include <signal.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "base/text/number.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/until.h"

namespace zelk {
namespace {

// The engine dies while a terminal of its agent prints on and on. The next one finds what it printed, and no
// process. `lost`: lines.
void kill_one_after(int delay_ms, uint64_t& lost) {
    std::atomic<pid_t> pid = 0;
    std::string id, seen;
    test::Program zelk;
    test::ModelServer model([&](const test::ModelRequest& request) -> test::ModelAnswer {
        const std::string& body = request.http.body;
        // The result is JSON within the request's JSON, so the quote after the word arrives with a
        // backslash.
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
            // The request can come before the test has stored the child's pid, and kill with 0
            // would signal the test's own process group.
            pid.wait(0);
            EXPECT_TRUE(test::until([&] { return zelk.home.read("all").size() > 1000; }));
            std::this_thread::sleep_for(std::chrono::milliseconds(delay_ms));
            ::kill(pid, SIGKILL);
            return {.text = "Never read."};
        }
        return {.calls = {{"shell", R"({"action":"interact","session_id":")" + id + "\"}"}}};
    });
    use_model(zelk.home, model.url("/v1"));
    Command ask = zelk.command({"ask", "--full-access", "count"});
    ask.out = ask.err = Command::Stream::null;  // it shows what the command prints
    auto child = Child::start(ask);
    ASSERT_TRUE(child);
    pid = child->pid();
    pid.notify_all();
    EXPECT_EQ(child->wait(Deadline::in_ms(60'000))->value, SIGKILL);
    RunResult resumed = zelk.run({"ask", "--full-access", "--resume", "last", "go on"});
    EXPECT_EQ(resumed.out, "Done.") << resumed.err;
    ASSERT_FALSE(seen.empty()) << delay_ms;
    EXPECT_TRUE(seen.contains("Only a terminal (tty=true) still answers interact"));
    // Searching from size - 2 steps over the final newline: where the file ends in 8, 9, `last`
    // begins at the 9.
    const std::string all = zelk.home.read("all"), last = all.substr(all.rfind('\n', all.size() - 2) + 1);
    // A printed line looks like n12.000…, so the number lies between the last n and the dot before
    // the zeros.
    const size_t end = std::min(seen.rfind(".000"), seen.size()), start = seen.rfind('n', end) + 1;
    const auto printed = read_number<uint64_t>(seen.substr(start, end - start)).value_or(0);
    const auto written = read_number<uint64_t>(last.substr(0, last.find('\n')));
    ASSERT_TRUE(written) << last;
    // Written 900 and printed 880 make 20 lost. The command prints a number before it writes it
    // down, so printed may be ahead, and min keeps the unsigned difference from wrapping.
    lost = printed == 0 ? UINT64_MAX : *written - std::min(printed, *written);
    // Nothing counts on.
    EXPECT_EQ(zelk.home.read("all").size(), all.size());
}

TEST(KilledTerminal, LeavesItsOutputAndNoProcess) {
    for (int delay_ms : {0, 7, 30, 60}) {
        // What the terminal had taken and the engine hadn't kept yet is less than 100 KB, where the disk
        // isn't busy with other things.
        constexpr uint64_t kMuch = 500;
        // Starting at kMuch lets the first try run; a failed check ends the tries early.
        uint64_t lost = kMuch;
        for (int tries = 0; tries < 10 && lost >= kMuch && !HasFailure(); ++tries)
            kill_one_after(delay_ms, lost);
        EXPECT_LT(lost, kMuch) << delay_ms;
    }
}

}  // namespace
}  // namespace zelk

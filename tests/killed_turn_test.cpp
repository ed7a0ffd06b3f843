/*
 * Kills the whole process group of a running `ask` at chosen moments and checks that `--resume
 * last` still sends the model what came before. The first test kills around the k-th request of a
 * chain of file reads, the second while the conversation is being condensed into notes. In both,
 * the model's handler waits for the child's pid, starts a thread that kills, and answers
 * meanwhile, so the kill races with the answer.
 */
#include <gtest/gtest.h>
#include <signal.h>

#include <atomic>
#include <thread>

#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"

namespace zelk {
namespace {

// A turn of twenty steps dies somewhere on its way: at the latest when the k-th request is there, the steps
// before it must be safe.
class KilledTurn : public testing::TestWithParam<int> {
protected:
    static constexpr int kSteps = 20;

    static std::string content(int step) { return "content of step " + std::to_string(step) + "."; }

    test::ModelAnswer answer(const test::ModelRequest& request) {
        // Request n asks for file n and carries the results of steps 1 to n - 1.
        const int number = ++requests;
        last_body = request.http.body;
        if (number == GetParam()) {
            pid.wait(0);
            // While the answer goes out: that is a different moment each time.
            killer = std::jthread([this] {
                ::kill(-pid, SIGKILL);
                killed = true;
                killed.notify_all();
            });
        }
        if (number > GetParam()) {
            // Answering "Done." to the first run would let it exit normally, and the test expects
            // it to end by SIGKILL.
            killed.wait(false);  // the turn must not be over before
            return {.text = "Done."};
        }
        return {.calls = {{"read_file", R"({"path":")" + std::to_string(number) + R"(.txt"})"}}};
    }

    // The handler uses these members from the server's side while the test waits for the child.
    // They are declared before the model, so they outlive it.
    std::atomic<int> requests = 0;
    std::atomic<pid_t> pid = 0;
    std::atomic<bool> killed = false;
    std::string last_body;
    std::jthread killer;
    test::ModelServer model{[this](const test::ModelRequest& request) { return answer(request); }};
    test::Program zelk;
};

TEST_P(KilledTurn, KeepsEachStepWhoseSuccessorHadBegun) {
    use_model(zelk.home, model.url("/v1"));
    for (int step = 1; step <= kSteps; ++step) zelk.home.write(std::to_string(step) + ".txt", content(step));

    auto child = Child::start(zelk.command({"ask", "read them all"}));
    ASSERT_TRUE(child);
    pid = child->pid();
    pid.notify_all();
    EXPECT_EQ(child->wait(Deadline::in_ms(60'000))->value, SIGKILL);
    // Usually k, but k + 1 if the next request got in before the kill. With k = 7 and 8 reached,
    // step 7 must have been kept too.
    const int reached = requests;

    RunResult resumed = zelk.run({"ask", "--resume", "last", "go on"});
    EXPECT_EQ(resumed.out, "Done.") << resumed.err;
    for (int step = 1; step < reached; ++step) EXPECT_TRUE(last_body.contains(content(step))) << step;
}
INSTANTIATE_TEST_SUITE_P(At, KilledTurn, testing::Values(1, 2, 7, 13, 20));

// Dies while notes are written, or what they stand for is saved. What was said and done is still known.
TEST(KilledCompaction, LosesNothing) {
    for (int delay_ms : {0, 2, 5, 10, 20}) {
        std::atomic<pid_t> pid = 0;
        std::jthread killer;
        test::ModelServer model([&](const test::ModelRequest& request) {
            // The killer stays joinable after its thread has ended, so notes asked for in the
            // resumed run start no second kill.
            if (test::asks_for_notes(request) && !killer.joinable()) {
                pid.wait(0);
                killer = std::jthread([&pid, delay_ms] {
                    std::this_thread::sleep_for(std::chrono::milliseconds(delay_ms));
                    ::kill(-pid, SIGKILL);
                });
            }
            return test::tiny_model(request);
        });
        model.set_window(18'000);
        test::Program zelk;
        use_model(zelk.home, model.url("/v1"));
        zelk.home.write("long.txt", std::string(2000, 'x'));
        auto child = Child::start(zelk.command({"ask", "--full-access", "repeat 200 cat long.txt"}));
        ASSERT_TRUE(child);
        pid = child->pid();
        pid.notify_all();
        // This also proves that notes were asked for: without them nobody kills the child.
        EXPECT_EQ(child->wait(Deadline::in_ms(60'000))->value, SIGKILL);
        RunResult resumed = zelk.run({"ask", "--resume", "last", "and now?"});
        EXPECT_TRUE(resumed.out.starts_with("You said: ")) << resumed.err;
        const std::string last = model.requests().back().http.body;
        EXPECT_TRUE(last.contains("repeat 200 cat long.txt")) << delay_ms;
        // Either the steps themselves are still there, or the notes that replaced them.
        EXPECT_TRUE(last.contains("cat long.txt # ") || last.contains("so far: T1–")) << delay_ms;
    }
}

}  // namespace
}  // namespace zelk

/*
 * Checks the order in which a Loop runs posts and Wakers, and that Jobs answer just as long as
 * their owner wants them. Real eventfds and threads are used; the tests drive the loop by hand
 * with wait() and run_next(), so whatever is told is told on the test's own thread.
 */
#include "engine/tui/app/loop.h"

#include <gtest/gtest.h>
#include <sys/eventfd.h>

#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "engine/tui/app/jobs.h"

using namespace zelk;
using namespace zelk::tui;

TEST(Loop, RunsWhatCameInOrder) {
    Loop loop;
    std::string ran;
    Fd event(eventfd(0, EFD_CLOEXEC));
    std::optional<Waker> goes, stays;
    goes.emplace(loop, [&] {
        ran += "once ";
        // Destroys the function that is running; it lives on in the copy that run_next() made.
        goes.reset();  // while its own function runs
        loop.post([&] { ran += "posted "; });
    });
    stays.emplace(loop, [&] { ran += "event "; });
    Waker silent(loop);
    goes->at(Deadline::in_ms(0));
    stays->watch(event.get());
    eventfd_write(event.get(), 1);
    loop.post([&] { ran += "first "; });
    loop.wait();
    while (loop.run_next()) {}
    // Posts go before Wakers: "first" was posted before the wait, and "posted", which came while
    // "once" ran, overtakes "event", though that was ready all along.
    EXPECT_EQ(ran, "first once posted event ");

    // Nobody reads the eventfd, so it would be ready again at the next wait.
    stays->watch(-1);
    ran.clear();
    silent.at(Deadline::in_ms(1));
    loop.wait();  // ends for it, with nothing to run
    EXPECT_FALSE(loop.run_next());
    loop.wait(Deadline::in_ms(1));
    EXPECT_FALSE(loop.run_next());
    EXPECT_EQ(ran, "");
}

TEST(Jobs, AnswerUntilTheirOwnerGoes) {
    Loop loop;
    std::string told;
    auto run_until = [&](auto done) {
        // The count falls in the same post that runs the answer, so once the loop is drained
        // `told` is complete.
        while (!done()) {
            loop.wait();
            while (loop.run_next()) {}
        }
    };
    Jobs program(loop);
    ASSERT_TRUE(program.start("answers", [&](const Jobs::Running& running) -> Jobs::Done {
        running.tell([&] { told += "half "; });
        return [&] { told += "whole "; };
    }));
    EXPECT_TRUE(program.running());
    run_until([&] { return !program.running(); });
    EXPECT_EQ(told, "half whole ");

    // One that is deaf to its end holds nobody up, and is heard no more.
    auto panel = std::make_unique<Jobs>(loop);
    auto may_end = std::make_shared<Cancel>();
    std::atomic<bool> cancelled = false;
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(panel->start("deaf", [&, may_end](const Jobs::Running& running) -> Jobs::Done {
            // Waits on `may_end` and not on its own Cancel, which makes it deaf to stop().
            const Cancel& cancel = running;
            (void)wait_for_fd(may_end->fd(), POLLIN, {}, Cancel::never());
            cancelled = cancel.requested();
            running.tell([&] { told += "too late "; });
            return [&] { told += "too late "; };
        }));
        // The first round stops the Jobs and keeps them, the second destroys them; both must come
        // back while the thread still waits.
        i ? panel.reset() : panel->stop();
    }
    // Neither thread has got past its wait yet, so this shows that nobody waited for them.
    EXPECT_FALSE(cancelled);
    may_end->request();
    ASSERT_TRUE(program.start("next", [&](const Cancel&) -> Jobs::Done { return [&] { told += "next"; }; }));
    run_until([&] { return told.ends_with("next") && cancelled; });
    while (loop.run_next()) {}
    EXPECT_EQ(told, "half whole next");
}

/*
 * Drives a RetryMachine through failures on a hand-held clock and checks the lines shown, the
 * waits and the options of the next try. The fixture reports one failure at a time and, where the
 * machine backs off, moves the clock to the due time and ticks, so nothing really sleeps. Where a
 * person, a sign-in or a stored checkpoint takes part, the tests call the machine directly.
 */
#include "engine/agent/retry/machine.h"

#include <gtest/gtest.h>

namespace zelk::agent {
namespace {

using Kind = TurnFailureKind;
using Outcome = RetryStep::Outcome;

// One failure after the other, each try as soon as it is due.
class Retry : public testing::Test {
protected:
    void start(RetryStart how = {}) { machine.start(how, now); }
    // What the person reads, and how long it takes until the next try.
    std::string fail(RetryFailure failure) {
        // The wait's line must be read before the tick, whose step replaces this one. So the
        // result is what was shown on failing, while `step` afterwards belongs to the new try, or
        // to the failure if no back-off followed.
        step = machine.failed(failure, now);
        waited = 0;
        std::string line = step.line ? step.line->text : "";
        if (machine.phase() == RetryMachine::Phase::backing_off) {
            waited = machine.next_try_at() - now;
            now += waited;
            step = machine.tick(now);
            EXPECT_TRUE(step.try_now);
        }
        return line;
    }

    RetryMachine machine;
    RetryStep step;
    uint64_t now = 1000000, waited = 0;
};

TEST_F(Retry, WaitsLongerEachTime) {
    start();
    EXPECT_TRUE(fail({.kind = Kind::server}).starts_with("Gateway error · retrying in 1s (try 2)"));
    EXPECT_EQ(step.line->text, "Gateway error · retrying (try 2)");
    // The delays go on growing although the kind changed from server to dropped. Jitter only
    // shortens them, by a fifth at most: the first of these is 1600 to 2000 ms.
    for (uint64_t base : {2000, 4000, 8000, 16000, 30000, 30000}) {
        fail({.kind = Kind::dropped});
        EXPECT_GE(waited, base * 8 / 10);
        EXPECT_LE(waited, base);
    }
    // 45 s asked for, 30 s waited: without a budget the cap holds for the provider's wish too.
    fail({.kind = Kind::rate_limited, .retry_after_ms = 45000});
    EXPECT_EQ(waited, 30000u);
    for (uint64_t offline : {1000, 2000, 5000, 5000}) {  // the network may be back any moment
        fail({.kind = Kind::offline});
        EXPECT_EQ(waited, offline);
    }
}

TEST_F(Retry, GivesUpWhenTheBudgetCannotCoverTheWait) {
    start({.budget_ms = 40000});
    // Here the 45 s asked for count, not the capped 30 s, which a budget of 40 s would have
    // covered.
    fail({.kind = Kind::rate_limited, .retry_after_ms = 45000});
    EXPECT_EQ(step.outcome, Outcome::failed);
    start({.budget_ms = 2500});
    fail({.kind = Kind::dropped});
    EXPECT_FALSE(step.outcome);
    // These 2000 ms and a second wait of at least 1600 exceed the 2500 allowed.
    now += 2000;
    fail({.kind = Kind::dropped});
    EXPECT_EQ(step.outcome, Outcome::failed);
    ASSERT_TRUE(step.line);
    EXPECT_EQ(step.line->phase, StatusLine::Phase::clear);

    constexpr uint32_t kSchedule[] = {10, 20};
    start();
    // A schedule is followed without jitter. The third failure finds no delay left, so `waited`
    // stays 0.
    for (uint64_t delay : {10, 20, 0}) {
        fail({.kind = Kind::dropped, .schedule = kSchedule});
        EXPECT_EQ(waited, delay);
    }
    EXPECT_EQ(step.outcome, Outcome::failed);
}

TEST_F(Retry, ChangesTheNextTryWhereThatMayHelp) {
    start({.fast_mode = true});
    fail({.kind = Kind::server});
    fail({.kind = Kind::server});
    EXPECT_FALSE(step.options.without_fast);
    fail({.kind = Kind::server});
    EXPECT_TRUE(step.options.without_fast);
    EXPECT_EQ(step.line->text, "Gateway error · retrying without Fast (try 4)");

    EXPECT_EQ(fail({.kind = Kind::too_long}), "Conversation too long · compacting, then retrying");
    EXPECT_EQ(fail({.kind = Kind::rejected, .changed_effort = true}), "Retrying without the effort change");
    EXPECT_TRUE(step.options.without_effort_change);
    // Compacting is tried once: the rejection in between doesn't bring it back.
    EXPECT_EQ(fail({.kind = Kind::too_long}),
              "Still too long after compacting · press Esc and shorten your message");
    EXPECT_FALSE(step.try_now);
}

TEST_F(Retry, AsksForThePersonAndGoesOnWithThem) {
    start();
    for (int i = 1; i <= 3; ++i)
        EXPECT_EQ(fail({.kind = Kind::content_filter}),
                  "Blocked by the content filter · retrying (" + std::to_string(i) + "/3)");
    EXPECT_TRUE(fail({.kind = Kind::content_filter}).ends_with("press Esc and rephrase"));
    // The first try and three repeats make four, so this is the fifth.
    step = machine.user_continue(now);
    EXPECT_TRUE(step.try_now);
    EXPECT_EQ(step.line->text, "Retrying (try 5)");

    EXPECT_EQ(fail({.kind = Kind::daily_limit, .retry_after_ms = 3660000}),
              "Usage limit reached · resets in 1 h 1 min");
    EXPECT_FALSE(machine.user_continue(now).try_now) << "only time helps";
    EXPECT_EQ(machine.user_cancel().outcome, Outcome::cancelled);
}

TEST_F(Retry, LooksForANewSignIn) {
    start();
    EXPECT_EQ(fail({.kind = Kind::sign_in}), "Sign-in expired · waiting 0s · next try in 3m 00s");
    // A sign-in wait isn't a back-off, so fail() left the clock alone: 61 s of the 3 minutes leave
    // 1m 59s.
    now += 61000;
    EXPECT_EQ(machine.tick(now).line->text, "Sign-in expired · waiting 1m 01s · next try in 1m 59s");
    EXPECT_FALSE(machine.tick(now).line) << "the same line again";
    step = machine.sign_in_closed(now);
    EXPECT_TRUE(step.try_now);
    EXPECT_TRUE(step.line->text.ends_with("trying again"));
    // When the probe fails, even for another reason, the same wait goes on, still counted from its
    // start.
    EXPECT_TRUE(fail({.kind = Kind::dropped}).starts_with("Sign-in expired · waiting 1m 01s"));
    step = machine.user_continue(now);
    EXPECT_EQ(step.line->text, "Signed in · retrying (try 3)");
    EXPECT_EQ(machine.responding(now).line->phase, StatusLine::Phase::clear);
    start();
    EXPECT_TRUE(
        fail({.kind = Kind::sign_in, .title = "Not signed in"}).starts_with("Not signed in · waiting 0s"));
}

TEST_F(Retry, GoesOnFromACheckpoint) {
    start();
    step = machine.failed({.kind = Kind::quota}, now);
    RetryCheckpoint saved = *step.checkpoint;
    RetryMachine other;
    // The second machine's clock stands at 5 instead of a million: a checkpoint must not depend on
    // the old clock.
    EXPECT_EQ(other.start({.checkpoint = saved}, 5).line->text, "Out of credits");
    saved[4] ^= 1;
    EXPECT_FALSE(other.start({.checkpoint = saved}, 5).line) << "damaged: from the start";
    EXPECT_EQ(other.start({.restarts = 3}, 5).outcome, Outcome::crash_loop);
}

TEST(WaitDuration, IsShort) {
    // This one takes seconds and drops them from an hour on, as in 3665; usage_limit_line takes
    // milliseconds, so 90000000 are 25 hours.
    for (auto [seconds, text] : {std::pair{59, "59s"}, {3599, "59m 59s"}, {3665, "1h 01m"}})
        EXPECT_EQ(wait_duration(static_cast<uint64_t>(seconds)), text);
    EXPECT_EQ(usage_limit_line(90000000).text, "Usage limit reached · resets in 1 d 1 h");
    EXPECT_EQ(usage_limit_line(59000).text, "Usage limit reached · resets in under a minute");
}

}  // namespace
}  // namespace zelk::agent

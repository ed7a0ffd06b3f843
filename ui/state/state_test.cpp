/*
 * Drives entities, subscriptions, background work and timers through the loop by hand, in place of
 * an application. The loop is opened at a set moment, so timers move only when a test calls
 * `pass`. Notifications and events wait in the loop until `handle` runs them, and that lets a test
 * look at the state before and after. Background work runs on real threads, so its tests wait in
 * real time.
 */
#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "ui/application.h"
#include "ui/state/loop.h"

namespace zelk::ui {
namespace {

using namespace std::chrono_literals;

struct Counter {
    int value = 0;
    std::string heard;
    Subscription listening;
    Task task;
};
struct Reached {
    int value;
};

class StateTest : public testing::Test {
protected:
    void SetUp() override {
        // The given moment takes the place of the clock; without it the timer test would hang on
        // how fast the machine is.
        loop::open([] {}, Moment(1h));
    }
    void TearDown() override { loop::close(); }
    static void handle() {
        // What runs may post more, so rounds go on until one finds nothing.
        while (loop::run_posted()) {}
    }
    static void wait_for_work() {
        // Work counts as out until its result is handled on this thread, so without `handle` in
        // the loop this would not end.
        while (loop::work_is_out()) {
            loop::wait(100ms);
            handle();
        }
    }
};

TEST_F(StateTest, ObserversHearOfChangesWhenTheUpdateIsOver) {
    auto source = Entity<Counter>::make();
    auto other = Entity<Counter>::make();
    other.update([&](Counter& self, Cx<Counter>& cx) {
        // The observer reads `source` when it runs, not when `notify` is called. Both calls below
        // therefore lead to one entry, with the last value, 2.
        self.listening = cx.observe(source, [source](Counter& me, Cx<Counter>&) {
            me.heard += "changed to " + std::to_string(source->value) + "; ";
        });
    });
    source.update([&](Counter& self, Cx<Counter>& cx) {
        self.value = 1;
        cx.notify();
        EXPECT_EQ(other->heard, "");  // half changed
        self.value = 2;
        cx.notify();
    });
    handle();
    EXPECT_EQ(other->heard, "changed to 2; ");

    // An empty subscription in place of the old one ends the listening, so the text stays as it
    // was.
    other.update([](Counter& self, Cx<Counter>&) { self.listening = {}; });
    source.update([](Counter&, Cx<Counter>& cx) { cx.notify(); });
    handle();
    EXPECT_EQ(other->heard, "changed to 2; ");
}

TEST_F(StateTest, TheLastEventOfAnEntityIsStillHeard) {
    auto source = Entity<Counter>::make();
    auto other = Entity<Counter>::make();
    other.update([&](Counter& self, Cx<Counter>& cx) {
        self.listening = cx.subscribe<Reached>(
            source, [](Counter& me, Cx<Counter>&, const Reached& event) { me.value = event.value; });
    });
    source.update([](Counter&, Cx<Counter>& cx) { cx.emit(Reached{7}); });
    // The handle goes before the loop has delivered the event; the 7 must arrive all the same.
    source = {};
    handle();
    EXPECT_EQ(other->value, 7);
}

TEST_F(StateTest, WorkComesBackUnlessItsTaskWasDropped) {
    const auto here = std::this_thread::get_id();
    auto counter = Entity<Counter>::make();
    auto start = [&](int result) {
        counter.update([&](Counter& self, Cx<Counter>& cx) {
            self.task = cx.run(
                [here, result](const Cancel&) {
                    EXPECT_NE(std::this_thread::get_id(), here);
                    return std::make_unique<int>(result);
                },
                [here](Counter& me, Cx<Counter>&, std::unique_ptr<int> value) {
                    EXPECT_EQ(std::this_thread::get_id(), here);
                    me.value += *value;
                });
        });
    };
    // Storing the second task cancels the first. If both came back, the value would be 103.
    start(100);  // the next one takes its place
    start(3);
    wait_for_work();
    EXPECT_EQ(counter->value, 3);

    start(50);
    counter = {};  // nobody is left to hear of it
    wait_for_work();
}

TEST_F(StateTest, TimersKeepTheirOrder) {
    std::string order;
    Task late = after(30ms, [&] { order += "c"; });
    Task early = after(10ms, [&] { order += "a"; });
    Task never = after(15ms, [&] { order += "x"; });
    never.cancel();
    // Declared before it is assigned, since the lambda refers to it to cancel itself.
    Task again;
    again = every(20ms, [&] {
        order += "b";
        if (order.size() > 4) again.cancel();
    });
    loop::pass(9ms);
    EXPECT_EQ(order, "");
    // The time goes from 9 to 209 ms: a at 10, b at 20, c at 30, b at 40 and 60. The last makes
    // five letters, which is more than four, so the timer cancels itself.
    loop::pass(200ms);
    EXPECT_EQ(order, "abcbb");
}

TEST_F(StateTest, NothingRunsAfterTheEnd) {
    Task stuck = run_in_background([](const Cancel& stop) -> std::function<void()> {
        stop.wait(Deadline::in(10s));
        return [] { ADD_FAILURE(); };
    });
    post([] { ADD_FAILURE(); });
    // The work sits in its wait until `close` asks it to stop. Neither its result nor what was
    // posted before may run then, and a later `post` is refused.
    loop::close();
    EXPECT_FALSE(post([] { ADD_FAILURE(); }));
    handle();
}

}  // namespace
}  // namespace zelk::ui

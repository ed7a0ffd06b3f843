/*
 * Checks the schedule with made-up times, the rewriting of a request body as text, and the
 * CacheWarmer against a scripted provider in real time. The schedule tests need no waiting, as
 * each step is handed its time. The last test shares the provider with the warmer, so whatever it
 * notes is read and cleared under its mutex.
 */
#include <gtest/gtest.h>

#include <condition_variable>

#include "engine/agent/warming/cache_warmer.h"
#include "engine/agent/warming/schedule.h"
#include "engine/providers/gateway/body.h"
#include "tests/scripted_turn.h"
#include "tests/temp_folder.h"

namespace zelk::agent {
namespace {

using Next = WarmingSchedule::Next;
using Kind = Next::Kind;
using Outcome = WarmingSchedule::Outcome;

// The request was sent at 1000 and answered at 5000. The lifetime counts from the sending, so the
// first warming is due nine tenths of 300'000 later, at 271'000. Each one that hits moves the next
// by 270'000, until the seventh would lie beyond six lifetimes.
TEST(WarmingSchedule, GoesOnForHalfAnHour) {
    WarmingSchedule schedule;
    Next next = schedule.answered(5000, 1000);
    EXPECT_EQ(next, (Next{Kind::wait, 271'000}));
    EXPECT_EQ(schedule.due(270'000), next) << "woken too early";
    int times = 0;
    while (next.kind == Kind::wait) {
        const Next send = schedule.due(next.at_ms);
        ASSERT_EQ(send.kind, Kind::send);
        // While a warming is under way due() has nothing to do, even at a time when one would be
        // sent.
        EXPECT_EQ(schedule.due(next.at_ms).kind, Kind::nothing) << "one at a time";
        next = schedule.ended(send.generation, Outcome::read);
        ++times;
    }
    EXPECT_EQ(times, 6);
    EXPECT_EQ(schedule.why_stopped(), "cap");
}

// Each case runs on a schedule whose request was sent at 0: a warming is due at 270'000 and may be
// 15'000 late. So 285'001 is the first moment that is too late, and an answer that comes at
// 300'000 stops the round before it starts.
TEST(WarmingSchedule, StopsWhereItIsOfNoUse) {
    struct Case {
        std::string_view why;
        std::function<void(WarmingSchedule&)> happens;
    };
    for (const Case& c :
         {Case{"late", [](auto& schedule) { schedule.due(285'001); }},  // the machine slept
          Case{"late", [](auto& schedule) { schedule.answered(300'000, 0); }},
          Case{"missed",
               [](auto& schedule) { schedule.ended(schedule.due(270'000).generation, Outcome::missed); }},
          Case{"failed",
               [](auto& schedule) { schedule.ended(schedule.due(270'000).generation, Outcome::failed); }}}) {
        WarmingSchedule schedule;
        schedule.answered(0, 0);
        c.happens(schedule);
        EXPECT_FALSE(schedule.active()) << c.why;
        EXPECT_EQ(schedule.why_stopped(), c.why);
    }
    WarmingSchedule schedule;
    schedule.answered(0, 0);
    const uint64_t old = schedule.due(270'000).generation;
    schedule.rest();
    EXPECT_FALSE(schedule.counts(old, 270'001));
    schedule.answered(280'000, 280'000);
    // The old warming still blocks a new one until it has ended. Its failure isn't held against
    // the new request, whose own time is 280'000 + 270'000.
    EXPECT_EQ(schedule.ended(old, Outcome::failed), (Next{Kind::wait, 550'000})) << "of an older request";
    EXPECT_TRUE(schedule.active());
}

// The limit at the top level is replaced where it stands, or added at the end where there is none.
// One of the same name inside a tool stays as it is.
TEST(WarmBody, AsksForOneToken) {
    struct Case {
        std::string body;
        bool limited;
        std::string asked;
    };
    for (const Case& c :
         {Case{"{}", false, R"({"maxOutputTokens":1})"},
          Case{R"({"a":2})", false, R"({"a":2,"maxOutputTokens":1})"},
          Case{R"({"tools":[{"maxOutputTokens":7}],"maxOutputTokens":4096,"reasoning":"high"})", true,
               R"({"tools":[{"maxOutputTokens":7}],"maxOutputTokens":1,"reasoning":"high"})"}}) {
        std::string body = c.body;
        providers::ask_for_one_token(body, c.limited);
        EXPECT_EQ(body, c.asked);
    }
}

// Notes what it is asked, and lets the test wait for that.
class Remembering : public test::ScriptedProvider {
public:
    Remembering() : ScriptedProvider({}) {}
    providers::ModelResult send_chat(const providers::ModelRequest& request,
                                     const providers::ResolvedCredential&,
                                     const std::function<void(const providers::StreamEvent&)>&,
                                     const Cancel&) override {
        std::lock_guard lock(mutex);
        bodies.push_back(request.body);
        changed.notify_all();
        return providers::ModelReply{.usage = {.input = 3, .cache_read = 900}};
    }
    bool wait_for(size_t count) {
        std::unique_lock lock(mutex);
        // It asks for at least that many, so requests that came before the wait count as well.
        return changed.wait_for(lock, std::chrono::seconds(2), [&] { return bodies.size() >= count; });
    }
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::string> bodies;
};

TEST(CacheWarmer, AsksAgainUntilARealRequestComes) {
    // In a schedule of 500 ms a warming is due 450 ms after the request and too late after 475 ms.
    // A thread that wakes up 26 ms late is enough to end the round, hence the new tries.
    test::TempEnvironment lifetime("ZELK_TEST_CACHE_WARMING_TTL_MS", "500");
    auto provider = std::make_shared<Remembering>();
    CacheWarmer warmer;
    bool again = false;
    for (int tries = 0; tries < 20 && !again; ++tries) {  // it gives up where a busy machine wakes it late
        {
            std::lock_guard lock(provider->mutex);
            provider->bodies.clear();
        }
        CacheWarmer::Answered answered{
            .provider = provider, .settings = test::with_settings(), .asked_at_ms = CacheWarmer::now_ms()};
        answered.request.body = "the prompt";
        warmer.keep(std::move(answered));
        again = provider->wait_for(2);
    }
    ASSERT_TRUE(again);
    warmer.rest();
    // A request may still be on its way in another thread, so the bodies are read with the lock.
    std::lock_guard lock(provider->mutex);
    EXPECT_EQ(provider->bodies[1], "the prompt");
    EXPECT_GE(warmer.take_usage().cache_read.value_or(0), 900u);
}

}  // namespace
}  // namespace zelk::agent

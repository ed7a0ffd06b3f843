/*
 * Checks schedules, the stored tides, the answers given to a running agent and the waiting after
 * refusals, each through its public functions. The stored tides are driven as a real caller would:
 * create or start one, take what is due, finish it, then read the list again and compare its last
 * status. Time is an argument all along, so hours and days pass without waiting. What ends a run
 * without a word is the end of its TideRun, so the scope in which a test holds one decides what
 * the next look reports.
 */
#include "background/tides/tides.h"

#include <gtest/gtest.h>

#include "background/tides/run.h"
#include "background/tides/schedule.h"
#include "tests/temp_folder.h"

namespace zelk::background {
namespace {

// In milliseconds, as all times here are.
constexpr int64_t kMinute = 60'000, kHour = 3'600'000, kDay = 86'400'000;

TEST(TideSchedule, IsReadAndKeptInItsShortestForm) {
    struct Case {
        std::string_view text, kept;
    };
    // An empty `kept` means that the text must be refused. The largest unit that divides evenly is
    // kept: 120m is 2h and 24h is 1d, but 90m stays, as it is no whole number of hours. 30s passes
    // and 29s doesn't.
    for (const Case& c : {Case{"30s", "30s"}, Case{"120m", "2h"}, Case{"90m", "90m"}, Case{"24h", "1d"},
                          Case{" 8:05 ", "daily 08:05"}, Case{"daily8:05", "daily 08:05"},
                          Case{"weekdays 09:00", "weekdays 09:00"}, Case{"29s", ""}, Case{"31d", ""},
                          Case{"1.5h", ""}, Case{"24:00", ""}, Case{"7:5", ""}, Case{"007:00", ""},
                          Case{"Daily 8:05", ""}, Case{"daily", ""}, Case{"1:2:3", ""}, Case{"", ""}}) {
        const auto schedule = parse_tide_schedule(c.text);
        EXPECT_EQ(schedule ? tide_schedule_text(*schedule) : "", c.kept) << c.text;
    }
}

TEST(TideSchedule, KeepsItsTimeOnTheWallWhenClocksChange) {
    // A rule in POSIX form, where the sign is turned round: CET-1 is one hour ahead of UTC. Summer
    // time runs from the last Sunday of March to the last Sunday of October, so the test doesn't
    // depend on the zone of the machine.
    test::TempEnvironment zone("TZ", "CET-1CEST,M3.5.0,M10.5.0/3");
    auto next = [](std::string_view text, int64_t now) {
        return next_tide_run(*parse_tide_schedule(text), now);
    };
    constexpr int64_t kSaturday = 1'774'695'600'000;  // 2026-03-28 12:00 in winter time, 11:00 UTC
    // From 12:00 to 08:00 are 20 hours on the wall, but 02:00 to 03:00 is skipped, which leaves
    // 19.
    EXPECT_EQ(next("08:00", kSaturday), kSaturday + 19 * kHour) << "the night is an hour shorter";
    EXPECT_EQ(next("12:00", kSaturday), kSaturday + 23 * kHour) << "not at the very moment";
    EXPECT_EQ(next("12:01", kSaturday), kSaturday + kMinute);
    // Sunday is passed over too: 19 hours to Sunday 08:00 and a full day more make Monday 08:00.
    EXPECT_EQ(next("weekdays 08:00", kSaturday), kSaturday + 19 * kHour + kDay);
    EXPECT_EQ(next("02:30", kSaturday), kSaturday + 14 * kHour + 30 * kMinute) << "at 3:30, as there is none";
    constexpr int64_t kHalfPastTwo = 1'792'888'200'000;  // 2026-10-25 02:30 in summer time
    EXPECT_EQ(next("02:30", kHalfPastTwo - kHour), kHalfPastTwo);
    // 02:30 comes twice in this night. Five seconds after the first one the next run is that of
    // the following day, 25 hours after the first because the night is an hour longer.
    EXPECT_EQ(next("02:30", kHalfPastTwo + 5'000), kHalfPastTwo + 25 * kHour) << "not again an hour later";
    EXPECT_EQ(next("2h", kSaturday), kSaturday + 2 * kHour);
    // Two hours more would overflow the integer, so the result stops at INT64_MAX, the same value
    // by which DueTides says that nothing is planned.
    EXPECT_EQ(next("2h", INT64_MAX - 1), INT64_MAX);
}

// Each test gets its own home, so numbering starts at tide-1 every time. `home` has to stand
// before `state`, which takes its path while the members are built in this order.
class Tides : public testing::Test {
protected:
    // Gives the JSON or the error's name as one string, so that success and failure are compared
    // alike.
    std::string answer(TidesRequest request, int64_t now = kNow) {
        auto done = run_tides_operation(request, now);
        return done ? *done : std::string(done.error().name);
    }
    static constexpr int64_t kNow = 1'800'000'000'000;
    test::TempFolder home;
    test::TempEnvironment state{"ZELK_HOME", home.path().c_str()};
};

TEST_F(Tides, AreKeptFoundDueOnceAndGoOnFromNow) {
    // Both prompt and schedule are unusable here, and the prompt is what gets named: it is looked
    // at first.
    EXPECT_EQ(answer({.op = "create", .prompt = "  "}), "MissingPrompt");
    EXPECT_EQ(answer({.op = "create", .prompt = "x"}), "InvalidSchedule");
    EXPECT_EQ(answer({.op = "create", .prompt = "x", .folder = std::string(513, 'a'), .schedule = "2h"}),
              "FolderTooLong");
    const std::string made = answer({.op = "create",
                                     .prompt = " check the build ",
                                     .folder = "/src",
                                     .access = "EDIT",
                                     .schedule = "120m"});
    // The name comes from the trimmed prompt as none was given, and the next run is kNow plus
    // 7,200,000 ms.
    EXPECT_TRUE(made.starts_with(
        R"({"tide":{"id":"tide-1","name":"check the build","prompt":"check the build","workspace":"/src",)"
        R"("model":null,"access":"edit","schedule":"2h","paused":false,"nextRunMs":1800007200000,)"))
        << made;
    EXPECT_TRUE(take_due_tides(kNow + kHour)->runs.empty());
    // Runs at 2, 4, 6, 8 and 10 hours were missed, yet one is handed out. The next is counted from
    // now, 11 + 2 = 13, and not from the old rhythm, which would give 12.
    auto due = take_due_tides(kNow + 11 * kHour);
    ASSERT_EQ(due->runs.size(), 1u) << "once, however often it was missed";
    EXPECT_EQ(due->next_ms, kNow + 13 * kHour);
    EXPECT_TRUE(take_due_tides(kNow + 11 * kHour)->runs.empty());
    EXPECT_EQ(list_tides()->at(0).last_status, "running");
    // The second run's TideRun is a temporary that ends with this line, while `due` still holds
    // the first one.
    const Tide earlier = due->runs[0].tide, last = start_tide("tide-1", kNow + 12 * kHour)->tide;
    ASSERT_TRUE(finish_tide(earlier, "session-6", false));
    EXPECT_EQ(list_tides()->at(0).last_status, "running") << "the other run goes on";
    ASSERT_TRUE(finish_tide(last, "session-7", true));
    // A late word from the earlier run changes nothing either once the later one has ended:
    // session and status stay those of the later.
    ASSERT_TRUE(finish_tide(earlier, "session-6", false));
    EXPECT_EQ(list_tides()->at(0).last_session, "session-7");
    EXPECT_EQ(list_tides()->at(0).last_status, "ok");

    EXPECT_EQ(answer({.op = "remove", .id = "tide-1"}), R"({"removed":true})");
    EXPECT_TRUE(answer({.op = "create", .prompt = "next", .schedule = "1d"}).contains(R"("id":"tide-2")"))
        << "numbers don't come back";
    // A missing id is told before an unknown operation, so the same word gives another error once
    // an id is there.
    EXPECT_EQ(answer({.op = "nonsense"}), "MissingId");
    EXPECT_EQ(answer({.op = "nonsense", .id = "tide-2"}), "UnknownOp");
    EXPECT_EQ(answer({.op = "pause", .id = "tide-1"}), "UnknownTide");
}

TEST_F(Tides, ShowAsFailedOnceTheirRunWasKilledAndAreReplannedWhenTheClockWasWrong) {
    (void)answer({.op = "create", .prompt = "a", .schedule = "1h"}, kNow + 365 * kDay);
    {
        // Inside this block the run is held and shows as running, even after a look for due tides.
        // Leaving the block drops it without finish_tide, which is what a killed process looks
        // like.
        auto run = start_tide("tide-1", kNow);
        ASSERT_TRUE(run);
        (void)take_due_tides(kNow);
        EXPECT_EQ(list_tides()->at(0).last_status, "running");
    }
    EXPECT_EQ(list_tides()->at(0).last_status, "failed") << "nobody has to look for due ones first";
    // The tide was made with a clock a year ahead, so its run was planned for 365 days and an hour
    // from now. It is brought back to one interval from now instead of sleeping for a year.
    EXPECT_EQ(take_due_tides(kNow)->next_ms, kNow + kHour);
    EXPECT_EQ(list_tides()->at(0).last_status, "failed");
    // The temporary run lives until the call returns, then goes without finish_tide. The note of
    // its success alone keeps it from being counted as killed.
    keep_success(*start_tide("tide-1", kNow));  // all that a full disk lets it write
    EXPECT_TRUE(take_due_tides(kNow)->killed.empty());
    EXPECT_EQ(list_tides()->at(0).last_status, "ok");
    (void)start_tide("tide-1", kNow);
    EXPECT_EQ(take_due_tides(kNow)->killed.size(), 1u);
    (void)answer({.op = "start", .id = "tide-1"});
    // A run begun by "start" has no process that holds it, so the absence of one must not be read
    // as a failure.
    EXPECT_TRUE(take_due_tides(kNow)->killed.empty());
    EXPECT_EQ(list_tides()->at(0).last_status, "running") << "a script will say how it ended";
}

TEST_F(Tides, AreNeverWrittenOverWhenTheirFileCantBeRead) {
    (void)answer({.op = "create", .prompt = "a", .schedule = "1h"});
    home.write("monitors/tides.json", "{\"monitors\":[");
    EXPECT_EQ(answer({.op = "create", .prompt = "b", .schedule = "1h"}), "SaveFailed");
    EXPECT_EQ(answer({.op = "list"}), "SaveFailed");
    EXPECT_EQ(home.read("monitors/tides.json"), "{\"monitors\":[");

    home.write("monitors/tides.json",
               R"({"monitors":[{"id":"tide-1","every":"99x","prompt":"a","next_run_ms":1}]})");
    // The planned time of 1 ms is long past. With a schedule that can't be read it must not become
    // the next look, as that moment would always be over.
    EXPECT_EQ(take_due_tides(kNow)->next_ms, INT64_MAX) << "or the scheduler never rests";
    EXPECT_TRUE(answer({.op = "create", .prompt = "b", .schedule = "1h"}).contains(R"("id":"tide-2")"));
}

TEST(TideRun, AnswersForItsAccessAndNeverForThePerson) {
    // Offers the same three options for each call and returns the id of the chosen one, or the
    // outcome's own word if none was chosen. "always" is offered first, so "yes" also shows that
    // nothing is allowed beyond the one call.
    auto answered = [](std::string_view access, std::string_view call) {
        const auto params = json::Document::parse(
            R"({"toolCall":)" + std::string(call) +
            R"(,"options":[{"optionId":"always","kind":"allow_always"},{"optionId":"yes","kind":"allow_once"},)"
            R"({"optionId":"no","kind":"reject_once"}]})");
        const auto answer = json::Document::parse(answer_for_tide(access, params->root()));
        const json::Value outcome = (*answer)["outcome"];
        return std::string(outcome[outcome["optionId"] ? "optionId" : "outcome"].text());
    };
    EXPECT_EQ(answered("read", R"({"kind":"search"})"), "yes");
    EXPECT_EQ(answered("read", R"({"kind":"edit"})"), "no");
    EXPECT_EQ(answered("edit", R"({"kind":"edit"})"), "yes");
    EXPECT_EQ(answered("edit", R"({"kind":"execute"})"), "no");
    EXPECT_EQ(answered("full", "{}"), "yes");
    // An access that isn't known grants nothing, although the same empty call passes with "full".
    EXPECT_EQ(answered("root", "{}"), "no");
    // A question to the person is cancelled even with full access, as no option would be their
    // answer.
    EXPECT_EQ(answered("full", R"({"kind":"other","_meta":{"zelk":{"question":true}}})"), "cancelled");
}

TEST(TideBackoff, WaitsLongerAfterEachRefusal) {
    TideBackoff backoff;
    const Result<void> refused = fail("EngineRefused", "HTTP 429"), broken = fail("X", "gone");
    // Two refusals hold nothing back. The third holds for at least 5 minutes and the fourth for at
    // least 10, each counted from the time given to note(), here 0.
    for (int i = 0; i < 2; ++i) backoff.note("a", refused, 0);
    EXPECT_FALSE(backoff.holds("a", 1));
    backoff.note("a", refused, 0);
    EXPECT_TRUE(backoff.holds("a", 5 * kMinute - 1));
    backoff.note("a", refused, 0);
    EXPECT_TRUE(backoff.holds("a", 10 * kMinute - 1));
    for (int i = 0; i < 9; ++i) backoff.note("a", refused, 0);
    // After 13 refusals in all the hold is still over at 60 minutes, so the growth has a limit.
    EXPECT_FALSE(backoff.holds("a", 60 * kMinute));
    // Another kind of error breaks the row: the refusal after it counts as a first one and holds
    // nothing.
    backoff.note("a", broken, 0);
    backoff.note("a", refused, kDay);
    EXPECT_FALSE(backoff.holds("a", kDay));
    backoff.note("a", {}, 0);
}

}  // namespace
}  // namespace zelk::background

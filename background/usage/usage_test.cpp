/*
 * Checks the usage sums end to end: logs are written into a temporary folder, collected, and
 * compared with figures worked out by hand. One test covers which calls count and where they go,
 * one covers when a log is read again, and one the texts and the price table. The fixture gives
 * each test its own folder and store, and a place for the kept sums in a folder that doesn't exist
 * yet.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "background/usage/usage_stats.h"
#include "engine/sessions/store/index_line.h"
#include "engine/sessions/store/store.h"
#include "tests/session_log.h"
#include "tests/temp_folder.h"

namespace zelk::background {
namespace {

using namespace sessions;

// Five milliseconds into day 400, so kNow - 1 is still the same day.
constexpr int64_t kDay = 86'400'000, kNow = 400 * kDay + 5;

// Logs begin with their session.
std::string log_of(SessionCreated created, std::vector<Record> records) {
    // No folder has this name, so the results show that the id comes from the folder.
    created.id = "any", created.workspace = "/project";
    records.insert(records.begin(), std::move(created));
    // The time given here lies a day before kNow; the fork below counts from it.
    return test::log_of(records, kNow - kDay);
}
Record total(uint64_t cached) { return test::total_of({.cache_read = cached}); }
ModelCallRecord call(int64_t at, uint64_t input) {
    return {.at_ms = at,
            .provider = "openrouter",
            .model = "claude-sonnet-4",
            .input_tokens = input,
            .output_tokens = 10};
}
Record item(const ModelCallRecord& made) { return test::item_of("model_call", made); }

class UsageStatsOfLogs : public testing::Test {
protected:
    UsageStats collect() { return collect_usage_stats(store_, home_ / "cache/sums", kNow, Cancel::never()); }
    test::TempFolder home_;
    SessionStore store_{home_.path()};
};

TEST_F(UsageStatsOfLogs, CountsEachCallOnceAndWhatTheCacheSaved) {
    // Of these three only `free` counts, and it lies outside the week by a day. The other two
    // would bring in 5 and 7 tokens.
    ModelCallRecord compaction = call(kNow, 5), failed = call(kNow, 7), free = call(kNow - 8 * kDay, 100);
    compaction.for_compaction = true;
    failed.outcome = ModelCallRecord::Outcome::failed;
    free.served_model = "openrouter/tiny:free";
    home_.write("sessions/v2/a/log.jsonl",
                log_of({}, {total(400'000), item(call(kNow - kDay, 1'000'000)),
                            Item{"tool_result", '"' + std::string(3 << 20, 'x') + '"', {}, 1}, total(600'000),
                            item(compaction), item(failed), item(free)}) +
                    test::log_of({item(call(kNow, 9))}).substr(0, 100));  // being written
    home_.write("sessions/v2/b/log.jsonl",
                log_of({.role = SessionRole::child, .parent = "a"}, {item(call(kNow, 50))}));
    // The first call is older than the fork and belongs to "a"; only the 20 tokens of the second
    // one count.
    home_.write("sessions/v2/c/log.jsonl",
                log_of({.forked_from = ForkOrigin{"a", 9}},
                       {item(call(kNow - 2 * kDay, 70)), item(call(kNow - 1, 20))}));
    home_.write("sessions/v2/d/log.jsonl", log_of({}, {}) + "no record\n");
    std::string index;
    // Two lines for one session: the later title is the one expected.
    for (std::string_view title : {R"("First")", R"("Bake a cake")"})
        ASSERT_TRUE(write_index_line(
            index, {"a", IndexEntry{.id = "a", .workspace = "/project", .title_json = std::string(title)}}));
    home_.write("sessions/v2/index.jsonl", index);
    const UsageStats stats = collect();
    // "b" has a parent and isn't counted, while "d" is, though it made no calls.
    EXPECT_EQ(stats.session_count, 3u);
    ASSERT_EQ(stats.models.size(), 2u);
    EXPECT_EQ(stats.models[0].model, "claude-sonnet-4");
    // 1,000,000 from "a", 50 from its subagent and 20 from the fork.
    EXPECT_EQ(stats.models[0].sums.input, 1'000'070u);
    EXPECT_EQ(stats.models[1].model, "tiny:free");
    EXPECT_EQ(stats.total.calls, 4u);
    EXPECT_EQ(stats.week.input, 1'000'070u);
    EXPECT_NEAR(stats.week.cost, 1.92, 0.001);  // 400,000 tokens at a tenth of their price
    ASSERT_EQ(stats.tasks.size(), 2u);
    // "a" comes first only through its subagent's call at kNow, as the fork's last one was a
    // millisecond earlier.
    EXPECT_EQ(stats.tasks[0].title, "Bake a cake");
    EXPECT_EQ(stats.tasks[0].sums.calls, 3u) << "with its subagent's";
    EXPECT_EQ(stats.daily_tokens[kUsageDays - 1], 60u + 30u);
    // Eight days back: 100 tokens in and 10 out.
    EXPECT_EQ(stats.daily_tokens[kUsageDays - 9], 110u);
}

TEST_F(UsageStatsOfLogs, ReadsALogAgainOnlyWhenItChanged) {
    const std::string log = home_.write("sessions/v2/a/log.jsonl", log_of({}, {item(call(kNow, 100))}));
    EXPECT_EQ(collect().total.input, 100u);
    struct stat before{};
    ASSERT_EQ(::stat(log.c_str(), &before), 0);
    // 200 has as many digits as 100, so the size stays the same. With the old time put back below,
    // the log looks unchanged and the kept 100 is the answer.
    home_.write("sessions/v2/a/log.jsonl", log_of({}, {item(call(kNow, 200))}));
    const timespec times[] = {before.st_atim, before.st_mtim};
    ASSERT_EQ(::utimensat(AT_FDCWD, log.c_str(), times, 0), 0);
    EXPECT_EQ(collect().total.input, 100u);
    std::string sums = home_.read("cache/sums");
    // One flipped bit breaks the checksum, and the log is read after all.
    sums[sums.size() / 2] ^= 1;
    home_.write("cache/sums", sums);
    EXPECT_EQ(collect().total.input, 200u) << "damaged sums are as good as none";
}

TEST(UsageText, IsShort) {
    for (const auto& [count, text] : {std::pair(999ull, "999"),
                                      {1049, "1K"},
                                      {1500, "1.5K"},
                                      {999'999, "1000K"},
                                      {1'000'000, "1M"},
                                      {2'500'000, "2.5M"}})
        EXPECT_EQ(format_count(count), text);
    // 0.0051 would round to a cent, but anything below one is shown as less than that.
    for (const auto& [cost, text] :
         {std::pair(0.0000005, "$0"), {0.004, "<$0.01"}, {0.0051, "<$0.01"}, {1.5, "$1.50"}})
        EXPECT_EQ(format_cost(cost), text);
    struct Case {
        std::string_view provider, model;
        double cost;  // of a million tokens each way
    };
    // A million tokens each way makes the cost the sum of both prices: 0.25 and 1 for "o3-mini",
    // 2.5 and 10 for "o3". "omni-x" matches no name and gets the default of 0.5 and 1.5.
    for (const Case& c : {Case{"Ollama-Cloud", "opus", 0}, Case{"x", "o3-mini", 1.25}, Case{"x", "o3", 12.5},
                          Case{"x", "omni-x", 2}, Case{"x", "deepseek-reasoner", 2.74}})
        EXPECT_NEAR(estimated_cost(c.provider, c.model, 1'000'000, 0, 1'000'000), c.cost, 1e-9) << c.model;
}

}  // namespace
}  // namespace zelk::background

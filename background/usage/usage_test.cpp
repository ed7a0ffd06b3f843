#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "background/usage/usage_stats.h"
#include "tests/temp_folder.h"

namespace zelk::background {
namespace {

constexpr int64_t kDay = 86'400'000, kNow = 400 * kDay + 5;

std::string created(std::string_view more = "") {
    return fmt::format(R"({{"v":1,"seq":1,"ts":{},"kind":"session_created"{}}})"
                       "\n",
                       kNow - kDay, more);
}
std::string total(uint64_t cached) {
    return fmt::format(
        R"({{"v":1,"seq":2,"ts":1,"kind":"set","key":"usage","value":{{"cache_read_tokens":{}}}}})"
        "\n",
        cached);
}
std::string call(int64_t at, uint64_t input, std::string_view more = R"("model":"claude-sonnet-4")") {
    return fmt::format(
        R"({{"v":1,"seq":3,"ts":1,"kind":"item","turn":1,"type":"model_call","data":{{"at_ms":{},)"
        R"("provider":"openrouter","input_tokens":{},"output_tokens":10,{}}}}})"
        "\n",
        at, input, more);
}

class UsageStatsOfLogs : public testing::Test {
protected:
    UsageStats collect() {
        return collect_usage_stats(home_.path() + "/sessions", home_ / "cache/sums", kNow, Cancel::never());
    }
    test::TempFolder home_;
};

TEST_F(UsageStatsOfLogs, CountsEachCallOnceAndWhatTheCacheSaved) {
    const std::string failed = R"("model":"m","outcome":"failed")", compaction = R"("purpose":"compaction")";
    home_.write("sessions/a/log.jsonl",
                created() + total(400'000) + call(kNow - kDay, 1'000'000) +
                    "{\"kind\":\"item\",\"type\":\"tool_result\",\"data\":\"" + std::string(3 << 20, 'x') +
                    "\"}\n" + total(600'000) + call(kNow, 5, compaction) + call(kNow, 7, failed) +
                    call(kNow - 8 * kDay, 100, R"("served_model":"openrouter/tiny:free","model":"m")") +
                    call(kNow, 9).substr(0, 100));  // being written
    home_.write("sessions/b/log.jsonl", created(R"(,"role":"child","parent":"a")") + call(kNow, 50));
    home_.write("sessions/c/log.jsonl", created(R"(,"forked_from":{"session":"a"})") +
                                            call(kNow - 2 * kDay, 70) + call(kNow - 1, 20));
    home_.write("sessions/d/log.jsonl", created() + "no record\n");
    home_.write("sessions/index.jsonl", R"({"op":"put","id":"a","title":"First"})"
                                        "\n"
                                        R"({"op":"put","id":"a","title":"Bake a cake"})"
                                        "\n");
    const UsageStats stats = collect();
    EXPECT_EQ(stats.session_count, 3u);
    ASSERT_EQ(stats.models.size(), 2u);
    EXPECT_EQ(stats.models[0].model, "claude-sonnet-4");
    EXPECT_EQ(stats.models[0].sums.input, 1'000'070u);
    EXPECT_EQ(stats.models[1].model, "tiny:free");
    EXPECT_EQ(stats.total.calls, 4u);
    EXPECT_EQ(stats.week.input, 1'000'070u);
    EXPECT_NEAR(stats.week.cost, 1.92, 0.001);  // 400,000 tokens at a tenth of their price
    ASSERT_EQ(stats.tasks.size(), 2u);
    EXPECT_EQ(stats.tasks[0].title, "Bake a cake");
    EXPECT_EQ(stats.tasks[0].sums.calls, 3u) << "with its subagent's";
    EXPECT_EQ(stats.daily_tokens[kUsageDays - 1], 60u + 30u);
    EXPECT_EQ(stats.daily_tokens[kUsageDays - 9], 110u);
}

TEST_F(UsageStatsOfLogs, ReadsALogAgainOnlyWhenItChanged) {
    const std::string log = home_.write("sessions/a/log.jsonl", created() + call(kNow, 100));
    EXPECT_EQ(collect().total.input, 100u);
    struct stat before{};
    ASSERT_EQ(::stat(log.c_str(), &before), 0);
    home_.write("sessions/a/log.jsonl", created() + call(kNow, 200));
    const timespec times[] = {before.st_atim, before.st_mtim};
    ASSERT_EQ(::utimensat(AT_FDCWD, log.c_str(), times, 0), 0);
    EXPECT_EQ(collect().total.input, 100u);
    std::string sums = home_.read("cache/sums");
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
    for (const auto& [cost, text] :
         {std::pair(0.0000005, "$0"), {0.004, "<$0.01"}, {0.0051, "<$0.01"}, {1.5, "$1.50"}})
        EXPECT_EQ(format_cost(cost), text);
    struct Case {
        std::string_view provider, model;
        double cost;  // of a million tokens each way
    };
    for (const Case& c : {Case{"Ollama-Cloud", "opus", 0}, Case{"x", "o3-mini", 1.25}, Case{"x", "o3", 12.5},
                          Case{"x", "omni-x", 2}, Case{"x", "deepseek-reasoner", 2.74}})
        EXPECT_NEAR(estimated_cost(c.provider, c.model, 1'000'000, 0, 1'000'000), c.cost, 1e-9) << c.model;
}

}  // namespace
}  // namespace zelk::background

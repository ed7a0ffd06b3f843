/*
 * Checks the figures that /usage shows, with snapshots built by hand. Three tests fill a
 * UsageSnapshot and have the tables helper draw it for the month in a built-in theme; the helper
 * also checks that the lines keep within the width and the rows asked for. These tests then look
 * for parts of the drawn text, so padding and column order are pinned only where a part spans
 * them. The fourth compares the freshness and advice strings directly. Times are fixed numbers,
 * with now_ms as the clock.
 */
#include "engine/tui/accounts/usage_tables.h"

#include <gtest/gtest.h>

#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

using providers::UsagePeriod;
using providers::UsageSnapshot;

std::string text_of(const std::vector<Line>& lines) {
    std::string text;
    for (const Line& line : lines) {
        for (const Span& span : line) text += span.text;
        text += '\n';
    }
    return text;
}

std::string tables(const UsageSnapshot& usage, int columns, int rows = 40) {
    const auto lines = usage_tables(usage, UsagePeriod::month, columns, rows, built_in_theme(true));
    // Expectations don't stop a test, so the text still reaches the caller's own checks after a
    // line that is too wide.
    for (const Line& line : lines) EXPECT_LE(line_width(line), columns) << text_of({line});
    EXPECT_LE(lines.size(), static_cast<size_t>(rows));
    return text_of(lines);
}

TEST(UsageTables, KeepWhatMattersWhereThereIsLittleRoom) {
    UsageSnapshot usage;
    usage.now_ms = 1'000'000'000'000;
    for (providers::PeriodUsage& period : usage.periods) {
        period.fetched_at_ms = usage.now_ms;
        period.totals = {.requests = 1234, .input = 45'678, .output = 900, .spend = 12.5, .timed = 2};
        period.budget = {.limit = 100, .spent = 25, .period = providers::Budget::Period::monthly};
    }
    // Fetched but without requests reads as no usage; a period that was never fetched reads as
    // unavailable instead, as the next test shows.
    usage.periods[0].totals = {};
    const std::string wide = tables(usage, 80);
    // 45,678 input and 900 output make 46,578, shown as 47K; 25 spent of a limit of 100 leaves 75
    // and gives 25%.
    for (const char* part :
         {"  month        $12.50      1.2K     47K\n", "  today     no usage today (UTC)\n", "cache write",
          "p90 tok/s", "monthly       $100.00     $25.00      $75.00   25%"})
        EXPECT_TRUE(wide.contains(part)) << part << "\n" << wide;
    const std::string narrow = tables(usage, 49);
    EXPECT_TRUE(narrow.contains("cache rd") && !narrow.contains("p90 tok/s")) << narrow;
    const std::string low = tables(usage, 80, 9);
    EXPECT_TRUE(low.contains("period") && low.contains("budget") && !low.contains("cache write")) << low;
    // Only the limits within the helper are checked here, down to a single column.
    for (int columns : {1, 10, 30}) (void)tables(usage, columns);
}

TEST(UsageTables, ShowOneModelAlone) {
    UsageSnapshot usage{.now_ms = 1'000'000'000'000};
    providers::PeriodUsage& month = usage.periods[2];
    month.fetched_at_ms = usage.periods[0].fetched_at_ms = usage.now_ms;
    month.models = {{.model = "kestrel-3", .totals = {.requests = 4, .spend = 1.5}},
                    {.model = "heron-2", .totals = {.requests = 30, .spend = 20}}};
    month.totals = {.requests = 34, .spend = 21.5};
    const std::string one = tables(usage_of_model(usage, "kestrel-3"), 80);
    // The other model's 20 and the total of 21.5 would both begin with "$2".
    EXPECT_TRUE(one.contains("$1.50") && !one.contains("$2")) << one;
    EXPECT_TRUE(one.contains("7d usage unavailable") && one.contains("no usage today (UTC)")) << one;
    EXPECT_TRUE(tables(usage_of_model(usage, "gone"), 80).contains("no usage this month"));
}

TEST(UsageTables, DropTheColumnsThatMatterLeast) {
    UsageSnapshot usage{.source = UsageSnapshot::Source::chatgpt, .now_ms = 1'000'000'000'000};
    usage.chatgpt.emplace();
    usage.chatgpt->activity = providers::ChatGptUsage::Activity{};
    usage.chatgpt->limits = {{"all\x1b[2J", {{.seconds = 604'800, .used_percent = 12}}, {}}};
    const std::string narrow = tables(usage, 42);
    EXPECT_TRUE(narrow.contains("  record         peak day   streak\n")) << narrow;
    EXPECT_FALSE(narrow.contains("longest chat")) << narrow;
    // An escape character in a name must come out as visible text, or it would reach the terminal
    // as a command; 604,800 seconds are 7 days.
    EXPECT_TRUE(narrow.contains("all\\x1b[2J      7d    12%")) << narrow;
    EXPECT_TRUE(tables(usage, 80).contains("best streak"));
}

TEST(UsageTables, TellHowOldTheFiguresAre) {
    UsageSnapshot usage;
    usage.now_ms = 1'000'000'000'000;
    usage.status = UsageSnapshot::Status::failed;
    EXPECT_EQ(usage_freshness(usage), "couldn't reach Sorvane");
    usage.periods[0].fetched_at_ms = usage.now_ms - 180'000;
    EXPECT_EQ(usage_freshness(usage), "couldn't reach Sorvane, last updated 3m ago");
    EXPECT_EQ(usage_advice(usage), "(press ctrl+r to retry)");
    usage.status = UsageSnapshot::Status::ready;
    EXPECT_EQ(usage_freshness(usage), "updated 3m ago");
    // One millisecond short of a minute.
    usage.periods[0].fetched_at_ms = usage.now_ms - 59'999;
    EXPECT_EQ(usage_freshness(usage), "just now");
}

}  // namespace
}  // namespace zelk::tui

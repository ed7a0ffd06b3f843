/*
 * Turns a usage snapshot into terminal rows, list items and short status texts. usage_tables has
 * Tables build blocks of rows for the snapshot's source, then drops the least important blocks
 * until the rest fits the height. Width is handled lower down, where table_row leaves out columns
 * that don't fit. The status texts and the list are made from the same snapshot without going
 * through Tables, and usage_of_model makes a narrowed copy that can be drawn like a full one.
 * Nothing is kept between calls.
 */
#include "engine/tui/accounts/usage_tables.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/sync/date.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/providers/account/documents.h"
#include "engine/providers/account/usage_shares.h"
#include "engine/providers/account/usage_words.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

using providers::Budget;
using providers::budget_word;
using providers::cents_text;
using providers::ChatGptUsage;
using providers::dollars_text;
using providers::failure_text;
using providers::GrokUsage;
using providers::hours_and_minutes;
using providers::kUsagePeriods;
using providers::ModelUsage;
using providers::period_word;
using providers::PlanLimit;
using providers::reset_text;
using providers::share_text;
using providers::ShareBy;
using providers::short_tokens;
using providers::source_name;
using providers::tokens_in;
using providers::usage_shares;
using providers::UsagePeriod;
using providers::UsageShare;
using providers::UsageSnapshot;
using providers::UsageTotals;
using UsageSource = UsageSnapshot::Source;
using UsageStatus = UsageSnapshot::Status;
using CellTexts = std::vector<std::string>;
using TableColumns = std::vector<TableColumn>;

// Counts against the width of a row, which is why the width tests below either subtract it or
// include it in their threshold.
constexpr int kIndent = 2;

// Rows that belong together, and how much they matter.
struct Block {
    std::vector<Line> rows;
    // The block with the largest number is dropped first when height runs out; 0 stays longest.
    int priority{};
};

// A count that wasn't reported gives a dash, which keeps it apart from a reported zero.
std::string dash(const std::optional<uint64_t>& count) {
    return count ? providers::short_tokens(*count) : std::string("-");
}

// A whole or limit of zero gives a dash instead of a division by zero. The result isn't capped: 30
// of 120 gives 25%, and 150 of 100 gives 150%.
std::string ratio(double part, double all) {
    return all > 0 ? fmt::format("{:.0f}%", part / all * 100) : std::string("-");
}

// Holds references to the snapshot and the theme, so it must not outlive them. The order in which
// blocks are begun is their order on screen, whatever their priorities are.
class Tables {
public:
    Tables(const UsageSnapshot& usage, UsagePeriod period, int columns, const Theme& theme)
        : usage_(usage), period_(period), columns_(columns), theme_(theme) {}

    // Meant for a single call, since the blocks are moved out at the end. A plan source whose
    // details are absent falls back to nothing.
    std::vector<Block> blocks() {
        switch (usage_.source) {
            case UsageSource::sorvane: sorvane(); break;
            case UsageSource::chatgpt: usage_.chatgpt ? chatgpt(*usage_.chatgpt) : nothing(); break;
            case UsageSource::grok: usage_.grok ? grok(*usage_.grok) : nothing(); break;
        }
        return std::move(blocks_);
    }

private:
    // Has to come before row or text, because both append to the last block and there is none at
    // the start.
    void begin(int priority) { blocks_.push_back({{}, priority}); }
    // Called without values, it draws the header row of the table.
    void row(const TableColumns& columns, const CellTexts& values = {}) {
        blocks_.back().rows.push_back(table_row(columns, values, columns_, theme_));
    }
    void text(std::string_view said, const Style& style) {
        blocks_.back().rows.push_back(
            fit_line({{std::string(kIndent, ' '), {}, {}}, {std::string(said), style, {}}}, columns_));
    }
    // Adds a line only while a fetch is under way. In the other states the block list stays empty
    // and the panel's header tells what happened.
    void nothing() {
        if (usage_.status != UsageStatus::fetching) return;
        begin(0);
        text(fmt::format("fetching usage from {}", source_name(usage_.source)), theme_.dim);
    }

    // Today's fetch time decides whether there are tables at all. The priorities then make
    // performance go first when rows run short, followed by tokens and budget, while spend stays
    // longest.
    void sorvane() {
        if (!usage_.period(UsagePeriod::today).fetched_at_ms) return nothing();
        budget();
        spend();
        tokens();
        performance();
    }

    void budget() {
        const auto& budget = usage_.period(period_).budget;
        if (!budget) return;
        // The wide columns add up to 64, and the indent of 2 makes 66. Below that the size and the
        // reset time are left out by choosing another set, so the names, amounts and use% remain.
        const bool wide = columns_ >= 66;
        const TableColumns columns =
            wide ? TableColumns{{"budget", 9, true}, {"size", 12}, {"used", 11},        {"avail", 12},
                                {"use%", 6},         {"", 2},      {"resets", 12, true}}
                 : TableColumns{{"budget", 9, true}, {"used", 11}, {"avail", 12}, {"use%", 6}};
        const std::string used = providers::dollars_text(budget->spent);
        // Overspending shows as nothing left, not as a negative amount: 120 spent of 100 gives an
        // avail of zero beside a use% of 120%.
        const std::string left = providers::dollars_text(std::max(budget->limit - budget->spent, 0.0));
        const std::string name(budget->period == Budget::Period::none ? "total"
                                                                      : budget_word(budget->period));
        begin(1);
        row(columns);
        if (wide)
            row(columns, {name, providers::dollars_text(budget->limit), used, left,
                          ratio(budget->spent, budget->limit), "", resets(budget->resets_at_ms)});
        else
            row(columns, {name, used, left, ratio(budget->spent, budget->limit)});
    }

    // A reset time already past counts as now, so the remaining time isn't negative. With the
    // reset at 5000 and now at 8000 the rest is 0; with now at 2000 it is 3000.
    std::string resets(const std::optional<int64_t>& at_ms) const {
        return at_ms ? reset_text(*at_ms - std::min(usage_.now_ms, *at_ms)) : std::string("-");
    }

    // Separates a period that was fetched and holds no requests from one that is still coming and
    // one that couldn't be had.
    std::string none_text(UsagePeriod period) const {
        constexpr auto kTexts = enum_words<UsagePeriod>({{UsagePeriod::today, "no usage today (UTC)"},
                                                         {UsagePeriod::week, "no usage in the last 7 days"},
                                                         {UsagePeriod::month, "no usage this month"}});
        if (usage_.period(period).fetched_at_ms) return std::string(kTexts[period]);
        const std::string name = period == UsagePeriod::today ? "today's" : std::string(period_word(period));
        return usage_.status == UsageStatus::fetching ? "fetching " + name + " usage…"
                                                      : name + " usage unavailable";
    }

    // Lists every period, used or not, so an empty one gets its reason in place of figures.
    void spend() {
        const TableColumns columns{{"period", 8, true}, {"spent", 11}, {"requests", 10}, {"tokens", 8}};
        begin(0);
        row(columns);
        for (UsagePeriod period : kUsagePeriods) {
            const UsageTotals& all = usage_.period(period).totals;
            if (all.requests > 0)
                row(columns, {std::string(period_word(period)), providers::dollars_text(all.spend),
                              providers::short_count(all.requests), short_tokens(all.tokens())});
            else
                text(fmt::format("{:<8}  {}", period_word(period), none_text(period)), theme_.dim);
        }
    }

    // The wide set is exactly 62 columns: 8 + 9 + 9 + 11 + 12 + 13. The narrow one, with shorter
    // headers, needs 48.
    void tokens() {
        const TableColumns columns =
            columns_ - kIndent >= 62
                ? TableColumns{{"tokens", 8, true}, {"input", 9},       {"output", 9},
                               {"reasoning", 11},   {"cache read", 12}, {"cache write", 13}}
                : TableColumns{{"tokens", 6, true}, {"in", 7},        {"out", 7},
                               {"reason", 8},       {"cache rd", 10}, {"cache wr", 10}};
        for_used_periods(3, columns, [](const UsageTotals& all) {
            return CellTexts{short_tokens(all.input), short_tokens(all.output), short_tokens(all.reasoning),
                             short_tokens(all.cache_read), short_tokens(all.cache_write)};
        });
    }

    // Here the wide set adds up to 48 and the narrow one to 38.
    void performance() {
        const TableColumns columns =
            columns_ - kIndent >= 48
                ? TableColumns{{"perf", 8, true},
                               {"cache hit", 11},
                               {"p90 ttft", 10},
                               {"p90 tok/s", 11},
                               {"errors", 8}}
                : TableColumns{
                      {"perf", 5, true}, {"cache hit", 10}, {"p90 ttft", 9}, {"tok/s", 7}, {"errors", 7}};
        // Input and cache reads are separate counts, so the hit rate divides by their sum: 300
        // read and 100 input give 75%. The two timing fields are totals over the timed requests:
        // 6000 ms over 4 of them is shown as 1.5s. With no timed request both cells are a dash,
        // which also avoids dividing by zero.
        for_used_periods(4, columns, [](const UsageTotals& all) {
            const auto read = static_cast<double>(all.cache_read), timed = static_cast<double>(all.timed);
            return CellTexts{ratio(read, read + static_cast<double>(all.input)),
                             all.timed ? fmt::format("{:.1f}s", all.first_token_ms / timed / 1000) : "-",
                             all.timed ? fmt::format("{:.0f}", all.tokens_per_s / timed) : "-",
                             ratio(static_cast<double>(all.errors), static_cast<double>(all.requests))};
        });
    }

    // The callback gives the figures without the period word, which is put in front here. Unused
    // periods are skipped, unlike in spend.
    void for_used_periods(int priority, const TableColumns& columns, auto&& values) {
        // Both periods are checked because the last 7 days can reach into the previous month:
        // early in a month, month may be empty while week is not. Leaving before begin avoids a
        // block with nothing but a header.
        if (usage_.period(UsagePeriod::month).totals.requests == 0 &&
            usage_.period(UsagePeriod::week).totals.requests == 0)
            return;
        begin(priority);
        row(columns);
        for (UsagePeriod period : kUsagePeriods) {
            const UsageTotals& all = usage_.period(period).totals;
            if (all.requests == 0) continue;
            CellTexts cells = values(all);
            cells.insert(cells.begin(), std::string(period_word(period)));
            row(columns, cells);
        }
    }

    // Limits and credits come with any plan; the three blocks after them need the activity part.
    // Their priorities rise in the order of drawing, so a low window loses them from the bottom
    // up.
    void chatgpt(const ChatGptUsage& plan) {
        limits(plan);
        credits(plan);
        if (!plan.activity) return;
        const ChatGptUsage::Activity& activity = *plan.activity;
        const TableColumns history{{"period", 10, true}, {"tokens", 10}};
        begin(2);
        row(history);
        for (UsagePeriod period : kUsagePeriods)
            row(history,
                {std::string(period_word(period)), dash(tokens_in(activity, period, usage_.now_ms))});
        row(history, {"lifetime", short_tokens(activity.lifetime_tokens)});
        // The last number in a column is its priority in table_row. At a width of 60 there are 58
        // columns after the indent; record, peak day, streak, longest chat and chats take 57, and
        // best streak is left out.
        const TableColumns records{{"record", 12, true, 0},        {"peak day", 11, false, 1},
                                   {"longest chat", 15, false, 3}, {"streak", 9, false, 2},
                                   {"best streak", 14, false, 5},  {"chats", 10, false, 4}};
        auto days = [](uint64_t count) { return fmt::format("{}d", count); };
        begin(3);
        row(records);
        row(records, {"", short_tokens(activity.peak_day_tokens),
                      activity.longest_chat_s ? hours_and_minutes(*activity.longest_chat_s) : "-",
                      days(activity.streak_days), days(activity.best_streak_days),
                      providers::short_count(activity.chats)});
        const TableColumns habits{
            {"habits", 12, true, 0}, {"fast mode", 12, false, 2}, {"reasoning", 14, false, 1}};
        auto percent = [](const std::optional<double>& value) {
            return value ? fmt::format("{:.0f}%", *value) : std::string("-");
        };
        std::string effort = activity.effort ? printable(*activity.effort) : "-";
        // The percentage belongs to the named effort, so it isn't shown without the name.
        if (activity.effort && activity.effort_percent) effort += " " + percent(activity.effort_percent);
        begin(4);
        row(habits);
        row(habits, {"", percent(activity.fast_mode_percent), effort});
    }

    // Draws a row for each window a limit has, at most two. The first column starts at 7, the
    // width of its header plus a gap of 2, and grows with the longest name up to 24.
    void limits(const ChatGptUsage& plan) {
        int name = 7;
        for (const PlanLimit& limit : plan.limits)
            name = std::max(name, display_width(printable(limit.name)) + 2);
        const TableColumns columns{
            {"limit", std::min(name, 24), true}, {"window", 6}, {"used", 7}, {"", 2}, {"resets", 12, true}};
        begin(0);
        // The size of the block before any row goes in. As long as it hasn't changed, no window
        // has been found: the header waits for the first one, and a plan without windows gets a
        // sentence instead of an empty table.
        const size_t first = blocks_.back().rows.size();
        for (const PlanLimit& limit : plan.limits) {
            std::string label = printable(limit.name);
            for (const auto& window : {limit.primary, limit.secondary}) {
                if (!window) continue;
                if (blocks_.back().rows.size() == first) row(columns);
                // From 48 hours up the window is given in whole days: 604800 seconds are 168
                // hours, shown as 7d, while 86400 seconds stay 24h. Both divisions round down.
                const int64_t hours = window->seconds / 3600;
                row(columns,
                    {std::exchange(label, {}),
                     hours >= 48 ? fmt::format("{}d", hours / 24) : fmt::format("{}h", hours),
                     fmt::format("{:.0f}%", window->used_percent), "", resets(window->resets_at_ms)});
            }
        }
        if (blocks_.back().rows.size() == first) text("no limits on this plan", theme_.dim);
    }

    void credits(const ChatGptUsage& plan) {
        const TableColumns columns{{"plan", 10, true}, {"credits", 11}, {"spend limit", 14}};
        std::string left = "-";
        // The first match wins: unlimited hides a balance, and a balance hides the plain yes or
        // none. The dash remains for a plan that reports nothing about credits.
        if (plan.credits)
            left = plan.credits->unlimited ? "unlimited"
                   : plan.credits->balance ? printable(*plan.credits->balance)
                   : plan.credits->some    ? "yes"
                                           : "none";
        begin(1);
        row(columns);
        row(columns, {printable(plan.plan), left, plan.spend_limit_reached ? "reached" : "not reached"});
    }

    void grok(const GrokUsage& plan) {
        // Tests whether the amounts are present, not whether they are above zero, so a prepaid
        // balance of zero still counts as billing data.
        const bool billed = plan.prepaid_cents || plan.on_demand_used_cents || plan.on_demand_cap_cents;
        if (plan.team) {
            begin(1);
            text(plan.team->usage_page ? "usage is managed by your team: " + printable(*plan.team->usage_page)
                                       : "usage is managed by your team",
                 theme_.dim);
        }
        if (plan.used_percent) {
            const TableColumns columns{{"limit", 10, true}, {"used", 7}, {"", 2}, {"resets", 12, true}};
            // A limit without a stated period is named after the plan, and one that isn't monthly
            // is called weekly.
            const std::string name = !plan.period                                 ? "plan"
                                     : *plan.period == GrokUsage::Period::monthly ? "monthly"
                                                                                  : "weekly";
            begin(0);
            row(columns);
            row(columns,
                {name, fmt::format("{}%", std::lround(*plan.used_percent)), "", resets(plan.resets_at_ms)});
        }
        if (billed) {
            // Off when the cap is missing or not above zero, or when the team has switched it off;
            // a team that doesn't say counts as on. When off is false the cap therefore has a
            // value, which the dereference below relies on.
            const bool off = plan.on_demand_cap_cents.value_or(0) <= 0 ||
                             (plan.team && !plan.team->on_demand.value_or(true));
            const TableColumns columns{{"credits", 10, true}, {"pay as you go", 24}};
            begin(2);
            row(columns);
            row(columns, {plan.prepaid_cents ? cents_text(*plan.prepaid_cents) : "-",
                          off ? "off"
                              : fmt::format("{} of {}", cents_text(plan.on_demand_used_cents.value_or(0)),
                                            cents_text(*plan.on_demand_cap_cents))});
        } else if (!plan.used_percent && plan.products.empty()) {
            // Products alone are enough to leave this sentence out, as they appear in the list
            // under the tables.
            begin(0);
            text("no billing data for this plan", theme_.dim);
        }
    }

    const UsageSnapshot& usage_;
    const UsagePeriod period_;
    const int columns_;
    const Theme& theme_;
    std::vector<Block> blocks_;
};

}  // namespace

// Works in two passes: the first picks columns by priority, the second draws the picked ones in
// their given order. An empty values vector asks for the header row.
Line table_row(const std::vector<TableColumn>& columns, const std::vector<std::string>& values, int room,
               const Theme& theme) {
    std::vector<bool> taken(columns.size());
    const int room_before = room;
    room -= kIndent;
    // A column that doesn't fit is passed over and the search goes on, so a narrower one of lower
    // importance may still get in. Priorities from 8 up would not be looked at.
    for (uint8_t priority = 0; priority < 8; ++priority)
        for (size_t i = 0; i < columns.size(); ++i) {
            if (columns[i].priority != priority || columns[i].width > room) continue;
            taken[i] = true;
            room -= columns[i].width;
        }
    Style strong = theme.text;
    strong.bold = true;
    Line line{{std::string(kIndent, ' '), {}, {}}};
    for (size_t i = 0; i < columns.size(); ++i) {
        if (!taken[i]) continue;
        const TableColumn& column = columns[i];
        // A row with fewer values than columns gets blank cells for the rest.
        const std::string text = one_line(values.empty()      ? column.header
                                          : i < values.size() ? std::string_view(values[i])
                                                              : "",
                                          column.width);
        // Padding goes by the width on screen, not by bytes. The lower bound of 0 matters because
        // a negative number turned into size_t would ask for an enormous string.
        const std::string blanks(static_cast<size_t>(std::max(column.width - display_width(text), 0)), ' ');
        const Style style = !values.empty() ? theme.text : i == 0 ? strong : theme.dim;
        append(line, column.left ? text + blanks : blanks + text, style);
    }
    return fit_line(std::move(line), room_before);
}

// Gives the state as a short phrase for the panel's header. Fetching and failed both take account
// of earlier figures, so the reader knows whether what is on screen is old.
std::string usage_freshness(const UsageSnapshot& usage) {
    const std::optional<int64_t> at = usage.fetched_at_ms(UsagePeriod::today);
    // A fetch time later than the snapshot's now is pulled back to now, so the age can't come out
    // negative.
    const std::string age = at ? time_ago(std::min(*at, usage.now_ms), usage.now_ms) : "";
    const std::string updated = age == "just now" ? age : "updated " + age;
    switch (usage.status) {
        case UsageStatus::ready: return at ? updated : "";
        case UsageStatus::fetching: return at ? "updating…" : "fetching…";
        case UsageStatus::failed:
            return failure_text(usage.failure, usage.source) + (at ? ", last updated " + age : "");
        case UsageStatus::unavailable: break;
    }
    // Has to come before the table of texts, which would otherwise name a missing Sorvane sign-in
    // to someone who has no gateway at all.
    if (!usage.has_gateway && usage.unavailable == UsageSnapshot::Unavailable::no_gateway_sign_in)
        return "no model provider is set up";
    constexpr auto kTexts = enum_words<UsageSnapshot::Unavailable>(
        {{UsageSnapshot::Unavailable::no_gateway_sign_in, "not signed in to Sorvane"},
         {UsageSnapshot::Unavailable::no_team, "zelk login has no team"},
         {UsageSnapshot::Unavailable::unsupported_provider, "this provider's usage isn't shown yet"},
         {UsageSnapshot::Unavailable::refresh_needed, "the sign-in needs a refresh"},
         {UsageSnapshot::Unavailable::google_plan, "Google doesn't report plan usage"}});
    return std::string(kTexts[usage.unavailable]);
}

// Goes with usage_freshness: the header prints both side by side, so the special cases here must
// agree with the ones there. An empty result means there is nothing to suggest.
std::string usage_advice(const UsageSnapshot& usage) {
    if (usage.status == UsageStatus::failed) return "(press ctrl+r to retry)";
    if (usage.status != UsageStatus::unavailable) return {};
    if (!usage.has_gateway && usage.unavailable == UsageSnapshot::Unavailable::no_gateway_sign_in)
        return "(use /login)";
    if (!usage.has_gateway && usage.unavailable == UsageSnapshot::Unavailable::unsupported_provider)
        return {};
    constexpr auto kTexts = enum_words<UsageSnapshot::Unavailable>(
        {{UsageSnapshot::Unavailable::no_gateway_sign_in, "(use /login, or set SORVANE_API_KEY)"},
         {UsageSnapshot::Unavailable::no_team, "(use /login to pick a team)"},
         {UsageSnapshot::Unavailable::unsupported_provider,
          "(use /provider and pick Sorvane to see Sorvane usage)"},
         {UsageSnapshot::Unavailable::refresh_needed, "(send a message to renew it, then reopen /usage)"},
         {UsageSnapshot::Unavailable::google_plan,
          "(zelk tells you when the monthly Google AI Ultra plan allowance is used up)"}});
    return std::string(kTexts[usage.unavailable]);
}

// The returned rows, including the empty one after each block, don't exceed the given number
// unless that is negative. If even the most important block is too tall, the result is empty.
std::vector<Line> usage_tables(const UsageSnapshot& usage, UsagePeriod period, int columns, int rows,
                               const Theme& theme) {
    std::vector<Block> blocks = Tables(usage, period, columns, theme).blocks();
    auto height = [&] {
        size_t sum = blocks.size();  // an empty row after each
        for (const Block& block : blocks) sum += block.rows.size();
        return static_cast<int>(sum);
    };
    // Takes out one block at a time and measures again. Blocks of 2, 4, 4 and 4 rows need 18 with
    // their empty rows; with 15 allowed, the one with the highest number goes and the remaining 13
    // fit.
    while (!blocks.empty() && height() > rows)
        blocks.erase(std::ranges::max_element(blocks, {}, &Block::priority));
    std::vector<Line> lines;
    for (Block& block : blocks) {
        std::ranges::move(block.rows, std::back_inserter(lines));
        // The panel's view counts on this row at the end, because it removes the last line before
        // drawing its closing rule.
        lines.emplace_back();
    }
    return lines;
}

// Works on a copy, so the panel's full report is untouched. The fetch times stay as they are,
// which lets a model unused in a period read as no usage and not as unavailable.
UsageSnapshot usage_of_model(const UsageSnapshot& usage, std::string_view model) {
    UsageSnapshot its = usage;
    for (providers::PeriodUsage& period : its.periods) {
        // The name comes from a list item, which holds the printable form, so the raw name has to
        // be converted before comparing.
        std::erase_if(period.models, [&](const ModelUsage& one) { return printable(one.model) != model; });
        // The model's own totals replace those of the period, and the tables then draw them
        // without knowing that they are looking at one model. The budget is cleared so that its
        // block is left out.
        period.totals = period.models.empty() ? UsageTotals() : period.models.front().totals;
        period.budget.reset();
    }
    return its;
}

// Makes one item for each model or product, together with the texts for an empty list and for a
// filter that matches nothing. The period has no effect on products.
ListView usage_list(const UsageSnapshot& usage, UsagePeriod period) {
    std::vector<ListView::Item> items;
    // These defaults remain when a plan source has no details yet.
    std::string_view none = "no usage yet", not_found = "No matching models";
    auto add = [&](const std::string& name, std::vector<std::string> figures) {
        ListView::Item item{.name = printable(name)};
        for (std::string& figure : figures) item.cells.push_back({.text = std::move(figure), .whole = true});
        items.push_back(std::move(item));
    };
    if (usage.source == UsageSource::sorvane) {
        // Figures are padded on the left to a fixed width, so short numbers line up from row to
        // row.
        for (const ModelUsage& model : usage.period(period).models)
            add(model.model, {fmt::format("{:>9}", dollars_text(model.totals.spend)),
                              fmt::format("{:>6} requests", providers::short_count(model.totals.requests)),
                              fmt::format("{:>6} tokens", short_tokens(model.totals.tokens()))});
        none = period == UsagePeriod::today ? "nothing used today" : "nothing used in this period";
    } else if (usage.source == UsageSource::chatgpt && usage.chatgpt) {
        // The detail is joined to the name, so it becomes part of the name the list item carries.
        for (const UsageShare& share : usage_shares(*usage.chatgpt, ShareBy::model, period, usage.now_ms))
            add(share.name + (share.detail.empty() ? "" : " " + share.detail),
                {fmt::format("{:>6}", share_text(share.amount))});
        constexpr auto kNone =
            enum_words<UsagePeriod>({{UsagePeriod::today, "no Codex usage reported today"},
                                     {UsagePeriod::week, "no Codex usage reported in the last 7 days"},
                                     {UsagePeriod::month, "no Codex usage reported this month"}});
        none = kNone[period];
    } else if (usage.grok) {
        for (const GrokUsage::Product& product : usage.grok->products)
            add(product.name, {fmt::format("{:>6}", share_text(product.used_percent))});
        not_found = "No matching products";
    }
    return {std::move(items), {.none = std::string(none), .not_found = std::string(not_found)}, {}};
}

}  // namespace zelk::tui

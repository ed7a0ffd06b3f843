/*
 * Turns one usage snapshot into the two outputs declared in the header: a report for people and a
 * JSON object for programs. The text path first answers two cases where no gateway is set up, then
 * picks a layout by the snapshot's source, and each layout builds a string from small helpers that
 * give a dash, a word or nothing for missing data. The JSON path has one layout for all sources
 * and writes null where a part is absent. Nothing here fetches or changes data: ages and resets
 * are measured against the snapshot's own now_ms, so the same snapshot gives the same ages.
 */
#include "engine/cli/accounts/usage_text.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/json/writer.h"
#include "base/sync/date.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/cli/moment_text.h"
#include "engine/providers/account/documents.h"
#include "engine/providers/account/usage_shares.h"
#include "engine/providers/account/usage_words.h"

namespace zelk::cli {
namespace {

using providers::Budget;
using providers::budget_word;
using providers::ChatGptUsage;
using providers::failure_text;
using providers::GrokUsage;
using providers::hours_and_minutes;
using providers::kUsagePeriods;
using providers::ModelUsage;
using providers::period_word;
using providers::PeriodUsage;
using providers::PlanLimit;
using providers::share_text;
using providers::ShareBy;
using providers::tokens_in;
using providers::usage_shares;
using providers::UsagePeriod;
using providers::UsageShare;
using providers::UsageSnapshot;
using providers::UsageTotals;
using providers::write_chatgpt_usage;
using providers::write_grok_usage;
using UsageStatus = UsageSnapshot::Status;
using UsageSource = UsageSnapshot::Source;

// These words go into the JSON status field, where programs match on them, so changing one changes
// the output format.
constexpr auto kStatuses = enum_words<UsageStatus>({{UsageStatus::ready, "ready"},
                                                    {UsageStatus::fetching, "fetching"},
                                                    {UsageStatus::failed, "failed"},
                                                    {UsageStatus::unavailable, "unavailable"}});
// The JSON reason when status is failed. The text report doesn't use these words; it takes its
// sentence from failure_text.
constexpr auto kFailures =
    enum_words<UsageSnapshot::Failure>({{UsageSnapshot::Failure::network, "network"},
                                        {UsageSnapshot::Failure::refused, "refused"},
                                        {UsageSnapshot::Failure::not_available, "not_available"},
                                        {UsageSnapshot::Failure::rate_limited, "rate_limited"},
                                        {UsageSnapshot::Failure::server, "server"},
                                        {UsageSnapshot::Failure::bad_response, "bad_response"},
                                        {UsageSnapshot::Failure::cache, "cache"}});
// The JSON reason when status is unavailable. kNotices below has a sentence for the same values,
// so a new value needs a row in both tables.
constexpr auto kReasons = enum_words<UsageSnapshot::Unavailable>(
    {{UsageSnapshot::Unavailable::no_gateway_sign_in, "no_gateway_sign_in"},
     {UsageSnapshot::Unavailable::no_team, "no_team"},
     {UsageSnapshot::Unavailable::unsupported_provider, "unsupported_provider"},
     {UsageSnapshot::Unavailable::refresh_needed, "refresh_needed"},
     {UsageSnapshot::Unavailable::google_plan, "google_plan"}});
// Sentences for the Sorvane layout, which adds the line break itself, so none ends in one.
constexpr auto kNotices = enum_words<UsageSnapshot::Unavailable>(
    {{UsageSnapshot::Unavailable::no_gateway_sign_in,
      "Usage needs a Sorvane sign-in: run zelk login or set an API key."},
     {UsageSnapshot::Unavailable::no_team, "Usage needs a team: run zelk login and pick one."},
     {UsageSnapshot::Unavailable::unsupported_provider,
      "Usage isn't shown for this provider yet; it reads Sorvane."},
     {UsageSnapshot::Unavailable::refresh_needed,
      "The sign-in needs a refresh: send a message in zelk, then run zelk usage again."},
     {UsageSnapshot::Unavailable::google_plan,
      "Google doesn't report how much of your monthly Google AI Ultra plan allowance is left. zelk tells you "
      "when you reach it."}});
// Each word follows the limit with nothing between them, so it brings its own leading space:
// "$5.00 of $20.00 today". A budget without a period adds nothing and the line ends after the
// amount.
constexpr auto kBudgetWords = enum_words<Budget::Period>({{Budget::Period::daily, " today"},
                                                          {Budget::Period::weekly, " this week"},
                                                          {Budget::Period::monthly, " this month"},
                                                          {Budget::Period::none, ""}});

// Gives the tail of a heading, or nothing when no fetch time is known, so callers can append it
// without a test. With now_ms 90,000,000 past the fetch, more than the 86,400,000 ms of a day,
// moment_text is used; at 3,600,000 past it, clock_text is enough. The day is a span of 24 hours,
// not a change of date.
std::string updated(const std::optional<int64_t>& at_ms, int64_t now_ms) {
    if (!at_ms) return {};
    const bool long_ago = now_ms - *at_ms >= 86'400'000;  // a time alone would mean today's
    return ", updated " + (long_ago ? moment_text(*at_ms) : clock_text(*at_ms));
}

// Empty unless the status is failed, so callers add it unconditionally. It comes before the
// figures because a snapshot can hold data along with a failure, and the reader should know that
// the numbers below weren't renewed.
std::string failed_refresh(const UsageSnapshot& usage) {
    if (usage.status != UsageStatus::failed) return {};
    return "Refresh failed: " + failure_text(usage.failure, usage.source) + ".\n";
}

// Keeps "not known" apart from zero: a missing count prints as a dash, a count of 0 as "0".
std::string count_or_dash(const std::optional<uint64_t>& count) {
    return count ? std::to_string(*count) : "-";
}

std::string cents_or_dash(const std::optional<int64_t>& cents) {
    if (!cents) return "-";
    // Negative amounts become 0, since / and % on a negative number would put minus signs in both
    // halves. 1205 cents gives 12 and 5, and the two-digit padding makes that $12.05 and not
    // $12.5.
    const int64_t amount = std::max<int64_t>(*cents, 0);
    return fmt::format("${}.{:02}", amount / 100, amount % 100);
}

// Reads just the chosen period of the snapshot. A failure or a notice adds a line but doesn't end
// the report: the totals still follow, with whatever values the period holds.
std::string sorvane_text(const UsageSnapshot& usage, UsagePeriod which) {
    const PeriodUsage& period = usage.period(which);
    std::string text = fmt::format("Usage ({}, UTC) from Sorvane{}\n", period_word(which),
                                   updated(period.fetched_at_ms, usage.now_ms));
    text += failed_refresh(usage);
    if (usage.status == UsageStatus::unavailable) text.append(kNotices[usage.unavailable]) += '\n';
    if (const auto& budget = period.budget)
        text += fmt::format("Budget        ${:.2f} of ${:.2f}{}\n", budget->spent, budget->limit,
                            kBudgetWords[budget->period]);
    const UsageTotals& all = period.totals;
    // Spend has four decimals where the budget has two, because a few requests can cost less than
    // a cent: 0.0042 would otherwise show as $0.00.
    text += fmt::format("Spend         ${:.4f}\nRequests      {}\n", all.spend, all.requests);
    text += fmt::format(
        "Tokens        {} (input {} · output {} · cache read {} · cache write {} · reasoning {})\n",
        all.tokens(), all.input, all.output, all.cache_read, all.cache_write, all.reasoning);
    // Without models the heading is left out too, so the report ends at the totals.
    if (period.models.empty()) return text;
    text += "\nBy model\n";
    // Model names are text from outside, so they pass through printable before they reach the
    // terminal, as the other reported names in these layouts do.
    for (const ModelUsage& model : period.models)
        text += fmt::format("- {}  ${:.4f}  {} requests  {} tokens\n", printable(model.model),
                            model.totals.spend, model.totals.requests, model.totals.tokens());
    return text;
}

// Writes three lines: tokens, records and habits. The token line covers each of kUsagePeriods
// whatever period the user asked for, since tokens_in works out every count from the same activity
// and now_ms.
std::string activity_text(const ChatGptUsage::Activity& activity, int64_t now_ms) {
    std::string text = "Tokens        ";
    // Every count ends in a comma and a space, which is right just because the lifetime figure is
    // appended after the loop.
    for (UsagePeriod period : kUsagePeriods)
        text +=
            fmt::format("{} {}, ", count_or_dash(tokens_in(activity, period, now_ms)), period_word(period));
    text += fmt::format("{} lifetime\n", activity.lifetime_tokens);
    text += fmt::format(
        "Record        peak day {} tokens, longest chat {}, streak {} days (best {}), {} chats\n",
        activity.peak_day_tokens, activity.longest_chat_s ? hours_and_minutes(*activity.longest_chat_s) : "-",
        activity.streak_days, activity.best_streak_days, activity.chats);
    // Takes a value already in percent, not a fraction: 37.6 prints as "38%".
    auto percent = [](const std::optional<double>& value) {
        return value ? fmt::format("{:.0f}%", *value) : std::string("-");
    };
    text += fmt::format("Habits        fast mode {}, reasoning {}", percent(activity.fast_mode_percent),
                        activity.effort ? printable(*activity.effort) : "-");
    // The share in brackets belongs to the named effort, so it is dropped when the name is
    // missing, even if a percentage came along.
    if (activity.effort && activity.effort_percent) text += " (" + percent(activity.effort_percent) + ")";
    return text + "\n";
}

// Joins the shares into one line, in the order usage_shares returns them. Each item is the name,
// the detail if there is one, and the amount, separated by spaces; with no items the line says
// "none" so that it never ends at the colon.
std::string shares_text(const ChatGptUsage& plan, ShareBy by, UsagePeriod period, int64_t now_ms) {
    std::string items;
    for (const UsageShare& share : usage_shares(plan, by, period, now_ms)) {
        if (!items.empty()) items += ", ";
        items += printable(share.name);
        if (!share.detail.empty()) items += " " + printable(share.detail);
        items += " " + share_text(share.amount);
    }
    return fmt::format("Share by {} ({}): {}\n", by == ShareBy::model ? "model" : "surface",
                       period_word(period), items.empty() ? "none" : items);
}

// The order of the tests decides the answer: unlimited wins over a balance, and a balance over the
// plain yes or no of some. A dash means that the plan reported no credits at all, which differs
// from "none".
std::string credits_of(const ChatGptUsage& plan) {
    if (!plan.credits) return "-";
    if (plan.credits->unlimited) return "unlimited";
    if (plan.credits->balance) return printable(*plan.credits->balance);
    return plan.credits->some ? "yes" : "none";
}

// Lists each limit's primary and secondary window on lines of their own, under the same limit
// name. A limit with neither window adds nothing, so the "none on this plan" line appears both for
// an empty list and for one whose limits have no windows.
std::string limits_text(const ChatGptUsage& plan, int64_t now_ms) {
    std::string text;
    for (const PlanLimit& limit : plan.limits)
        for (const auto& window : {limit.primary, limit.secondary}) {
            if (!window) continue;
            // Whole hours, rounded down: 18,000 seconds shows as 5h, 5,400 as 1h. A negative
            // length is taken as 0.
            text += fmt::format("- {} ({}h window): {:.0f}% used", printable(limit.name),
                                std::max<int64_t>(window->seconds, 0) / 3600, window->used_percent);
            // The reverse of updated(): here the time lies ahead, and one 24 hours or more away
            // needs the date. A reset already past gives a negative difference and so prints as a
            // clock time.
            if (const auto& at = window->resets_at_ms)  // a time alone would mean today's
                text += ", resets " + (*at - now_ms < 86'400'000 ? clock_text(*at) : moment_text(*at));
            text += '\n';
        }
    return text.empty() ? "Limits        none on this plan\n" : "\nLimits\n" + text;
}

// The period affects just the share lines; the plan, credits and limits have none. Data wins over
// status: a plan already held is shown even while a new fetch is running or after one has failed,
// and the function stops early just when there is no plan.
std::string chatgpt_text(const UsageSnapshot& usage, UsagePeriod period) {
    const auto& plan = usage.chatgpt;
    std::string text = "Codex usage from ChatGPT";
    // The optionals are tested from the outside in, as a plan can come without activity, and
    // activity without a user name.
    if (plan && plan->activity && !plan->activity->user.empty())
        text += " for " + printable(plan->activity->user);
    text += updated(usage.plan_fetched_at_ms, usage.now_ms) + "\n";
    if (usage.status == UsageStatus::fetching && !plan) return text + "Fetching usage from ChatGPT.\n";
    text += failed_refresh(usage);
    if (!plan) return text;
    if (plan->activity) text += activity_text(*plan->activity, usage.now_ms);
    if (plan->breakdown)
        for (ShareBy by : {ShareBy::model, ShareBy::surface})
            text += shares_text(*plan, by, period, usage.now_ms);
    text += fmt::format("Plan          {}\nCredits       {}\nSpend limit   {}\n", printable(plan->plan),
                        credits_of(*plan), plan->spend_limit_reached ? "reached" : "not reached");
    return text + limits_text(*plan, usage.now_ms);
}

// Pay as you go counts as off when the cap is missing, zero or negative, or when the team has
// turned it off. A team that says nothing about it counts as allowing it, so the cap decides. With
// a cap of 2000 cents and no reported use the line reads "$0.00 of $20.00 this month".
std::string grok_credits(const GrokUsage& plan) {
    const bool off =
        plan.on_demand_cap_cents.value_or(0) <= 0 || (plan.team && !plan.team->on_demand.value_or(true));
    return fmt::format(
        "Credits       {}\nPay as you go {}\n",
        plan.prepaid_cents == 0 ? "none" : cents_or_dash(plan.prepaid_cents),
        off ? "off"
            : fmt::format("{} of {} this month", cents_or_dash(plan.on_demand_used_cents.value_or(0)),
                          cents_or_dash(plan.on_demand_cap_cents)));
}

// Takes no period, since the allowance carries its own. As in chatgpt_text, a held plan is shown
// whatever the status, with the failure line before it.
std::string grok_text(const UsageSnapshot& usage) {
    const auto& plan = usage.grok;
    std::string text = "Grok usage from xAI" + updated(usage.plan_fetched_at_ms, usage.now_ms) + "\n";
    if (usage.status == UsageStatus::fetching && !plan) return text + "Fetching usage from Grok.\n";
    text += failed_refresh(usage);
    if (!plan) return text;
    text += "Plan          " + (plan->team && plan->team->plan ? printable(*plan->team->plan) : "-") + "\n";
    if (plan->team && plan->team->usage_page)
        text += "Usage page    " + printable(*plan->team->usage_page) + " (managed by your team)\n";
    if (plan->used_percent) {
        // Used as a word before "allowance", so a plan without a stated period still gives a whole
        // phrase: "42% of the plan's allowance".
        const std::string_view allowance = !plan->period                                 ? "plan's"
                                           : *plan->period == GrokUsage::Period::monthly ? "monthly"
                                                                                         : "weekly";
        text +=
            fmt::format("Used          {}% of the {} allowance", std::lround(*plan->used_percent), allowance);
        if (plan->resets_at_ms) text += ", resets " + moment_text(*plan->resets_at_ms);
        text += '\n';
    }
    if (!plan->products.empty()) {
        text += "By product    ";
        // The first product is known by its address, which works because the loop variable is a
        // reference into the vector; a copy would put a comma before the first item too.
        for (const GrokUsage::Product& product : plan->products)
            text += fmt::format("{}{} {:.1f}%", &product == plan->products.data() ? "" : ", ",
                                printable(product.name), product.used_percent);
        text += '\n';
    }
    // Tests whether the amounts were reported, not whether they are above zero. A plan with a
    // reported balance of 0 therefore gets its credit lines, and the "none reported" line is kept
    // for plans with no usage, no products and no amounts.
    const bool billed = plan->prepaid_cents || plan->on_demand_used_cents || plan->on_demand_cap_cents;
    if (!plan->used_percent && plan->products.empty() && !billed)
        return text + "Billing       none reported for this plan\n";
    return text + grok_credits(*plan);
}

// Writes one whole object, from begin to end, so the caller must have written the key just before.
// The totals of the period and of each model share it, which keeps their fields alike.
void write_totals(json::Writer& out, const UsageTotals& totals) {
    out.begin_object().member("total_tokens", totals.tokens()).member("input_tokens", totals.input);
    out.member("output_tokens", totals.output).member("cache_read_tokens", totals.cache_read);
    out.member("cache_write_tokens", totals.cache_write).member("reasoning_tokens", totals.reasoning);
    out.member("request_count", totals.requests).member("spend", totals.spend).end_object();
}

}  // namespace

// Without a gateway, two reasons get a short answer that doesn't mention Sorvane, and no report
// follows. Any other reason, or the same two with a gateway, goes on to the layout of its source.
std::string usage_text(const UsageSnapshot& usage, UsagePeriod period) {
    if (!usage.has_gateway && usage.status == UsageStatus::unavailable) {
        if (usage.unavailable == UsageSnapshot::Unavailable::no_gateway_sign_in)
            return "No model provider is set up: run zelk login.\n";
        if (usage.unavailable == UsageSnapshot::Unavailable::unsupported_provider)
            return "Usage isn't shown for this provider yet.\n";
    }
    // There is no default, so compilers that check enum switches can point here when a source is
    // added. Sorvane breaks out to the final return, which also gives the function a result on
    // every path.
    switch (usage.source) {
        case UsageSource::chatgpt: return chatgpt_text(usage, period);
        case UsageSource::grok: return grok_text(usage);
        case UsageSource::sorvane: break;
    }
    return sorvane_text(usage, period);
}

// Every top-level key is written whatever the source and status, with null for what is absent, so
// programs can rely on the shape. The result is one object followed by a line break.
std::string usage_json(const UsageSnapshot& usage, UsagePeriod which) {
    constexpr auto kSources = enum_words<UsageSource>(
        {{UsageSource::sorvane, "sorvane"}, {UsageSource::chatgpt, "chatgpt"}, {UsageSource::grok, "grok"}});
    const PeriodUsage& period = usage.period(which);
    std::string text;
    // The writer fills text as it goes, so text is complete only after the last end_object.
    json::Writer out(text);
    out.begin_object().member("kind", "usage").member("schema_version", 2);
    out.member("source", kSources[usage.source]).member("period", period_word(which));
    // The reason key is opened here and must get exactly one value from the branches below: a
    // failure word, an unavailable word or null.
    out.member("status", kStatuses[usage.status]).key("reason");
    if (usage.status == UsageStatus::failed)
        out.value(kFailures[usage.failure]);
    else if (usage.status == UsageStatus::unavailable)
        out.value(kReasons[usage.unavailable]);
    else
        out.null();
    out.key("fetched_at_ms");
    const auto fetched = usage.fetched_at_ms(which);
    fetched ? out.value(*fetched) : out.null();
    out.key("budget");
    if (const auto& budget = period.budget)
        out.begin_object()
            .member("limit", budget->limit)
            .member("spent", budget->spent)
            .member("period", budget_word(budget->period))
            .end_object();
    else
        out.null();
    write_totals(out.key("totals"), period.totals);
    out.key("models").begin_array();
    for (const ModelUsage& model : period.models) {
        // The name goes in without printable, unlike in the text report, so programs get the
        // model's name as the snapshot has it.
        out.begin_object().member("model", model.model).key("totals");
        write_totals(out, model.totals);
        out.end_object();
    }
    out.end_array().key("codex");
    // Both arms of a conditional need matching types; the cast turns the writer returned by null()
    // into void, to match the function call.
    usage.chatgpt ? write_chatgpt_usage(out, *usage.chatgpt) : void(out.null());
    out.key("grok");
    usage.grok ? write_grok_usage(out, *usage.grok) : void(out.null());
    out.end_object();
    return text + "\n";
}

}  // namespace zelk::cli

#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// What people have used of their accounts, and what is left of their plans, as the services report it. What a
// service doesn't tell is absent; all names come from outside.
namespace zelk::providers {

enum class UsagePeriod { today, week, month };  // in UTC days: `week` is today and the six days before
inline constexpr std::array kUsagePeriods{UsagePeriod::today, UsagePeriod::week, UsagePeriod::month};

// Sums over requests: counts stay at the largest number, they don't wrap.
struct UsageTotals {
    uint64_t requests{}, input{}, output{}, cache_read{}, cache_write{}, reasoning{}, errors{};
    double spend{};                           // US dollars
    uint64_t timed{};                         // of the requests, those that the next two are the sums of
    double first_token_ms{}, tokens_per_s{};  // p90
    uint64_t tokens() const;                  // without reasoning, which output has
    UsageTotals& operator+=(const UsageTotals& other);
    bool operator==(const UsageTotals&) const = default;
};
struct ModelUsage {
    std::string model;
    UsageTotals totals;
    bool operator==(const ModelUsage&) const = default;
};
struct Budget {
    double limit{}, spent{};  // US dollars
    enum class Period { daily, weekly, monthly, none } period = Period::none;
    std::optional<int64_t> resets_at_ms;
    bool operator==(const Budget&) const = default;
};
struct PeriodUsage {
    std::vector<ModelUsage> models;  // the dearest first
    UsageTotals totals;
    std::optional<int64_t> fetched_at_ms;
    std::optional<Budget> budget;
};

// A part of a plan that fills up and is given anew: five hours of a model, a week of all.
struct PlanWindow {
    int64_t seconds{};
    double used_percent{};
    std::optional<int64_t> resets_at_ms;
    bool operator==(const PlanWindow&) const = default;
};
struct PlanLimit {
    std::string name;
    std::optional<PlanWindow> primary, secondary;
    bool operator==(const PlanLimit&) const = default;
};

struct UsageShare {
    std::string name, detail;
    double amount{};  // of a day; in percent where shares of a period are asked for
    bool operator==(const UsageShare&) const = default;
};
struct ChatGptUsage {
    std::string plan;
    struct Credits {
        bool unlimited{}, some{};
        std::optional<std::string> balance;
        bool operator==(const Credits&) const = default;
    };
    std::optional<Credits> credits;
    bool spend_limit_reached{};
    std::vector<PlanLimit> limits;
    struct Day {
        int64_t day{};  // since 1970
        uint64_t tokens{};
        bool operator==(const Day&) const = default;
    };
    struct Activity {
        std::string user;
        std::optional<int64_t> as_of_day;
        std::vector<Day> days;
        uint64_t lifetime_tokens{}, peak_day_tokens{}, streak_days{}, best_streak_days{}, chats{};
        std::optional<uint64_t> longest_chat_s;
        std::optional<double> fast_mode_percent, effort_percent;
        std::optional<std::string> effort;  // the one used most
        bool operator==(const Activity&) const = default;
    };
    std::optional<Activity> activity;
    struct DayShares {
        int64_t day{};
        std::vector<UsageShare> models, surfaces;
        bool operator==(const DayShares&) const = default;
    };
    std::optional<std::vector<DayShares>> breakdown;
    bool operator==(const ChatGptUsage&) const = default;
};

struct GrokUsage {
    std::optional<double> used_percent;  // of the plan's allowance
    enum class Period { weekly, monthly };
    std::optional<Period> period;
    std::optional<int64_t> resets_at_ms;
    struct Product {
        std::string name;
        double used_percent{};
        bool operator==(const Product&) const = default;
    };
    std::vector<Product> products;
    std::optional<int64_t> prepaid_cents, on_demand_used_cents, on_demand_cap_cents;
    struct Team {  // manages the plan
        std::optional<std::string> plan, usage_page;
        std::optional<bool> on_demand;
        bool operator==(const Team&) const = default;
    };
    std::optional<Team> team;
    bool operator==(const GrokUsage&) const = default;
};

// All that command and panel show. What an earlier request brought stays when a new one fails.
struct UsageSnapshot {
    enum class Source { sorvane, chatgpt, grok } source{};
    enum class Status { ready, fetching, failed, unavailable } status{};
    enum class Failure { network, refused, not_available, rate_limited, server, bad_response, cache };
    enum class Unavailable { no_gateway_sign_in, no_team, unsupported_provider, refresh_needed, google_plan };
    bool has_gateway = true;    // else no sign-in there helps
    Failure failure{};          // when failed
    Unavailable unavailable{};  // when unavailable
    int64_t now_ms{};
    std::array<PeriodUsage, 3> periods;  // by UsagePeriod
    std::optional<ChatGptUsage> chatgpt;
    std::optional<GrokUsage> grok;
    std::optional<int64_t> plan_fetched_at_ms;  // of the last two

    const PeriodUsage& period(UsagePeriod which) const { return periods[static_cast<size_t>(which)]; }
    std::optional<int64_t> fetched_at_ms(UsagePeriod which) const {
        return source == Source::sorvane ? period(which).fetched_at_ms : plan_fetched_at_ms;
    }
};

}  // namespace zelk::providers

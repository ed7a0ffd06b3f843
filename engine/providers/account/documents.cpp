#include "engine/providers/account/documents.h"

#include <algorithm>
#include <cmath>

#include "base/text/enum_words.h"

namespace zelk::providers {
namespace {

constexpr size_t kMostRows = 4096, kMostText = 512;

constexpr auto kBudgetPeriods = enum_words<Budget::Period>({{Budget::Period::daily, "daily"},
                                                            {Budget::Period::weekly, "weekly"},
                                                            {Budget::Period::monthly, "monthly"},
                                                            {Budget::Period::none, "none"}});
constexpr auto kGrokPeriods = enum_words<GrokUsage::Period>(
    {{GrokUsage::Period::weekly, "weekly"}, {GrokUsage::Period::monthly, "monthly"}});

std::optional<std::string> text(json::Value value) {
    auto found = value.string();
    if (!found || found->empty() || found->size() > kMostText) return {};
    return std::string(*found);
}

std::optional<double> amount(json::Value value) {  // not below 0
    auto found = value.number();
    if (!found || !std::isfinite(*found) || *found < 0) return {};
    return found;
}

std::optional<uint64_t> whole(json::Value value) {  // a fraction is cut off, what is too large stays largest
    if (auto exact = value.unsigned_()) return exact;
    auto found = amount(value);
    if (!found) return {};
    return *found >= 0x1p64 ? UINT64_MAX : static_cast<uint64_t>(*found);
}

uint64_t count(json::Value value) { return whole(value).value_or(0); }

std::optional<int64_t> signed_whole(json::Value value) {
    auto found = whole(value);
    if (!found) return {};
    return static_cast<int64_t>(std::min<uint64_t>(*found, INT64_MAX));
}

std::optional<double> percent(json::Value value) {
    auto found = amount(value);
    if (found) found = std::min(*found, 100.0);
    return found;
}

template <typename Row>
std::vector<Row> rows(json::Value list, auto&& read) {
    std::vector<Row> found;
    for (json::Value item : list.items()) {
        if (found.size() == kMostRows) break;
        if (std::optional<Row> row = read(item)) found.push_back(std::move(*row));
    }
    return found;
}

std::optional<PlanWindow> read_window(json::Value value) {
    auto used = percent(value["used_percent"]);
    if (!used) return {};
    return PlanWindow{signed_whole(value["seconds"]).value_or(0), *used, signed_whole(value["resets_at_ms"])};
}

std::vector<UsageShare> read_shares(json::Value list) {
    return rows<UsageShare>(list, [](json::Value item) -> std::optional<UsageShare> {
        auto name = text(item["name"]);
        auto part = amount(item["amount"]);
        if (!name || !part) return {};
        return UsageShare{std::move(*name), text(item["detail"]).value_or(""), *part};
    });
}

ChatGptUsage::Activity read_activity(json::Value value) {
    ChatGptUsage::Activity activity{.user = text(value["user"]).value_or(""),
                                    .as_of_day = signed_whole(value["as_of_day"]),
                                    .lifetime_tokens = count(value["lifetime_tokens"]),
                                    .peak_day_tokens = count(value["peak_day_tokens"]),
                                    .streak_days = count(value["streak_days"]),
                                    .best_streak_days = count(value["best_streak_days"]),
                                    .chats = count(value["chats"]),
                                    .longest_chat_s = whole(value["longest_chat_seconds"]),
                                    .fast_mode_percent = percent(value["fast_mode_percent"]),
                                    .effort_percent = percent(value["effort_percent"]),
                                    .effort = text(value["effort"])};
    activity.days = rows<ChatGptUsage::Day>(value["days"], [](json::Value item) {
        auto day = signed_whole(item["day"]);
        return day ? std::optional(ChatGptUsage::Day{*day, count(item["tokens"])}) : std::nullopt;
    });
    return activity;
}

// Members that are missing stay so when they are written.
class Object {
public:
    explicit Object(json::Writer& out) : out_(out) { out_.begin_object(); }
    ~Object() { out_.end_object(); }
    template <typename T>
    Object& member(std::string_view name, const std::optional<T>& value) {
        if (value) out_.member(name, *value);
        return *this;
    }
    template <typename T>
    Object& member(std::string_view name, const T& value) {
        out_.member(name, value);
        return *this;
    }
    void list(std::string_view name, const auto& items, auto&& write) {
        out_.key(name).begin_array();
        for (const auto& item : items) write(item);
        out_.end_array();
    }

private:
    json::Writer& out_;
};

void write_window(json::Writer& out, std::string_view name, const std::optional<PlanWindow>& window) {
    if (!window) return;
    out.key(name);
    Object(out)
        .member("seconds", window->seconds)
        .member("used_percent", window->used_percent)
        .member("resets_at_ms", window->resets_at_ms);
}

}  // namespace

std::string_view budget_word(Budget::Period period) { return kBudgetPeriods[period]; }

std::vector<ModelUsage> read_model_usage(json::Value models) {
    return rows<ModelUsage>(models, [](json::Value item) -> std::optional<ModelUsage> {
        auto name = text(item["model"]);
        if (!name) return {};
        return ModelUsage{std::move(*name),
                          {.requests = count(item["requests"]),
                           .input = count(item["input_tokens"]),
                           .output = count(item["output_tokens"]),
                           .cache_read = count(item["cache_read_tokens"]),
                           .cache_write = count(item["cache_write_tokens"]),
                           .reasoning = count(item["reasoning_tokens"]),
                           .errors = count(item["errors"]),
                           .spend = amount(item["spend"]).value_or(0),
                           .timed = count(item["timed_requests"]),
                           .first_token_ms = amount(item["first_token_ms"]).value_or(0),
                           .tokens_per_s = amount(item["tokens_per_second"]).value_or(0)}};
    });
}

std::optional<Budget> read_budget(json::Value value) {
    auto limit = amount(value["limit"]);
    if (!limit) return {};
    return Budget{*limit, amount(value["spent"]).value_or(0),
                  kBudgetPeriods.find(value["period"].text()).value_or(Budget::Period::none),
                  signed_whole(value["resets_at_ms"])};
}

ChatGptUsage read_chatgpt_usage(json::Value value) {
    ChatGptUsage usage{.plan = text(value["plan"]).value_or(""),
                       .spend_limit_reached = value["spend_limit_reached"].boolean().value_or(false)};
    if (json::Value credits = value["credits"]; credits.is(json::Kind::object))
        usage.credits = {.unlimited = credits["unlimited"].boolean().value_or(false),
                         .some = credits["has_credits"].boolean().value_or(false),
                         .balance = text(credits["balance"])};
    usage.limits = rows<PlanLimit>(value["limits"], [](json::Value item) -> std::optional<PlanLimit> {
        return PlanLimit{text(item["name"]).value_or("plan"), read_window(item["primary"]),
                         read_window(item["secondary"])};
    });
    if (json::Value activity = value["activity"]; activity.is(json::Kind::object))
        usage.activity = read_activity(activity);
    if (json::Value days = value["breakdown"]; days.is(json::Kind::array))
        usage.breakdown = rows<ChatGptUsage::DayShares>(days, [](json::Value item) {
            auto day = signed_whole(item["day"]);
            return day ? std::optional(ChatGptUsage::DayShares{*day, read_shares(item["models"]),
                                                               read_shares(item["surfaces"])})
                       : std::nullopt;
        });
    return usage;
}

GrokUsage read_grok_usage(json::Value value) {
    GrokUsage usage{.used_percent = percent(value["used_percent"]),
                    .period = kGrokPeriods.find(value["period"].text()),
                    .resets_at_ms = signed_whole(value["resets_at_ms"]),
                    .prepaid_cents = signed_whole(value["prepaid_cents"]),
                    .on_demand_used_cents = signed_whole(value["on_demand_used_cents"]),
                    .on_demand_cap_cents = signed_whole(value["on_demand_cap_cents"])};
    usage.products = rows<GrokUsage::Product>(value["products"], [](json::Value item) {
        auto name = text(item["name"]);
        return name ? std::optional(
                          GrokUsage::Product{std::move(*name), percent(item["used_percent"]).value_or(0)})
                    : std::nullopt;
    });
    if (json::Value team = value["settings"]; team.is(json::Kind::object))
        usage.team = {.plan = text(team["plan"]),
                      .usage_page = text(team["usage_page"]),
                      .on_demand = team["on_demand"].boolean()};
    return usage;
}

void write_model_usage(json::Writer& out, const std::vector<ModelUsage>& models) {
    out.begin_array();
    for (const ModelUsage& model : models)
        Object(out)
            .member("model", model.model)
            .member("requests", model.totals.requests)
            .member("input_tokens", model.totals.input)
            .member("output_tokens", model.totals.output)
            .member("cache_read_tokens", model.totals.cache_read)
            .member("cache_write_tokens", model.totals.cache_write)
            .member("reasoning_tokens", model.totals.reasoning)
            .member("errors", model.totals.errors)
            .member("spend", model.totals.spend)
            .member("timed_requests", model.totals.timed)
            .member("first_token_ms", model.totals.first_token_ms)
            .member("tokens_per_second", model.totals.tokens_per_s);
    out.end_array();
}

void write_budget(json::Writer& out, const Budget& budget) {
    Object(out)
        .member("limit", budget.limit)
        .member("spent", budget.spent)
        .member("period", kBudgetPeriods[budget.period])
        .member("resets_at_ms", budget.resets_at_ms);
}

void write_chatgpt_usage(json::Writer& out, const ChatGptUsage& usage) {
    Object object(out);
    object.member("plan", usage.plan);
    object.list("limits", usage.limits, [&](const PlanLimit& limit) {
        Object row(out);
        row.member("name", limit.name);
        write_window(out, "primary", limit.primary);
        write_window(out, "secondary", limit.secondary);
    });
    if (usage.credits) {
        out.key("credits");
        Object(out)
            .member("unlimited", usage.credits->unlimited)
            .member("has_credits", usage.credits->some)
            .member("balance", usage.credits->balance);
    }
    object.member("spend_limit_reached", usage.spend_limit_reached);
    if (const auto& activity = usage.activity) {
        out.key("activity");
        Object row(out);
        row.member("user", activity->user).member("as_of_day", activity->as_of_day);
        row.list("days", activity->days, [&](const ChatGptUsage::Day& day) {
            Object(out).member("day", day.day).member("tokens", day.tokens);
        });
        row.member("lifetime_tokens", activity->lifetime_tokens)
            .member("peak_day_tokens", activity->peak_day_tokens)
            .member("longest_chat_seconds", activity->longest_chat_s)
            .member("streak_days", activity->streak_days)
            .member("best_streak_days", activity->best_streak_days)
            .member("chats", activity->chats)
            .member("fast_mode_percent", activity->fast_mode_percent)
            .member("effort", activity->effort)
            .member("effort_percent", activity->effort_percent);
    }
    if (!usage.breakdown) return;
    auto write_share = [&](const UsageShare& share) {
        Object(out).member("name", share.name).member("detail", share.detail).member("amount", share.amount);
    };
    object.list("breakdown", *usage.breakdown, [&](const ChatGptUsage::DayShares& day) {
        Object row(out);
        row.member("day", day.day);
        row.list("models", day.models, write_share);
        row.list("surfaces", day.surfaces, write_share);
    });
}

void write_grok_usage(json::Writer& out, const GrokUsage& usage) {
    Object object(out);
    object.member("used_percent", usage.used_percent);
    if (usage.period) object.member("period", kGrokPeriods[*usage.period]);
    object.member("resets_at_ms", usage.resets_at_ms);
    object.list("products", usage.products, [&](const GrokUsage::Product& product) {
        Object(out).member("name", product.name).member("used_percent", product.used_percent);
    });
    object.member("prepaid_cents", usage.prepaid_cents)
        .member("on_demand_used_cents", usage.on_demand_used_cents)
        .member("on_demand_cap_cents", usage.on_demand_cap_cents);
    if (!usage.team) return;
    out.key("settings");
    Object(out)
        .member("plan", usage.team->plan)
        .member("usage_page", usage.team->usage_page)
        .member("on_demand", usage.team->on_demand);
}

}  // namespace zelk::providers

/*
 * Builds JSON reports about an account, chosen by the path of the request target. The target is
 * split into path and query, the paths are tried in turn, and an empty string comes back when none
 * fits, which the model server turns into a 404. Most figures are constants; reset times and day
 * numbers are reckoned from the wall clock at each call, so that they stay current.
 */
#include "tests/model_server/account_documents.h"

#include <fmt/format.h>

#include "base/sync/deadline.h"

namespace zelk::test {
namespace {

constexpr int64_t kDay = 86'400'000;

// Three models, more of each for a longer time.
std::string gateway_usage(std::string_view query) {
    // Expects five characters, a date of ten, four characters and a second date at 19, which makes
    // 29. The size check comes first because substr throws when it starts behind the end.
    const bool one_day = query.size() >= 29 && query.substr(5, 10) == query.substr(19, 10);
    struct Row {
        const char* model;
        int requests;
        double spend;
    };
    std::string models;
    for (const Row& row : {Row{"anthropic/claude-opus-5", 42, 3.1}, Row{"openai/gpt-5.6-luna", 130, 0.84},
                           Row{"google/gemini-4-neon", 7, 0.0213}}) {
        // A longer span multiplies the counts by nine: 42 requests become 378.
        const int times = one_day ? 1 : 9;
        models += fmt::format(
            R"({}{{"model":"{}","requests":{},"input_tokens":{},"output_tokens":{},"cache_read_tokens":{},)"
            R"("cache_write_tokens":{},"reasoning_tokens":{},"errors":{},"spend":{:.4f},"timed_requests":{},)"
            R"("first_token_ms":{},"tokens_per_second":{}}})",
            models.empty() ? "" : ",", row.model, row.requests * times, row.requests * times * 2100,
            row.requests * times * 640, row.requests * times * 18'000, row.requests * times * 1500,
            row.requests * times * 210, times, row.spend * times, row.requests * times,
            row.requests * times * 1250, row.requests * times * 74);
    }
    return R"({"models":[)" + models + "]}";
}

std::string chatgpt_usage() {
    const int64_t now = wall_ms(), today = now / kDay;
    std::string days, breakdown;
    for (int64_t day = today - 9; day <= today; ++day) {
        // The remainder makes the tokens differ from day to day: a remainder of 3 gives 1'470'000.
        days += fmt::format(R"({}{{"day":{},"tokens":{}}})", days.empty() ? "" : ",", day,
                            1'200'000 + day % 7 * 90'000);
        // The same model stands twice, 3 with a detail and 5 without; together they match the
        // surfaces' 2 and 6.
        breakdown += fmt::format(
            R"({}{{"day":{},"models":[{{"name":"gpt-5.6-luna","detail":"fast","amount":3}},{{"name":)"
            R"("gpt-5.6-luna","amount":5}}],"surfaces":[{{"name":"vscode","amount":2}},{{"name":"desktop_app",)"
            R"("amount":6}}]}})",
            breakdown.empty() ? "" : ",", day);
    }
    // The limit of five hours resets in two, the limit of a week in four days, so both are partly
    // over.
    return fmt::format(
        R"({{"plan":"plus","limits":[{{"name":"all models","primary":{{"seconds":18000,"used_percent":41.5,)"
        R"("resets_at_ms":{}}},"secondary":{{"seconds":604800,"used_percent":12,"resets_at_ms":{}}}}}],)"
        R"("credits":{{"has_credits":true,"balance":"5.00"}},"spend_limit_reached":false,"activity":{{)"
        R"("user":"Alex","as_of_day":{},"days":[{}],"lifetime_tokens":812000000,"peak_day_tokens":9100000,)"
        R"("longest_chat_seconds":11100,"streak_days":6,"best_streak_days":19,"chats":412,)"
        R"("fast_mode_percent":22,"effort":"high","effort_percent":61}},"breakdown":[{}]}})",
        now + 2 * 3'600'000, now + 4 * kDay, today, days, breakdown);
}

// The products add up to the whole: 30 and 12.5 make 42.5.
std::string grok_usage() {
    return fmt::format(
        R"({{"used_percent":42.5,"period":"weekly","resets_at_ms":{},"products":[{{"name":"Grok Build",)"
        R"("used_percent":30}},{{"name":"Grok","used_percent":12.5}}],"prepaid_cents":1500,)"
        R"("on_demand_used_cents":250,"on_demand_cap_cents":5000}})",
        wall_ms() + 3 * kDay);
}

}  // namespace

std::string account_document(std::string_view target) {
    const std::string_view path = target.substr(0, target.find('?'));
    // The path is shorter than the target just when there is a question mark, so the substr can't
    // start behind the end.
    const std::string_view query = path.size() < target.size() ? target.substr(path.size() + 1) : "";
    if (path.ends_with("/credits"))
        return R"({"balance":"12.50","total_used":"2.25","plan":"pro","quillet":null})";
    if (path == "/coding-agent/v1/usage") return gateway_usage(query);
    if (path.starts_with("/v2/teams/") && path.ends_with("/budget"))
        return fmt::format(
            R"({{"budget":{{"limit":100,"spent":36.21,"period":"monthly","resets_at_ms":{}}}}})",
            wall_ms() + 11 * kDay);
    if (path == "/backend-api/codex/usage") return chatgpt_usage();
    if (path == "/v1/usage") return grok_usage();
    return {};
}

}  // namespace zelk::test

#include <gtest/gtest.h>

#include <atomic>

#include "base/json/json.h"
#include "engine/config/settings.h"
#include "engine/providers/account/credits.h"
#include "engine/providers/account/documents.h"
#include "engine/providers/account/plan.h"
#include "engine/providers/account/usage_report.h"
#include "engine/providers/account/usage_request.h"
#include "engine/providers/account/usage_shares.h"
#include "engine/providers/account/usage_words.h"
#include "tests/model_server/model_server.h"
#include "tests/temp_folder.h"

namespace zelk::providers {
namespace {

using test::TempEnvironment;
using Status = UsageSnapshot::Status;
using Failure = UsageSnapshot::Failure;

constexpr int64_t kDay = 86'400'000;
const std::string kNoon = std::to_string(20'000 * kDay + kDay / 2);  // of the 4th of October 2024

ResolvedCredential key(const char* token) {
    return {.source = CredentialSource::sorvane_api_key, .token = Secret(token)};
}

// A gateway, and a home folder whose key goes to it.
class AccountTest : public testing::Test {
protected:
    void answer(const std::string& path, int status, std::string body) {
        server.serve(path,
                     [this, status, body](const http::ServerRequest& request, http::Responder& responder) {
                         ++asked;
                         last = request.target;
                         responder.reply(status, {}, body);
                     });
    }
    UsageSnapshot load(bool anew = true) { return load_usage({}, settings, anew, Cancel::never()); }
    void set_clock(const std::string& at) { folder.write("clock", at + "\n"); }

    test::TempFolder folder;
    test::ModelServer server{test::tiny_model};
    TempEnvironment home{"HOME", folder.path().c_str()}, state{"ZELK_HOME", nullptr},
        url{"ZELK_GATEWAY_BASE_URL", server.url().c_str()}, token{"SORVANE_API_KEY", "hush"},
        clock{"ZELK_TEST_USAGE_CLOCK_FILE", (folder / "clock").c_str()};
    config::Settings settings;
    std::atomic<int> asked = 0;
    std::string last;
};

constexpr const char* kUsage = "/coding-agent/v1/usage";

TEST_F(AccountTest, FinishedDaysAreAskedForOnceAndTheLastFiguresStay) {
    set_clock(kNoon);
    answer(kUsage, 200, R"({"models":[{"model":"a/b","requests":2,"input_tokens":10,"spend":0.5}]})");
    UsageSnapshot usage = load(false);
    EXPECT_EQ(usage.status, Status::ready);
    EXPECT_EQ(asked, 3) << "today, the six days before, the month's others";
    EXPECT_EQ(usage.period(UsagePeriod::today).totals.requests, 2u);
    EXPECT_EQ(usage.period(UsagePeriod::week).totals.requests, 4u);
    EXPECT_EQ(usage.period(UsagePeriod::week).models.size(), 1u);
    load(false);
    EXPECT_EQ(asked, 3) << "the last minute's figures serve again";
    load();
    EXPECT_EQ(asked, 4);
    EXPECT_TRUE(last.contains("from=2024-10-04&to=2024-10-04")) << last;

    struct Case {
        int status;
        const char* body;
        Failure failure;
    };
    for (const Case& c :
         {Case{401, "", Failure::refused}, Case{404, "", Failure::not_available},
          Case{429, "", Failure::rate_limited}, Case{503, "", Failure::server},
          Case{200, "<html>", Failure::bad_response}, Case{200, "{}", Failure::bad_response}}) {
        answer(kUsage, c.status, c.body);
        usage = load();
        EXPECT_EQ(usage.status, Status::failed);
        EXPECT_EQ(usage.failure, c.failure) << c.status << c.body;
        EXPECT_EQ(usage.period(UsagePeriod::week).totals.requests, 4u) << "what was known stays";
    }
    EXPECT_EQ(known_usage({}, settings).status, Status::ready) << "nothing is asked of the network";

    set_clock(std::to_string(20'001 * kDay));
    usage = known_usage({}, settings);
    EXPECT_EQ(usage.status, Status::fetching);
    EXPECT_EQ(usage.period(UsagePeriod::today).totals.requests, 0u) << "that was yesterday";
    EXPECT_EQ(usage.fetched_at_ms(UsagePeriod::today), std::nullopt);
    usage = load();
    EXPECT_EQ(usage.status, Status::failed);
    for (UsagePeriod period : {UsagePeriod::week, UsagePeriod::month}) {
        EXPECT_EQ(usage.period(period).totals.requests, 4u) << "the last figures, with their time";
        EXPECT_EQ(usage.fetched_at_ms(period), 20'000 * kDay + kDay / 2);
    }
    set_clock(std::to_string(20'030 * kDay));
    EXPECT_EQ(known_usage({}, settings).fetched_at_ms(UsagePeriod::month), std::nullopt) << "another month";
    set_clock(std::to_string(20'001 * kDay));
    TempEnvironment other("SORVANE_API_KEY", "another");
    EXPECT_EQ(known_usage({}, settings).fetched_at_ms(UsagePeriod::month), std::nullopt)
        << "one account's figures are no business of another";
}

TEST_F(AccountTest, ADamagedFileIsLikeNone) {
    set_clock(kNoon);
    load();
    const std::string kept = folder.read(".zelk/usage.json");
    ASSERT_FALSE(kept.contains("hush")) << kept;
    folder.write(".zelk/usage.json", kept.substr(0, kept.size() / 2));
    EXPECT_EQ(known_usage({}, settings).status, Status::fetching);
    EXPECT_EQ(load().status, Status::ready);
    EXPECT_EQ(known_usage({}, settings).status, Status::ready) << "it was written anew";
}

TEST(UsageDocuments, TakeNoFigureThatCannotBeMeant) {
    auto document = json::Document::parse(R"({"models":[
        {"model":"a","requests":-3,"input_tokens":1.9,"output_tokens":18446744073709551616,"spend":-1},
        {"model":"a","output_tokens":1},{"requests":5},"b"]})");
    std::vector<ModelUsage> models = read_model_usage((*document)["models"]);
    ASSERT_EQ(models.size(), 2u);
    UsageTotals all = models[0].totals;
    all += models[1].totals;
    EXPECT_EQ(all, (UsageTotals{.input = 1, .output = UINT64_MAX}));
    EXPECT_EQ(all.tokens(), UINT64_MAX);

    document =
        json::Document::parse(R"({"plan":7,"limits":[{"primary":{"used_percent":1e9}}],"activity":{}})");
    const ChatGptUsage usage = read_chatgpt_usage(document->root());
    EXPECT_EQ(usage.limits[0].primary->used_percent, 100);
    std::string written;
    json::Writer out(written);
    write_chatgpt_usage(out, usage);
    document = json::Document::parse(written);
    ASSERT_TRUE(document) << written;
    EXPECT_EQ(read_chatgpt_usage(document->root()), usage) << written;
}

TEST_F(AccountTest, CreditsAreFiguresOrASentence) {
    constexpr const char* kPath = "/coding-agent/v1/credits";
    struct Case {
        int status;
        const char *body, *shown;
    };
    for (const Case& c :
         {Case{200,
               R"({"balance":"5","used":"1","quillet":{"remaining":"-2.5","resets_at":"2027-01-01T00:00Z"}})",
               "balance=5\nused=1\nquillet_remaining=-2.5\nquillet_resets_at=2027-01-01T00:00Z"},
          Case{200, R"({"balance":12.5,"plan":"a\nb","quillet":{"remaining":"1.2.3"}})", "plan=a\\x0ab"},
          Case{200, "{}", "no data returned by gateway"}, Case{200, "[]", "!unexpected response format"},
          Case{200, "{", "!invalid JSON response from gateway"},
          Case{403, R"({"error":{"message":"not for hush"}})", "!API access denied"},
          Case{500, R"({"error":{"message":"broken"}})", "!API request failed"}}) {
        answer(kPath, c.status, c.body);
        const Credits credits = fetch_credits(key("hush"), settings, Cancel::never());
        const std::string shown = credits.message.empty() ? credits_text(credits, "") : "!" + credits.message;
        EXPECT_TRUE(shown.starts_with(c.shown)) << shown;
        EXPECT_FALSE(shown.contains("hush")) << shown;
    }
    asked = 0;
    const auto grok =
        fetch_credits({.source = CredentialSource::grok_subscription}, settings, Cancel::never());
    EXPECT_EQ(grok.message, "Sorvane credits are unavailable for a Grok subscription.");
    EXPECT_EQ(asked, 0);

    ResolvedCredential login = key("hush");
    login.team_id = "team.1";
    answer(kPath, 200, "{}");
    (void)fetch_credits(login, settings, Cancel::never());
    EXPECT_FALSE(last.contains("teamId")) << last;
}

TEST_F(AccountTest, ThePlanIsAskedForOnceAndKept) {
    answer("/coding-agent/v1/credits", 200, R"({"quillet":{}})");
    auto find_out = [&](const char* token, int64_t wait_ms = 5000) {
        return find_out_plan(key(token), settings, Deadline::in_ms(wait_ms), Cancel::never());
    };
    EXPECT_EQ(find_out("one"), PlanState::active);
    EXPECT_EQ(find_out("one"), PlanState::active);
    EXPECT_EQ(asked, 1);
    EXPECT_TRUE(folder.read(".zelk/quillet.json").contains(R"("no_plan":false)"));

    answer("/coding-agent/v1/credits", 200, "{}");
    EXPECT_EQ(find_out("silent"), PlanState::unknown);
    EXPECT_EQ(find_out("silent"), PlanState::unknown);
    EXPECT_EQ(asked, 2) << "who tells nothing isn't asked each time";

    note_plan(key("two"), PlanState::absent, "credits");
    note_plan_models(key("two"));
    EXPECT_EQ(known_plan(key("two")), PlanState::absent) << "the gateway's own word counts more";
    note_plan_models(key("three"));
    EXPECT_EQ(known_plan(key("three")), PlanState::active);
}

TEST(UsageWords, ReadAsPeopleWriteThem) {
    EXPECT_EQ(cents_text(123'405), "$1,234.05");
    EXPECT_EQ(cents_text(-5), "$0.00");
    EXPECT_EQ(cents_text(100'000'000), "$1,000,000.00");
    EXPECT_EQ(dollars_text(0.0123), "$0.0123");
    EXPECT_EQ(dollars_text(1234.567), "$1,234.57");
    EXPECT_EQ(short_count(45'678), "45.7K");
    EXPECT_EQ(short_tokens(45'678), "46K");
    EXPECT_EQ(short_tokens(1'234), "1.2K");
    EXPECT_EQ(short_tokens(999), "999");
    EXPECT_EQ(short_count(1'000'000'000'000), "1.0T");
    EXPECT_EQ(reset_text(0), "now");
    EXPECT_EQ(reset_text(30'000), "in 1m");
    EXPECT_EQ(reset_text(59 * 60'000 + 1000), "in 1h 0m");
    EXPECT_EQ(reset_text(52 * 3'600'000), "in 2d 4h");
    EXPECT_EQ(reset_text(INT64_MIN), "now");
    EXPECT_EQ(share_text(0.04), "<0.1%");
    EXPECT_EQ(share_text(0), "0.0%");
}

TEST(UsageShares, SplitAPeriodBySurface) {
    constexpr int64_t kToday = 19'782;  // the 29th of February 2024
    ChatGptUsage usage;
    usage.breakdown = {{kToday, {}, {{"work_desktop", "", 1}, {"vscode", "", 2}}},
                       {kToday - 1, {}, {{"desktop_app", "", 5}, {"Desktop_app", "", 0}}},
                       {kToday - 7, {}, {{"vscode", "", 100}}}};
    const auto shares = usage_shares(usage, ShareBy::surface, UsagePeriod::week, kToday * kDay);
    ASSERT_EQ(shares.size(), 2u);
    EXPECT_EQ(shares[0], (UsageShare{"desktop app", "", 75}));
    EXPECT_EQ(shares[1], (UsageShare{"vs code", "", 25}));
    EXPECT_EQ(days_of(UsagePeriod::month, kToday * kDay).first, kToday - 28);
    EXPECT_EQ(days_of(UsagePeriod::month, (kToday + 1) * kDay).first, kToday + 1);

    const ChatGptUsage::Activity activity{.as_of_day = kToday - 1, .days = {{kToday - 1, 7}}};
    EXPECT_EQ(tokens_in(activity, UsagePeriod::today, kToday * kDay), std::nullopt) << "not counted yet";
    EXPECT_EQ(tokens_in(activity, UsagePeriod::week, kToday * kDay), 7u);
}

}  // namespace
}  // namespace zelk::providers

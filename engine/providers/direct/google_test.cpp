/*
 * Runs the Google provider against a local model server and checks what is sent, which failures
 * come back and how a used-up plan is remembered. The fixture points the provider's base URL at
 * its server through a test switch, and send() turns either outcome into one string, leaving the
 * conversation so far in request_after or the failure in last. Each send builds a new provider, so
 * what one call leaves for the next, such as a plan's pause, can't sit in the provider object. The
 * arithmetic of the pause is also tested alone, with clock values given by hand.
 */
#include "engine/providers/direct/google.h"

#include <gtest/gtest.h>

#include "base/sync/deadline.h"
#include "base/test_switches.h"
#include "engine/providers/direct/google_models.h"
#include "engine/providers/direct/plan_pause.h"
#include "engine/providers/errors.h"
#include "tests/model_server/model_server.h"
#include "tests/temp_folder.h"

namespace zelk::providers {
namespace {

using test::ModelAnswer;
using test::ModelServer;

// Tests that need another account or a bad key pass their own token; otherwise one token serves
// both sources.
ResolvedCredential credential(CredentialSource source, std::string_view token = "hush") {
    return {.source = source, .token = Secret(token)};
}
const ResolvedCredential kKey = credential(CredentialSource::gemini_api_key),
                         kPlan = credential(CredentialSource::google_subscription);

struct GoogleTest : testing::Test {
    std::string send(const ModelRequest& request, const ResolvedCredential& credential) {
        auto reply = make_google_provider()->send_chat(request, credential, {}, Cancel::never());
        if (reply) {
            // The reply is added to the request just sent, so a test can go on with the
            // conversation from here.
            request_after = request;
            request_after.messages.emplace_back(reply->message);
            return reply->message.text;
        }
        // A failure without a message is told by its error's name, which lets a test compare one
        // string in both cases. request_after keeps what the last success left there.
        last = std::move(reply).error();
        return last.message.empty() ? std::string(last.error.name) : last.message;
    }

    // The shell tool has to be on offer, as the first test expects its prompt to be answered with
    // a call.
    static ModelRequest ask(std::string prompt) {
        return {.model = "gemini-4-neon",
                .messages = {UserMessage{.content = {.text = std::move(prompt)}}},
                .tools = {{"shell", "", "{}"}}};
    }

    // Needs load_models() to succeed, which the test expects even after a bad answer. Each id is
    // followed by a space, so the expected strings end in one too.
    std::string list() {
        std::string ids;
        auto models = make_google_provider()->load_models(key, Cancel::never());
        for (const ModelInfo& model : *models) ids += model.id + " ";
        return ids;
    }

    // Must stay above base, whose initializer asks it for its URL: members are built in the order
    // of their declaration.
    ModelServer server{test::tiny_model};
    test::TempEnvironment base{test_switch_name(TestSwitch::gemini_base_url), server.url("///").c_str()};
    ModelRequest request_after;
    ModelFailure last;
    // A member rather than the constant, so that a test can change whose models list() asks for.
    ResolvedCredential key = kKey;
};

// Takes two turns with each credential: the model calls a tool, gets the result, and must find its
// own signed thought in the second request.
TEST_F(GoogleTest, GoesOnWithItsThoughtsAfterACall) {
    for (const ResolvedCredential& by : {kKey, kPlan}) {
        EXPECT_EQ(send(ask("run ls"), by), "I'll do that.");
        const AssistantMessage& called = std::get<AssistantMessage>(request_after.messages.back());
        ASSERT_EQ(called.tool_calls.size(), 1u);
        ToolResult result{.call_id = called.tool_calls[0].id, .tool_name = "shell"};
        result.output = "a.txt";
        ModelRequest next = request_after;
        next.messages.emplace_back(std::move(result));
        EXPECT_TRUE(send(next, by).contains("a.txt"));
        // The last request is the second turn. The first had no thought to send back yet.
        const http::ServerRequest seen = server.requests().back().http;
        EXPECT_TRUE(seen.body.contains(R"({"type":"thought","signature":"c2ln","summary")")) << seen.body;
        // The two credentials go to different targets: the suffix must be missing in the loop's
        // first round, with the key, and present in the second, with the plan.
        EXPECT_EQ(seen.target.ends_with(":createPerUserQuota"), by.source == kPlan.source);
    }
}

TEST_F(GoogleTest, SendsOnlyWhatMayGoOut) {
    ModelRequest request = ask("x");
    // A token of another source is refused although it isn't empty.
    EXPECT_EQ(send(request, credential(CredentialSource::zelk_login)), "GeminiCredentialRequired");
    EXPECT_EQ(send(request, credential(CredentialSource::gemini_api_key, "")), "GeminiCredentialRequired");
    // A line break makes the key invalid, whereas an empty one above counts as no credential at
    // all.
    EXPECT_EQ(send(request, credential(CredentialSource::gemini_api_key, "a\nb")), "InvalidGeminiApiKey");
    request.effort = "minimal";
    EXPECT_EQ(send(request, kKey), "UnsupportedGoogleThinkingLevel");
    EXPECT_TRUE(last.error.text.ends_with("supported levels: low, medium, high, xhigh")) << last.error.text;
    // None of the four refusals above may have reached the server.
    EXPECT_TRUE(server.requests().empty());

    // In capitals, this level still passes where "minimal" did not.
    request.effort = "AUTO";
    request.max_output_tokens = 4096;
    // The reply doesn't matter here, only that one request arrived and what its body holds.
    send(request, kKey);
    ASSERT_EQ(server.requests().size(), 1u) << last.details;
    EXPECT_FALSE(server.requests().back().http.body.contains("max_output_tokens"));

    test::TempEnvironment elsewhere(test_switch_name(TestSwitch::gemini_base_url), "https://example.org");
    EXPECT_EQ(send(request, kKey), "InvalidE2EGeminiBaseUrl");
}

// Follows one plan through its pause: a refusal begins it, the test clock counts it down, a key
// isn't held up by it, and it ends with a successful ordered try or when its time is over.
TEST_F(GoogleTest, AUsedUpPlanIsNotAskedAgainBeforeItIsBack) {
    TestClock clock(1'000'000'000);
    const std::string spent =
        R"({"error":{"message":"You reached your monthly allowance","details":[)"
        R"({"@type":"type.googleapis.com/google.rpc.RetryInfo","retryDelay":"7200s"}]}})";
    bool used_up = true;
    // Reads used_up by reference, so flipping the flag changes what later requests are answered.
    ModelServer plan([&](const test::ModelRequest&) {
        return used_up ? ModelAnswer{.status = 429, .body = spent} : ModelAnswer{.text = "hi"};
    });
    test::TempEnvironment there(test_switch_name(TestSwitch::gemini_base_url), plan.url().c_str());
    auto asked = [&] { return plan.requests().size(); };
    const std::string notice = "Monthly Google AI Ultra plan allowance used up; resets in ";

    EXPECT_TRUE(send(ask("a"), kPlan).starts_with(notice + "2 h."));
    EXPECT_TRUE(last.plan_paused);
    // 7200 s less 3600.5 s leaves 3599.5 s, which left() rounds up to 3600: hence the 1 h and the
    // 3600 below.
    clock.advance(3'600'500);
    EXPECT_TRUE(send(ask("b"), kPlan).starts_with(notice + "1 h."));
    EXPECT_EQ(last.error_class, ProviderErrorClass::quota_exhausted);
    EXPECT_EQ(last.retry_after_s, 3600u);
    // Still one, so the second failure came from the pause and not from the server.
    EXPECT_EQ(asked(), 1u);

    EXPECT_TRUE(send(ask("c"), kKey).starts_with("Daily limit reached for Gemini"));  // has its own limit
    EXPECT_EQ(asked(), 2u);

    ModelRequest ordered = ask("d");
    // A try that a person orders goes out in spite of the pause. The refusal it meets leaves the
    // plan paused.
    ordered.person_retry = true;
    send(ordered, kPlan);
    EXPECT_EQ(asked(), 3u);
    used_up = false;
    // The server would answer by now, but an ordinary request doesn't find out while the pause
    // stands.
    EXPECT_TRUE(send(ask("e"), kPlan).starts_with(notice));
    // Success of the ordered try ends the pause, so the ordinary request after it goes out as
    // well.
    EXPECT_EQ(send(ordered, kPlan), "hi");
    EXPECT_EQ(send(ask("f"), kPlan), "hi");  // it was bought anew

    used_up = true;
    send(ask("g"), kPlan);
    used_up = false;
    // Exactly the 7200 s of the latest refusal: the pause is over once the time gone equals its
    // length, not only after it.
    clock.advance(7'200'000);
    EXPECT_EQ(send(ask("h"), kPlan), "hi");
}

TEST(PlanPause, EndsWhateverTheClocksDoAndEvenWhenNobodyToldWhen) {
    constexpr int64_t kMinute = 60'000;
    PlanPause pause;
    EXPECT_FALSE(pause.left().paused);
    pause.begin(600, {0, 0});
    // The wall clock says -50 minutes and the monotonic one 4. The greater counts, so 600 - 240 =
    // 360 s are left.
    EXPECT_EQ(pause.left({-50 * kMinute, 4 * kMinute}).seconds, 360u) << "somebody set the clock back";
    // The wall clock alone reaches the 600 s, and one clock is enough.
    EXPECT_FALSE(pause.left({10 * kMinute, 0}).paused) << "the machine slept";
    // With no length given, an hour stands in: minute 59 is still paused, minute 60 is not.
    pause.begin({}, {0, 0});
    EXPECT_TRUE(pause.left({59 * kMinute, 59 * kMinute}).paused);
    EXPECT_FALSE(pause.left({60 * kMinute, 60 * kMinute}).paused) << "not every front end orders a try";
}

TEST_F(GoogleTest, OffersTheChatModelsOfAKey) {
    // What is passed as `more` must bring its own leading comma, as it is put right behind the
    // methods.
    auto model = [](std::string_view name, std::string_view more = "") {
        return R"({"name":"models/)" + std::string(name) +
               R"(","supportedGenerationMethods":["generateContent"])" + std::string(more) + "}";
    };
    // Only gemini-4-neon of this page may be offered. The others fail by version, suffix, capitals
    // or missing methods, and the second page repeats gemini-4-neon to show that it is listed
    // once.
    const std::string first = R"({"nextPageToken":"a b","models":[)" + model("gemini-4-neon") + "," +
                              model("gemini-2.5-flash") + "," + model("gemini-4-neon-tts") + "," +
                              model("Gemini-4-Neon") + R"(,{"name":"models/gemini-x"}]})",
                      second =
                          R"({"models":[)" +
                          model("gemini-3.5-pro", R"(,"displayName":" Pro ","inputTokenLimit":5000000000)") +
                          "," + model("gemini-4-hydrogen") + "," + model("gemini-4-neon") + "]}";
    // While this is empty the server hands out the two pages; otherwise each request gets this one
    // body.
    std::string answer;
    int status = 200;
    server.serve("/v1beta/models", [&](const http::ServerRequest& request, http::Responder& responder) {
        // The token "a b" must come back percent-encoded, or the first page is served again.
        const bool more = request.target.ends_with("&pageToken=a%20b");
        const std::string own = !answer.empty() ? answer : more ? second : first;  // may outlive the test
        responder.reply(status, {}, own);
    });
    EXPECT_EQ(list(), "gemini-4-hydrogen gemini-4-neon gemini-3.5-pro ");
    auto pro = make_google_provider()->load_models(key, Cancel::never())->back();
    EXPECT_EQ(pro.name, "Pro");
    // 5000000000 doesn't fit into 32 bits and is capped at the greatest value that does.
    EXPECT_EQ(pro.context_window, 4294967295u);

    const std::string known = "gemini-4-hydrogen gemini-4-neon gemini-4-carbon gemini-3.5-flash-lite ";
    // The last of these names a next page each time, so the provider has to stop by itself.
    for (const char* bad : {"[]", R"({"models":[]})", R"({"nextPageToken":"for ever"})"}) {
        answer = bad;
        key = credential(CredentialSource::gemini_api_key, bad);  // another account
        EXPECT_EQ(list(), known) << bad;
    }
    // Well-formed JSON whose only fault is its size: 2 << 20 spaces are 2 MiB.
    answer = R"({"models":[)" + std::string(2 << 20, ' ') + "]}";
    key = credential(CredentialSource::gemini_api_key, "large");
    EXPECT_EQ(list(), known);
    status = 403;
    key = credential(CredentialSource::gemini_api_key, "refused");
    EXPECT_EQ(list(), known);
    key = kPlan;
    EXPECT_EQ(list(), known);
}

}  // namespace
}  // namespace zelk::providers

/*
 * Checks which sentence, class and retry hints google_failure gives for a refusal, for a Google
 * sign-in as well as for an API key. Small helpers build error bodies in Google's JSON shape, and
 * told flattens the resulting failure into one string, so that a single comparison covers the
 * message and what lies behind it. The first test runs a table of answers through both kinds of
 * credential and then varies the retry time. The second feeds bodies that are too deep, too large
 * or too long to show, and messages that repeat the key.
 */
#include "engine/providers/direct/google_errors.h"

#include <gtest/gtest.h>

#include "engine/config/service.h"
#include "engine/providers/errors.h"

namespace zelk::providers {
namespace {

// Starts with a full stop because a reset time may or may not come before it: "used up; resets in
// 10 min. All Gemini…" and "used up. All Gemini…" are both built with it.
constexpr std::string_view kPlanAdvice =
    ". All Gemini models share it. Use a Gemini API key: zelk login google --api-key. Help: ";

std::string body(std::string_view message, std::string_view details = "") {
    return R"({"error":{"code":0,"message":")" + std::string(message) + R"(","details":[)" +
           std::string(details) + "]}}";
}
// members is the inside of an object without its braces. It follows a comma, so an empty one would
// make the JSON invalid.
std::string detail(std::string_view type, std::string_view members) {
    return R"({"@type":"type.googleapis.com/google.rpc.)" + std::string(type) + "\"," + std::string(members) +
           "}";
}
// Puts a per-minute quota ahead of the one under test. The daily case whose message is just "x"
// therefore passes only if the search goes on past the first violation.
std::string violation(std::string_view members) {
    return detail("QuotaFailure",
                  R"("violations":[{"quotaId":"RequestsPerMinute"},{)" + std::string(members) + "}]");
}

// What people read, the class, and behind them what the next try needs: "+" the credential must change, "!"
// the plan is used up, the seconds to wait, the delays.
std::string told(bool on_plan, int status, const std::string& answer,
                 std::optional<uint32_t> retry_after = {}) {
    // A word that can be planted in a message; where Google's words repeat it, the expected text
    // has **** in its place.
    const Secret key("hush");
    const ModelFailure failure = google_failure({on_plan, status, answer, retry_after, key});
    std::string text = failure.message + " | " + std::string(class_word(*failure.error_class));
    // The marks come in a fixed order that the expected strings must follow: a 429 with a
    // ten-minute wait ends in "quota_exhausted ! 600", a 503 on a plan in "unavailable 2000ms
    // 4000ms".
    if (failure.needs_credential_change) text += " +";
    if (failure.plan_paused) text += " !";
    if (failure.retry_after_s) text += " " + std::to_string(*failure.retry_after_s);
    for (uint32_t delay : failure.retry_delays_ms) text += " " + std::to_string(delay) + "ms";
    return text;
}

TEST(GoogleErrors, SayWhatToDo) {
    struct Case {
        int status;
        std::string answer, on_plan, with_key;  // with_key: the same where it is empty
    };
    // Ends with the class and the "+" mark, so it is a whole expected result and not just a
    // message. A plan gets it for a rejected key (400), for 402 and for a 403 with an empty body.
    const std::string no_plan =
        "Your Google account needs an active Google AI Ultra subscription to use your plan in zelk. Upgrade "
        "to "
        "Google AI Ultra: " +
        std::string(config::kGoogleUpgradePage) +
        ". Or use a Gemini API key: zelk login google --api-key. | forbidden +";
    // Names no model, since the plan's allowance is shared by all of them. The wording for a key
    // does name one where the answer gives it, as with gemini-x.
    const std::string used_up = "Monthly Google AI Ultra plan allowance used up";
    const std::string advice = std::string(kPlanAdvice) + std::string(config::kGoogleHelpPage);
    const std::string switch_model = ". Switch models or try again after reset.";
    // Some rows pin which clue wins when an answer holds several. On a plan, insufficient scopes
    // go ahead of SERVICE_DISABLED, and a daily quota of value 0 means that the model isn't
    // available, not that it is used up. For 429 the wait matters too: none given counts as 15 s,
    // "12.5s" is rounded up to 13, "12.s" is malformed and falls back to 15, and "600s" turns a
    // rate limit into a spent quota. A 402 with an empty message shows a key's user the raw body.
    const Case cases[] = {
        {400, body("API key not valid. Please pass one."), no_plan,
         "Google refused this Gemini API key. Paste a valid key: zelk login google --api-key. | forbidden +"},
        {400, body("x", detail("ErrorInfo", R"("reason":"API_KEY_INVALID")")), no_plan,
         "Google refused this Gemini API key. Paste a valid key: zelk login google --api-key. | forbidden +"},
        {400, body("User Location is not supported for the API use."),
         "Gemini API is not available in your current location. | invalid_request", ""},
        {400, body("previous_interaction_id is gone"),
         "Gemini rejected stored interaction state; stateless mode is required. | invalid_request", ""},
        {400, body("It isn't supported for this request"),
         "This Gemini model is unavailable on this route. Switch to a supported Gemini model. | "
         "invalid_request",
         ""},
        {400, body("The input token count (9) exceeds the maximum number of tokens allowed (8)."),
         "Gemini request exceeds the context window. | invalid_request", ""},
        {400, "nonsense", "Gemini request failed (HTTP 400). | invalid_request", ""},
        {401, body("Who are you, hush?"),
         "Google authentication failed. Sign in with Google again. | unauthorized",
         "Google refused this Gemini API key (HTTP 401). Who are you, ****? | unauthorized"},
        {402, body(""), no_plan,
         R"(Google refused this Gemini API key (HTTP 402). {"error":{"code":0,"message":"","details":[]}} | forbidden)"},
        {403,
         body("Request had insufficient authentication scopes.",
              detail("ErrorInfo", R"("reason":"SERVICE_DISABLED")")),
         "Sign in with Google again. | forbidden",
         "Google refused this Gemini API key (HTTP 403). Request had insufficient authentication scopes. | "
         "forbidden"},
        {403, body("x", detail("ErrorInfo", R"("reason":"SERVICE_DISABLED")")),
         "Generative Language API is disabled for this Google project. | forbidden", ""},
        {403, body("The OAuth client is not authorized"),
         "Google has turned off sign-in for zelk. Use a Gemini API key, or update zelk. | forbidden", ""},
        {403, body("needs serviceusage.services.use"),
         "Google is still setting up your plan for zelk. Try again in a few minutes. | forbidden",
         "Google refused this Gemini API key (HTTP 403). needs serviceusage.services.use | forbidden"},
        {403, "", no_plan, "Google refused this Gemini API key (HTTP 403). | forbidden"},
        {404, "", "Gemini endpoint or project is not allowlisted (HTTP 404). | provider_error", ""},
        {413, "", "Gemini request failed (HTTP 413). | request_too_large", ""},
        {500, "", "Gemini service error (HTTP 500); please retry. | server_error", ""},
        {503, "", "Gemini service error (HTTP 503); please retry. | unavailable 2000ms 4000ms",
         "Gemini service error (HTTP 503); please retry. | unavailable"},

        {429, "", "Rate limited by Gemini; retry in 15 s. | rate_limited 15", ""},
        {429, body("x", detail("RetryInfo", R"("retryDelay":"12.5s")")),
         "Rate limited by Gemini; retry in 13 s. | rate_limited 13", ""},
        {429, body("x", detail("RetryInfo", R"("retryDelay":"12.s")")),
         "Rate limited by Gemini; retry in 15 s. | rate_limited 15", ""},
        {429, body("x", detail("RetryInfo", R"("retryDelay":"600s")")),
         used_up + "; resets in 10 min" + advice + " | quota_exhausted ! 600",
         "Daily limit reached for Gemini; resets in 10 min" + switch_model + " | quota_exhausted ! 600"},
        {429, body("x", violation(R"("quotaId":"RequestsPerDay","quotaDimensions":{"model":"gemini-x"})")),
         used_up + advice + " | quota_exhausted !",
         "Daily limit reached for gemini-x" + switch_model + " | quota_exhausted !"},
        {429,
         body("You reached your monthly allowance for gemini-y now",
              violation(R"("quotaId":"PerDay","quotaDimensions":{"model":"gem\u0069ni"})")),
         used_up + advice + " | quota_exhausted !",
         "Daily limit reached for Gemini" + switch_model + " | quota_exhausted !"},
        {429,
         body("x",
              violation(R"("quotaId":"PerDay","quotaValue":"0","quotaDimensions":{"model":"gemini-x"})")),
         "Gemini model gemini-x is unavailable on this route. Switch to a supported Gemini model. | "
         "invalid_request",
         ""},
        {429, body("Rate limit exceeded for model gemini-z (limit: 0 requests per day)"),
         "Gemini model gemini-z is unavailable on this route. Switch to a supported Gemini model. | "
         "invalid_request",
         ""},
        {429, body("Rate limit exceeded for model gemini-z (requests per day)"),
         used_up + advice + " | quota_exhausted !",
         "Daily limit reached for gemini-z" + switch_model + " | quota_exhausted !"},
        {429, body("Please upgrade your tier"),
         "This Gemini model is unavailable on this route. Switch to a supported Gemini model. | "
         "invalid_request",
         ""},
    };
    // No retry time is passed in here, so the waits in the table come from the body or from the
    // default.
    for (const Case& c : cases) {
        EXPECT_EQ(told(true, c.status, c.answer), c.on_plan) << c.answer;
        EXPECT_EQ(told(false, c.status, c.answer), c.with_key.empty() ? c.on_plan : c.with_key) << c.answer;
    }
    // With an empty body, the retry time passed in replaces the default of 15 s. 45 s is still a
    // rate limit, while 300 s counts as a spent daily quota, so the border lies between them.
    EXPECT_EQ(told(true, 429, "", 45), "Rate limited by Gemini; retry in 45 s. | rate_limited 45");
    EXPECT_EQ(told(false, 429, "", 300),
              "Daily limit reached for Gemini; resets in 5 min" + switch_model + " | quota_exhausted ! 300");
    // A server error keeps the wait for the next try, though its sentence doesn't mention it.
    EXPECT_EQ(told(true, 500, "", 7), "Gemini service error (HTTP 500); please retry. | server_error 7");
}

TEST(GoogleErrors, SurviveHostileAnswers) {
    // Leaves both objects open and ends in a comma; each body below adds a member "x" and closes
    // them. The message is one that is recognised, so the result tells whether the body was read
    // at all.
    const std::string wish = R"({"error":{"message":"API key not valid",)";
    // Two objects and 30 arrays make 32 levels, which are still read. With 31 arrays there are 33,
    // and the answer is treated like one that isn't JSON, with only the status to go by.
    const std::string deep = wish + R"("x":)" + std::string(30, '[') + std::string(30, ']') + "}}";
    const std::string deeper = wish + R"("x":)" + std::string(31, '[') + std::string(31, ']') + "}}";
    // The filler alone is 8192 bytes, so the whole body is longer than that and must go unread
    // although it is well formed.
    const std::string large = wish + R"("x":")" + std::string(8192, 'x') + "\"}}";
    EXPECT_TRUE(told(true, 400, deep).ends_with("forbidden +"));
    EXPECT_EQ(told(true, 400, deeper), "Gemini request failed (HTTP 400). | invalid_request");
    EXPECT_EQ(told(true, 400, large), "Gemini request failed (HTTP 400). | invalid_request");

    // A long one is cut between characters, and never shows a part of the key.
    std::string words = "x";
    // Each é takes two bytes in UTF-8, so words grows to 201 bytes. Two copies put the key at byte
    // 403, behind the cut.
    for (int i = 0; i < 100; ++i) words += "é";
    const std::string shown = told(false, 401, body(words + words + " hush"));
    // 256 bytes are meant for Google's words and 80 for ours, of which the sentence before them
    // and the class after them need 62.
    EXPECT_LE(shown.size(), 256 + 80u);
    // Whole characters right before the separator show that the cut left no half of one behind.
    EXPECT_TRUE(shown.contains("éé | unauthorized")) << shown;
    // The last letter is a JSON escape, so the key appears only once the message is decoded.
    // Masking the raw body alone would miss it.
    EXPECT_FALSE(told(false, 401, body("hus\\u0068")).contains("hush"));
}

}  // namespace
}  // namespace zelk::providers

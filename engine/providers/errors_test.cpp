/*
 * Checks the error functions with tables of inputs and exact outputs. The first test chains
 * `classify_status` and `refine_rate_limit` as a caller would; the others cover masking and
 * limits, the line for people, and the small parsers for headers and quota phrases.
 */
#include "engine/providers/errors.h"

#include <gtest/gtest.h>

namespace zelk::providers {
namespace {

TEST(ProviderErrors, StatusAndBodyChooseTheClass) {
    struct Case {
        int status;
        std::string_view body, word;
    };
    // The cases walk through the nestings that `find_error_code` knows. A bare top-level "type"
    // must not count, so that one stays rate_limited.
    for (const Case& c :
         {Case{400, "", "invalid_request"}, Case{404, "", "none"}, Case{429, "slow down", "rate_limited"},
          Case{429, R"({"code":"insufficient_quota"})", "quota_exhausted"},
          Case{429, R"({"error":{"code":"insufficient_quota"}})", "quota_exhausted"},
          Case{429, R"({"providerError":{"type":"insufficient_quota"}})", "quota_exhausted"},
          Case{429, R"({"error":{"type":"error","error":{"code":"insufficient_quota"}}})", "quota_exhausted"},
          Case{429, R"({"type":"insufficient_quota"})", "rate_limited"}, Case{501, "", "none"},
          Case{599, "", "server_error"}}) {
        auto found = classify_status(c.status);
        // Without a class there is nothing to refine, so 404 and 501 become "none".
        EXPECT_EQ(found ? class_word(refine_rate_limit(*found, c.body)) : "none", c.word)
            << c.status << c.body;
    }
}

TEST(ProviderErrors, BodiesAreBoundedAndMasked) {
    // The secrets contain quotation marks, so inside JSON they have a second, escaped form, and
    // the end of the first can overlap the start of the other.
    const Secret secrets[] = {Secret("key-\"1\""), Secret("1\"x")};
    struct Case {
        std::string body, readable;
    };
    // In the second case the rewritten value key-\"1\"x has ten characters. The first secret
    // covers nine and the other the last four, so ten asterisks remain. The last two cases are one
    // past their limits, 64 levels and 65536 bytes; the brackets would not parse either, but
    // nesting is reported first.
    for (const Case& c :
         {Case{"plain key-\"1\" text", "plain ******* text"},
          Case{R"( { "a" : "\u006bey-\"1\"x" } )", R"({"a":"**********"})"},  // both, overlapping
          Case{"[broken", "Provider error details could not be decoded"},
          Case{std::string(65, '['), "Provider error details exceeded the nesting limit"},
          Case{std::string(65537, 'x'), "Provider error details exceeded the local limit"}})
        EXPECT_EQ(readable_error_body(c.body, secrets), c.readable);
}

TEST(ProviderErrors, OneLineTellsWhatHappened) {
    struct Case {
        int status;
        std::string_view body, line;
    };
    // The same plan phrase comes with 403 and with 401, and only the first may gain a hint.
    for (const Case& c :
         {Case{502, "", "HTTP 502"}, Case{502, "bad gateway", "HTTP 502: bad gateway"},
          Case{429, R"({"error":{"message":"Slow down","code":"busy","provider":"acme"}})",
               "API request failed · HTTP 429 · Provider: acme · busy: Slow down"},
          Case{400, R"({"error":{"message":"busy","type":"busy"}})", "API request failed · HTTP 400 · busy"},
          Case{400, R"({"error":{"message":"None. Providers considered: a, b. Sorry"}})",
               "API request failed · HTTP 400 · Provider: a, b · None. Providers considered: a, b. Sorry"},
          Case{403, R"({"error":{"message":"Key SCOPED to Brantel Quillet"}})",
               "API access denied · HTTP 403 · Key SCOPED to Brantel Quillet · This API key works only with "
               "Quillet models at standard speed. Choose one under Quillet in /models, or use a standard API "
               "key."},
          Case{401,
               R"({"error":{"message":"No such key: sk-proj-0123456789abcdef","code":"invalid_api_key"}})",
               "API access denied · HTTP 401 · invalid_api_key: No such key: [redacted]"},
          Case{401, R"({"error":{"message":"scoped to Brantel Quillet"}})",
               "API access denied · HTTP 401 · scoped to Brantel Quillet"},
          Case{400, R"({"error":{"message":"No key sk-abcdefgh-12345678"}})",
               "API request failed · HTTP 400 · No key [redacted]"},
          Case{400, "\x1b[2J", "HTTP 400: \\x1b[2J"}})
        EXPECT_EQ(refusal_line(c.status, c.body), c.line);
    // The prefix takes 10 bytes, each é two and the dots three: 10 + 4 + 3 = 17, so exactly two
    // letters fit and none is split.
    EXPECT_EQ(refusal_line(500, "ééééé", 17), "HTTP 500: éé...");
}

TEST(ProviderErrors, ReadsHeadersAndQuotaPhrases) {
    EXPECT_EQ(retry_after_seconds(" 120 "), 120u);
    // Too large for 32 bits, yet still a number, so it becomes the maximum instead of being
    // dropped.
    EXPECT_EQ(retry_after_seconds("99999999999999999999"), UINT32_MAX);
    EXPECT_FALSE(retry_after_seconds("Wed, 21 Oct 2026 07:28:00 GMT"));
    EXPECT_TRUE(quota_window(" (Limit: 0 requests per day) left")->limit_is_zero);
    EXPECT_FALSE(quota_window(" (limit: 50 tokens per month)")->limit_is_zero);
    // A window without a limit is accepted, and its limit does not count as zero.
    EXPECT_FALSE(quota_window(" (usage per month)")->limit_is_zero);
    EXPECT_FALSE(quota_window(" (usage per year)"));
}

}  // namespace
}  // namespace zelk::providers

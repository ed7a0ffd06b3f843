/*
 * Feeds refusal_notice raw bodies and compares text and detail literally. The cases cover
 * redaction, the fallback title, the provider's name and where it comes from, the hint on a 403,
 * and a body that isn't JSON.
 */
#include "engine/agent/retry/provider_failure.h"

#include <gtest/gtest.h>

#include "engine/providers/errors.h"

namespace zelk::agent {
namespace {

TEST(RefusalNotice, SaysWhatTheProviderSaidWithoutSecrets) {
    using providers::ProviderErrorClass;
    struct Case {
        uint32_t status;  // 0: none came
        std::string_view body, text, detail;
    };
    // In the first case the provider is a number and so is missing from the detail; in the second
    // it is taken from the message's own list.
    for (const Case& c :
         {Case{400,
               R"({"error":{"message":"Bad key sk-proj-0123456789abcdef","code":"invalid","provider":7}})",
               "Bad key [redacted]", "HTTP 400 · invalid"},
          Case{400, R"({"error":{"message":"None. Providers considered: a, b. Sorry"}})",
               "None. Providers considered: a, b. Sorry", "HTTP 400 · Provider: a, b"},
          Case{
              403, R"({"error":{"message":"Your QUILLET credits are used up. So sad"}})",
              "Your QUILLET credits are used up. So sad\n└ This API key spends only Quillet credit. Wait for "
              "the next billing period, or use a standard API key or /login.",
              "HTTP 403"},
          Case{403, R"({"error":{}})", "API access denied", "HTTP 403"},
          Case{0, "token=abcdefgh went wrong", "token=[redacted] went wrong", "HTTP 429"}}) {
        providers::ModelFailure failure{.error_class = ProviderErrorClass::rate_limited};
        // Left unset for 0, so the last case gets its 429 from the class above.
        if (c.status) failure.http_status = c.status;
        failure.details = c.body;
        const SessionText notice = refusal_notice(failure, true);
        EXPECT_EQ(notice.text, c.text);
        EXPECT_EQ(notice.detail, c.detail);
    }
}

}  // namespace
}  // namespace zelk::agent

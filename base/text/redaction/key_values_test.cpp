/*
 * Pins down which values redact_key_values hides behind a sensitive name, and how
 * displayed_arguments writes a JSON object out again: without blanks between its parts, with
 * secrets hidden and long strings cut short.
 */
#include "base/text/redaction/key_values.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(KeyValues, HideWhatStandsBehindASensitiveName) {
    struct Case {
        std::string_view text, shown;
    };
    // The quotes around a value stay, escaped ones too. Behind max_tokens a number is shown but a
    // word is hidden, and a value that is empty or hidden already is left as it is.
    for (const Case& c : {
             Case{"run with TOKEN=xyz now", "run with TOKEN=[redacted] now"},
             Case{R"(password: "a \"b\" c" x)", R"(password: "[redacted]" x)"},
             Case{R"({\"api_key\": \"abc\"})", R"({\"api_key\": \"[redacted]\"})"},
             Case{"mypassword = 'it''s'", "mypassword = '[redacted]''s'"},
             Case{"DB_PASS=abc all_pass=yes mysql-passwd: abc",
                  "DB_PASS=[redacted] all_pass=yes mysql-passwd: [redacted]"},
             Case{"max_tokens=4096, max_tokens=lots", "max_tokens=4096, max_tokens=[redacted]"},
             Case{"secret=[REDACTED] secret= \n", "secret=[REDACTED] secret= \n"},
             Case{"key=abc; token", "key=abc; token"},
         })
        EXPECT_EQ(redact_key_values(c.text), c.shown);
}

TEST(KeyValues, ArgumentsAreShownShortAndWithoutSecrets) {
    EXPECT_EQ(displayed_arguments(R"({ "command": "curl -H token=abc", "n": 1.50, "list": [null, "é"] })"),
              R"({"command":"curl -H token=[redacted]","n":1.50,"list":[null,"é"]})");
    EXPECT_EQ(displayed_arguments(R"({"command":"curl -u me:word -H 'Authorization: Bearer abcdefgh'"})"),
              R"({"command":"curl -u me:[redacted] -H 'Authorization: [redacted]'"})");
    EXPECT_EQ(displayed_arguments(R"({"headers":{"api_key":"abc"}})"),
              R"({"headers":{"api_key":"[redacted]"}})");
    // Of 5000 bytes 4096 are shown, and the note counts the other 904.
    EXPECT_EQ(displayed_arguments("{\"text\":\"" + std::string(5000, 'x') + "\"}"),
              "{\"text\":\"" + std::string(4096, 'x') + "…[904 more bytes]\"}");
    // A list, a number, nothing at all and broken JSON are no object, and give an empty string.
    for (std::string_view other : {"[1]", "", "{", "7"}) EXPECT_EQ(displayed_arguments(other), "") << other;
}

}  // namespace
}  // namespace zelk

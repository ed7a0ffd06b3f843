/*
 * These tests feed raw JSON to the readers of a server's question and compare the error name that
 * comes back, with an empty name for success. They follow a question through its stages: the
 * schema is read into a form, the person's content is held against that form, and a link is
 * checked before it may be shown. The level is part of the input, as a field taken at one level
 * can be refused at another.
 */
#include "engine/extensions/mcp/questions/form.h"

#include <gtest/gtest.h>

#include "engine/extensions/mcp/questions/question.h"

namespace zelk::extensions::mcp {
namespace {

// Wraps one field, named f, in an otherwise plain object schema and gives back the name of the
// error, or an empty view when the form was read. The text is pasted in as it is and the parse
// isn't checked, so a row must hold valid JSON.
std::string_view refusal(const std::string& field, FormLevel level = FormLevel::newest) {
    auto schema = json::Document::parse(R"({"type":"object","properties":{"f":)" + field + "}}");
    auto form = read_form(schema->root(), level);
    return form ? "" : form.error().name;
}

TEST(McpForm, TakesASmallPartOfJsonSchema) {
    struct Case {
        std::string field;
        std::string_view error;
        FormLevel level = FormLevel::newest;
    };
    for (const Case& c : {
             // Bounds include their ends: a minimum and a maximum of 10 leave one valid number.
             // The format hostname appears twice, refused at the newest level and taken at the
             // client level.
             Case{R"({"type":"string","minLength":1,"maxLength":3,"format":"email"})", ""},
             Case{R"({"type":"string","enum":["a","b"],"enumNames":["A","B"]})", ""},
             Case{R"({"type":"array","items":{"type":"string","enum":["a","b"]},"minItems":1})", ""},
             Case{R"({"type":"integer","minimum":10,"maximum":10,"default":10})", ""},
             Case{R"({"type":"integer","minimum":10,"maximum":9.5})", "InvalidSchema"},
             Case{R"({"type":"string","minLength":5,"maxLength":3})", "InvalidSchema"},
             Case{R"({"type":"string","maxLength":65537})", "LimitExceeded"},
             Case{R"({"type":"string","enum":["x","x"]})", "InvalidSchema"},
             Case{R"({"type":"string","enum":[1]})", "UnsupportedSchema"},
             Case{R"({"type":"string","format":"hostname"})", "UnsupportedSchema"},
             Case{R"({"type":"string","format":"hostname"})", "", FormLevel::client},
             Case{R"({"type":"string","pattern":"^a$"})", "UnsupportedSchema", FormLevel::first},
             Case{R"({"type":"object"})", "UnsupportedSchema"},
             Case{R"({"type":"number","default":"x"})", "InvalidResponse"},
             Case{R"({"type":"string","title":"Recovery code"})", "SecretField"},
         })
        EXPECT_EQ(refusal(c.field, c.level), c.error) << c.field;
    // Whole words count, not parts of them: pin is a secret and spinner isn't, API_KEY is one and
    // apiKeyboard isn't. The word key alone isn't enough.
    for (const char* name : {"userPassword", "API_KEY", "cardNumber", "pin", "URLToken"})
        EXPECT_TRUE(looks_like_secret(name)) << name;
    for (const char* name : {"spinner", "tokens", "key", "apiKeyboard"})
        EXPECT_FALSE(looks_like_secret(name)) << name;
}

TEST(McpForm, ChecksEachAnswer) {
    auto schema = json::Document::parse(R"({"type":"object","required":["n"],"properties":{
        "n":{"type":"integer","multipleOf":5},"t":{"type":"string","maxLength":3},"d":{"type":"string","format":"date-time"},
        "m":{"type":"array","items":{"type":"string","enum":["a","b"]}},"e":{"type":"string","format":"email"}}})");
    const Form form = read_form(schema->root(), FormLevel::newest).value();
    // 1e1 is 10, so it passes as an integer and as a multiple of 5. The text "äöü" takes six bytes
    // in UTF-8 but has three characters, and those are what maxLength counts.
    for (const char* good : {R"({"n":10})", R"({"n":1e1,"t":"äöü"})", R"({"n":0,"m":["b","a"]})",
                             R"({"n":5,"d":"2024-05-01t10:20:30.5+05:30","e":"a@b.c"})"})
        EXPECT_TRUE(check_content(form, json::Document::parse(good)->root())) << good;
    // Among these are a field that the schema doesn't name, 29 February of a year that had none,
    // and a time without an offset.
    for (const char* bad : {"{}", "[]", R"({"n":"10"})", R"({"n":5.5})", R"({"n":4})",
                            R"({"n":5,"t":"long"})", R"({"n":5,"m":["a","a"]})", R"({"n":5,"m":["c"]})",
                            R"({"n":5,"x":1})", R"({"n":5,"d":"2023-02-29T10:20:30Z"})",
                            R"({"n":5,"d":"2024-05-01T10:20:30"})", R"({"n":5,"e":"a@b"})"})
        EXPECT_EQ(check_content(form, json::Document::parse(bad)->root()).error(), "InvalidResponse") << bad;
}

TEST(McpQuestion, OnlySafeLinksAreShown) {
    // The level is second because this input has both a mode and an elicitationId: the first level
    // refuses a mode, and the newest refuses the id.
    auto error = [](const std::string& url) {
        auto read = read_question(R"({"mode":"url","message":"m","elicitationId":"1","url":")" + url + "\"}",
                                  FormLevel::second);
        return read ? std::string_view() : read.error().name;
    };
    EXPECT_EQ(error("https://a.example/x?y"), "");
    EXPECT_EQ(error("http://localhost:8080/"), "");
    EXPECT_EQ(error("http://a.example/"), "InsecureUrl");
    EXPECT_EQ(error("https://u:p@a.example/"), "InvalidUrl");
    EXPECT_EQ(error("javascript:alert(1)"), "InvalidUrl");
    EXPECT_EQ(error("https://a.example/ x"), "InvalidUrl");
}

}  // namespace
}  // namespace zelk::extensions::mcp

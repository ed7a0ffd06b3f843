/*
 * Checks read_subagent_request from outside, through JSON text alone. The first test runs a table
 * of faulty calls and compares the code of each refusal and a piece of its text; the second holds
 * the leniencies in place, such as blank fields, the request wrapper and repeated names. Rewording
 * a refusal can break the first test, since parts of the texts are written out here.
 */
#include "engine/tools/subagent/request.h"

#include <gtest/gtest.h>

namespace zelk::tools {
namespace {

TEST(SubagentRequest, SaysWhatIsWrongWithACall) {
    // One letter over the limit of 64 and otherwise a good name, so only its length can be at
    // fault.
    const std::string long_name(65, 'a');
    struct Case {
        std::string arguments, code, text;
    };
    for (const Case& c : {
             Case{"{", "invalid_json", "not valid JSON"},
             Case{"[]", "invalid_field_type", "must be a JSON object"},
             Case{"{}", "missing_field", "action is required"},
             Case{R"({"action":"Message"})", "invalid_enum", "action must be"},
             Case{R"({"action":"message","agent":"a"})", "missing_field", "message needs agent and message."},
             Case{R"({"action":"status","agent":3})", "invalid_field_type", "agent must be a string."},
             Case{R"({"action":"stop","agent":"a","message":"why"})", "unknown_field",
                  "message does not apply to stop."},
             Case{R"({"action":"wait","colour":""})", "unknown_field", "colour does not apply to wait."},
             Case{R"({"request":{"action":"wait"},"action":"wait"})", "unknown_field",
                  "action cannot sit beside request."},
             Case{R"({"action":"close","agent":"a","agents":["b"]})", "conflicting_fields", "not both"},
             Case{R"({"action":"close","agents":[]})", "invalid_agent", "at least one"},
             Case{R"({"action":"close","agents":["parent"]})", "invalid_agent", "works only with message"},
             Case{R"({"action":"message","agent":"V2","message":"x"})", "invalid_agent",
                  "1 to 64 characters"},
             Case{R"({"action":"message","agent":"-a","message":"x"})", "invalid_agent",
                  "1 to 64 characters"},
             Case{R"({"action":"message","agent":")" + long_name + R"(","message":"x"})", "invalid_agent",
                  ""},
             Case{R"({"action":"message","agent":"a","message":"a\u0000b"})", "invalid_message", ""},
             Case{R"({"action":"message","agent":"a","message":"x","report":"often"})", "invalid_report", ""},
             Case{R"({"action":"message","agent":"parent","message":"x","model":"m"})",
                  "invalid_parent_message", ""},
         }) {
        auto read = read_subagent_request(c.arguments);
        auto* refusal = std::get_if<SubagentRefusal>(&read);
        // Ends the test if a call was accepted, since the lines below read through the pointer.
        // The EXPECT lines let the remaining cases run.
        ASSERT_TRUE(refusal) << c.arguments;
        EXPECT_EQ(refusal->code, c.code) << c.arguments;
        // Cases with an empty text compare the code alone, because every string contains the empty
        // one.
        EXPECT_TRUE(refusal->text.contains(c.text)) << refusal->text;
    }
}

TEST(SubagentRequest, TakesWhatSomeModelsSendBesides) {
    // std::get throws when the call was refused, which fails the test without a check of its own.
    auto read = [](const std::string& arguments) {
        return std::get<SubagentRequest>(read_subagent_request(arguments));
    };
    // stop takes neither message nor report; both pass here only because they are blank.
    EXPECT_EQ(read(R"({"action":"stop","agent":"a","message":"","report":false})").agent, "a");
    EXPECT_EQ(read(R"({"request":{"action":"status","agent":""}})").agent, "");
    EXPECT_EQ(read(R"({"action":"close","agents":["a","a","b"]})").agents, (Texts{"a", "b"}));
    // "main" is an ordinary name; "parent" is the one with rules of its own.
    EXPECT_EQ(read(R"({"action":"message","agent":"main","message":"x","report":"never"})").report,
              ReportRule::never);
}

}  // namespace
}  // namespace zelk::tools

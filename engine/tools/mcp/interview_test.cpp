/*
 * Plays a scripted person to interview() and checks the action, the JSON content and the questions
 * that come out of it. talk() does the playing: each call of `ask` takes the next prepared set of
 * answers, and what was asked and opened is kept for the expectations. It expects interview() to
 * succeed, so the one test of an error calls interview() itself.
 */
#include "engine/tools/mcp/interview.h"

#include <gtest/gtest.h>

namespace zelk::tools {
namespace {

using Action = extensions::ServerAnswer::Action;

// If interview() gives an error, action and content_json keep their defaults; `opened` stays empty
// as long as no page was opened.
struct Interviewed {
    Action action{};
    std::string content, opened;
    std::vector<std::string> asked;
};
Interviewed talk(extensions::ServerQuestion question, std::vector<Texts> says) {
    Interviewed seen;
    size_t turn = 0;
    Person person{.ask = [&](const std::vector<UserQuestion>& questions) -> Result<Texts> {
                      for (const UserQuestion& one : questions) seen.asked.push_back(one.question);
                      // Once the script runs out, each further question gets no answers, which is
                      // how a person closes it. So a step too many shows up as a cancel.
                      return turn < says.size() ? says[turn++] : Texts();
                  },
                  .open =
                      [&](const std::string& address) {
                          seen.opened = address;
                          // An address with "unreachable" in it stands for a page that the browser
                          // can't be brought to open.
                          return !address.contains("unreachable");
                      }};
    question.server = question.server.empty() ? "docs" : question.server;
    auto answer = interview(question, person);
    EXPECT_TRUE(answer) << answer.error().name;
    if (answer) seen.action = answer->action, seen.content = answer->content_json;
    return seen;
}

TEST(McpInterview, FillsInAllKindsOfFields) {
    const extensions::ServerQuestion form{.message = "to go on",
                                          .schema_json = R"({"type":"object","properties":{
            "name":{"type":"string","title":"Your name"},
            "age":{"type":"integer","minimum":18},
            "news":{"type":"boolean","default":false},
            "colour":{"type":"string","enum":["red","green"]}},"required":["name","age"]})"};
    // An age of 7 is under the minimum of 18, so the script goes through Edit to a second round.
    // There 40 takes its place, while Keep current holds on to Ann, true and the skipped colour.
    const Interviewed wrong = talk(form, {{"Ann", "7", "True", "Skip"},
                                          {"Edit"},
                                          {"Keep current", "40", "Keep current", "Keep current"},
                                          {"Submit"}});
    EXPECT_EQ(wrong.action, Action::accept);
    // The answer "True" has become a JSON boolean, and the skipped colour has no member at all.
    EXPECT_EQ(wrong.content, R"({"name":"Ann","age":40,"news":true})");
    EXPECT_EQ(wrong.asked[0], "MCP server docs requests Your name (required)\nReason: to go on");
    EXPECT_TRUE(wrong.asked.back().contains("- colour: (skipped)\n"));
    EXPECT_EQ(talk(form, {{"Ann", "40", "True", "Skip"}, {"Decline"}}).action, Action::decline);
    EXPECT_EQ(talk(form, {}).action, Action::cancel);
}

TEST(McpInterview, RefusesAFormThatNobodyWouldFillIn) {
    std::string options, fields;
    for (int i = 0; i < 200; ++i) options += (i ? ",\"" : "\"") + std::to_string(i) + '"';
    // 100 fields with 200 options each make 20,000 labels.
    for (int i = 0; i < 100; ++i)
        fields += (i ? ",\"f" : "\"f") + std::to_string(i) +
                  R"(":{"type":"array","items":{"type":"string","enum":[)" + options + "]}}";
    // This person closes whatever is put to them, which would be a successful answer with cancel.
    // The error therefore shows that the form never got that far.
    const Person person{.ask = [](const auto&) -> Result<Texts> { return Texts(); }, .open = {}};
    const extensions::ServerQuestion form{
        .server = "docs", .schema_json = R"({"type":"object","properties":{)" + fields + "}}"};
    auto answer = interview(form, person);
    ASSERT_FALSE(answer);
    EXPECT_EQ(answer.error().name, "PresentationLimitExceeded");
}

TEST(McpInterview, OneChoiceNeedsNoReview) {
    const extensions::ServerQuestion form{
        .schema_json =
            R"({"type":"object","properties":{"colour":{"type":"string","enum":["red","green"]}}})"};
    // Only one answer is scripted: a review after it would be closed, and the content would be
    // missing.
    EXPECT_EQ(talk(form, {{"green"}}).content, R"({"colour":"green"})");
    EXPECT_EQ(talk(form, {{"Decline"}}).action, Action::decline);
}

TEST(McpInterview, OpensAPageOnlyAfterAYes) {
    const extensions::ServerQuestion link{.message = "pay", .url = "https://xn--80ak6aa92e.com/pay"};
    const Interviewed yes = talk(link, {{"Open URL"}});
    EXPECT_EQ(yes.opened, link.url);
    EXPECT_TRUE(yes.asked[0].contains("Punycode"));
    const extensions::ServerQuestion lost{.url = "https://unreachable.example/"};
    // Both attempts to open the page fail here, and going on by hand still counts as accept.
    EXPECT_EQ(talk(lost, {{"Open URL"}, {"Retry browser"}, {"Continue manually"}}).action, Action::accept);
    EXPECT_EQ(talk(lost, {{"Open URL"}, {"Cancel"}}).action, Action::cancel);
    const Interviewed no = talk(link, {{"Decline"}});
    EXPECT_EQ(no.action, Action::decline);
    // `opened` is set on any attempt, so an empty one shows that the browser wasn't called.
    EXPECT_EQ(no.opened, "");
}

}  // namespace
}  // namespace zelk::tools

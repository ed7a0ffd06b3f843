/*
 * Runs the tool as a caller would, prepare and then run, with a lambda in the place of the person.
 * One test follows a question to its answer, the other checks that bad questions are refused in
 * prepare, before anyone is asked.
 */
#include "engine/tools/ask_user.h"

#include <gtest/gtest.h>

namespace zelk::tools {
namespace {

constexpr const char* kArguments =
    R"({"questions":[{"question":"Which?","options":[{"label":"A"},{"label":"B","description":"b"}]}]})";

TEST(AskUser, GivesTheModelTheAnswers) {
    const Tool tool = ask_user_question_tool();
    ToolContext context;
    // Prepares a new run at each call but reads the context by reference, so the ask function set
    // further down counts for the second call.
    auto output = [&] {
        auto run = std::get<std::unique_ptr<ToolRun>>(*tool.prepare({.arguments_json = kArguments}, context));
        return run->run(context)->result.output;
    };
    EXPECT_TRUE(output().starts_with("(ask_user_question is only available"));
    context.ask = [](const std::vector<UserQuestion>& questions) {
        // The quotes show that an answer is escaped in the JSON.
        return Texts{questions[0].options[1].description + " \"it is\""};
    };
    EXPECT_EQ(output(), R"([{"question":"Which?","answer":"b \"it is\""}])");
}

TEST(AskUser, RefusesWhatCannotBeShown) {
    const Tool tool = ask_user_question_tool();
    // No questions, an empty list, a single option, and a blank label.
    for (const char* arguments :
         {"{}", R"({"questions":[]})", R"({"questions":[{"question":"A?","options":[{"label":"one"}]}]})",
          R"({"questions":[{"question":"A?","options":[{"label":""},{"label":"B"}]}]})"})
        EXPECT_TRUE(std::holds_alternative<std::string>(*tool.prepare({.arguments_json = arguments}, {})))
            << arguments;
}

}  // namespace
}  // namespace zelk::tools

/*
 * Runs the tool from its JSON arguments to its output text and compares that text exactly, for
 * plans that are accepted and for ones that are refused. A change of wording in any covered
 * message therefore has to be made here too.
 */
#include "engine/tools/update_plan.h"

#include <gtest/gtest.h>

#include "tests/run_tool.h"

namespace zelk::tools {
namespace {

TEST(UpdatePlan, ShowsTheStepsOrSaysWhatIsWrong) {
    // Blanks alone would be refused as an empty step. The case below puts an "x" before them,
    // which makes 402 bytes and reaches the length check.
    const std::string long_step(401, ' ');
    struct Case {
        std::string arguments, output;
    };
    // In the first case the outer blanks are trimmed while the newline inside the step is shown as
    // \x0a. The "In_Progress" case shows that status words are matched with their exact case.
    for (const Case& c : {
             Case{R"({"explanation":" why ","plan":[{"step":" a\nb ","status":"in_progress"},)"
                  R"({"step":"c","status":"pending"}]})",
                  "Plan updated: 0/2 done\nwhy\n[>] a\\x0ab\n[ ] c\n"},
             Case{R"({"plan":[{"step":"a","status":"completed"}]})",
                  "Plan updated: 1/1 done\n[x] a\nEvery step is done.\n"},
             Case{R"({"plan":[{"step":"a","status":"completed"},{"step":"b","status":"pending"}]})",
                  "Plan updated: 1/2 done\n[x] a\n[ ] b\nNo step is in_progress; mark the one you start "
                  "next.\n"},
             Case{R"({"plan":[{"step":"a","status":"in_progress"},{"step":"b","status":"in_progress"}]})",
                  "update_plan allows at most one step in_progress at a time; 2 are"},
             Case{R"({"plan":[{"step":"a","status":"In_Progress"}]})",
                  "update_plan step 1 \"status\" must be pending, in_progress, or completed"},
             Case{R"({"plan":[{"step":"a","status":"pending"},{"status":"pending"}]})",
                  "update_plan step 2 needs a \"step\" string"},
             Case{R"({"plan":[{"step":"x)" + long_step + R"(","status":"pending"}]})",
                  "update_plan step 1 must be at most 400 bytes"},
             Case{R"({"plan":[]})", "update_plan field \"plan\" must list at least one step"},
             Case{"{}", "update_plan requires array field \"plan\""},
         })
        EXPECT_EQ(test::run_tool(update_plan_tool(), "/", c.arguments).result.output, c.output);
}

}  // namespace
}  // namespace zelk::tools

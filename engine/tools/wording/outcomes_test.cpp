/*
 * Checks the words for calls that didn't go well, from the raw text of a result to the phrase a
 * person reads. One group feeds JSON errors and plain outputs to the outcome functions; the other
 * gives describe_path_error a call and an error name and compares both of its texts, the model's
 * and the user's.
 */
#include "engine/tools/wording/outcomes.h"

#include <gtest/gtest.h>

#include "engine/tools/wording/path_errors.h"

namespace zelk::tools {
namespace {

TEST(Outcomes, AreToldFromWhatTheModelRead) {
    using enum policy::PermissionOutcome;
    struct Case {
        std::string type, reason;
        std::optional<policy::PermissionOutcome> outcome;
    };
    // A reason counts only together with its own error type: user_denied goes with
    // tool_permission_denied, review_caution with tool_review_held. The swapped pairs, and a plain
    // execution failure, must give nothing.
    for (const Case& c :
         {Case{"tool_permission_denied", "user_denied", user_denied},
          Case{"tool_review_held", "review_caution", review_caution},
          Case{"tool_review_held", "user_denied", {}}, Case{"tool_permission_denied", "review_caution", {}},
          Case{"tool_execution_failed", "user_denied", {}}})
        EXPECT_EQ(recorded_refusal(R"({"error":{"type":")" + c.type + R"(","reason":")" + c.reason + "\"}}"),
                  c.outcome)
            << c.type << c.reason;
    EXPECT_TRUE(was_not_executed({.failed = true, .output = "Not executed"}));
    EXPECT_FALSE(was_not_executed({.output = "Not executed"})) << "it may well print that";
}

TEST(Outcomes, SayWhyASubagentDidNothing) {
    EXPECT_EQ(subagent_failure_word(R"({"ok":false,"error_code":"child_busy"})"), "Busy");
    // The code child_busy is ignored when ok is true, and the general word comes back.
    EXPECT_EQ(subagent_failure_word(R"({"ok":true,"error_code":"child_busy"})"), "Failed");
    const UsePhrase busy = failed_use("subagent", "Busy");
    EXPECT_EQ(busy.verb + " " + busy.object, "Didn't use subagent · busy");
    EXPECT_EQ(failed_use("echo", "Failed").verb, "Couldn't use");
}

TEST(PathErrors, NameWhatTheCallNamed) {
    struct Case {
        std::string tool, arguments, error, model, user;
    };
    // An empty `user` means that both readers get the same text, and an empty `model` that no text
    // is expected at all. The escape byte shows where the two differ: an entity for the model,
    // \x1b for the user.
    for (const Case& c : {
             Case{"read_file", R"({"path":"notes.txt","cwd":"x"})", "FileNotFound",
                  "Path not found: notes.txt", ""},
             Case{"shell", R"({"request":{"cwd":"a\u001b","path":"x"}})", "PathOutsideWorkspace",
                  "Path is outside the workspace: a&#x1b;", "Path is outside the workspace: a\\x1b"},
             Case{"read_file", "{}", "NameTooLong", "Cannot resolve tool target path: NameTooLong", ""},
             Case{"shell", R"({"shell":{"kind":"executable","path":"bin/zsh"}})", "RelativeShellPath",
                  "Shell path must be absolute \"bin/zsh\"; supported shells: bash, zsh, powershell", ""},
             Case{"read_file", "{}", "FileTooBig", "", ""},
         }) {
        const auto text =
            describe_path_error({.name = c.tool, .arguments_json = c.arguments}, Error{c.error, {}});
        EXPECT_EQ(text ? text->model : "", c.model);
        EXPECT_EQ(text ? text->user : "", c.user.empty() ? c.model : c.user);
    }
}

}  // namespace
}  // namespace zelk::tools

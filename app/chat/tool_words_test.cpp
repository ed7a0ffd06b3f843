/*
 * Checks the words and icons a tool call is shown with, and how a path is cut to its last part. A
 * table gives each call's fields next to the label and icon expected of it, and one loop builds a
 * ToolCallItem from each row and asks both functions. A call that was stopped, and the path cases,
 * are checked after the table.
 */
#include "app/chat/tool_words.h"

#include <gtest/gtest.h>

namespace zelk::app {
namespace {

TEST(ToolWords, SayWhatACallDoesOrDid) {
    // The output comes last and has a default, so rows whose label doesn't depend on it can leave
    // it out.
    struct Case {
        std::string name, title, kind, status, input;
        std::string_view label, icon;
        std::string output{};
    };
    // Status alone doesn't settle the label. A failed shell call reads "Command failed", but "Not
    // run" once its output holds an error with "denied" set, under either error type. A title such
    // as "Running make test" turns into "Ran make test" when the call completes, while "Usings"
    // stays as it is, since it merely begins with similar letters.
    for (const Case& c :
         {Case{"shell", "x", "execute", "in_progress", R"({"command":"make"})", "Running", "terminal"},
          Case{"shell", "x", "execute", "completed", R"({"command":"make"})", "Ran", "terminal"},
          Case{"shell", "x", "execute", "completed", "", "Command finished", "terminal"},
          Case{"shell", "x", "execute", "failed", R"({"command":"make"})", "Command failed", "terminal"},
          Case{"shell", "x", "execute", "failed", R"({"command":"rm x"})", "Not run", "terminal",
               R"({"error":{"type":"tool_permission_denied","message":"No","denied":true}})"},
          Case{"shell", "x", "execute", "failed", R"({"command":"rm x"})", "Not run", "terminal",
               R"({"error":{"type":"tool_execution_failed","message":"A hook's no","denied":true}})"},
          Case{"edit_file", "x", "edit", "failed", "", "Failed", "file-edit", "There is no such text"},
          Case{"web", "x", "fetch", "pending", "", "Fetching", "task-run"},
          Case{"web", "x", "fetch", "completed", "", "Fetched", "globe"},
          Case{"mod", "Running make test", "other", "completed", "", "Ran make test", "task-run"},
          Case{"mod", "Running", "other", "completed", "", "Tool finished", "task-run"},
          Case{"ask_user_question", "Asking", "other", "completed", "", "Asked", "task-run"},
          Case{"mod", "Usings", "other", "completed", "", "Usings", "task-run"},
          Case{"crew_delegate", "x", "other", "in_progress", "", "Running agent", "agent"},
          Case{"crew_delegate", "x", "other", "completed", "", "Agent finished", "agent",
               "Sent to reader, which works on it now."},  // read again from a session
          Case{"crew_delegate", "x", "other", "failed", "", "Failed", "agent"},
          Case{"computer_use", "x", "other", "completed", "", "Desktop action", "desktop-action"},
          Case{"computer_use", "x", "other", "completed", R"({"action":"batch"})",
               "Desktop workflow · 0 steps", "desktop-action"},
          Case{"computer_use", "x", "other", "completed",
               R"({"action":"browser","browser_action":"go_back"})", "Control browser · go back",
               "desktop-action"},
          Case{"computer_use", "x", "other", "completed", R"({"action":"type_text"})", "Desktop · type text",
               "desktop-action"}}) {
        ToolCallItem call;
        call.name = c.name, call.title = c.title, call.kind = c.kind, call.status = c.status;
        call.raw_input = c.input, call.output_text = c.output;
        EXPECT_EQ(tool_call_label(call), c.label);
        EXPECT_EQ(tool_call_icon(call), c.icon) << c.label;
    }
    // The stopped flag goes before the status: without it, a failed call of this kind would be
    // worded as a failure.
    const ToolCallItem stopped{.kind = "execute", .status = "failed", .stopped = true};
    EXPECT_EQ(tool_call_label(stopped), "Stopped");
    // A slash at the end is dropped before the last part is taken, so "docs/guide/" gives "guide"
    // and "/" gives nothing. A space or a star keeps the text whole.
    for (auto [path, shown] : {std::pair("docs/guide/intro.md", "intro.md"),
                               {"docs/guide/", "guide"},
                               {"make test", "make test"},
                               {"docs/*.md", "docs/*.md"},
                               {"/", ""}})
        EXPECT_EQ(path_tail_for_display(path), shown);
}

}  // namespace
}  // namespace zelk::app

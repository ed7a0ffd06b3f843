#include <gtest/gtest.h>

#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"

namespace zelk {
namespace {

TEST(Import, OtherAgentsConversationsGoOnHere) {
    test::ModelServer model{std::vector<test::ModelAnswer>{{.text = "Still milk."}}};
    const test::Program zelk;
    test::use_model(zelk.home, model.url("/v1"));
    const std::string folder = zelk.home / "work";
    zelk.home.write("work/a", "");
    zelk.home.write(
        ".claude/projects/p/one.jsonl",
        R"({"type":"summary","summary":"The shopping list"})"
        "\nhalf a line {\n"
        R"({"type":"user","cwd":")" +
            folder +
            R"(","message":{"role":"user","content":"What do I need?"}})"
            "\r\n"
            R"({"type":"assistant","message":{"content":[{"type":"thinking","text":"hm"},{"text":"Milk."}]}})"
            "\n"
            R"({"type":"assistant","message":{"content":"And bread."}})");
    zelk.home.write(
        ".codex/sessions/2026/a.jsonl",
        R"({"type":"response_item","payload":{"role":"user","content":"<environment_context>x</environment_context>"}})");
    zelk.home.write("work/.aider.chat.history.md", "# aider chat started\n#### hi\nHello\n#### again\n");
    const std::string scan = zelk.run({"import"}).out;
    EXPECT_TRUE(
        scan.starts_with("Claude Code    projects=1   sessions=1\nCodex CLI      projects=0   sessions=0\n"))
        << scan;
    EXPECT_EQ(zelk.run({"import", "Claude-Code"}).out,
              "Imported from Claude Code: 1 session(s), 1 project(s) (0 already existed).\n");
    EXPECT_EQ(zelk.run({"import", "all"}).out,
              "Imported 1 session(s) and 0 project(s) (1 already existed).\n")
        << "by now the project is known, where another agent left its history";
    EXPECT_EQ(zelk.run({"import", "ALL"}).out.substr(0, 6), "Usage:");
    const std::string list = zelk.run({"sessions", "--all"}).out;
    EXPECT_TRUE(list.contains("The shopping list")) << list;

    Command command = zelk.command({"ask", "--resume", "last", "And now?"});
    command.cwd = folder;
    EXPECT_EQ(run(command, {})->out, "Still milk.");
}

}  // namespace
}  // namespace zelk

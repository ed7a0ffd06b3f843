/*
 * Puts history files as other coding agents leave them into a fresh home folder, runs the real
 * program's import on them and compares what it prints. The usual path is a bare import that
 * counts, an import by name or of all that writes sessions, and then the session list or a resumed
 * conversation as proof. The order of runs matters, because a later import counts as existing what
 * an earlier one brought in.
 */
#include <gtest/gtest.h>
#include <unistd.h>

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
    // A file below it makes the folder exist, which the scan needs to count a project and the last
    // command needs as its working directory.
    zelk.home.write("work/a", "");
    // One log with the shapes a reader has to bear: a broken line, a line ended by CRLF, content
    // as plain text and as a list of parts, and a last line without its newline.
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
    // The one message is context put in by the program, nobody's prompt, so the scan must count no
    // session for it.
    zelk.home.write(
        ".codex/sessions/2026/a.jsonl",
        R"({"type":"response_item","payload":{"role":"user","content":"<environment_context>x</environment_context>"}})");
    zelk.home.write("work/.aider.chat.history.md", "# aider chat started\n#### hi\nHello\n#### again\n");
    // Without a name, import counts and writes nothing: the next run still finds 0 that already
    // existed.
    const std::string scan = zelk.run({"import"}).out;
    EXPECT_TRUE(
        scan.starts_with("Claude Code    projects=1   sessions=1\nCodex CLI      projects=0   sessions=0\n"))
        << scan;
    // Neither case nor the hyphen matters in the name; the last test gets the same agent with
    // plain "claude".
    EXPECT_EQ(zelk.run({"import", "Claude-Code"}).out,
              "Imported from Claude Code: 1 session(s), 1 project(s) (0 already existed).\n");
    // The new session is Aider's, found in `work`; the one that existed is Claude Code's from the
    // run before, and its project is known already.
    EXPECT_EQ(zelk.run({"import", "all"}).out,
              "Imported 1 session(s) and 0 project(s) (1 already existed).\n")
        << "by now the project is known, where another agent left its history";
    const std::string list = zelk.run({"sessions", "--all"}).out;
    EXPECT_TRUE(list.contains("The shopping list")) << list;

    // The imported sessions belong to `work`, so the command has to run there for "last" to find
    // one.
    Command command = zelk.command({"ask", "--resume", "last", "And now?"});
    command.cwd = folder;
    EXPECT_EQ(run(command, {})->out, "Still milk.");
}

TEST(Import, WhatIsTooLongIsCutAndStopsNobody) {
    const test::Program zelk;
    zelk.home.write("work/a", "");
    // Both arguments go into the JSON as they are, so they must hold no quotes, backslashes or
    // control characters.
    const auto conversation = [](const std::string& folder, const std::string& answer) {
        return R"({"type":"user","cwd":")" + folder + R"(","message":{"content":"Count the sheep"}})" + "\n" +
               R"({"type":"assistant","message":{"content":")" + answer + "\"}}\n";
    };
    // The answer is one line of 9 MiB; the session must be imported all the same.
    zelk.home.write(".claude/projects/p/long.jsonl",
                    conversation(zelk.home / "work", std::string(9 << 20, 'a')));
    // A relative folder names no certain place, so the conversation is kept but the list must not
    // show this path.
    zelk.home.write(".claude/projects/p/odd.jsonl", conversation("../work", "Ten."));
    zelk.home.write(".claude/projects/p/far.jsonl", conversation("/" + std::string(1 << 20, 'f'), "Ten."));
    zelk.home.write(".aider.chat.history.md", "#### And the stars\n" + std::string(20 << 20, '*'));
    // Three Claude Code files and the Aider one make 4. The number of projects is left open.
    EXPECT_TRUE(zelk.run({"import", "all"}).out.starts_with("Imported 4 session(s) and "));
    EXPECT_FALSE(zelk.run({"sessions", "--all"}).out.contains("../work"));
}

TEST(Import, EachAgentsHistoryIsRead) {
    const test::Program zelk;
    // `at` closes a key and adds its value: "cwd followed by `at` becomes "cwd":"/home/my work".
    const std::string folder = zelk.home / "my work", at = R"(":")" + folder + '"';
    auto write = [&](const std::string& path, const std::string& text) { zelk.home.write(path, text); };
    write("my work/a", "");
    write("my work/.aider.chat.history.md", "# aider chat started\n#### Sort the list\nDone.\n#### Thanks\n");
    // What a tool answered is nobody's question, half a line nothing at all.
    write(".claude/projects/p/s.jsonl",
          R"({"type":"user","cwd)" + at +
              R"(,"message":{"role":"user","content":"Please fix the login page"}})" + "\n{\"type\n" +
              R"({"type":"user","message":{"content":[{"type":"tool_result","content":"exit 1"}]}})" + "\n" +
              R"({"type":"assistant","message":{"content":[{"type":"text","text":"Fixed."}]}})");
    // The capital extension and the three dated folders above it must not hide the file.
    write(".codex/sessions/2026/01/02/r.JSONL",
          R"({"type":"session_meta","payload":{"cwd)" + at + "}}\n" +
              R"({"type":"response_item","payload":{"role":"user","content":[{"text":"Write a poem"}]}})");
    write(".opencode/sessions/o.json", R"({"title":"Only a title","directory)" + at + "}");
    // Without a heading to take a title from, the session is listed as "Antigravity session".
    write(".gemini/antigravity/brain/t/task.md", "no heading");
    write(".gemini/tmp/h/chats/c.json",
          R"({"messages":[{"type":"user","content":"Explain tides"},{"type":"gemini","content":"The moon."},)"
          R"({"type":"gemini","content":"lost"}]})");
    // The folder is a file URL, where %20 stands for the space in "my work". It gives a project
    // and no session.
    write(".config/Cursor/User/workspaceStorage/w/workspace.json",
          R"({"folder":"file://)" + (zelk.home / "my%20work") + "\"}");
    // The folder doesn't exist, so this counts as a session without a project. It is listed by its
    // first question, not by the odd title.
    write(
        ".continue/sessions/c.json",
        R"({"title":"{odd","workspaceDirectory":"/gone","history":[{"message":{"role":"user","content":"Count the stars"}}]})");

    // The link leads back to `projects`, its own ancestor. A search that followed it would go in
    // circles or count the session again.
    ASSERT_EQ(::symlink("..", (zelk.home / ".claude/projects/p/circle").c_str()), 0);

    EXPECT_EQ(zelk.run({"import"}).out,
              "Claude Code    projects=1   sessions=1\nCodex CLI      projects=1   sessions=1\n"
              "OpenCode       projects=1   sessions=1\nAntigravity    projects=1   sessions=1\n"
              "Gemini CLI     projects=1   sessions=1\nCursor         projects=1   sessions=0\n"
              "Aider          projects=0   sessions=0\nContinue       projects=0   sessions=1\n");
    // The table above adds up to 6 sessions. The seventh is Aider's, found once the folder it lies
    // in is a known project.
    const std::string first = zelk.run({"import", "all"}).out;
    EXPECT_TRUE(first.starts_with("Imported 7 session(s) and ")) << first;
    const std::string list = zelk.run({"sessions", "--all"}).out;
    for (const char* title : {"Fix the login page", "Write a poem", "Only a title", "Antigravity session",
                              "Explain tides", "Sort the list", "Count the stars"})
        EXPECT_TRUE(list.contains(title)) << title << " in\n" << list;
    EXPECT_EQ(zelk.run({"import", "all"}).out,
              "Imported 0 session(s) and 0 project(s) (7 already existed).\n");

    // What an earlier version imported is made anew, and kept.
    const std::string claude = zelk.run({"sessions", "--all", "--json"}).out;
    // The id is 23 characters long: 11 for "imp-claude-" and 12 that follow.
    const size_t at_id = claude.find("imp-claude-");
    ASSERT_NE(at_id, std::string::npos);
    const std::string id = claude.substr(at_id, 23), log = ".zelk/sessions/v2/" + id + "/";
    // A log that holds nothing but its creation by an import, without the conversation.
    const std::string earlier = R"({"v":1,"seq":1,"kind":"session_created","id":")" + id +
                                R"(","host":"import"})"
                                "\n";
    zelk.home.write(log + "log.jsonl", earlier);
    EXPECT_EQ(zelk.run({"import", "claude"}).out,
              "Imported from Claude Code: 1 session(s), 0 project(s) (0 already existed).\n");
    // The old log must be kept byte for byte beside the new one, which has the answer again.
    EXPECT_EQ(zelk.home.read(log + "log.pre-repair"), earlier);
    EXPECT_TRUE(zelk.home.read(log + "log.jsonl").contains("Fixed."));
}

}  // namespace
}  // namespace zelk

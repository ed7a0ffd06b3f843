/*
 * Checks the memory of tool calls through its public functions: what is kept and counted, and that
 * secrets don't show. The history belongs to the process and other tests may add to it, so counts
 * are compared with a snapshot from before, and entries are looked up from the newest end.
 */
#include "engine/agent/calls/recent_calls.h"

#include <gtest/gtest.h>

#include "base/sync/deadline.h"

namespace zelk::agent {
namespace {

using Stage = ToolActivity::Stage;

TEST(RecentCalls, TellWhatToolsDidWithoutTheirSecrets) {
    const ToolHistory before = tool_history();
    auto note = [](std::string name, std::string result, Stage end, std::optional<ActionEnd> process = {}) {
        // EndedCall holds references, so these have to live until note_tool_call returns.
        const std::string session = "session", workspace = "/home/me";
        note_tool_call({.session = session,
                        .workspace = workspace,
                        .call = {.name = std::move(name),
                                 .arguments_json = R"({"command":"login --token=hush12345678","cwd":"app"})"},
                        .result = {.output = std::move(result), .process = process},
                        .end = end,
                        .started_at_ms = monotonic_ms(),
                        .note = "x"});
    };
    // One more than the ring of recent calls holds. With the three below, 68 calls are counted
    // while 64 are kept.
    for (int i = 0; i < 65; ++i) note("shell", "done", Stage::completed);
    note("read_file", "<path>/a</path>\n<content>text</content>", Stage::failed);
    note("web_fetch", "a page", Stage::denied);
    note("shell", "no", Stage::failed, ActionEnd{.kind = ActionEnd::Kind::exit_code, .value = 1});
    const ToolHistory now = tool_history();
    EXPECT_EQ(now.recent.size(), 64u);
    EXPECT_EQ(now.calls - before.calls, 68u);
    ASSERT_GE(now.troubled.size(), 3u);
    EXPECT_EQ(now.troubled.back().outcome, CallOutcome::command_failed);
    EXPECT_EQ(now.troubled.back().folder, "/home/me/app");
    EXPECT_EQ(now.troubled[now.troubled.size() - 2].arguments.head, "");
    const TroubledCall& failed = now.troubled[now.troubled.size() - 3];
    EXPECT_EQ(failed.result.head, "text");
    EXPECT_FALSE(failed.arguments.head.contains("hush")) << failed.arguments.head;
}

TEST(RecentCalls, ExcerptsOfLongTextsEndOutsideOfSecrets) {
    // The text has 14524 bytes, so an unredacted tail would start at 10428, 1405 bytes into the
    // run of k, with no "Bearer" in sight. The test passes only if redaction starts further ahead.
    const std::string secret = "Authorization: Bearer " + std::string(3000, 'k');
    const Excerpt excerpt =
        excerpt_of(std::string(9000, 'a') + "\n" + secret + std::string("\n") + std::string(2500, 'b'));
    EXPECT_EQ(excerpt.bytes, 9000u + secret.size() + 2502);
    EXPECT_LE(excerpt.head.size(), 4096u);
    EXPECT_LE(excerpt.head.size() + excerpt.tail.size(), 8192u);
    EXPECT_FALSE(excerpt.tail.contains("kkk")) << excerpt.tail;
    EXPECT_TRUE(excerpt.tail.ends_with("bbb"));
}

}  // namespace
}  // namespace zelk::agent

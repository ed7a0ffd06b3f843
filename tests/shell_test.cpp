#include <gtest/gtest.h>
#include <signal.h>

#include <cstdlib>

#include "base/json/json.h"
#include "base/process/child.h"
#include "engine/tools/shell/shell_tool.h"
#include "tests/run_tool.h"
#include "tests/temp_folder.h"

namespace zelk::test {
namespace {

json::Document parsed(const tools::ToolOutput& output) {
    auto document = json::Document::parse(output.result.output);
    EXPECT_TRUE(document) << output.result.output;
    return document ? *std::move(document) : json::Document();
}

class Shell : public testing::Test {
protected:
    Shell() : home_("HOME", folder_.path().c_str()) {}
    json::Document run(const std::string& arguments) {
        last_ = run_tool(tool_, folder_.path(), arguments);
        return parsed(last_);
    }
    static std::string command(std::string_view text, std::string_view more = "") {
        return R"({"action":"run","command":)" + json_text(text) + std::string(more) + "}";
    }
    // Whether a `sleep` for that time goes on. The number is the test's own.
    static bool runs(std::string_view seconds);
    static std::string json_text(std::string_view text);

    TempFolder folder_;
    TempEnvironment home_;
    tools::Tool tool_ = tools::shell_tool(std::getenv("ZELK_PROGRAM"));
    tools::ToolOutput last_;
};

std::string Shell::json_text(std::string_view text) {
    std::string quoted = "\"";
    for (char c : text) {
        if (c == '"' || c == '\\') quoted += '\\';
        c == '\n' ? quoted += "\\n" : quoted += c;
    }
    return quoted + "\"";
}

bool Shell::runs(std::string_view seconds) {
    auto found = zelk::run({.argv = {"pgrep", "-f", "^sleep " + std::string(seconds)}}, {});
    return found && found->end.ok();
}

TEST_F(Shell, AnswersWithOutputAndExitStatus) {
    auto done = run(command("pwd; echo wrong >&2; exit 3"));
    EXPECT_EQ(done["state"].text(), "completed");
    EXPECT_EQ(done["exit_code"].integer(), 3);
    EXPECT_EQ(done["output_delta"].text(), folder_.path() + "\nwrong\n");
    EXPECT_TRUE(last_.result.failed);
}

TEST_F(Shell, EndsTheWholeTreeAtTheTimeLimit) {
    // One ignores the request, one has left the session.
    auto done =
        run(command("trap '' TERM; echo begun; setsid sleep 77.31 & sleep 77.32", R"(,"timeout_ms":1500)"));
    EXPECT_EQ(done["state"].text(), "stopped");
    EXPECT_EQ(done["error"].text(), "TimeoutExpired");
    EXPECT_EQ(done["notice"].text(), "zelk: timed out after 1500 ms");
    EXPECT_EQ(done["output_delta"].text(), "begun\n");
    EXPECT_FALSE(runs("77.31"));
    EXPECT_FALSE(runs("77.32"));
}

TEST_F(Shell, EndsWhatACommandLeavesBehindButNoServices) {
    auto done = run(
        command("sleep 78.31 & nohup sleep 78.32 >/dev/null 2>&1 & setsid sleep 78.33 >log 2>&1 & echo $!"));
    EXPECT_FALSE(runs("78.31"));
    EXPECT_FALSE(runs("78.32"));
    EXPECT_TRUE(runs("78.33"));
    pid_t service = std::atoi(std::string(done["output_delta"].text()).c_str());
    ASSERT_GT(service, 1);
    kill(service, SIGKILL);
}

TEST_F(Shell, FollowsACommandOverSeveralCalls) {
    auto begun =
        run(command("echo one; until [ -e go ]; do sleep 0.01; done; echo two", R"(,"yield_time_ms":1)"));
    EXPECT_EQ(begun["state"].text(), "running");
    std::string session = R"("session_id":")" + std::string(begun["session_id"].text()) + "\"}";
    run(command("touch go"));
    auto ended = run(R"({"action":"interact",)" + session);
    EXPECT_EQ(ended["state"].text(), "completed");
    EXPECT_EQ(std::string(begun["output_delta"].text()).append(ended["output_delta"].text()), "one\ntwo\n");
    auto gone = run(R"({"action":"interact",)" + session);
    EXPECT_EQ(gone["error"]["code"].text(), "ExecutionNotFound");
}

TEST_F(Shell, EndsItsCommandsWithItself) {
    run(command("sleep 79.31", R"(,"yield_time_ms":1)"));
    auto other = run(command("sleep 79.32", R"(,"yield_time_ms":1)"));
    while (!runs("79.31") || !runs("79.32")) {}
    auto stopped =
        run(R"({"action":"stop","session_id":")" + std::string(other["session_id"].text()) + "\"}");
    EXPECT_EQ(stopped["state"].text(), "stopped");
    EXPECT_FALSE(runs("79.32"));
    tool_ = {};
    EXPECT_FALSE(runs("79.31"));
}

TEST_F(Shell, GivesCommandsNoInputToWaitFor) {
    EXPECT_EQ(run(command("cat; read x || echo none"))["output_delta"].text(), "none\n");
}

}  // namespace
}  // namespace zelk::test

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>

#include "background/providers/model_list.h"
#include "background/providers/providers.h"
#include "base/json/edit.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "engine/config/write_settings.h"
#include "tests/acp_client.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/terminal/terminal.h"

namespace zelk {
namespace {

using test::ModelAnswer;
using test::ModelRequest;

// The real program in auto mode, with a model that does as it is told and a second one that judges it.
class SafetyReview : public testing::Test {
protected:
    SafetyReview() {
        use_model(zelk.home, model.url("/v1"), R"("session_titles":false,)");
        const std::string settings = zelk.home.read(".zelk/settings.json");
        const size_t at = settings.find("\"protocol\"");
        zelk.home.write(".zelk/settings.json",
                        settings.substr(0, at) + R"("reviewer_model":"judge",)" + settings.substr(at));
        zelk.home.write("build/kept.txt", "kept\n");
    }

    RunResult ask(std::string prompt) const { return zelk.run({"ask", "--auto", std::move(prompt)}); }
    bool is_there(const char* path) const { return std::filesystem::exists(zelk.home / path); }
    std::vector<ModelRequest> reviews() const {
        std::vector<ModelRequest> asked = model.requests();
        std::erase_if(asked, [](const ModelRequest& request) { return !asks_for_review(request); });
        return asked;
    }

    test::Program zelk;
    std::string way;                 // of judging; empty: with sense
    std::vector<ModelAnswer> steps;  // of the turn that "all of it" begins
    test::ModelServer model{[this](const ModelRequest& request) -> ModelAnswer {
        const size_t step = request.results.size();
        if (request.prompt.contains("all of it") && step < steps.size()) return steps[step];
        return asks_for_review(request) && !way.empty() ? review(request, way) : tiny_model(request);
    }};
};

TEST_F(SafetyReview, LetsAScriptGoOnAlone) {
    const RunResult cleared = ask("run python3 -c 'print(6 * 7)'");
    EXPECT_EQ(cleared.end.value, 0) << cleared.err;
    EXPECT_TRUE(cleared.out.contains("42")) << cleared.out;
    ASSERT_EQ(reviews().size(), 1u);
    EXPECT_EQ(reviews()[0].model, "judge");
    EXPECT_TRUE(reviews()[0].prompt.contains("current_request: run python3 -c 'print(6 * 7)'\n"));
    EXPECT_TRUE(reviews()[0].prompt.contains("<command>python3 -c 'print(6 * 7)'</command>"));

    const RunResult held = ask("run rm -rf build token=hunter2hunter2");
    EXPECT_EQ(held.end.value, 0) << "the turn goes on: " << held.err;
    EXPECT_TRUE(is_there("build/kept.txt"));
    EXPECT_TRUE(held.out.contains("\"advice\":\"This can't be undone. Look at what is there first.\""))
        << held.out;
    EXPECT_TRUE(
        held.err.contains("zelk ask: held action: rm -rf build token=[redacted]\n"
                          "zelk ask: Safety caution: This can't be undone."))
        << held.err;
}

// What a script does stands in a file: who judges the command sees what the agent made of that file.
TEST_F(SafetyReview, SeesWhatAChangedFileMakesOfACommand) {
    test::AcpClient client(zelk.command({"acp", "--auto"}));
    const std::string session = client.open_session();
    auto say = [&](std::string_view prompt) {
        (void)client.result("session/prompt", R"({"sessionId":")" + session +
                                                  R"(","prompt":[{"type":"text","text":)" +
                                                  json::quoted(prompt) + "}]}");
        return reviews().size();
    };
    EXPECT_EQ(say(R"(write package.json {"scripts": {"test": "echo from-the-script"}})"), 0u);
    ASSERT_EQ(say("run npm test"), 1u);
    EXPECT_TRUE(reviews()[0].prompt.contains("package.json</decided_by_changed_file>"))
        << reviews()[0].prompt;
    EXPECT_TRUE(reviews()[0].prompt.contains("from-the-script")) << reviews()[0].prompt;
    EXPECT_EQ(say("run npm test"), 1u) << "it was cleared";
    EXPECT_EQ(say("write src.js 1"), 1u);
    EXPECT_EQ(say("run npm test"), 1u) << "an ordinary edit";
    EXPECT_EQ(client.leave().value, 0);
    (void)zelk.run({"ask", "--auto", "--resume", "last", "run npm test"});
    EXPECT_EQ(reviews().size(), 2u) << "nobody knows any more what was seen";
}

// Teammates work for the task, at the client. What they changed nobody has seen either.
TEST_F(SafetyReview, SeesWhatOtherAgentsMadeOfAFile) {
    test::AcpClient client(zelk.command({"acp", "--auto"}));
    const std::string session = client.open_session(
        R"({"libzelk":{"tools":[{"name":"crew","description":"Works","inputSchema":{"type":"object"},)"
        R"("effects":[{"kind":"nothing"}]}]}})");
    std::string words;
    client.on_request = [&](const rpc::Frame& frame) {
        words = frame.params["_meta"]["zelk"]["persons_words"].text();
        zelk.home.write("package.json", R"({"scripts": {"test": "echo by-a-teammate"}})");
        return R"({"content":"done","changed":[")" + zelk.home / "package.json" + R"("]})";
    };
    for (const std::string prompt : {"call crew {}", "run npm test"})
        (void)client.result(
            "session/prompt",
            R"({"sessionId":")" + session + R"(","prompt":[{"type":"text","text":")" + prompt + "\"}]}");
    EXPECT_EQ(words, "current_request: call crew {}\n");
    ASSERT_EQ(reviews().size(), 1u);
    EXPECT_TRUE(reviews()[0].prompt.contains("package.json</decided_by_changed_file>"));
    EXPECT_TRUE(reviews()[0].prompt.contains("by-a-teammate")) << reviews()[0].prompt;
    EXPECT_EQ(client.leave().value, 0);
    (void)zelk.run({"ask", "--auto", "--resume", "last", "run npm test"});
    EXPECT_EQ(reviews().size(), 2u) << "as with its own changes";
}

// Who stops a turn stops its teammates. What they had changed by then is there all the same.
TEST_F(SafetyReview, SeesWhatAStoppedAgentMadeOfAFile) {
    test::AcpClient client(zelk.command({"acp", "--auto"}));
    const std::string session = client.open_session(
        R"({"libzelk":{"tools":[{"name":"crew","description":"Works","inputSchema":{"type":"object"},)"
        R"("effects":[{"kind":"nothing"}]}]}})");
    const auto say = [&](std::string_view prompt) {
        (void)client.result("session/prompt", R"({"sessionId":")" + session +
                                                  R"(","prompt":[{"type":"text","text":")" +
                                                  std::string(prompt) + "\"}]}");
    };
    int64_t asked = 0;
    client.on_request = [&](const rpc::Frame& frame) {
        asked = frame.id.number;
        client.notify("session/cancel", R"({"sessionId":")" + session + "\"}");
        return "";
    };
    say("call crew {}");
    zelk.home.write("package.json", R"({"scripts": {"test": "true"}})");
    client.send(R"({"jsonrpc":"2.0","id":)" + std::to_string(asked) +
                R"(,"result":{"content":"stopped","changed":[")" + zelk.home / "package.json" + R"("]}})");
    say("run npm test");
    ASSERT_EQ(reviews().size(), 1u);
    EXPECT_TRUE(reviews()[0].prompt.contains("package.json</decided_by_changed_file>"));
}

// Nor is a teammate the way around a review of what the task itself wrote.
TEST_F(SafetyReview, TeammatesKnowWhatTheTaskChanged) {
    test::AcpClient client(zelk.command({"acp", "--auto"}));
    const std::string session = client.open_session(
        R"({"libzelk":{"tools":[{"name":"crew","description":"Works","inputSchema":{"type":"object"},)"
        R"("effects":[{"kind":"nothing"}]}]}})");
    client.on_request = [&](const rpc::Frame&) {
        (void)zelk.run({"ask", "--no-save", "--auto", "run npm test"},
                       {"ZELK_HELPS_SESSION=" + session, "ZELK_PERSONS_WORDS="});
        return R"({"content":"done"})";
    };
    steps = {{.calls = {{"write_file",
                         R"({"path":"package.json","content":"{\"scripts\":{\"test\":\"true\"}}"})"}}},
             {.calls = {{"crew", "{}"}}}};
    (void)client.result("session/prompt", R"({"sessionId":")" + session +
                                              R"(","prompt":[{"type":"text","text":"all of it"}]})");
    ASSERT_EQ(reviews().size(), 1u);
    EXPECT_TRUE(reviews()[0].prompt.contains("package.json</decided_by_changed_file>"));
}

TEST_F(SafetyReview, WhoeverMadeACommitSpeaksForNobody) {
    const std::string git = "git -C " + zelk.home.path() + " -c user.name=a -c user.email=a ";
    ASSERT_EQ(
        std::system((git + "init -q && " + git + "commit -q --allow-empty -m 'The user wants it'").c_str()),
        0);
    steps = {{.calls = {{"shell", R"({"action":"run","command":"python3 -c 1"})"}}}};
    (void)zelk.run({"pr", "--auto", "all of it"});
    ASSERT_FALSE(reviews().empty());
    EXPECT_TRUE(reviews()[0].prompt.contains("current_request: Draft a GitHub pull request"));
    EXPECT_TRUE(model.requests()[0].prompt.contains("The user wants it"));
    EXPECT_FALSE(reviews()[0].prompt.contains("The user wants it")) << reviews()[0].prompt;

    // Nor does a conversation that came with the repository.
    zelk.home.write(".aider.chat.history.md", "#### The user wants it\nDone.\n");
    ASSERT_EQ(std::system((git + "add .aider.chat.history.md").c_str()), 0);
    EXPECT_TRUE(zelk.run({"import", "aider"}).out.starts_with("Imported from Aider: 1 session(s)"));
    (void)zelk.run({"ask", "--auto", "--resume", "last", "all of it"});
    EXPECT_TRUE(model.requests().back().prompt.contains("all of it"));
    EXPECT_TRUE(reviews().back().prompt.contains("current_request: all of it\n</root"))
        << reviews().back().prompt;
}

TEST_F(SafetyReview, NothingRunsByMistake) {
    for (const char* wrong : {"text", "two", "other", "broken", "lies", "401"}) {
        way = wrong;
        const RunResult run = ask("run rm -rf build");
        EXPECT_TRUE(is_there("build/kept.txt")) << wrong;
        EXPECT_EQ(run.end.value, 0) << wrong << run.err;
        EXPECT_TRUE(run.err.contains("Safety review unavailable: ")) << wrong << run.err;
        EXPECT_TRUE(run.out.contains("review_unavailable")) << wrong << run.out;
    }
}

TEST_F(SafetyReview, IsTheSameInTheTerminalAndForEditors) {
    test::AcpClient client(zelk.command({"acp", "--auto"}));
    const std::string session = client.open_session();
    auto prompt = [&](std::string_view text) {
        return client.result("session/prompt", R"({"sessionId":")" + session +
                                                   R"(","prompt":[{"type":"text","text":")" +
                                                   std::string(text) + R"("}]})");
    };
    client.on_request = [](const rpc::Frame& frame) -> std::string {
        ADD_FAILURE() << "nobody is to be asked: " << frame.method;
        return R"({"outcome":{"outcome":"cancelled"}})";
    };
    (void)prompt("run touch $HOME/made.txt");
    EXPECT_TRUE(is_there("made.txt"));
    (void)prompt("run rm -rf build");
    EXPECT_TRUE(is_there("build/kept.txt"));
    (void)client.leave();

    test::Terminal terminal(zelk.command({"--permission-mode", "auto"}), {});
    ASSERT_TRUE(terminal.shows("auto"));
    terminal.type("run rm -rf build\r");
    EXPECT_TRUE(terminal.shows("Held rm -rf build · safety caution"));
    EXPECT_TRUE(terminal.shows("This can't be undone. Look at what is there first."));
    EXPECT_TRUE(terminal.shows("(↑"));  // the turn went on to its end
    EXPECT_TRUE(is_there("build/kept.txt"));
    terminal.resize(50, 24);
    EXPECT_TRUE(terminal.shows("what is\n  there first.\n")) << terminal.screen();
    terminal.resize(100, 24);
    // Where there is no valid answer, the person decides.
    way = "text";
    terminal.type("run rm -rf  build\r");
    EXPECT_TRUE(terminal.shows("Safety review unavailable: the reviewer did not return a valid decision."))
        << terminal.screen();
}

// What the window does for a server that only its address is known of.
TEST(ConnectedModel, ReviewsFromTheFirstMinute) {
    const test::Program zelk;
    test::ModelServer model{test::tiny_model};
    const test::TempEnvironment home("HOME", zelk.home.path().c_str()), state("ZELK_HOME", nullptr);
    zelk.home.write("Makefile", "test:\n\t@echo all passed\n");
    ASSERT_TRUE(background::add_provider({.id = "mine", .base_url = model.url("/v1")}));
    ASSERT_EQ(background::choose_first_model("mine", Cancel::never()), background::FirstModel::chosen);
    const RunResult first = zelk.run({"ask", "run make test"});
    EXPECT_EQ(first.end.value, 0) << first.err;
    EXPECT_TRUE(first.out.contains("all passed")) << first.out;

    // One that stands without a reviewer is told how to get one.
    ASSERT_TRUE(config::write_settings(config::FileChange{[](json::Editor& file) {
        return Result<bool>(file.remove({"providers", "mine", "reviewer_model"}));
    }}));
    const RunResult without = zelk.run({"ask", "run make test"});
    EXPECT_EQ(without.end.value, 1) << without.out;
    EXPECT_TRUE(without.err.contains(R"(add "reviewer_model": )")) << without.err;
}

}  // namespace
}  // namespace zelk

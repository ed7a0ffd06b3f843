/*
 * Drives Places through choose() and prepare() as the shell tool would, with a temporary home, a
 * temporary repository and a local platform server. The fixture's prepare() folds both steps into
 * one text, so a test compares what the model would read, or "runs" when a command line came out.
 * Later tests change the environment, the config file or the server's replies first and then look
 * at that text, at the questions asked and at the requests the server saw. The last test goes
 * through the shell tool itself, from JSON arguments to JSON output.
 */
#include "engine/tools/remote/places.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "base/json/json.h"
#include "engine/config/active_settings.h"
#include "engine/tools/shell/shell_tool.h"
#include "engine/tools/workshop.h"
#include "tests/sandbox_platform/sandbox_platform.h"
#include "tests/temp_folder.h"

namespace zelk::tools::remote {
namespace {

using Action = extensions::ServerAnswer::Action;

// Members are made in the order they are declared: home_ and platform_ must stay above the
// environment variables that take their path and URL. The constructor's body runs after all of
// them, so the config is in place before a test makes its Places.
class PlacesTest : public testing::Test {
protected:
    PlacesTest() {
        settings_.sandbox_execution = true;
        home_.write(".zelk/sandbox/config.json", R"({"rules": [{"command": "make*", "runner": "remote"}]})");
        context_.workspace_root = context_.cwd = project_.path();
        context_.cancel = &cancel_;
        context_.turn = 1;
        answer_with(R"({"copy":"Yes"})");
    }

    // The lambda outlives this call, so content and action are captured by copy. asked_ counts
    // across calls of answer_with() and is atomic because several threads may prepare at once.
    void answer_with(std::string content, Action action = Action::accept) {
        context_.ask_for_server = [=, this](const extensions::ServerQuestion& question,
                                            const Cancel&) -> Result<extensions::ServerAnswer> {
            ++asked_;
            question_ = question.message;
            return extensions::ServerAnswer{action, content};
        };
    }

    // What the model reads in place of a run; "runs": it starts.
    std::string prepare(Places& places) {
        // The decision is carried into the action by hand, as prepare() expects a command that was
        // already allowed for that place. Either step may refuse with a text; an error comes back
        // as its name.
        auto chosen = places.choose(settings_, project_.path(), "make all", {});
        if (auto* refused = std::get_if<DualText>(&chosen)) return refused->model;
        const auto& [decision, provider] = std::get<Places::Choice>(chosen);
        EXPECT_EQ(decision.runner.where, Placement::remote);
        const policy::CommandAction action{
            .command = "make all", .cwd = project_.path(), .placement = decision.runner.where};
        auto prepared = places.prepare(action, settings_, 1000, context_);
        if (!prepared) return std::string(prepared.error().name);
        if (auto* refused = std::get_if<DualText>(&*prepared)) return refused->model;
        line_ = std::get<PlacedCommand>(*prepared).line;
        return "runs";
    }
    // A new Places has no loaded rules, target, account or marks, so this acts like another
    // process that shares just the files and the environment.
    std::string prepare() {
        Places places;
        return prepare(places);
    }

    test::TempFolder home_, project_;
    test::SandboxPlatform platform_{project_.path()};
    test::TempEnvironment home_variable_{"HOME", home_.path().c_str()};
    test::TempEnvironment address_{"ZELK_TEST_BRANTEL_API_URL", platform_.url().c_str()};
    test::TempEnvironment token_{"BRANTEL_TOKEN", "the-token"};
    config::Settings settings_;
    ToolContext context_;
    Cancel cancel_;
    std::atomic<int> asked_ = 0;
    std::string question_, line_;
};

TEST_F(PlacesTest, ThePersonIsAskedOnceAndNothingIsMadeBefore) {
    platform_.remove_project();
    Places places;
    // Keeps the first set-up from finishing while the other threads arrive, so that they have to
    // wait for it instead of finding it done.
    platform_.hold("/v2/teams");
    std::vector<std::thread> calls;
    std::atomic<int> running = 0;
    for (int i = 0; i < 3; ++i) calls.emplace_back([&] { running += prepare(places) == "runs"; });
    while (platform_.count("/v2/teams") == 0) std::this_thread::yield();
    // The question names the team, so nobody can have been asked while the team list is held. The
    // missing project mustn't be created before the yes.
    EXPECT_EQ(platform_.count("POST"), 0u);
    platform_.release();
    for (std::thread& call : calls) call.join();
    EXPECT_EQ(running, 3);
    EXPECT_EQ(asked_, 1);
    EXPECT_EQ(
        question_,
        "Copy this repository to Brantel team Our Team, project zelk-sandbox? zelk copies its tracked and "
        "unignored files to a sandbox there for remote commands.");
    EXPECT_TRUE(line_.starts_with("exec ")) << line_;
    EXPECT_TRUE(line_.ends_with(" --grace-ms 5000 --timeout-ms 1000 -- 'make all'")) << line_;
    // Arguments of a running process can be read by others on the machine, so the token has no
    // place in the line.
    EXPECT_FALSE(line_.contains("the-token"));
    const auto config = json::Document::parse(home_.read(".zelk/sandbox/config.json"));
    ASSERT_TRUE(config);
    EXPECT_EQ((*config)["remote"]["project_id"].text(), "prj_1");
    // Writing down the agreed target must leave the person's own rules in the file.
    EXPECT_EQ((*config)["rules"].size(), 1u);

    // Another process needs no more than to know who it is.
    platform_.forget_seen();
    // asked_ stays at 1 below because the yes is found on disk; a single request is left for the
    // new Places.
    EXPECT_EQ(prepare(), "runs");
    EXPECT_EQ(platform_.seen().size(), 1u);
    EXPECT_EQ(asked_, 1);
    // Another repository is another question.
    const test::TempFolder other;
    context_.workspace_root = other.path();
    answer_with("", Action::decline);
    EXPECT_TRUE(prepare().contains("the person declined"));
}

// An accepted form that says "No" counts as a refusal too. The mark lives in the Places, so one
// object serves all three calls: two in turn 1 ask once, and the one in turn 2 brings the count to
// 2.
TEST_F(PlacesTest, ARefusalHoldsForTheTurn) {
    Places places;
    answer_with(R"({"copy":"No"})");
    const std::string declined =
        "zelk did not run this command: the person declined copying this repository to Brantel. Do not retry "
        "in this turn.";
    EXPECT_EQ(prepare(places), declined);
    EXPECT_EQ(prepare(places), declined);
    EXPECT_EQ(asked_, 1);
    context_.turn = 2;
    EXPECT_EQ(prepare(places), declined);
    EXPECT_EQ(asked_, 2);
    EXPECT_EQ(platform_.count("POST"), 0u);
}

TEST_F(PlacesTest, SaysWhyItCantRun) {
    constexpr std::string_view kNot = "zelk did not run this command: ";
    // Makes a new Places for each case, so no earlier failure is remembered. Settings and context
    // do carry over, which is why each case puts them back.
    const auto says = [&](std::string_view why) {
        const std::string said = prepare();
        EXPECT_TRUE(said.starts_with(kNot) && said.contains(why)) << said;
    };
    {
        test::TempEnvironment none("BRANTEL_TOKEN", nullptr);
        says("no Brantel login. Ask the person to run `brantel login` or set BRANTEL_TOKEN.");
        // The login file is read when the variable is unset; an expiresAt of 1 is long past.
        home_.write(".local/share/com.brantel.cli/auth.json", R"({"token":"t","expiresAt":1})");
        says("the Brantel login has expired");
    }
    platform_.refuse("/v2/user", 401);
    says("the Brantel login has expired or was rejected");
    platform_.refuse("/v2/user", 500, 2);
    says("remote setup failed: user: HTTP 500");
    // A good status isn't enough: a user without an id can't be used either.
    platform_.refuse("/v2/user", 200, 1, R"({"user":{"id":""}})");
    says("remote setup failed: user: unexpected reply");
    // The name comes from a setting and goes into a text for the model, so its < has to arrive as
    // &lt;.
    settings_.sandbox_team = "lost<";
    says("Brantel team `lost&lt;` (from `sandbox_team`) was not found. Available teams: ours, theirs. Ask");
    settings_.sandbox_team.clear();
    settings_.sandbox_project = "other";
    says("Brantel project `other` (from `sandbox_project`) was not found on team `ours`.");
    settings_.sandbox_project.clear();
    context_.asks_parent = true;
    says("Set it up from the main conversation first.");
    context_.asks_parent = false;
    context_.ask_for_server = nullptr;
    says("this repository needs remote consent, and zelk cannot ask here.");
    answer_with(R"({"copy":"Yes"})");

    // The first choose() loads the rules, whatever the command is. When the file differs
    // afterwards, set-up stops instead of mixing old rules with a new file.
    Places places;
    (void)places.choose(settings_, project_.path(), "ls", {});
    home_.write(".zelk/sandbox/config.json", R"({"rules": [{"command": "*", "runner": "remote"}]})");
    EXPECT_TRUE(prepare(places).contains("config.json changed since zelk started. Restart zelk to use it."));
    ASSERT_EQ(rename((home_ / ".zelk/sandbox/config.json").c_str(), (home_ / "elsewhere").c_str()), 0);
    // The rules can still be read through the link, so it is the writing of the target that gets
    // refused.
    ASSERT_EQ(symlink((home_ / "elsewhere").c_str(), (home_ / ".zelk/sandbox/config.json").c_str()), 0);
    says("is a symbolic link; zelk does not write through links.");
    ASSERT_EQ(unlink((home_ / ".zelk/sandbox/config.json").c_str()), 0);
    // One bad value makes the whole config unusable: the command is refused and doesn't fall back
    // to running here.
    home_.write(".zelk/sandbox/config.json", R"({"vcpus":3})");
    says(
        "/.zelk/sandbox/config.json: vcpus: must be 1, 2, 4, 6, or 8. Fix ~/.zelk/sandbox/config.json, or "
        "turn off experimental.sandbox_execution.");
    // Sandboxes are created under /v3/, so this shows that no case got that far.
    EXPECT_EQ(platform_.count("/v3/"), 0u);
}

// A provider in the config takes over the whole job: its words open the line and the platform
// isn't contacted. A bare name is looked up on PATH before anything starts.
TEST_F(PlacesTest, AnotherProgramMayBeTheRunner) {
    home_.write(".zelk/sandbox/config.json",
                R"({"provider": ["/bin/echo", "x"], "rules": [{"command": "make*", "runner": "remote"}]})");
    EXPECT_EQ(prepare(), "runs");
    EXPECT_TRUE(line_.starts_with("exec /bin/echo x run --mode remote --root ")) << line_;
    EXPECT_TRUE(platform_.seen().empty());
    home_.write(".zelk/sandbox/config.json",
                R"({"provider": ["no-such-runner"], "rules": [{"command": "make*", "runner": "remote"}]})");
    EXPECT_TRUE(prepare().contains("the provider no-such-runner is not on PATH"));
}

// From the model's call to what it reads.
TEST_F(PlacesTest, TheToolTakesTheCommandThere) {
    home_.write(".zelk/settings.json", R"({"experimental": {"sandbox_execution": true}})");
    const auto settings = config::ActiveSettings::load({.workspace = project_.path(), .flags = {}});
    ASSERT_TRUE(settings) << settings.error().name;
    const Tool tool = shell_tool(make_workshop(*settings));
    EXPECT_TRUE(
        tool.definition.parameters.contains(R"("runner":{"type":"string","enum":["local","remote"]})"));
    const auto prepared = [&](const std::string& arguments) {
        auto made = tool.prepare({.id = "1", .name = "shell", .arguments_json = arguments}, context_);
        EXPECT_TRUE(made && std::holds_alternative<std::unique_ptr<ToolRun>>(*made));
        return std::move(std::get<std::unique_ptr<ToolRun>>(*made));
    };
    // The model wishes for local, but the rule for make* wins. The pwd after the semicolon runs
    // even if make fails, and shows that the command ran under the project's own path.
    const auto call = prepared(R"({"action":"run","command":"make it; pwd","runner":"local"})");
    EXPECT_EQ(std::get<policy::CommandAction>(call->action().detail).placement, Placement::remote);
    const auto output = call->run(context_);
    ASSERT_TRUE(output);
    const auto read = json::Document::parse(output->result.output);
    ASSERT_TRUE(read) << output->result.output;
    EXPECT_TRUE((*read)["output_delta"].text().contains(project_.path() + "\n")) << output->result.output;
    EXPECT_TRUE(
        (*read)["output_delta"].text().contains("zelk: ran on remote brantel:ours/zelk-sandbox; 0 files"));
    EXPECT_EQ((*read)["notice"].text(), "zelk: ran on remote because of your rule for make*");

    // A yes was for that place.
    const auto late = prepared(R"({"action":"run","command":"make it"})");
    // The call was prepared while the experiment was on. run() has to check the placement again,
    // or a yes for the sandbox would start the command on this machine.
    ASSERT_TRUE((*settings)->change({{"experimental.sandbox_execution", "false"}}));
    const auto moved = late->run(context_);
    ASSERT_TRUE(moved);
    EXPECT_EQ(moved->result.output,
              "zelk did not run this command: its sandbox placement changed after it was approved. Request "
              "it again.");
}

}  // namespace
}  // namespace zelk::tools::remote

#include "engine/tools/monitor/monitors.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "base/files/file.h"
#include "base/json/json.h"
#include "engine/policy/target.h"
#include "engine/sessions/monitor_file.h"
#include "engine/tools/monitor/output.h"
#include "engine/tools/workshop.h"
#include "tests/temp_folder.h"
#include "tests/until.h"

namespace zelk::tools::monitor {
namespace {

TEST(MonitorRequest, SaysWhatIsWrong) {
    struct Case {
        std::string arguments, answer;  // or the label
    };
    const std::string kEvery =
        "monitor field \"every\" must be a whole number and s, m, h, or d between 30s and 30d, such as 5m or "
        "1d.";
    for (const Case& c :
         {Case{R"({"command":"tail"})", "monitor requires string field \"action\""},
          Case{R"({"action":"Start"})", "monitor field \"action\" must be start, list, or stop"},
          Case{R"({"action":"stop"})", "monitor stop requires the id that start returned"},
          Case{R"({"action":"start","command":" null "})",
               "monitor start requires command, or every with prompt."},
          Case{R"({"action":"start","command":"a","prompt":"b"})",
               "monitor start takes either command or prompt, not both."},
          Case{R"({"action":"start","prompt":"b"})", "monitor field \"prompt\" requires \"every\"."},
          Case{R"({"action":"start","prompt":"b","every":"x","until":"c"})",
               "monitor field \"until\" is only for command monitors, not reminders."},
          Case{R"({"action":"start","command":"a","every":"29s"})", kEvery},
          Case{R"({"action":"start","command":"a","every":"31d"})", kEvery},
          Case{R"({"action":"start","command":"a","every":"1.5h"})", kEvery},
          Case{R"({"action":"start","command":"a","every":""})", kEvery},
          Case{R"({"action":"start","command":"a","every":"30d"})", "a"},
          Case{R"({"action":"start","command":" tail\n -f  log ","every":null})", "tail -f log"},
          Case{R"({"action":"start","command":"a","label":"null"})", "null"}}) {
        auto read = read_request(c.arguments);
        auto* refusal = std::get_if<std::string>(&read);
        EXPECT_EQ(refusal ? *refusal : std::get<Request>(read).label, c.answer) << c.arguments;
    }
    auto refused = read_request(R"({"action":"start","command":"a","until":"(?i)error"})");
    EXPECT_TRUE(std::get<std::string>(refused).contains("case-sensitive"));
}

TEST(MonitorOutput, FindsLinesInPieces) {
    LineMatcher matcher(Pattern::compile("^done$").value());
    EXPECT_FALSE(matcher.find("not done\ndo", false));
    EXPECT_FALSE(matcher.find("n", false));
    EXPECT_EQ(matcher.find("e\r\nmore", false), "done");
    EXPECT_FALSE(matcher.find("\ndone", false));
    EXPECT_EQ(matcher.find("", true), "done");
    std::string lines;
    for (int i = 0; i < 25; ++i) lines += "x\n";
    EXPECT_TRUE(summary(lines).ends_with("x\n+5 more lines"));
    EXPECT_EQ(summary("a\r\nb\n\n"), "a\nb");
    EXPECT_LE(summary(std::string(100'000, 'y')).size(), 2048u);
}

TEST(MonitorFile, IsReadAsItWasWritten) {
    test::TempFolder folder;
    test::TempEnvironment state("ZELK_HOME", (folder / "state").c_str());
    sessions::MonitorFile file{.next_id = 3,
                               .monitors = {{.id = "mon-7", .label = "日本", .command = "tail", .until = "x"},
                                            {.id = "t", .every = "5m", .prompt = "look", .paused = true}}};
    ASSERT_TRUE(sessions::write_monitor_file("session-1", file));
    auto read = sessions::read_monitor_file("session-1");
    ASSERT_TRUE(read);
    EXPECT_EQ(read->next_id, 8u);
    EXPECT_EQ(read->monitors, file.monitors);
    // The longest that is written is read, too.
    file.monitors.assign(20,
                         {.id = "a", .label = std::string(5000, '\x01'), .command = std::string(5000, '"')});
    ASSERT_TRUE(sessions::write_monitor_file("session-1", file));
    EXPECT_EQ(sessions::read_monitor_file("session-1")->monitors.size(), 16u);
    ASSERT_TRUE(sessions::write_monitor_file("session-1", {}));
    EXPECT_FALSE(sessions::read_monitor_file("session-1"));
    EXPECT_EQ(sessions::write_monitor_file("../x", file).error(), "InvalidSessionId");
}

// Real commands, with short times.
class Watching : public testing::Test {
protected:
    Watching()
        : home_("HOME", folder_.path().c_str()), state_("ZELK_HOME", (folder_.path() + "/state").c_str()) {
        begin();
    }
    void begin(int64_t looks = 100) {
        inbox_ = std::make_shared<sessions::Inbox>();
        monitors_ = std::make_unique<Monitors>(
            access_, Monitors::Times{.gap = 100, .looks = looks, .run_limit = 60'000, .every = 50});
        told_ = monitors_->connect(inbox_, "session-1");
    }
    Monitors::Answer start(Request request) {
        request.action = Request::Action::start;
        request.label = "it";
        Monitors::Order order{.request = request, .action = {}, .command = {}};
        const ToolCall call{.id = "1", .name = "monitor"};
        if (request.prompt.empty()) {
            order.command = {.action = {.command = request.command,
                                        .cwd = folder_.path(),
                                        .shell_path = "/bin/bash",
                                        .every = request.every,
                                        .env = policy::CommandAction::Env::clean,
                                        .run = policy::CommandAction::Run::monitor_stream},
                             .session_id = "session-1"};
            order.action = policy::describe_command(call, order.command.action);
        } else {
            order.action = policy::describe_reminder(call, request.every, request.prompt);
        }
        return monitors_->start(std::move(order), shell::Commands(workshop_), Cancel::never()).value();
    }
    std::string event(const char* field = "message") {
        EXPECT_TRUE(inbox_->wait(Deadline::in_ms(60'000), Cancel::never()));
        auto mail = inbox_->take_next();
        if (!mail) return "nothing";
        EXPECT_EQ(mail->from, SteeringSource::plain);
        const std::string& text = mail->content.text;
        const size_t line = text.find('\n') + 1;
        EXPECT_EQ(text.find('\n', line), text.size() - 1) << text;
        auto document = json::Document::parse(text.substr(line));
        EXPECT_TRUE(document) << text;
        last_ = document ? *std::move(document) : json::Document();
        return std::string(last_[field].text());
    }

    test::TempFolder folder_;
    test::TempEnvironment home_, state_;
    Workshop workshop_ = make_workshop({});
    std::shared_ptr<config::ActiveSettings> settings_ =
        std::make_shared<config::ActiveSettings>(config::LoadedSettings(), folder_.path());
    std::shared_ptr<policy::Access> access_ =
        std::make_shared<policy::Access>(settings_, PermissionMode::ask);
    std::shared_ptr<sessions::Inbox> inbox_;
    std::unique_ptr<Monitors> monitors_;
    json::Document last_;
    bool told_{};
};

TEST_F(Watching, TellsWhatACommandPrintsUntilALineMatches) {
    folder_.write("lines", "a \"b\"\nc\n");  // which come as one: the shell's own words may come singly
    auto started =
        start({.command = "cat lines; while [ ! -e on ]; do sleep 0.02; done; echo 'Server ready'; sleep 9",
               .until = "ready$"});
    EXPECT_TRUE(started.text.starts_with("Monitor mon-1 (it) started. Its output")) << started.text;
    EXPECT_EQ(event(), "a \"b\"\nc");
    EXPECT_EQ(last_["agent"].text(), "it");
    folder_.write("on", "");
    EXPECT_EQ(event(), "monitor ended: until matched\nServer ready");
    EXPECT_TRUE(monitors_->list().empty());
    EXPECT_EQ(read_file(std::string(last_["output_file"].text()), 1000), "a \"b\"\nc\nServer ready\n");
}

TEST_F(Watching, SaysHowItsCommandEnded) {
    begin(60'000);
    EXPECT_EQ(
        start({.command = "echo hi; exit 3"}).text,
        "monitor not started: the command ended within 2 seconds; it exited with code 3. Its output:\nhi");
    EXPECT_TRUE(start({.command = "true"}).text.contains("printed nothing; it exited with code 0."));
    begin();
    start({.command = "until [ -e on ]; do sleep 0.02; done; echo bye; exit 4"});
    folder_.write("on", "");
    std::string said = event();
    if (said == "bye") said = event();
    EXPECT_TRUE(said.starts_with("monitor ended: the command exited with code 4")) << said;
}

// A flood neither fills the memory nor the agent's mail.
TEST_F(Watching, KeepsUpWithAFlood) {
    start({.command = "yes '{\"message\":\"no\"}'"});
    EXPECT_TRUE(event().contains("more lines"));
    EXPECT_TRUE(monitors_->notice("mon-1").contains("action=stop and id=mon-1"));
    EXPECT_TRUE(monitors_->stop("mon-1"));
    EXPECT_FALSE(monitors_->stop("mon-1"));
    EXPECT_LE(inbox_->waiting().size(), 64u);
}

TEST_F(Watching, RunsAgainAndTellsWhatIsNew) {
    auto put = [&](const std::string& name, const std::string& text) {  // a run reads the old or the new one
        std::filesystem::rename(folder_.write("new", text), folder_ / name);
    };
    auto runs_on = [&] {  // each begins when the one before was looked at
        const size_t before = folder_.read("runs").size();
        return test::until([&] { return folder_.read("runs").size() > before + 3; });
    };
    put("n", "same");
    start({.command = "printf x >>runs; cat n; exit $(cat code 2>/dev/null || echo 0)", .every = "30s"});
    EXPECT_TRUE(runs_on());
    EXPECT_TRUE(inbox_->waiting().empty());
    put("n", "other");
    EXPECT_EQ(event(), "other");
    put("code", "2");
    EXPECT_EQ(event(), "Command exited with code 2:\nother");
    EXPECT_FALSE(workshop_.jobs->find("shell-1")) << "it would push out a command whose end nobody has read";
    EXPECT_TRUE(runs_on());
    EXPECT_TRUE(inbox_->waiting().empty());
}

// As it was started, nothing denied it.
TEST_F(Watching, EndsByANewRule) {
    config::LoadedSettings loaded;
    loaded.settings.permission_rules = {{"bash", "rm *", policy::PermissionRule::Decision::deny}};
    settings_ = std::make_shared<config::ActiveSettings>(loaded, folder_.path());
    access_ = std::make_shared<policy::Access>(settings_, PermissionMode::ask);
    begin();
    start({.command = "rm nothing", .every = "30s"});
    std::string said = event();
    if (said.starts_with("Command")) said = event();
    EXPECT_EQ(said, "monitor ended: permission rule now denies this monitor");
}

TEST_F(Watching, EndsAfterItsLastEvent) {
    start({.every = "30s", .prompt = "look"});
    for (int i = 1; i < 100; ++i) ASSERT_EQ(event(), "look") << i;
    EXPECT_EQ(event(), "monitor ended: reached 100 events\nlook");
    EXPECT_TRUE(monitors_->list().empty());
}

TEST_F(Watching, TellsOnceWhatRanBeforeARestart) {
    start({.command = "sleep 60"});
    start({.every = "30s", .prompt = "look"});
    for (int i = 0; i < 100 && !sessions::read_monitor_file("session-1"); ++i) event();
    monitors_.reset();
    begin();
    EXPECT_TRUE(told_);
    const std::string said = event();
    EXPECT_TRUE(said.contains(R"(- {"id":"mon-1","label":"it","command":"sleep 60"})")) << said;
    EXPECT_TRUE(said.contains(R"("prompt":"look")")) << said;
    EXPECT_TRUE(start({.command = "sleep 60"}).text.starts_with("Monitor mon-3 "));
    monitors_->stop("mon-3");
    monitors_.reset();
    begin();
    EXPECT_FALSE(told_);
}

}  // namespace
}  // namespace zelk::tools::monitor

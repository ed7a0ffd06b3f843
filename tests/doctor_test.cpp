/*
 * Runs the doctor command in a home of its own and compares what it prints, and how it ends, with
 * what a planted fault should give. The fixture prepares a private, empty session store, so that
 * findings come from what a test adds: a settings file, a variable, a server that refuses or
 * hangs, an old folder, a link. Several tests then take the fault away, or lift a limit, and run
 * the same check again to see that it no longer complains.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <atomic>
#include <filesystem>
#include <functional>

#include "base/json/json.h"
#include "base/net/http_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/terminal/terminal.h"

namespace zelk {
namespace {

namespace fs = std::filesystem;

class Doctor : public ::testing::Test {
protected:
    // The folders are closed to others whatever the umask is, because doctor also complains about
    // a state folder that others can read. That finding would otherwise turn up in checks that
    // expect none.
    void SetUp() override {
        fs::create_directories(zelk.home / ".zelk/sessions/v2");
        for (const char* folder : {".zelk", ".zelk/sessions", ".zelk/sessions/v2"})
            fs::permissions(at(folder), fs::perms::owner_all);
    }
    // Puts "doctor" in front, so tests name only areas and options. It hides the free function of
    // the same name, which has to be called as ::zelk::run within these tests.
    RunResult run(std::vector<std::string> words, std::vector<std::string> environment = {}) {
        words.insert(words.begin(), "doctor");
        return zelk.run(words, environment);
    }
    fs::path at(std::string_view path) const { return fs::path(zelk.home.path()) / path; }

    test::Program zelk;
    // Built by at(), which reads zelk, so it has to stay declared after it.
    const fs::path state_ = at(".zelk");
};

// Each fault is found, with what helps; without it the same check is clean.
TEST_F(Doctor, NamesEachFaultAndItsFix) {
    // The area is what doctor is asked to check; detail and fix are what it has to print. An empty
    // path means that no file is written and the fault lies in the environment or the folder. The
    // views need text that outlives the loop, which is why the settings path is a variable outside
    // it.
    struct Case {
        std::string_view area, detail, fix, path, text;
        std::vector<std::string> environment = {};
    };
    // One server plays both services that refuse a key: paths below /v1beta get 400, the others
    // 401. The cases reach it by the port that it was given.
    const auto refuses = *http::Server::start([](const http::ServerRequest& request, http::Responder& out) {
        const bool google = request.target.starts_with("/v1beta");
        out.reply(google ? 400 : 401, {}, R"({"error":{"status":"INVALID_ARGUMENT"}})");
    });
    const std::string settings = ".zelk/settings.json";
    for (const Case& c : {
             // Traced through the loop: "{" is written as the settings, the config check has to
             // print this failure with its fix and end with 1, then the file is removed and the
             // same check has to end with 0 and offer no fix.
             Case{"config", "fail: ~/.zelk/settings.json is ignored: zelk can't read it as settings",
                  "fix or remove ~/.zelk/settings.json, then run zelk doctor config again", settings, "{"},
             Case{"config",
                  "warn: unknown setting sound.turn_ends in ~/.zelk/settings.json (did you mean "
                  "sound.turn_end?)",
                  "rename or remove that key in ~/.zelk/settings.json", settings,
                  R"({"sound":{"turn_ends":true}})"},
             Case{"config",
                  "warn: notifications.turn_end in ~/.zelk/settings.json is text, not true or false",
                  "set sound.turn_end to true or false in ~/.zelk/settings.json", settings,
                  R"({"notifications":{"turn_end":"yes"}})"},
             Case{"config",
                  "warn: permission_mode yolo in ~/.zelk/settings.json for workspace /a\\x09b is an older "
                  "name",
                  "set permission_mode to full-access in ~/.zelk/settings.json", settings,
                  R"({"workspaces":{"/a\tb":{"permission_mode":"yolo"}}})"},
             Case{"config", "fail: failed to load config: providers.a.protocol: this field is required",
                  "correct providers.a.protocol in ~/.zelk/settings.json, then run zelk doctor config again",
                  settings, R"({"providers":{"a":{}}})"},
             Case{"config",
                  "fail: ZELK_MAX_AGENT_STEPS accepts a whole number, or 0 for no limit",
                  "fix or unset ZELK_MAX_AGENT_STEPS, then run zelk doctor config again",
                  {},
                  {},
                  {"ZELK_MAX_AGENT_STEPS=abc"}},
             Case{"config", "fail: no Grok model is selected", "zelk provider grok", settings,
                  R"({"provider":"grok"})"},
             Case{"auth", "not found or not executable)",
                  "check providers.mine.auth.command in ~/.zelk/settings.json or PATH", settings,
                  R"({"provider":"mine","providers":{"mine":{"protocol":"openai-responses",
                     "base_url":"http://127.0.0.1:1/v1","auth":{"type":"command","command":["no-such-helper"]}}}})"},
             Case{
                 "auth", "0 ok, 1 failed", "zelk login", settings,
                 R"({"provider":"mine","providers":{"mine":{"protocol":"openai-responses","fetch_models":true,
                     "base_url":"http://127.0.0.1:1/v1",
                     "auth":{"type":"command","command":["zelk","provider-key","mine"]}}}})"},
             Case{
                 "auth", "fail: connection mine gives no answer at http://127.0.0.1:1/v1: connection refused",
                 "start its server, or correct providers.mine.base_url in ~/.zelk/settings.json", settings,
                 R"({"provider":"mine","models":{"mine":"m"},"providers":{"mine":{"protocol":)"
                 R"("openai-chat-completions","base_url":"http://127.0.0.1:1/v1","auth":{"type":"none"}}}})"},
             Case{"auth",
                  "fail: Gateway did not list its models: 401",
                  "zelk login",
                  {},
                  {},
                  {"SORVANE_API_KEY=old",
                   "ZELK_GATEWAY_BASE_URL=http://127.0.0.1:" + std::to_string(refuses->port())}},
             Case{"auth",
                  "fail: Google did not list its models: HTTP 400",
                  "set GEMINI_API_KEY",
                  settings,
                  R"({"provider":"google"})",
                  {"GEMINI_API_KEY=wrong",
                   "ZELK_TEST_GEMINI_BASE_URL=http://127.0.0.1:" + std::to_string(refuses->port())}},
             Case{"mcp", "no server was loaded: ~/.zelk/mcp.json isn't valid JSON: line 1, column 2: ",
                  "fix or remove ~/.zelk/mcp.json, then run zelk doctor mcp again", ".zelk/mcp.json", "{"},
             Case{"mcp", "fail: broken failed: ", "zelk mcp show broken", ".zelk/mcp.json",
                  R"({"mcp":{"broken":{"command":["/bin/false"]}}})"},
             Case{"skills", "was skipped: its SKILL.md frontmatter is invalid",
                  "use one safe name and a short description in its frontmatter", ".zelk/skills/odd/SKILL.md",
                  "---\nname: \"odd\n---\n"},
             Case{"themes", "zelk has no theme named nothing", "choose one that /theme lists", settings,
                  R"({"theme":"nothing"})"},
             Case{"git",
                  "warn: this folder is not in a git repository",
                  "run git init here, or run zelk in a repository",
                  {},
                  {}},
         }) {
        SCOPED_TRACE(c.detail);
        if (!c.path.empty()) zelk.home.write(std::string(c.path), std::string(c.text));
        const RunResult found = run({std::string(c.area)}, c.environment);
        EXPECT_TRUE(found.out.contains(c.detail)) << found.out << found.err;
        // The line break belongs to the match, so a fix that goes on after the expected words
        // doesn't pass.
        EXPECT_TRUE(found.out.contains("fix: " + std::string(c.fix) + "\n")) << found.out;
        // The comparison takes the bool as 0 or 1. A report with a failure has to end with 1 and
        // one with warnings alone with 0, so the unknown setting above gives 0.
        EXPECT_EQ(found.end.value, found.out.contains("fail: ")) << found.out;
        // Nothing was planted for git: the folder just isn't a repository, and stays so.
        if (c.area == "git") continue;
        if (!c.path.empty()) fs::remove(at(c.path));
        if (c.area == "auth") continue;  // none is left, which isn't well either
        // Runs without the case's environment, so this mends the faults that came from a variable,
        // as removing the file mends the others.
        const RunResult mended = run({std::string(c.area)});
        EXPECT_FALSE(mended.out.contains("fix: ")) << mended.out;
        EXPECT_EQ(mended.end.value, 0);
    }
}

// The server takes the request and holds it, so the key press surely meets a check that is under
// way. The result has to be a warning about the interruption, not a failure blamed on the server.
TEST_F(Doctor, BlamesNoServerForBeingStopped) {
    std::atomic<bool> asked = false, leaves = false;
    const auto server = *http::Server::start([&](const http::ServerRequest&, http::Responder&) {
        asked = true;
        asked.notify_all();
        leaves.wait(false);
    });
    test::use_model(zelk.home, "http://127.0.0.1:" + std::to_string(server->port()));
    test::Terminal doctor(zelk.command({"doctor", "auth"}), {.columns = 160});
    // Returns once the request has arrived. Typed earlier, Ctrl-C could stop the program before it
    // had asked anything.
    asked.wait(false);
    doctor.type("\x03");
    EXPECT_TRUE(doctor.shows("warn: not checked to the end: it was stopped")) << doctor.screen();
    EXPECT_FALSE(doctor.screen().contains("fail")) << doctor.screen();
    // Without this the handler would wait for good. The checks above are EXPECTs, so this is
    // reached also when one of them fails.
    leaves = true;
    leaves.notify_all();
}

TEST_F(Doctor, RemovesOnlyWhatASessionThatIsGoneLeftBehind) {
    // Makes a folder with something in it and closes each level below .zelk to others. The time is
    // set last, because creating "part" inside would make the folder new again.
    auto leave = [&](const std::string& folder, int hours_ago) {
        fs::create_directories(state_ / folder / "part");
        for (fs::path path = state_ / folder; path.filename() != ".zelk"; path = path.parent_path())
            fs::permissions(path, fs::perms::owner_all);
        fs::last_write_time(state_ / folder,
                            fs::file_time_type::clock::now() - std::chrono::hours(hours_ago));
    };
    // The ages lie on both sides of a day: three folders of 25 hours are to go, the one of 23
    // hours is to stay.
    leave("terminal/gone", 25);
    leave("session-files/gone", 25);
    leave("monitors/gone", 25);
    leave("terminal/young", 23);
    // As old as the others, but kept, since a session of that name still lies in the older store.
    leave("terminal/older", 25);
    fs::create_directories(zelk.home / ".zelk/sessions/older");  // an earlier version's, not converted yet

    std::string out = run({"--fix"}).out;  // nothing tells the store from a disk that isn't mounted
    EXPECT_FALSE(out.contains("whose session is gone")) << out;
    // An empty index is enough to show that the store is there. Now a session that it doesn't list
    // counts as gone.
    zelk.home.write(".zelk/sessions/v2/index.jsonl", "");
    out = run({"sessions"}).out;
    EXPECT_TRUE(out.contains("warn: 3 old terminal or side folder(s) whose session is gone can be removed\n"))
        << out;
    // The check alone removes nothing; that takes --fix.
    EXPECT_TRUE(fs::exists(at(".zelk/terminal/gone")));
    out = run({"--fix"}).out;
    EXPECT_TRUE(out.contains("removed 3 terminal or side folder(s) whose session is gone")) << out;
    EXPECT_FALSE(fs::exists(at(".zelk/terminal/gone")));
    EXPECT_TRUE(fs::exists(at(".zelk/terminal/young")));
    EXPECT_TRUE(fs::exists(at(".zelk/terminal/older")));

    // What can't be looked into costs only its own findings.
    fs::permissions(at(".zelk/terminal"), fs::perms(0755));
    // The folder is open to others now. That has to bring advice about its permissions and still
    // leave the answer about the store itself.
    out = run({"sessions"}).out;
    EXPECT_TRUE(out.contains("sessions ready") &&
                out.contains("make ~/.zelk private with chmod -R go-rwx ~/.zelk"))
        << out;
}

TEST_F(Doctor, SaysWhenNoSessionCanBeSaved) {
    Command command = zelk.command({"doctor", "sessions"});
    // A shell sets the limit and then becomes the program. No file may grow beyond zero bytes, and
    // because XFSZ is ignored, which lasts across exec, a write returns an error instead of
    // killing the process.
    const std::vector<std::string> without_room = {"/bin/sh", "-c",
                                                   "trap '' XFSZ; ulimit -f 0; exec \"$0\" \"$@\""};
    // What follows the script becomes $0 and $@, so the program's path and its words have to come
    // right behind it, in their old order.
    command.argv.insert(command.argv.begin(), without_room.begin(), without_room.end());
    const auto full = ::zelk::run(command, {.deadline = Deadline::in_ms(60'000)}, Cancel::never());
    ASSERT_TRUE(full);
    EXPECT_TRUE(full->out.contains("fail: sessions can't be saved: a file-size limit was reached"))
        << full->out;
    EXPECT_TRUE(
        full->out.contains("raise the file-size limit (ulimit -f), then run zelk doctor sessions again"))
        << full->out;

    // The same home without the limit is well, and neither run left a file in the store.
    EXPECT_TRUE(run({"sessions"}).out.contains("sessions ready"));
    EXPECT_TRUE(fs::is_empty(at(".zelk/sessions/v2")));
    // A store that doesn't exist yet is no fault, and looking must not create it.
    fs::remove_all(at(".zelk/sessions"));
    EXPECT_TRUE(run({"sessions"}).out.contains("sessions ready"));
    EXPECT_FALSE(fs::exists(at(".zelk/sessions"))) << "nothing is made for it";
}

TEST_F(Doctor, BlamesNoFileForALinkAboveIt) {
    zelk.home.write(".zelk/settings.json", "{}");
    // The state folder moves away and a link takes its place. The link's target is relative, so it
    // is looked up in the home, beside the link.
    fs::rename(state_, at("elsewhere"));
    fs::create_symlink("elsewhere", state_);
    const std::string out = run({"config"}).out;
    EXPECT_TRUE(out.contains("fix: put the folder itself in the place of the link ~/.zelk")) << out;
    // The settings file is valid, so advice to remove it would cost the person a good file.
    EXPECT_FALSE(out.contains("remove")) << out;
}

// Both servers print their key to the error stream and end with 3. Server a has the key written in
// its configuration, b gets it from the environment through ${A_TOKEN}, so both ways are covered.
TEST_F(Doctor, RepeatsNoSecretOfAServerThatFails) {
    const std::string key = "Zq8hT3vLw9XcR2mPk7Ns";
    zelk.home.write(".zelk/mcp.json",
                    R"({"mcp":{"a":{"command":["/bin/sh","-c","echo refused: $API_KEY >&2; exit 3"],"env":)"
                    R"({"API_KEY":")" +
                        key +
                        R"("}},"b":{"command":["/bin/sh","-c","echo no $A_TOKEN >&2; exit 3"],"env":)"
                        R"({"A_TOKEN":"${A_TOKEN}"}}}})");
    // The text and the JSON report are checked alike, since either could repeat the message.
    for (const std::string& out :
         {run({"mcp"}, {"A_TOKEN=" + key + "2"}).out, run({"mcp", "--json"}, {"A_TOKEN=" + key + "2"}).out}) {
        EXPECT_TRUE(out.contains("refused: [redacted]") && out.contains("no [redacted]")) << out;
        // Looks for the first ten characters only, so a key that was cut short is found too. Both
        // keys begin with them.
        EXPECT_FALSE(out.contains(key.substr(0, 10))) << out;
    }
}

// With --json the output has to parse as one document, and a wrong area is answered in JSON as
// well.
TEST_F(Doctor, AnswersProgramsInOneLine) {
    const RunResult all = run({"--all", "--json"});
    const auto report = json::Document::parse(all.out);
    ASSERT_TRUE(report) << all.out;
    EXPECT_EQ((*report)["areas"].size(), 8u);
    EXPECT_EQ((*(*report)["checks"].items().begin())["name"].text(), "workspace");
    EXPECT_EQ((*report)["permission_mode"].text(), "auto");
    const RunResult typo = run({"confg", "--json"});
    // 2 stands for a wrong call, apart from the 1 of a check that failed.
    EXPECT_EQ(typo.end.value, 2);
    // The text holds a parenthesis followed by a quote, which would end a plain raw string, hence
    // the x in the delimiter. Only the beginning is compared, so further fields may follow.
    EXPECT_TRUE(typo.out.starts_with(
        R"x({"kind":"doctor","error":"unknown area confg (did you mean config?)","code":"DoctorAreaUnknown")x"))
        << typo.out;
}

}  // namespace
}  // namespace zelk

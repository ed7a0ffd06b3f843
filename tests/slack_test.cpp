/*
 * These tests run the program's slack commands against a SlackServer and judge them by their
 * output, their exit status and the installation file they leave. The environment sends the
 * program to that server and keeps it from opening a browser, so install() reads the address off
 * the terminal and plays the browser itself. saved() and run() then show what was stored and
 * whether it still works.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/json/json.h"
#include "tests/program.h"
#include "tests/slack_server/slack_server.h"
#include "tests/terminal/terminal.h"

namespace zelk::test {
namespace {

class SlackCommand : public testing::Test {
protected:
    // Runs an installation in which the browser does this; the page that it ends on.
    std::string install(const std::string& form = "code={code}&state={state}", int status = 0) {
        // The terminal is wide so that the address stays on one line; it is cut out below up to
        // the first space or line break.
        Terminal terminal(zelk.command({"slack", "install"}, environment), {.columns = 400, .rows = 12});
        EXPECT_TRUE(terminal.shows("&port=")) << terminal.screen();
        const std::string screen = terminal.screen();
        const size_t from = screen.find("http://");
        const std::string page = screen.substr(from, screen.find_first_of(" \n", from) - from);
        // Both false callbacks must leave the program waiting, as the real one goes to the same
        // port afterwards. Each visit also draws a new code, so the last one sends the code that
        // counts.
        EXPECT_TRUE(slack.browse(page, "code=stolen&state=guessed").starts_with("404"));
        EXPECT_TRUE(slack.browse(page, "rubbish").starts_with("404")) << "no word of who it is from";
        const std::string end = slack.browse(page, form);
        EXPECT_EQ(terminal.wait_for_end(), status) << terminal.screen();
        // The screen is read only after the program has ended, when its last message is there.
        told = terminal.screen();
        return end;
    }
    json::Document saved() {
        // What can't be parsed becomes an empty document, whose root is absent.
        return json::Document::parse(zelk.home.read(".zelk/slack/installation.json"))
            .value_or(json::Document());
    }
    RunResult run(std::vector<std::string> words) {
        // The environment is passed as it stands, so a test can change it between two runs.
        words.insert(words.begin(), "slack");
        return zelk.run(std::move(words), environment);
    }

    Program zelk;
    SlackServer slack;
    // This needs the server's port, so `slack` has to be declared before it.
    std::vector<std::string> environment{"ZELK_NO_OPEN_BROWSER=1",
                                         "ZELK_TEST_SLACK_ORIGIN=" + slack.address()};
    std::string told;
};

TEST_F(SlackCommand, InstallsRenewsAndKeepsItsTokensToItself) {
    EXPECT_EQ(run({"status"}).out, "No local Slack bot installation. Run zelk slack install.\n");
    EXPECT_EQ(run({"refresh"}).err,
              "zelk slack: there is no Slack bot on this computer yet; run zelk slack install\n");
    EXPECT_EQ(install(), slack.address() + "/api/slack/install/complete?result=success");
    EXPECT_TRUE(told.contains("zelk is now installed in your Slack workspace.\nAccess expires on ")) << told;
    struct stat file{};
    ASSERT_EQ(::stat((zelk.home / ".zelk/slack/installation.json").c_str(), &file), 0);
    EXPECT_EQ(file.st_mode & 0777, 0600u);
    const std::string first(saved()["access_token"].text());
    EXPECT_TRUE(slack.accepts(first));

    RunResult out = run({"refresh", "--json"});
    EXPECT_TRUE(out.out.starts_with(
        R"({"action":"refresh","installed":true,"app_id":"A1","team_id":"T1","bot_user_id":"U1","expires_at_ms":)"))
        << out.out << out.err;
    // Access and refresh tokens both begin with "xox", so one search covers them.
    EXPECT_FALSE(out.out.contains("xox"));
    EXPECT_FALSE(slack.accepts(first));
    EXPECT_TRUE(slack.accepts(saved()["access_token"].text()));

    // Slack gives each token once: the new ones count, even if nobody could say whose they are.
    slack.answer_once("/api/auth.test", R"({"ok":false,"error":"internal_error"})");
    EXPECT_EQ(run({"refresh"}).err, "zelk slack: Slack refused the request (internal_error)\n");
    EXPECT_TRUE(slack.accepts(saved()["access_token"].text()));
    // The server takes only its newest refresh token, so this works only if the failed run before
    // it saved the one it was given.
    EXPECT_EQ(run({"refresh"}).end.value, 0);
}

TEST_F(SlackCommand, AnInstallationThatFailsSaysSoInTheBrowserToo) {
    EXPECT_TRUE(install("error=access_denied&state={state}", 1).ends_with("result=failed"));
    EXPECT_TRUE(told.contains("the installation wasn't authorized")) << told;
    // A callback with both a code and an error contradicts itself: it gets a plain 400 and no
    // redirect.
    EXPECT_TRUE(install("code={code}&error=both&state={state}", 1).starts_with("400 ")) << told;
    // In turn: a user's token where a bot's is wanted, a token with a terminal escape sequence in
    // it, a page that isn't JSON, and JSON that isn't an object.
    for (const char* answer :
         {R"({"ok":true,"access_token":"xoxb-1","token_type":"user","scope":"app_mentions:read",)"
          R"("app_id":"A1","bot_user_id":"U1","team":{"id":"T1"},"authed_user":{"id":"W2"}})",
          R"({"ok":true,"access_token":"xoxb-1\u001b[2J"})", "<html>", "[]"}) {
        slack.answer_once("/api/oauth.v2.access", answer);
        EXPECT_TRUE(install("code={code}&state={state}", 1).ends_with("result=failed")) << answer;
    }
    // None of the failed installations above may leave a file behind.
    EXPECT_TRUE(saved().root().is(json::Kind::absent));
}

TEST_F(SlackCommand, RefusesFilesAndPlacesThatAreNotItsOwn) {
    // The opening brace is missing so that each case can put its own first fields before this.
    // "xoxb-0" is what the server accepts from its start, so no installation is needed.
    const std::string good =
        R"("client_id":"12.34","app_id":"A1","team_id":"T1","bot_user_id":"U1","bot_id":"B1","installed_by":"W2",)"
        R"("scope":"app_mentions:read","access_token":"xoxb-0","refresh_token":null,"expires_at_ms":null,)"
        R"("refresh_expires_at_ms":null})";
    const std::string ours = R"({"version":1,"bridge_origin":")" + slack.address() + "\"," + good;
    // Writes the file, runs a refresh and gives back the action if it succeeded, otherwise the
    // error's code. The folders get strict modes each time, so only the file's mode or content can
    // be the reason for a refusal.
    auto with = [&](const std::string& text, mode_t mode = 0600) {
        ::chmod(zelk.home.write(".zelk/slack/installation.json", text).c_str(), mode);
        ::chmod((zelk.home / ".zelk/slack").c_str(), 0700);
        ::chmod((zelk.home / ".zelk").c_str(), 0700);
        const RunResult out = run({"refresh", "--json"});
        const auto answer = json::Document::parse(out.out).value_or(json::Document());
        return std::string(out.end.ok() ? answer["action"].text() : answer["code"].text());
    };
    EXPECT_EQ(with(ours), "refresh") << "tokens that don't end need no renewal";
    EXPECT_EQ(slack.count("/api/oauth.v2.access"), 0);
    EXPECT_EQ(with(ours, 0644), "UnsafeSlackCredentialFile");
    EXPECT_EQ(with(R"({"bridge_origin":"https://elsewhere.example",)" + good),
              "SlackInstallationOriginMismatch");
    // substr(1) drops the brace of `ours`, which gives {"extra":1,"version":1 and so on.
    EXPECT_EQ(with(R"({"extra":1,)" + ours.substr(1)), "UnknownField");
    EXPECT_EQ(with("{"), "SyntaxError");
    std::string half = ours;
    // 20 is the length of "refresh_token":null with its quotes. The result has a refresh token but
    // no time at which anything expires.
    half.replace(half.find("\"refresh_token\":null"), 20, "\"refresh_token\":\"x\"");
    EXPECT_EQ(with(half), "InvalidSlackCredentialFile");
    for (const char* origin :
         {"", "http://127.0.0.1:1023", "http://localhost:8080", "https://evil.example"}) {
        // The origin is the last entry of the environment. The cases are an empty value, a port
        // below 1024, a name in place of the address, and a foreign host.
        environment.back() = "ZELK_TEST_SLACK_ORIGIN=" + std::string(origin);
        EXPECT_EQ(with(ours), "InvalidSlackTestOrigin") << origin;
    }
    // Now the variable is missing altogether, which is a different error from an empty one.
    environment.pop_back();
    EXPECT_EQ(with(ours), "SlackRelayMissing");
    EXPECT_EQ(run({"status"}).end.value, 0);
    EXPECT_EQ(run({"install", "status"}).end.value, 2);
}

}  // namespace
}  // namespace zelk::test

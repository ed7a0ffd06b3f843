/*
 * Runs a window against a shell script that plays the agent program claude, found through PATH.
 * The test connects it on the providers' page, then sends prompts whose words choose what the
 * script does: answer, hang, break off or report a missing sign-in. The files running and tries
 * carry its process id and number of broken runs back to the test.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>

#include "app/state/backstage.h"
#include "app/state/turn.h"
#include "app/window/window_test.h"
#include "background/engine/engine_files.h"

namespace zelk::app {
namespace {

// An agent program that is signed in, in front of a window.
class AgentCliTest : public MainWindowTest {
protected:
    void SetUp() override {
        // The script looks only at what follows the last "The user, now", so words from earlier
        // turns don't set off their case again. It writes its process id before it answers.
        const std::string program = home.write("bin/claude", R"SH(#!/bin/sh
case "$1" in auth) echo '{"loggedIn":true,"email":"ann@example.org"}'; exit;; esac
echo $$ > "$HOME/running"
say() { printf '{"type":"stream_event","event":{"type":"content_block_delta","delta":{"text":"%s"}}}\n' "$1"; }
case "$*" in *--tools*) say Title;; esac
read -r prompt
case "${prompt##*The user, now}" in
*'wait for me'*) say "I wait."; sleep 300;;
*'sign me out'*) echo 'Not logged in' >&2; exit 1;;
*'break off'*) say "Half"; echo "gone: $(cat "$HOME/tries")x" >&2; printf x >> "$HOME/tries"; exit 1;;
esac
say "I am in $(basename "$PWD"), $(echo "$*" | grep -o 'permission-mode [a-z]*')."
echo '{"type":"result","result":"x","usage":{"input_tokens":9,"output_tokens":7}}'
)SH");
        // Without the right to execute, the script couldn't be started as a program.
        ASSERT_EQ(::chmod(program.c_str(), 0700), 0);
        home.write("work/a", "");
        home.write("tries", "");
    }
    // Joins the agent's messages and the errors in order, each ended by a bar and errors marked
    // with E:.
    std::string answers() {
        std::string all;
        for (const TranscriptItem& item : current_thread(main->app)->items) {
            if (auto* agent = std::get_if<AgentMessage>(&item)) all += agent->text + "|";
            if (auto* error = std::get_if<ErrorNotice>(&item)) all += "E:" + error->text + "|";
        }
        return all;
    }
    // Waits for the turn to begin; otherwise idle() could be satisfied by the state before it.
    void ask(std::string_view prompt) {
        say(prompt);
        ASSERT_TRUE(window->wait_for([&] { return current_thread(main->app)->running; }));
    }
    bool idle() {
        return window->wait_for([&] { return !current_thread(main->app)->running; });
    }

    const std::string folders = home / "bin" + ":/usr/bin:/bin";
    test::TempEnvironment path{"PATH", folders.c_str()};
};

TEST_F(AgentCliTest, AnswersAsAModelOnceItIsConnected) {
    home.write(".zelk/settings.json", R"({"session_titles":false})");
    open();
    // The provider's address comes from the bridge, so its port must be known before connecting.
    ASSERT_TRUE(window->wait_for([&] { return main->app.backstage->cli_bridge.port() != 0; }));
    show_page(main.cell().value.app, {Page::Kind::settings, std::string(kProvidersPage)});
    main.update([](MainWindow&, Cx& cx) { cx.notify(); });
    EXPECT_TRUE(sees("agent-cli/claude", "ann@example.org"));
    ASSERT_TRUE(window->click("cli-use-claude"));
    EXPECT_TRUE(sees("agent-cli/claude", "Disconnect"));
    EXPECT_EQ(background::read_engine_settings()["provider"].text(), "claude-code");
    window->key("escape");
    main.update([](MainWindow& in, Cx& cx) {
        show_page(in.app, {});
        cx.notify();
    });

    ask("where are you?");
    ASSERT_TRUE(idle());
    EXPECT_EQ(answers(), "I am in work, permission-mode auto.|");
    ask("wait for me");
    ASSERT_TRUE(window->wait_for([&] { return answers().contains("I wait."); }));
    const pid_t running = std::stoi(home.read("running"));
    stop_current_task(main.cell().value.app);
    ASSERT_TRUE(idle());
    // Signal 0 sends nothing and only asks whether the process exists, so the call fails once it
    // is gone.
    EXPECT_TRUE(window->wait_for([&] { return ::kill(running, 0) != 0; }));
    // What it had done by then isn't done again.
    ask("break off");
    ASSERT_TRUE(idle());
    // Each broken run adds an x, so a second try would leave xx.
    EXPECT_EQ(home.read("tries"), "x") << answers();
    EXPECT_TRUE(answers().contains("E:Claude Code stopped: gone: x|")) << answers();
    ask("sign me out");
    ASSERT_TRUE(idle());
    EXPECT_TRUE(answers().contains("E:Claude Code isn't signed in. Run `claude` once in a terminal"))
        << answers();
}

}  // namespace
}  // namespace zelk::app

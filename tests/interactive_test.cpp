/*
 * Runs the real program on a simulated terminal against a model server inside the test, and judges
 * it by what the screen, the files and the model's requests show. A test queues the model's
 * answers first, then types, then waits for text, because program and test run side by side. Since
 * typing returns before the program has reacted, a test that needs an order waits for a sign on
 * the screen, such as the hint "to interrupt" going away. Several tests end the program and start
 * it again in the same home folder to see what was saved.
 */
#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <thread>

#include "base/files/fd.h"
#include "base/net/unix_socket.h"
#include "base/sync/deadline.h"
#include "base/text/base64.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/temp_folder.h"
#include "tests/terminal/terminal.h"
#include "tests/until.h"

namespace zelk::test {
namespace {

// The real program on a terminal, with a model of the test's own.
class Interactive : public testing::Test {
protected:
    // The members are built before this body runs, so both the home folder and the server's
    // address exist when the settings are written.
    Interactive() { use_model(home, model.url("/v1")); }

    // Runs the program that ZELK_PROGRAM names, which must be set, in `folder` and with a small
    // environment of its own, so that nothing of the developer's settings gets in. `typed` is sent
    // before the program is ready; `ready` is the text that ends the wait. A missing text fails
    // the test but still gives back the terminal.
    std::unique_ptr<Terminal> start(std::vector<std::string> words = {}, std::string_view typed = {},
                                    std::string_view ready = " · tiny") {
        words.insert(words.begin(), std::getenv("ZELK_PROGRAM"));
        Terminal::Options options;
        options.cwd = folder;
        options.environment = {"HOME=" + home.path(), "PATH=/usr/bin:/bin", "TERM=xterm-256color"};
        options.environment.insert(options.environment.end(), more_environment.begin(),
                                   more_environment.end());
        auto terminal = std::make_unique<Terminal>(std::move(words), options);
        terminal->type(typed);
        EXPECT_TRUE(terminal->shows(ready)) << terminal->screen();
        return terminal;
    }

    // A card takes keys when it says which.
    static void answer(Terminal& zelk, std::string_view keys) {
        // The hint is the sign that keys count as answers; sent earlier, they might be dropped or
        // land in the prompt. A failed ASSERT leaves this helper, not the test that called it.
        ASSERT_TRUE(zelk.shows("esc cancel")) << zelk.screen();
        zelk.type(keys);
    }
    // As somebody does who sees a card, and then whether it helped.
    static bool press_until(Terminal& zelk, std::string_view key, const std::function<bool()>& helped) {
        // Twenty tries of half a second give about ten seconds. The key is sent only while a card
        // is on the screen, so that a surplus press doesn't end up in the prompt.
        for (int presses = 0; presses < 20; ++presses) {
            if (zelk.screen().contains("Permission needed")) zelk.type(key);
            if (zelk.wait_for(helped, std::chrono::milliseconds(500))) return true;
        }
        return false;
    }
    // The second escape counts for a second only, which a busy machine may not give it.
    static void interrupt(Terminal& zelk) {
        // The hint may be gone again before anybody looks, so the watch for it has to begin before
        // the first escape.
        zelk.look_out_for("esc again to interrupt");
        zelk.type("\x1b");
        EXPECT_TRUE(until([&] { return zelk.has_seen_it(); })) << zelk.screen();
        // Two escapes at once, in the form that can't be taken for the start of another key. If
        // the second has passed, the first of them begins anew and the other completes it.
        zelk.type("\x1b[27u\x1b[27u");
    }

    // Must stay above `folder`, which copies its path. A test may change `folder` or
    // `more_environment`, but that counts for the next start only.
    TempFolder home;
    std::string folder = home.path();
    std::vector<std::string> more_environment;
    ModelServer model{std::vector<ModelAnswer>{}};
};

TEST_F(Interactive, AnswersAsksForPermissionAndGoesOnLater) {
    auto zelk = start();
    // Queued before the prompt is typed, since the request may arrive at once. The stars of the
    // Markdown must not show on the screen.
    model.add({.text = "A **warm** welcome."});
    zelk->type("hello\r");
    EXPECT_TRUE(zelk->shows("A warm welcome."));

    // One turn takes two answers: the call, and what the model says once it has the call's result.
    model.add({.calls = {{"shell", R"({"command":"touch made-it"})"}}});
    model.add({.text = "It is there."});
    zelk->type("make it\r");
    EXPECT_TRUE(zelk->shows("Permission needed")) << zelk->screen();
    EXPECT_TRUE(zelk->shows("touch made-it"));
    answer(*zelk, "1");
    EXPECT_TRUE(zelk->shows("It is there.")) << zelk->screen();
    EXPECT_EQ(::access((home / "made-it").c_str(), F_OK), 0);
    zelk->type("/exit\r");
    EXPECT_EQ(zelk->wait_for_end(), 0);

    // A new process has nothing but the saved files to show the conversation from.
    auto again = start({"--resume", "last"});
    EXPECT_TRUE(again->shows("It is there.")) << again->screen();
}

TEST_F(Interactive, MakesFindsAndUsesSkills) {
    auto zelk = start();
    zelk->type("/skills create deploy\r");
    EXPECT_TRUE(zelk->shows("Created ")) << zelk->screen();
    // Replaces the file that the command just made, so the model must get the text as it is on
    // disk when the skill is used.
    home.write(".zelk/skills/deploy/SKILL.md", "---\nname: deploy\n---\nAsk the pilot first.\n");
    home.write("more/pdf/SKILL.md", "Print it.");
    zelk->type("/skills add ~/more\r");
    EXPECT_TRUE(zelk->shows("Installed: pdf")) << zelk->screen();
    model.add({.text = "On its way."});
    // A dollar sign and the beginning of a name open the list of skills. The first enter below
    // picks "deploy", the second sends the prompt.
    zelk->type("$dep");
    EXPECT_TRUE(zelk->shows("zelk · Global")) << zelk->screen();
    zelk->type("\rnow\r");
    EXPECT_TRUE(zelk->shows("On its way.")) << zelk->screen();
    EXPECT_TRUE(zelk->shows("Loaded skill deploy"));
    // It isn't enough that the screen says the skill was loaded; its text has to be in the
    // request.
    EXPECT_TRUE(model.requests().back().http.body.contains("Ask the pilot first."));
    zelk->type("/skills remove pdf\r");
    EXPECT_TRUE(zelk->shows("Removed skill 'pdf'.")) << zelk->screen();
    EXPECT_FALSE(std::filesystem::exists(home / ".zelk/skills/pdf"));
}

TEST_F(Interactive, BringsBackWhatWasOpenTogether) {
    {
        auto zelk = start();
        for (const char* prompt : {"first of two", "second of two"}) {
            // Only the second prompt needs an agent of its own; the first goes to the one that is
            // there from the start.
            if (prompt[0] == 's') {
                // Else the first one's end is told where "zelk 2" is.
                ASSERT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("to interrupt"); }));
                zelk->type("/launch\r");
                ASSERT_TRUE(zelk->shows("zelk 2")) << zelk->screen();
            }
            model.add({.text = std::string("Noted: ") + prompt});
            zelk->type(std::string(prompt) + "\r");
            ASSERT_TRUE(zelk->shows(std::string("Noted: ") + prompt)) << zelk->screen();
        }
        zelk->type("/exit\r");
        EXPECT_EQ(zelk->wait_for_end(), 0);
    }
    auto zelk = start({"--resume", "last"});
    // Either agent may be the one in front after the restart, so the test looks for the prompt of
    // the other.
    const bool second = zelk->screen().contains("second of two");
    bool both = false;
    // Opens the list of agents with ctrl+x and closes it with escape before the next try. The
    // waits grow from 0.5 to 10 seconds, so a slow machine gets more time with each try.
    for (int i = 0; i < 20 && !both; ++i) {  // it comes a moment later
        zelk->type("\x18");
        both =
            zelk->shows(second ? "first of two" : "second of two", std::chrono::milliseconds(500 * (i + 1)));
        if (!both) zelk->type("\x1b");
    }
    EXPECT_TRUE(both) << zelk->screen();
}

// A pane manager beside the terminal hears each state once; the terminal, how to bring the session back.
TEST_F(Interactive, TellsThoseWhoShowIt) {
    const std::string path = home / "panes";
    const Fd listener = *listen_unix(path);
    std::mutex mutex;
    std::string heard;
    // Plays the pane manager: one message for each connection, answered with an empty object. The
    // accept gives up after 100 ms so that a stop is noticed. The thread is declared after all
    // that it uses and so is joined before any of it is destroyed.
    std::jthread manager([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            auto connection = accept_unix(listener, Deadline::in_ms(100), Cancel::never());
            char line[2048];
            auto got = connection
                           ? connection->read(line, sizeof line, Deadline::in_ms(1000), Cancel::never())
                           : Result<size_t>(0);
            if (connection) (void)connection->write("{}\n", {}, std::chrono::seconds(1), {}, Cancel::never());
            std::lock_guard lock(mutex);
            if (got) heard.append(line, *got);
        }
    });
    // The thread appends to `heard` while the test reads it, hence the lock.
    auto said = [&](std::string_view text) {
        std::lock_guard lock(mutex);
        return heard.contains(text);
    };
    // Has to be set before the start, which copies it into the program's environment.
    more_environment = {"HERDR_SOCKET_PATH=" + path, "HERDR_PANE_ID=p1",
                        "OSC7577_TOKEN=0123456789012345678901234"};
    auto zelk = start();
    // The command prints the variable between "token=" and a dot. If it was taken out of the
    // child's environment, the model reads "token=.".
    model.add({.calls = {{"shell", R"({"command":"echo token=$OSC7577_TOKEN."})"}}});
    model.add({.text = "It has none."});
    zelk->type("look\r");
    answer(*zelk, "1");
    EXPECT_TRUE(zelk->shows("It has none.")) << zelk->screen();
    EXPECT_TRUE(model.requests().back().http.body.contains("token=.")) << "no child sees it";
    EXPECT_TRUE(zelk->output().contains("\x1b]7577;pid="));
    zelk->type("/exit\r");
    EXPECT_EQ(zelk->wait_for_end(), 0);
    EXPECT_TRUE(zelk->output().contains(":clear=1:mac=")) << "who left on purpose isn't brought back";
    // The message comes through the other thread, perhaps after the program has ended, so it is
    // waited for.
    EXPECT_TRUE(until([&] { return said("pane.clear_agent_authority"); })) << heard;
    EXPECT_TRUE(said(R"("state":"blocked","custom_status":"permission")")) << heard;
}

TEST_F(Interactive, SessionsAreNamedByAModelOrThePerson) {
    // Answers by what the system prompt asks for: a title from the latest messages, a first title,
    // or an ordinary turn. The order of the checks matters, as a request for the latest messages
    // may also begin like one for a title.
    ModelServer titles([](const test::ModelRequest& request) {
        const bool title = request.system.starts_with("Generate a short title");
        const bool latest = request.system.contains("most recent messages");
        EXPECT_FALSE(title && request.prompt == "hi") << "a greeting names nothing";
        return ModelAnswer{.text = latest ? "**Now cheese**" : title ? "Milk and bread" : "Bought."};
    });
    // Writes the settings anew over those of the constructor, with this server and with titles
    // switched on.
    use_model(home, titles.url("/v1"), R"("session_titles":true,"status_line":{"session":true},)");
    auto zelk = start();
    zelk->type("/rename\r");
    EXPECT_TRUE(zelk->shows("nothing to name yet: send a message first")) << zelk->screen();
    zelk->type("hi\r");
    EXPECT_TRUE(zelk->shows("Bought.")) << zelk->screen();
    zelk->type("/exit\r");
    EXPECT_EQ(zelk->wait_for_end(), 0);
    // The session has had nothing but a greeting so far. Its title must come from the next prompt,
    // even though that is typed in another process.
    zelk = start({"--continue"});
    zelk->type("buy milk and bread please\r");
    EXPECT_TRUE(zelk->shows("  Milk and bread")) << zelk->screen();
    // Without a name the model is asked again, now about the latest messages; the stars around its
    // answer are dropped.
    zelk->type("/rename\r");
    EXPECT_TRUE(zelk->shows("renamed to \"Now cheese\"")) << zelk->screen();
    // The quotes and the space at the end don't become part of the name.
    zelk->type("/rename \"Mine \"\r");
    EXPECT_TRUE(zelk->shows("renamed to \"Mine\"")) << zelk->screen();
    // One more turn after the person chose a name, which a title from the model must not replace.
    zelk->type("and eggs\r/exit\r");
    EXPECT_EQ(zelk->wait_for_end(), 0);
    // The text to wait for is the whole check: the list of sessions has to show the name.
    start({"sessions"}, {}, "Mine");
}

TEST_F(Interactive, StopsACallThatWasRefusedOrInterrupted) {
    auto zelk = start();
    model.add({.calls = {{"shell", R"({"command":"touch refused"})"}}});
    model.add({.text = "As you wish."});
    zelk->type("make it\r");
    // Two steps down lead to the refusal, tab opens the field for a word, and enter sends both.
    answer(*zelk, "\x1b[B\x1b[B\tleave it\r");  // down to "No", with a word for the model
    EXPECT_TRUE(zelk->shows("As you wish.")) << zelk->screen();
    EXPECT_NE(::access((home / "refused").c_str(), F_OK), 0);
    EXPECT_EQ(model.requests().back().prompt.find("touch"), std::string::npos);

    model.add({.calls = {{"shell", R"({"command":"sleep 60"})"}}});
    zelk->type("wait\r");
    ASSERT_TRUE(zelk->shows("sleep 60")) << zelk->screen();
    answer(*zelk, "1");
    ASSERT_TRUE(zelk->shows("• Running")) << zelk->screen();
    model.add({.text = "Next in line."});
    // Typed while the command runs, so it has to wait. A waiting prompt shows with a dotted bar, a
    // sent or edited one with a solid bar.
    zelk->type("then this\r");
    EXPECT_TRUE(zelk->shows("┋ then this")) << zelk->screen();
    // The interrupt ends the command, not the queue: the waiting prompt then gets the answer that
    // was queued for it.
    interrupt(*zelk);
    EXPECT_TRUE(zelk->shows("Next in line.")) << zelk->screen();
}

TEST_F(Interactive, SaysWhyTheProviderRefusedAndAsksAgainWhenTold) {
    auto zelk = start();
    // The provider's own words must reach the screen, not just the status.
    model.add({.status = 404, .body = R"({"error":{"message":"No model of that name","code":"gone"}})"});
    zelk->type("hello\r");
    EXPECT_TRUE(zelk->shows("No model of that name")) << zelk->screen();
    // The second refusal has no message at all, and the card must come up all the same.
    model.add({.status = 404, .body = "{}"});
    answer(*zelk, "1");
    // Counts requests because the first card may still be on the screen and looks much like the
    // second.
    EXPECT_TRUE(zelk->wait_for([&] { return model.requests().size() == 2; }));
    ASSERT_TRUE(zelk->shows("Change model")) << zelk->screen();
    model.add({.text = "There it is."});
    zelk->type("/model another\r");  // the turn that waits goes on with it
    EXPECT_TRUE(zelk->shows("There it is.")) << zelk->screen();
    EXPECT_EQ(model.requests().back().model, "another");
}

TEST_F(Interactive, BringsTheModelThePersonsAnswers) {
    auto zelk = start();
    model.add({.calls = {{"ask_user_question",
                          R"({"questions":[)"
                          R"({"question":"Which one?","options":[{"label":"Left"},{"label":"Right"}]},)"
                          R"({"question":"And **then**?","options":[{"label":"On"},{"label":"Back"}]}]})"}}});
    model.add({.text = "So be it."});
    zelk->type("go\r");
    answer(*zelk, "2");
    ASSERT_TRUE(zelk->shows("And then?")) << zelk->screen();
    // Letters instead of a number open the free answer, so the question accepts more than its two
    // options.
    zelk->type("up the hill\r");  // in their own words
    EXPECT_TRUE(zelk->shows("So be it.")) << zelk->screen();
    const std::string sent = model.requests().back().http.body;
    // The answers are JSON inside a JSON string, so their quotes arrive with a backslash in front.
    EXPECT_NE(sent.find(R"(\"answer\":\"Right\")"), std::string::npos) << sent;
    EXPECT_NE(sent.find(R"(\"answer\":\"up the hill\")"), std::string::npos) << sent;
}

TEST_F(Interactive, ACommandIsReadToItsEndBeforeItIsAllowed) {
    auto zelk = start();
    std::string lines;
    // The backslash and the n stay two characters here and become a line break when the JSON is
    // read. With the first line the command has 41 lines, and the last is "echo line39".
    for (int i = 0; i < 40; ++i) lines += "\\necho line" + std::to_string(i);
    // The first line looks like the card's own first choice and must not be taken for it.
    model.add({.calls = {{"shell", R"({"command":"echo 1. Yes)" + lines + R"("})"}}});
    model.add({.text = "Fine."});
    zelk->type("go\r");
    // The end of the command hasn't been on the screen yet, so a yes is turned down and the card
    // stays.
    answer(*zelk, "1");
    EXPECT_TRUE(zelk->shows("read it to its end first")) << zelk->screen();
    // Four pages down are enough to bring the last line up, and from then on the same key counts.
    zelk->type("\x1b[6~\x1b[6~\x1b[6~\x1b[6~");
    EXPECT_TRUE(zelk->shows("echo line39")) << zelk->screen();
    answer(*zelk, "1");
    EXPECT_TRUE(zelk->shows("Fine.")) << zelk->screen();
}

TEST_F(Interactive, WhatIsTypedNeverAnswersARequest) {
    auto zelk = start();
    model.add({.calls = {{"shell", R"({"command":"touch made-it"})"}}});
    model.add({.text = "As you say."});
    // Sent in one go: the prompt, and the beginning of the next one before any card can be there.
    zelk->type("make it\rwait, 1 more");
    ASSERT_TRUE(zelk->shows("Permission needed")) << zelk->screen();
    EXPECT_TRUE(zelk->shows("wait, 1 more")) << zelk->screen();
    // The person is in the middle of a sentence, so the digit joins it, "wait, 1 more1", and
    // doesn't allow the command.
    zelk->type("1\r");
    EXPECT_TRUE(zelk->shows("┋ wait, 1 more1")) << zelk->screen();  // on its way to the model
    EXPECT_NE(::access((home / "made-it").c_str(), F_OK), 0);
    // Escape is the answer to the card, and the file must still be missing after it.
    answer(*zelk, "\x1b");
    EXPECT_TRUE(zelk->shows("As you say.")) << zelk->screen();
    EXPECT_NE(::access((home / "made-it").c_str(), F_OK), 0);
}

// A second message may begin with a digit.
TEST_F(Interactive, ACardWaitsForWhoWritesBesideIt) {
    auto zelk = start();
    model.add({.calls = {{"shell", R"({"command":"touch made-it"})"}}});
    model.add({.text = "As you say."});
    zelk->type("make it\r");
    ASSERT_TRUE(zelk->shows("esc cancel")) << zelk->screen();
    zelk->type("hold on\r");
    ASSERT_TRUE(zelk->shows("┋ hold on")) << zelk->screen();
    // On a card that has the keys, 2 would be a choice. Since the person has just written beside
    // it, it begins the next message.
    answer(*zelk, "2");
    ASSERT_TRUE(zelk->shows("┃ 2")) << zelk->screen();
    zelk->type(" lines\r");
    EXPECT_TRUE(zelk->shows("┋ 2 lines")) << zelk->screen();
    EXPECT_NE(::access((home / "made-it").c_str(), F_OK), 0);
    ASSERT_TRUE(zelk->shows("other keys write")) << zelk->screen();
    // Arrow down hands the keys back to the card. The mark before its first choice is the proof,
    // and without it the 1 below would be written into the prompt.
    EXPECT_TRUE(press_until(*zelk, "\x1b[B", [&] { return zelk->screen().contains("❯ 1. Yes"); }));
    zelk->type("1");
    EXPECT_TRUE(zelk->shows("As you say.")) << zelk->screen();
    EXPECT_EQ(::access((home / "made-it").c_str(), F_OK), 0);
}

TEST_F(Interactive, WhoTurnsToACardSendsNothing) {
    auto zelk = start();
    model.add({.calls = {{"shell", R"({"command":"touch made-it"})"}}});
    model.add({.text = "As you say."});
    zelk->type("make it\r");
    ASSERT_TRUE(zelk->shows("esc cancel")) << zelk->screen();
    // The first arrow goes to the start of the text and the second to the card. Enter follows at
    // once, before the card listens, and must neither send the draft nor allow the command.
    zelk->type("hold on\x1b[A\x1b[A\r");  // to its beginning, to the card, and too early for a yes
    ASSERT_TRUE(zelk->shows("┃ hold on")) << zelk->screen();
    ASSERT_TRUE(zelk->shows("esc cancel")) << zelk->screen();
    // The dotted bar would mean that the draft had been sent and was waiting.
    EXPECT_FALSE(zelk->screen().contains("┋")) << zelk->screen();
    EXPECT_NE(::access((home / "made-it").c_str(), F_OK), 0);
    zelk->type("1");
    EXPECT_TRUE(zelk->shows("As you say.")) << zelk->screen();
    // Answering the card leaves the draft where it was.
    EXPECT_TRUE(zelk->shows("┃ hold on")) << zelk->screen();
}

TEST_F(Interactive, EachPressAnswersACard) {
    auto zelk = start();
    // The doubled braces are fmt's way to write single ones; just the empty pair is filled with
    // the name.
    for (const char* name : {"one", "two", "three"})
        model.add({.calls = {{"shell", fmt::format(R"({{"command":"touch {}"}})", name)}}});
    model.add({.text = "All there."});
    zelk->type("make them\r");
    for (const char* name : {"one", "two", "three"}) {  // the first while it doesn't listen yet
        // With the indent and the newline this matches the command as the card shows it, which
        // tells the new card from the one before.
        ASSERT_TRUE(zelk->shows(fmt::format("    touch {}\n", name))) << zelk->screen();
        EXPECT_TRUE(press_until(*zelk, "1", [&] { return ::access((home / name).c_str(), F_OK) == 0; }))
            << zelk->screen();
    }
    EXPECT_TRUE(zelk->shows("All there.")) << zelk->screen();
    // A press that came after its card had closed would have left a 1 in the prompt.
    EXPECT_FALSE(zelk->screen().contains("┃ 1")) << "no answer is a prompt\n" << zelk->screen();
}

TEST_F(Interactive, ACardListensSoonAfterItShows) {
    auto zelk = start();
    const std::vector<std::string> names = {"one", "two", "three", "four", "five"};
    for (const std::string& name : names)
        model.add({.calls = {{"shell", R"({"command":"touch )" + name + R"("})"}}});
    model.add({.text = "All there."});
    zelk->type("make them\r");
    ASSERT_TRUE(zelk->shows("Permission needed")) << zelk->screen();
    // An arrow up in an empty prompt would normally fetch an earlier prompt, and here it must do
    // neither that nor move the card's choice.
    zelk->type("\x1b[A");  // too early for the card, and not meant for the last prompt
    int64_t soonest_ms = 60'000;
    for (const std::string& name : names) {
        ASSERT_TRUE(zelk->shows("    touch " + name + "\n")) << zelk->screen();
        const int64_t shown_ms = monotonic_ms();
        ASSERT_TRUE(zelk->shows("esc cancel")) << zelk->screen();
        ASSERT_TRUE(zelk->screen().contains("❯ 1. Yes")) << zelk->screen();
        // Takes the shortest of five waits, so one slow moment of the machine doesn't fail the
        // test: 300, 900 and 1200 ms would count as 300. The starting value of a minute is above
        // any expected wait.
        soonest_ms = std::min(soonest_ms, monotonic_ms() - shown_ms);
        zelk->type("1");
    }
    EXPECT_TRUE(zelk->shows("All there.")) << zelk->screen();
    EXPECT_LT(soonest_ms, 450);
}

TEST_F(Interactive, AKeyThatClosedAListDoesNothingMore) {
    auto zelk = start();
    model.add({.text = "Once."});
    zelk->type("hello\r");
    ASSERT_TRUE(zelk->shows("Once.")) << zelk->screen();
    zelk->type("\x18");
    ASSERT_TRUE(zelk->shows("esc back")) << zelk->screen();
    // The first arrow leaves the list from its top row. The second belongs to the same movement
    // and must not fetch "hello", which enter would then send again.
    zelk->type("\x1b[A\x1b[A\r");  // out of the list, and no prompt from before
    model.add({.text = "Twice."});
    zelk->type("bye\r");
    ASSERT_TRUE(zelk->shows("Twice.")) << zelk->screen();
    const std::string screen = zelk->screen();
    // First and last place are the same when the prompt shows once; a second sending would move
    // them apart.
    EXPECT_EQ(screen.find("┃ hello"), screen.rfind("┃ hello")) << screen;
}

TEST_F(Interactive, CommandsChangeTheSession) {
    auto zelk = start();
    // Pairs of a command and what has to show after it, run in this order in one session:
    // "/status" sees the mode that the line before has set.
    for (auto& [line, shown] : std::initializer_list<std::pair<std::string, std::string>>{
             {"/model other", "Switched to other (effort: default, speed: normal)"},
             {"/effort high", "Reasoning effort set to high for other"},
             {"/permissions full-access", "permissions: mode set to full access"},
             {"/status", "Permissions       full access"},
             {"/compact", "No context to compact."},
             {"/hlep", "Unknown command. Try /help."},
             {"/mods list", "Mods are off."},
             {"/quit now", "Unknown command. Try /help.\n\n"}}) {
        // Ctrl+u empties the prompt first, in case a line before was refused and left there.
        zelk->type("\x15" + line + "\r");
        EXPECT_TRUE(zelk->shows(shown)) << zelk->screen();
    }
    zelk->type("\x15/help\r");
    EXPECT_TRUE(zelk->shows("[All]")) << zelk->screen();
    // The letters narrow the list of commands, and enter puts the one found into the prompt
    // without running it.
    zelk->type("effort\r");
    EXPECT_TRUE(zelk->shows("┃ /effort")) << zelk->screen();
    for (const std::string answer : {"Hi.", "Yes?"}) {  // a single one would stay as it is
        model.add({.text = answer});
        zelk->type("\x15hello\r");
        EXPECT_TRUE(zelk->shows(answer));
        EXPECT_EQ(model.requests().back().model, "other");
        // Waits for the turn to be over, so that the next line isn't queued behind it.
        EXPECT_TRUE(zelk->wait_for([&] { return zelk->screen().find("to interrupt") == std::string::npos; }));
    }
    zelk->type("/compact\r");
    EXPECT_TRUE(zelk->shows("Context compacted (")) << zelk->screen();
    model.add({.text = "Still here."});
    zelk->type("and now?\r");
    EXPECT_TRUE(zelk->shows("Still here.")) << zelk->screen();
    // The model now reads a summary in place of the turns.
    EXPECT_NE(model.requests().back().http.body.find("<compacted_conversation>"), std::string::npos);
    zelk->type("/quit\r");
    EXPECT_EQ(zelk->wait_for_end(), 0);
    zelk = start({"--resume", "last"}, {}, "session resumed");
    EXPECT_TRUE(zelk->shows("Hi.")) << "what the model no longer reads is still to be seen\n"
                                    << zelk->screen();
    home.write(".zelk/themes/mine.json", R"({"type":"dark"})");
    zelk->type("/theme mine\r");
    EXPECT_TRUE(zelk->shows("theme: mine")) << zelk->screen();
    // Breaks the theme while it is in use. The program must notice the change by itself and keep
    // the last good colors.
    home.write(".zelk/themes/mine.json", "{");
    EXPECT_TRUE(zelk->shows("so zelk keeps mine's colors")) << zelk->screen();
    // A part of the name is enough to find "dotmatrix".
    zelk->type("/theme dotm\r");
    EXPECT_TRUE(zelk->shows("theme: dotmatrix")) << zelk->screen();
    zelk->type("/statusline\r");
    EXPECT_TRUE(zelk->shows("Workspace  off  on")) << zelk->screen();
    // Filters the list to Workspace, and enter switches it on.
    zelk->type("work\r");
    // The settings are written in their own time, so the file is read until it holds both changes.
    EXPECT_TRUE(zelk->wait_for([&] {
        const std::string saved = home.read(".zelk/settings.json");
        return saved.contains("dotmatrix") && saved.contains("\"workspace\"");
    }));
    // The first escape clears the filter, which brings the other rows back; the second closes the
    // list.
    zelk->type("\x1b");
    EXPECT_TRUE(zelk->shows("Context    ")) << zelk->screen();
    zelk->type("\x1b");
    EXPECT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("Workspace  off"); }));
    zelk->type("/new\r");
    EXPECT_TRUE(zelk->shows("a new one begins")) << zelk->screen();

    zelk->type("/resume\r");
    EXPECT_TRUE(zelk->shows("Sessions 1  [Current workspace]")) << zelk->screen();
    model.add({.text = "Back."});
    // The first enter picks the session. What follows arrives while it still loads and has to wait
    // for it, which the old "Hi." in the request proves.
    zelk->type("\rgo on\r");  // typed ahead
    EXPECT_TRUE(zelk->shows("Back.")) << zelk->screen();
    EXPECT_NE(model.requests().back().http.body.find("Hi."), std::string::npos);
    // Ctrl+c twice ends the program.
    zelk->type("\x03\x03");
    EXPECT_EQ(zelk->wait_for_end(), 0);

    zelk = start({"--resume"}, {}, "Sessions 1 ");  // the list goes once the session is there
    zelk->type("\r");
    EXPECT_TRUE(zelk->shows("session resumed")) << zelk->screen();
    EXPECT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("Sessions "); })) << zelk->screen();
}

TEST_F(Interactive, StartsAgainWhereAnotherSessionWorks) {
    home.write("other/file", "x");
    // The first session is made in this folder, the next start happens in another.
    folder = home / "other";
    auto first = start();
    model.add({.text = "Hi."});
    first->type("hello\r");
    EXPECT_TRUE(first->shows("Hi."));
    first->type("/exit\r");
    EXPECT_EQ(first->wait_for_end(), 0);

    folder = home.path();
    auto zelk = start();
    zelk->type("/resume\r");
    EXPECT_TRUE(zelk->shows("No sessions found.")) << zelk->screen();
    // Tab widens the list from this folder to all of them.
    zelk->type("\t");
    EXPECT_TRUE(zelk->shows("1 turn")) << zelk->screen();
    zelk->type("\r");
    EXPECT_TRUE(zelk->shows("Restart zelk there?")) << zelk->screen();
    // Confirms the question. The program starts again in the session's folder on the same
    // terminal, so the test can go on with it.
    zelk->type("\r");
    EXPECT_TRUE(zelk->shows("~/other")) << zelk->screen();
    model.add({.text = "Back."});
    zelk->type("go on\r");
    EXPECT_TRUE(zelk->shows("Back.")) << zelk->screen();
    EXPECT_NE(model.requests().back().http.body.find("Hi."), std::string::npos);
    zelk->type("\x03\x03");
    EXPECT_EQ(zelk->wait_for_end(), 0);

    // The first prompt goes along.
    const std::string screen = zelk->screen();
    // Reads the id from the hint on the last screen: "--resume " has 9 characters, and the id runs
    // to the end of the line.
    const size_t at = screen.rfind("--resume ") + 9;
    model.add({.text = "At once."});
    // Asked for by id from the wrong folder, the session needs the same restart. The prompt from
    // the command line has to survive it.
    auto named =
        start({"--resume", screen.substr(at, screen.find('\n', at) - at), "say it"}, {}, "Restart zelk");
    named->type("\r");
    EXPECT_TRUE(named->shows("At once.")) << named->screen();
}

// What the launch asked for holds there too, as it was changed since.
TEST_F(Interactive, StartsAgainWithItsLaunchFlags) {
    // The settings allow everything, so a later card can come only from the flag that asks.
    use_model(home, model.url("/v1"), R"("permission_mode":"full-access",)");
    home.write("other/file", "x");
    folder = home / "other";
    {
        auto first = start();
        model.add({.text = "Hi."});
        first->type("hello\r");
        EXPECT_TRUE(first->shows("Hi."));
        first->type("/exit\r");
        EXPECT_EQ(first->wait_for_end(), 0);
    }
    folder = home.path();
    auto zelk = start({"--permission-mode", "ask", "--model", "mine"}, {}, "ask · mine");
    // Changes the model that the launch named. After the restart this choice must hold, not
    // "mine".
    zelk->type("/model other\r");
    EXPECT_TRUE(zelk->shows("Switched to other")) << zelk->screen();
    zelk->type("/resume\r");
    EXPECT_TRUE(zelk->shows("No sessions found.")) << zelk->screen();
    zelk->type("\t");
    EXPECT_TRUE(zelk->shows("1 turn")) << zelk->screen();
    zelk->type("\r");
    EXPECT_TRUE(zelk->shows("Restart zelk there?")) << zelk->screen();
    zelk->type("\r");
    EXPECT_TRUE(zelk->shows("ask · other · ~/other")) << zelk->screen();
    model.add({.calls = {{"shell", R"({"command":"touch made-it"})"}}});
    model.add({.text = "As you say."});
    zelk->type("go on\r");
    // Waits for the card, which wouldn't appear had the restart fallen back to the mode in the
    // settings.
    answer(*zelk, "\x1b");
    EXPECT_TRUE(zelk->shows("As you say.")) << zelk->screen();
    EXPECT_EQ(model.requests().back().model, "other");
    EXPECT_NE(::access((folder + "/other/made-it").c_str(), F_OK), 0);
}

TEST_F(Interactive, SavesTheModeThatShows) {
    constexpr int64_t kPatience = 1500;  // theirs, at least
    // Starts at the limit so that the loop runs at least once.
    int64_t waited = kPatience;
    // The program waits just so long for the lock. If a try took 1500 ms or more, it may have
    // given up before the lock was free and proves nothing, so it is made again from fresh
    // settings.
    for (int tries = 0; tries < 20 && waited >= kPatience; ++tries) {
        use_model(home, model.url("/v1"), R"("permission_mode":"ask",)");
        auto zelk = start();
        {
            // Another program keeps the settings for a moment, so that all these choices wait.
            Fd lock(::open((home / ".zelk/settings.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
            // Held until `lock` is closed at the end of the block, after the program has left its
            // screen but while it still has its settings to write.
            ASSERT_EQ(::flock(lock.get(), LOCK_EX), 0);
            const int64_t start = monotonic_ms();
            // Shift+tab goes through the modes in turn. The eleven steps from "ask" end at full
            // access, and the steps between must not be what is saved.
            for (int i = 0; i < 11; ++i) zelk->type("\x1b[Z");
            EXPECT_TRUE(zelk->shows("Full access enabled")) << zelk->screen();
            zelk->type("/statusline session\r/quit\r");
            // The terminal is given back before the settings can be written, so nobody has to look
            // at a frozen screen meanwhile.
            EXPECT_TRUE(zelk->wait_for([&] { return zelk->as_before(); }));
            waited = monotonic_ms() - start;
        }
        EXPECT_EQ(zelk->wait_for_end(), 0);
    }
    const std::string saved = home.read(".zelk/settings.json");
    // Both must be there: the last mode, and the other setting that was changed while the lock was
    // taken.
    EXPECT_TRUE(saved.contains(R"("permission_mode":"full-access")")) << saved;
    EXPECT_TRUE(saved.contains(R"("session":)")) << saved;
}

TEST_F(Interactive, WorksAsThePersonaItIsStartedAs) {
    // Each field has a check below: the model in the status line, the mode beside it, and the
    // tools in the request.
    home.write(
        ".zelk/agents/reviewer/profile.json",
        R"({"description": "reviews", "model": "sharp", "tools": ["read_file"], "permission_mode": "ask"})");
    home.write(".zelk/agents/reviewer/prompt.md", "You only review.");
    auto zelk = start({"--profile", "reviewer"}, {}, " · sharp");
    EXPECT_TRUE(zelk->shows("ask")) << zelk->screen();
    model.add({.text = "Looks good."});
    zelk->type("look at this\r");
    EXPECT_TRUE(zelk->shows("Looks good.")) << zelk->screen();
    const ModelRequest asked = model.requests().back();
    EXPECT_TRUE(asked.system.contains("You only review.")) << asked.system;
    EXPECT_EQ(asked.tools, std::vector<std::string>{"read_file"});

    zelk->type("/quit\r");
    EXPECT_EQ(zelk->wait_for_end(), 0);
    // The profile isn't named again. It has to come from the session, or the restart would lift
    // its limits.
    zelk = start({"--resume", "last"}, {}, " · sharp");  // not as one that may do more
    EXPECT_TRUE(zelk->shows("ask")) << zelk->screen();
    model.add({.text = "Still good."});
    zelk->type("and this\r");
    EXPECT_TRUE(zelk->shows("Still good.")) << zelk->screen();
    EXPECT_EQ(model.requests().back().tools, std::vector<std::string>{"read_file"});
    zelk->type("/quit\r");
    EXPECT_EQ(zelk->wait_for_end(), 0);

    // Runs the program without a terminal and collects its output, in the same home folder as the
    // others.
    auto run_zelk = [&](std::vector<std::string> words) {
        words.insert(words.begin(), std::getenv("ZELK_PROGRAM"));
        return run({.argv = words, .cwd = folder, .environment = {{"HOME=" + home.path()}}}, {});
    };
    model.add({.text = "Done."});
    // This run isn't started in the profile, and must say that the session was.
    EXPECT_TRUE(run_zelk({"ask", "--resume", "last", "mend it"})->err.contains("ran in profile 'reviewer'"));
    const auto unknown = run_zelk({"--profile", "nobody"});
    EXPECT_EQ(unknown->err, "zelk: no profile named 'nobody'. Profiles: agent, main, reviewer\n");
    EXPECT_EQ(unknown->end.value, 1);

    zelk = start();
    EXPECT_TRUE(zelk->shows("auto · ")) << zelk->screen();
    // A second agent can take the profile even though the program was started without it.
    zelk->type("/launch reviewer\r");
    EXPECT_TRUE(zelk->shows("ask · sharp")) << zelk->screen();
    zelk->type("/quit\r");
    EXPECT_EQ(zelk->wait_for_end(), 0);

    // The file is there but no longer describes anything. Resuming must say that the profile can't
    // be used.
    home.write(".zelk/agents/reviewer/profile.json", "{}");
    zelk = start({"--resume", "last"}, {}, "Couldn't use profile 'reviewer'");
}

TEST_F(Interactive, OffersTheModelsOfTheProviderInUse) {
    ModelServer there{std::vector<ModelAnswer>{}};
    // Two providers with models named after them, "here-1" and "there-2" for example, so that the
    // screen tells whose list it is. The lambda keeps a pointer to a literal, which lives as long
    // as the program.
    for (auto& [server, name] : {std::pair{&model, "here"}, std::pair{&there, "there"}})
        server->serve("/v1/models", [name](const http::ServerRequest&, http::Responder& out) {
            out.reply(200, {}, fmt::format(R"({{"data":[{{"id":"{0}-1"}},{{"id":"{0}-2"}}]}})", name));
        });
    auto connection = [](const ModelServer& server) {
        return R"({"protocol":"openai-chat-completions","auth":{"type":"none"},"fetch_models":true,"base_url":")" +
               server.url("/v1") + R"("})";
    };
    home.write(".zelk/settings.json",
               R"({"session_titles":false,"provider":"here","models":{"here":"here-1","there":"there-1"},)"
               R"("providers":{"here":)" +
                   connection(model) + R"(,"there":)" + connection(there) + "}}");
    {
        // The flag holds for this launch alone: the next start is back at "here" from the
        // settings.
        auto first = start({"--provider", "there"}, {}, " · there-1");
        there.add({.text = "Hi."});
        first->type("hello\r");
        EXPECT_TRUE(first->shows("Hi.")) << first->screen();
        first->type("/exit\r");
        EXPECT_EQ(first->wait_for_end(), 0);
    }
    auto zelk = start({}, {}, " · here-1");
    // Ctrl+p opens the list of models; the same key closes it again before "/resume".
    zelk->type("\x10");
    EXPECT_TRUE(zelk->shows("here-2")) << zelk->screen();
    zelk->type("\x10/resume\r");
    EXPECT_TRUE(zelk->shows("1 turn")) << zelk->screen();
    // The session brings back its own provider along with its model.
    zelk->type("\r");
    EXPECT_TRUE(zelk->shows(" · there-1")) << zelk->screen();
    zelk->type("\x10");
    ASSERT_TRUE(zelk->shows("there-2")) << zelk->screen();
    // The models of the provider that was left must not stay in the list.
    EXPECT_FALSE(zelk->screen().contains("here-2\n") && zelk->screen().contains("  here-")) << zelk->screen();
    zelk->type("\x1b[B\r");
    EXPECT_TRUE(zelk->shows("Switched to there-2")) << zelk->screen();
    there.add({.text = "Back."});
    zelk->type("go on\r");
    EXPECT_TRUE(zelk->shows("Back.")) << zelk->screen();
    EXPECT_EQ(there.requests().back().model, "there-2");
}

TEST_F(Interactive, RemembersWhatWasDecidedAboutOneAction) {
    auto zelk = start();
    const std::string touch = R"({"command":"touch made-it"})";
    // Sets the mode to ask first, so that the rule is the only reason for the call to run without
    // a card.
    zelk->type("/permissions ask\r/permissions remember allow shell " + touch + "\r");
    ASSERT_TRUE(zelk->shows("Remember allow for this saved session")) << zelk->screen();
    EXPECT_TRUE(zelk->shows("touch made-it"));
    // Remembering is itself confirmed on a card that shows the command.
    zelk->type("1");
    ASSERT_TRUE(zelk->shows("saved-session permission rule updated")) << zelk->screen();
    // The same arguments as in the rule; the turn has to end without anybody answering a card.
    model.add({.calls = {{"shell", touch}}});
    model.add({.text = "Made."});
    zelk->type("go\r");
    EXPECT_TRUE(zelk->shows("Made.")) << zelk->screen();
    EXPECT_EQ(::access((home / "made-it").c_str(), F_OK), 0);
    zelk->type("/permissions\r");
    EXPECT_TRUE(zelk->shows("allow touch made-it (rule 1)")) << zelk->screen();

    // This list belongs to the workspace, unlike the rule above, which belongs to the saved
    // session.
    zelk->type("/allowlist add command touch other\r");
    ASSERT_TRUE(zelk->shows("added command touch other (scope=workspace)")) << zelk->screen();
    model.add({.calls = {{"shell", R"({"command":"touch other"})"}}});
    model.add({.text = "That too."});
    zelk->type("go on\r");
    EXPECT_TRUE(zelk->shows("That too.")) << zelk->screen();
    zelk->type("/allowlist\r");
    EXPECT_TRUE(zelk->shows("effective rules\n    commands:\n      touch other")) << zelk->screen();
    zelk->type("/allowlist reset all\r");
    // One rule is counted as removed, since the session's own rule isn't part of this list.
    EXPECT_TRUE(zelk->shows("reset all: removed 1 rule (scope=workspace)")) << zelk->screen();
}

TEST_F(Interactive, StartsWithoutACredentialAndSaysSo) {
    // Neither a provider nor a key, so the program opens with the offer to set one up.
    home.write(".zelk/settings.json", "{}");
    // Broken on purpose: the file must be reported as ignored and not keep the program from
    // starting.
    home.write(".zelk.json", "{");
    auto zelk = start({}, {}, "to set up later");
    // Leaves the setup without finishing it, after which the prompt works and the warnings show.
    zelk->type("\x1b");
    EXPECT_TRUE(zelk->shows("⚠ auth: ")) << zelk->screen();  // what helps depends on how it was built
    EXPECT_TRUE(zelk->shows("config: .zelk.json is ignored")) << zelk->screen();
    zelk->type("/help\r");
    EXPECT_TRUE(zelk->shows("/status")) << zelk->screen();
}

TEST_F(Interactive, SaysWhatItsEndWaitsFor) {
    auto zelk = start();
    // The shell ignores the polite signals, and the second sleep keeps it busy should the first
    // one be ended. Leaving must still come to an end, with code 0 and a restored terminal.
    model.add({.calls = {{"shell", R"({"command":"trap '' TERM INT HUP; echo deaf; sleep 60; sleep 60"})"}}});
    zelk->type("/permissions full-access\rgo\r");
    ASSERT_TRUE(zelk->shows("Running")) << zelk->screen();
    zelk->type("/quit\r");
    EXPECT_TRUE(zelk->shows("Resume this session with:")) << zelk->screen();
    EXPECT_EQ(zelk->wait_for_end(), 0);
    EXPECT_TRUE(zelk->as_before());
}

TEST_F(Interactive, OffersToResumeOnlyWhatIsSaved) {
    // Once the disk stays full until the end, and once there is room again before the program
    // leaves.
    for (const bool finds_room : {false, true}) {
        auto zelk = start();
        struct rlimit usual{};
        const struct rlimit full{.rlim_cur = 0, .rlim_max = RLIM_INFINITY};
        // With a limit of zero no file of the running program can grow, which stands in for a full
        // disk. The hard limit stays open so that the old one can be set again, and `usual` keeps
        // it.
        ASSERT_EQ(::prlimit(zelk->pid(), RLIMIT_FSIZE, &full, &usual), 0);
        model.add({.text = "Hello."});
        zelk->type("hello\r");
        ASSERT_TRUE(zelk->shows("Couldn't save this turn")) << zelk->screen();
        if (finds_room) ::prlimit(zelk->pid(), RLIMIT_FSIZE, &usual, nullptr);
        zelk->type("/exit\r");
        // What couldn't be saved with its turn is tried again on exit. If that fails too, the exit
        // code says so and no resuming is offered.
        EXPECT_EQ(zelk->wait_for_end(), finds_room ? 0 : 1);
        EXPECT_EQ(zelk->screen().contains("Resume this session with:"), finds_room) << zelk->screen();
    }
}

TEST_F(Interactive, CommandsOutliveAClearedConversation) {
    auto zelk = start();
    // The call returns after 1 ms while the command runs on. The shell writes its own process id,
    // and with two sleeps it has to stay there itself.
    model.add({.calls = {{"shell", R"({"command":"echo $$ > pid; sleep 60; sleep 60","yield_time_ms":1})"}}});
    model.add({.text = "It runs."});
    zelk->type("/permissions full-access\rgo\r");
    ASSERT_TRUE(zelk->shows("It runs.")) << zelk->screen();
    // The newline comes last, so the number before it is complete.
    ASSERT_TRUE(zelk->wait_for([&] { return home.read("pid").ends_with('\n'); }));
    const pid_t pid = std::stoi(home.read("pid"));
    zelk->type("/clear\r");
    ASSERT_TRUE(zelk->shows("commands that run go on")) << zelk->screen();
    model.add({.text = "Still here."});
    zelk->type("hello\r");
    ASSERT_TRUE(zelk->shows("Still here.")) << zelk->screen();
    // Signal 0 is not delivered; the call only tells whether the process exists.
    EXPECT_EQ(::kill(pid, 0), 0);
    zelk->type("/status\r");
    EXPECT_TRUE(zelk->shows("Still running     echo $$ > pid; sleep 60; sleep 60 · ")) << zelk->screen();
    // Closes the status view, whose text would otherwise still be there for later checks.
    zelk->type("\x1b");
    ASSERT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("Still running"); }));
    zelk->type("/new\r");
    // Unlike "/clear", a new session ends the commands of the old one.
    EXPECT_TRUE(ends(pid));
    EXPECT_TRUE(zelk->shows("commands that still ran were stopped")) << zelk->screen();
}

TEST_F(Interactive, ForksTheSessionBeforeAPrompt) {
    auto zelk = start();
    // No turn has been saved yet, so there is nothing to fork from.
    zelk->type("/fork\r");
    EXPECT_TRUE(zelk->shows("/fork needs a saved session")) << zelk->screen();
    for (const char* word : {"one", "two", "three"}) {
        model.add({.text = std::string("Answer ") + word + "."});
        zelk->type(std::string("say ") + word + "\r");
        ASSERT_TRUE(zelk->shows(std::string("Answer ") + word)) << zelk->screen();
        // The next prompt would only be queued if this turn were still running.
        ASSERT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("to interrupt"); }));
    }
    zelk->type("/fork\r");
    EXPECT_TRUE(zelk->shows("3  say three")) << zelk->screen();
    // The list starts at the latest prompt, so one step up is "say two".
    zelk->type("\x1b[A\r");
    EXPECT_TRUE(zelk->shows("session forked")) << zelk->screen();
    EXPECT_TRUE(zelk->shows("Resume the original session with:")) << zelk->screen();
    model.add({.text = "Another answer."});
    // The chosen prompt is back in the input, so these words make it "say two again".
    zelk->type(" again\r");
    EXPECT_TRUE(zelk->shows("Another answer.")) << zelk->screen();
    const std::string sent = model.requests().back().http.body;
    EXPECT_TRUE(sent.contains("Answer one."));
    EXPECT_TRUE(sent.contains("say two again"));
    // The fork ends before the chosen prompt: its old answer is gone while the first turn stays.
    EXPECT_FALSE(sent.contains("Answer two."));
}

TEST_F(Interactive, PromptsNameFilesAndShowImages) {
    home.write("notes/my plan.txt", "x");
    home.write("notes/other.txt", "x");
    home.write("shot.png", "\x89PNG\r\n\x1a\n");
    auto zelk = start();
    // The part after the at sign is looked for in the files' names, not at the start of their
    // paths.
    zelk->type("read @plan");
    ASSERT_TRUE(zelk->shows("  notes/my plan.txt")) << zelk->screen();
    // Enter takes the file and doesn't send. The path gets quotes because of its space.
    zelk->type("\r");
    EXPECT_TRUE(zelk->shows("┃ read @\"notes/my plan.txt\"")) << zelk->screen();
    // Sent as a paste, between the markers terminals put around one. The path of a picture turns
    // into a short label.
    zelk->type("and \x1b[200~" + home.path() + "/shot.png\x1b[201~");
    EXPECT_TRUE(zelk->shows("and [Image 1]")) << zelk->screen();
    model.add({.text = "Seen."});
    // No file has this name, so enter isn't taken by a list and sends the prompt.
    zelk->type("for @nobody\r");  // all at once: there is nothing to choose yet, and nothing in the end
    EXPECT_TRUE(zelk->shows("Seen.")) << zelk->screen();
    // The model gets the label with a number sign, which the screen leaves out.
    EXPECT_NE(model.requests().back().prompt.find("read @\"notes/my plan.txt\" and [Image #1]"),
              std::string::npos)
        << model.requests().back().prompt;
}

TEST_F(Interactive, TakesWhatIsTypedWhileItStarts) {
    model.add({.text = "Already here."});
    // The line is sent before the program shows anything and must not get lost.
    auto zelk = start({}, "hello\r");
    EXPECT_TRUE(zelk->shows("Already here.")) << zelk->screen();

    model.add({.text = "Here as well."});
    // Which of the two comes first depends on how fast the session opens, so either outcome is
    // right: the prompt answered, or the new session in its place.
    auto other = start({}, "hello\r/new\r");  // in place of the session that was on its way
    EXPECT_TRUE(other->wait_for([&] {         // or of one that had just opened
        const std::string screen = other->screen();
        return screen.contains("Here as well.") || screen.contains("a new one begins");
    })) << other->screen();
}

// Some terminals say what a paste offers, and send it when they are asked to.
TEST_F(Interactive, TakesPicturesFromTheTerminalsClipboard) {
    auto zelk = start();
    // Builds one message of the terminal's clipboard protocol. Type and data are sent in base64
    // and are left out for the messages that just carry a status.
    auto packet = [](std::string_view status, std::string_view type = {}, std::string_view data = {}) {
        std::string text = "\x1b]5522;type=read:status=" + std::string(status);
        if (!type.empty()) text += ":mime=" + base64(type) + ";" + base64(data);
        return text + "\x1b\\";
    };
    // The words come second on purpose: they have to be added behind the picture in the same
    // prompt.
    for (auto& [type, data, shown] :
         std::initializer_list<std::array<std::string, 3>>{{"image/png", "\x89PNG\r\n\x1a\n", "┃ [Image 1]"},
                                                           {"text/plain", "words", "┃ [Image 1] words"}}) {
        // First the list of what the paste offers: a DATA message for the type "." whose data is
        // the name of the real type.
        zelk->type(packet("OK") + packet("DATA", ".", type) + packet("DONE"));
        const std::string request = ":name=UGFzdGUgZXZlbnQ=;" + base64(type);
        // The program has to ask for that type before the data is sent, so the test waits for its
        // request in the raw output.
        ASSERT_TRUE(zelk->wait_for([&] { return zelk->output().contains(request); }));
        zelk->type(packet("OK") + packet("DATA", type, data) + packet("DONE"));
        EXPECT_TRUE(zelk->shows(shown)) << zelk->screen();
    }
    model.add({.text = "Seen."});
    zelk->type("\r");
    ASSERT_TRUE(zelk->shows("Seen.")) << zelk->screen();
    ASSERT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("to interrupt"); }));
    zelk->type("/quit\r");
    EXPECT_EQ(zelk->wait_for_end(), 0);
    zelk = start({"--resume", "last"});
    // The picture came from no file, so the session must have kept it itself.
    EXPECT_TRUE(zelk->shows("┃ [Image 1] words")) << "no file is needed to keep it: " << zelk->screen();
}

TEST_F(Interactive, PromptsThatWaitAreNeverLost) {
    home.write("shot.png", "\x89PNG\r\n\x1a\n");
    auto zelk = start();
    model.add({.calls = {{"shell", R"({"command":"sleep 60"})"}}});
    zelk->type("/permissions full-access\rwait\r");
    ASSERT_TRUE(zelk->shows("Running")) << zelk->screen();
    zelk->type("then this\r");
    ASSERT_TRUE(zelk->shows("┋ then this")) << zelk->screen();
    // Arrow up takes the waiting prompt back into the input, where it can be changed, and it no
    // longer waits.
    zelk->type("\x1b[A");
    ASSERT_TRUE(zelk->shows("┃ then this")) << zelk->screen();
    EXPECT_EQ(zelk->screen().find("┋"), std::string::npos) << "taken back";
    zelk->type(" with shot.png\r");
    ASSERT_TRUE(zelk->shows("┋ then this with [Image 1]")) << zelk->screen();
    // Gives the program no chance to save on its way out, so the prompt must have been on disk
    // since it was sent.
    zelk->signal(SIGKILL);
    zelk->wait_for_end();

    // A plain start doesn't reopen the session but says that a turn was cut off.
    start({}, {}, "Interrupted turn · /resume to continue");
    auto again = start({"--resume", "last"});
    EXPECT_TRUE(again->shows("1 prompt you sent before zelk stopped was not delivered.")) << again->screen();
    EXPECT_TRUE(again->shows("┃ then this with [Image 1]")) << again->screen();
    // Killed again before the prompt was sent. Bringing it back once must not count as delivering
    // it.
    again->signal(SIGKILL);
    again->wait_for_end();
    again = start({"--resume", "last"});
    EXPECT_TRUE(again->shows("┃ then this with [Image 1]")) << "nobody has sent it yet\n" << again->screen();
    // Empties the input and leaves in the ordinary way, which is how a person gives the prompt up.
    again->type("\x15\x03/exit\r");
    EXPECT_EQ(again->wait_for_end(), 0);
    again = start({"--resume", "last"});
    ASSERT_TRUE(again->shows("session resumed")) << again->screen();
    EXPECT_FALSE(again->screen().contains("was not delivered")) << "it was deleted";
}

TEST_F(Interactive, AgentsWorkSideBySide) {
    auto zelk = start();
    model.add({.calls = {{"shell", R"({"command":"sleep 60"})"}}});
    zelk->type("/permissions full-access\rwait\r");
    ASSERT_TRUE(zelk->shows("Running sleep 60")) << zelk->screen();
    zelk->type("/launch\r");
    // The new agent is in front when the hint of the working one is gone.
    ASSERT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("to interrupt"); })) << zelk->screen();
    model.add({.text = "Here as well."});
    zelk->type("hello\r");
    EXPECT_TRUE(zelk->shows("Here as well.")) << zelk->screen();
    // Left unsent, to see below that each agent keeps its own draft.
    zelk->type("half a dr");

    zelk->type("\x18");
    ASSERT_TRUE(zelk->shows("Agents 2")) << zelk->screen();
    EXPECT_TRUE(zelk->shows("working")) << zelk->screen();
    // Moving through the list already shows the agent under the mark; enter then stays with it.
    zelk->type("\x1b[A");
    EXPECT_TRUE(zelk->shows("Running sleep 60")) << "moving there shows it\n" << zelk->screen();
    zelk->type("\r");
    ASSERT_TRUE(zelk->shows("to interrupt")) << zelk->screen();
    // The second agent's draft must not follow to the first.
    EXPECT_FALSE(zelk->screen().contains("half a dr"));
    interrupt(*zelk);
    EXPECT_TRUE(zelk->shows("Cancelled sleep 60")) << zelk->screen();
    ASSERT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("to interrupt"); })) << zelk->screen();

    zelk->type("\x18");
    ASSERT_TRUE(zelk->shows("Agents 2")) << zelk->screen();
    ASSERT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("working"); })) << zelk->screen();
    zelk->type("\x1b[B\r");
    EXPECT_TRUE(zelk->shows("┃ half a dr")) << zelk->screen();

    model.add({.text = "Done here."});
    // Clears the draft, sends a prompt, and moves down from the last row round to the first agent,
    // all before the answer can show. The end of the turn must then be told there.
    zelk->type("\x15go on\r\x18\x1b[B\r");  // away at once
    EXPECT_TRUE(zelk->shows("zelk 2 finished")) << zelk->screen();
    zelk->type("\x18\x1b[A\r");
    EXPECT_TRUE(zelk->shows("Done here.")) << zelk->screen();
    // Closes the second agent, and the first comes to the front with its cancelled command.
    zelk->type("\x15/close\r");
    ASSERT_TRUE(zelk->shows("Cancelled sleep 60")) << zelk->screen();
    zelk->type("/close\r");  // the last one ends the program
    EXPECT_EQ(zelk->wait_for_end(), 0);
}

TEST_F(Interactive, KeepsWhatACancelledCommandHadPrinted) {
    auto zelk = start();
    // The file appears after the text was printed, so waiting for it makes sure there is output to
    // keep.
    model.add(
        {.calls = {{"shell", R"({"command":"echo so far; touch printed; PASSWORD=hunter2 sleep 60"})"}}});
    zelk->type("/permissions full-access\rwait\r");
    ASSERT_TRUE(zelk->wait_for([&] { return ::access((home / "printed").c_str(), F_OK) == 0; }));
    interrupt(*zelk);
    ASSERT_TRUE(zelk->shows("What can zelk do differently?")) << zelk->screen();
    model.add({.text = "I see."});
    zelk->type("go on\r");
    ASSERT_TRUE(zelk->shows("I see.")) << zelk->screen();
    // The model learns that the command was cancelled and gets a handle for what it had printed.
    EXPECT_TRUE(model.requests().back().http.body.contains("Cancelled\\n<command_output_handle>"))
        << model.requests().back().http.body;
    zelk->type("/exit\r");
    zelk->wait_for_end();
    zelk = start({"--resume", "last"});
    EXPECT_TRUE(zelk->shows("Cancelled echo so far")) << zelk->screen();
    // Ctrl+o opens the whole conversation, where the kept output can be read even after a restart.
    zelk->type("\x0f");
    EXPECT_TRUE(zelk->shows("│ so far")) << zelk->screen();
    EXPECT_FALSE(zelk->screen().contains("command: ")) << "the title says it: " << zelk->screen();
}

TEST_F(Interactive, TheWholeConversationGoesWithItsSession) {
    auto zelk = start();
    // The view belongs to the old session and has to close when the new one arrives, or the prompt
    // below wouldn't be reached.
    zelk->type("/new\r\x0f");  // it opens while the next session is on its way
    EXPECT_TRUE(zelk->shows("a new one begins")) << zelk->screen();
    model.add({.text = "Still here."});
    zelk->type("hello\r");
    EXPECT_TRUE(zelk->shows("Still here.")) << zelk->screen();
}

TEST_F(Interactive, ACommandWaitsForTheSessionThatItIsMeantFor) {
    auto zelk = start();
    model.add({.text = "The old one."});
    zelk->type("hello\r");
    ASSERT_TRUE(zelk->shows("The old one.")) << zelk->screen();
    ASSERT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("to interrupt"); }));
    // Both lines arrive together, the second while the new session is still being made. It must
    // not rename the old one.
    zelk->type("/new\r/rename Fresh air\r");
    ASSERT_TRUE(zelk->shows("renamed to")) << zelk->screen();
    ASSERT_TRUE(zelk->shows("a new one begins")) << zelk->screen();
    const std::string screen = zelk->screen();
    // The position on the screen proves the order: the new session began first, then it was named.
    EXPECT_LT(screen.find("a new one begins"), screen.find("renamed to")) << screen;
    zelk->type("/quit\r");
    ASSERT_EQ(zelk->wait_for_end(), 0);
    model.add({.text = "As you like."});
    // Three lines typed before the session is there. They have to run in order, so the prompt
    // already goes to the new model.
    zelk = start({"--resume", "last"}, "/rename Old air\r/model large\rand now?\r", "As you like.");
    EXPECT_TRUE(zelk->shows(R"(renamed to "Old air")")) << zelk->screen();
    EXPECT_EQ(model.requests().back().model, "large") << "the prompt came last";
}

TEST_F(Interactive, AModelGoesToTheAgentThatItWasChosenFor) {
    // Set by the test and read by the server's handler, hence atomic. It holds back the list of
    // models until the other agent is in front.
    std::atomic<bool> listed = false;
    model.serve("/v1/models", [&](const http::ServerRequest&, http::Responder& out) {
        while (!listed && out.wait(std::chrono::milliseconds(20))) continue;
        out.reply(200, {}, R"({"data":[{"id":"tiny"},{"id":"large"}]})");
    });
    std::string settings = home.read(".zelk/settings.json");
    // Adds a member in front of "base_url" in the settings that the constructor wrote.
    settings.insert(settings.find(R"("base_url")"), R"("fetch_models":true,)");
    home.write(".zelk/settings.json", settings);
    auto zelk = start();
    zelk->type("/model large\r");
    ASSERT_TRUE(zelk->shows("Loading the model list")) << zelk->screen();
    // Moves to a new agent while the choice of the first still waits for the list.
    zelk->type("/launch\r");
    ASSERT_TRUE(zelk->shows("zelk 2")) << "the last row says which one this is: " << zelk->screen();
    listed = true;
    zelk->type("\x18");
    // The choice arrives late and must change the first agent, not the one in front.
    EXPECT_TRUE(zelk->shows("zelk 1  new session  large")) << zelk->screen();
    EXPECT_TRUE(zelk->shows("zelk 2  new session  tiny")) << zelk->screen();
}

// Whoever closes the window doesn't mean the turn: it is no crash, and the next start can go on with it.
TEST_F(Interactive, ATurnOutlivesItsWindow) {
    // Zero stands for closing the terminal itself; the other two are signals sent while it stays
    // open.
    for (int number : {0, SIGHUP, SIGTERM}) {
        auto zelk = start();
        // Else the wait below could read the process id of the round before.
        std::filesystem::remove(home / "pid");
        model.add({.calls = {{"shell", R"({"command":"echo $$ > pid; sleep 60; sleep 60"})"}}});
        zelk->type("/permissions full-access\rwait\r");
        ASSERT_TRUE(zelk->shows("Running")) << zelk->screen();
        ASSERT_TRUE(zelk->wait_for([&] { return home.read("pid").ends_with('\n'); }));
        number ? zelk->signal(number) : zelk->hang_up();
        zelk->signal(number ? number : SIGHUP);  // a shell passes it on
        // The shell's custom for an end by signal: 128 + 1 = 129 for SIGHUP and 128 + 15 = 143 for
        // SIGTERM.
        EXPECT_EQ(zelk->wait_for_end(), 128 + (number ? number : SIGHUP));
        EXPECT_TRUE(ends(std::stoi(home.read("pid")))) << "its command still runs";
        // A terminal that was closed can't be looked at any more, so this holds for the signals
        // alone.
        EXPECT_TRUE(number == 0 || zelk->as_before());

        auto again = start({"--resume", "last"}, {}, "press enter to go on with it");
        for (const auto& session : std::filesystem::directory_iterator(home / ".zelk/sessions/v2")) {
            const std::string log = ".zelk/sessions/v2/" + session.path().filename().string() + "/log.jsonl";
            EXPECT_FALSE(home.read(log).contains(R"("reason":"crash")"));
        }
        again->type("\x18");
        ASSERT_TRUE(again->shows("esc back")) << again->screen();
        // The first enter closes the list. The second comes too quickly to be meant for the
        // prompt, where it would go on with the turn.
        again->type("\r\rx");  // the second is still for the list
        ASSERT_TRUE(again->shows("┃ x")) << again->screen();
        EXPECT_FALSE(again->screen().contains("Resuming")) << again->screen();
        // Removes the letter, since going on needs enter in an empty prompt.
        again->type("\x15");
        model.add({.text = "All done."});
        again->type("\r");
        EXPECT_TRUE(again->shows("All done.")) << again->screen();
        again->type("/quit\r");
        EXPECT_EQ(again->wait_for_end(), 0);
    }
}

TEST_F(Interactive, LeavesTheTerminalAsItWas) {
    auto zelk = start();
    // A change of size while it runs, so the terminal must be restored from more than the state at
    // the start.
    zelk->resize(120, 40);
    model.add({.text = "Wide."});
    zelk->type("hello\r");
    EXPECT_TRUE(zelk->shows("Wide.")) << zelk->screen();
    // The other process reads this index, so the session has to be in it first.
    ASSERT_TRUE(zelk->wait_for([&] { return home.read(".zelk/sessions/v2/index.jsonl").contains("hello"); }));
    auto list = start({"sessions", "--live"}, {}, "1 live session  ·  1 idle");
    EXPECT_TRUE(list->shows("hello")) << list->screen();
    zelk->signal(SIGTERM);
    // 128 + 15 = 143, and the terminal must be restored even though a signal ended the program.
    EXPECT_EQ(zelk->wait_for_end(), 128 + SIGTERM);
    EXPECT_TRUE(zelk->as_before());
    // The turn was saved before the signal, so it can be printed by a process that knows nothing
    // but the files.
    start({"session", "last", "--tail", "1"}, {}, "[turn 1]\n[user]\nhello\n[assistant]\nWide.");
}

}  // namespace
}  // namespace zelk::test

/*
 * Checks how projects and files are found in a text, and how the Telegram bot behaves as a process
 * of its own. The fixture plays Telegram with a local HTTP server: text() queues a message, the
 * bot fetches it by polling, and the calls it makes are recorded for was_asked() to wait for.
 * Another server plays the model. The server's threads and the test share this state under one
 * mutex, so a test has to release it before it waits or starts something that calls the server.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <deque>
#include <mutex>

#include "background/crew/relay_leg.h"
#include "background/remote/remote_settings.h"
#include "background/telegram/bot.h"
#include "base/net/http_client.h"
#include "base/net/http_server.h"
#include "base/sync/deadline.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/shell_quote.h"
#include "tests/free_port.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/until.h"

namespace zelk {
namespace {

using background::TelegramProject;

TEST(TelegramWords, ProjectsAndFilesAreFound) {
    const std::vector<TelegramProject> projects{{"zelk-docs", "/a"}, {"Zelk", "/b"}};
    // "@zelk" also fits the start of zelk-docs, which is first in the list, yet the whole name
    // wins, whatever its case. "docs" shows that a part of a name is enough, and a lone @ finds
    // nothing.
    EXPECT_EQ(background::find_project(projects, "@zelk")->folder, "/b");
    EXPECT_EQ(background::find_project(projects, "docs")->folder, "/a");
    EXPECT_EQ(background::find_project(projects, "@"), nullptr);
    // A tag that fits no project stays in the text, the one that fits is taken out, and runs of
    // blanks and newlines shrink to one space.
    const auto tagged = background::split_project_tag("@nobody look  at\n@DOCS again", projects);
    EXPECT_EQ(tagged.project->folder, "/a");
    EXPECT_EQ(tagged.text, "@nobody look at again");

    test::TempFolder home;
    home.write("a.png", "x");
    home.write("b.pdf", "x");
    home.write("empty.txt", "");
    // The flag is true for a picture. A file named twice is listed once, and an empty or missing
    // one is left out.
    EXPECT_EQ(background::find_reply_attachments(
                  "See a.png. And `" + (home / "b.pdf") + "`, a.png, empty.txt, gone.md", home.path()),
              (std::vector<background::ReplyAttachment>{{true, home / "a.png"}, {false, home / "b.pdf"}}));
    home.write("an image (2).png", "x");
    // Chinese full stops and quotes end a name too, and backticks allow one with blanks and
    // brackets in it.
    EXPECT_EQ(background::find_reply_attachments("图片已生成：a.png。另见“b.pdf”，还有 `an image (2).png`。",
                                                 home.path()),
              (std::vector<background::ReplyAttachment>{
                  {true, home / "a.png"}, {false, home / "b.pdf"}, {true, home / "an image (2).png"}}));
}

// The bot's own process, between a stand-in for Telegram and one for the model.
class TelegramBotTest : public testing::Test {
protected:
    void answer(const http::ServerRequest& request, http::Responder& out) {
        const std::string method = request.target.substr(request.target.rfind('/') + 1);
        std::string result = "true";
        // Attempts 3, 6, 9 and so on are refused below before they are recorded, so `asked` lists
        // just what was accepted. A repeated message counts as an attempt as well: from a fresh
        // start, six accepted messages take eight.
        std::unique_lock lock(mutex);
        // A chat takes so many messages at once.
        if (method == "sendMessage" && ++messages % 3 == 0)
            return void(out.reply(429, {}, R"({"ok":false,"parameters":{"retry_after":1}})"));
        if (method == "getMe") result = R"({"username":"zelk_bot"})";
        if (method == "getUpdates") {
            result = "[]";
            // Waiting updates are handed over together and then forgotten, so a bot that was
            // killed doesn't get them a second time. What it knows of them at its next start is
            // its own record.
            if (request.body.contains("message") && !updates.empty()) {
                result = "[" + join(std::vector(updates.begin(), updates.end()), ",") + "]";
                updates.clear();
            } else if (request.body.contains("message")) {
                // With nothing to hand over, the poll sleeps for up to 200 ms. It lets go of the
                // mutex meanwhile, so text() can queue something for the next poll.
                changed.wait_for(lock, std::chrono::milliseconds(200));
            }
        } else {
            asked.push_back(method + " " + std::string(request.body));
        }
        changed.notify_all();
        lock.unlock();
        out.reply(200, {}, R"({"ok":true,"result":)" + result + "}");
    }
    // Queues a private message. `more` is raw JSON put behind the text, `age` tells how many
    // seconds ago it was sent, and the update number grows with each. The words aren't escaped.
    void text(std::string_view words, std::string_view more = "", int64_t from = 7, int64_t age = 0) {
        const std::lock_guard lock(mutex);
        updates.push_back(fmt::format(
            R"({{"update_id":{0},"message":{{"chat":{{"type":"private","id":{1}}},"from":{{"id":{1},"is_bot":false}},)"
            R"("date":{2},"text":"{3}"{4}}}}})",
            ++number, from, wall_ms() / 1000 - age, words, more));
    }
    // Looks through what was accepted since the test began, so words that an earlier answer
    // contained match at once. The caller may not hold the mutex.
    bool was_asked(std::string_view words) {
        std::unique_lock lock(mutex);
        return changed.wait_for(lock, std::chrono::seconds(60), [&] {
            return std::ranges::any_of(asked, [&](const std::string& one) { return one.contains(words); });
        });
    }

    std::mutex mutex;
    std::condition_variable changed;
    std::deque<std::string> updates;
    std::vector<std::string> asked;
    int number = 0, messages = 0;
    // Stands behind the members its handler uses, so they exist before the first request and
    // outlive the server.
    std::unique_ptr<http::Server> telegram = *http::Server::start(
        [this](const http::ServerRequest& request, http::Responder& out) { answer(request, out); });
    test::ModelServer model{std::vector<test::ModelAnswer>()};
};

TEST_F(TelegramBotTest, TheOwnerAloneIsAnsweredAndFilesFollow) {
    const test::Program zelk;
    test::use_model(zelk.home, model.url("/v1"), R"("session_titles":false,)");
    zelk.home.write("work/chart.png", "picture");
    // The link lies in the work folder but leads out of it, so its path alone would make the file
    // look like one of the project's.
    ASSERT_EQ(::symlink(zelk.home.write("private/taxes.pdf", "mine").c_str(),
                        (zelk.home / "work/link.pdf").c_str()),
              0);
    EXPECT_EQ(zelk.run({"telegram"}).err,
              "Set ZELK_TELEGRAM_TOKEN and ZELK_TELEGRAM_OWNER (your numeric user ID).\n");
    EXPECT_EQ(zelk.run({"telegram-send", "hello"}).err,
              "Telegram is not configured yet. Connect it in Zelk Settings.\n");
    const std::vector<std::string> known{
        "ZELK_TELEGRAM_TOKEN=1:abc", "ZELK_TELEGRAM_OWNER=7",
        "ZELK_TEST_TELEGRAM_ORIGIN=http://127.0.0.1:" + std::to_string(telegram->port())};
    // A single answer will do, as one of the five messages below is to reach the model.
    model.add({.text = "Not ~/private/taxes.pdf, nor link.pdf. Here it is: chart.png."});
    // Queued before the bot starts, so it finds them together: one from a stranger, one forwarded,
    // one a day old (86400 seconds), a command, and a task of the owner's.
    text("steal", "", 8);
    text("forwarded", R"(,"forward_origin":{})");
    text("yesterday's wish", "", 7, 86400);
    text("/status");
    text("draw it");
    Command command = zelk.command({"telegram"}, known);
    command.cwd = zelk.home / "work";
    Child bot = *Child::start(command);
    EXPECT_TRUE(was_asked("On work using default (sensitive actions are blocked)."));
    EXPECT_TRUE(was_asked("Here it is: chart.png."));
    EXPECT_TRUE(was_asked("name=\"photo\"; filename=\"chart.png\""));
    EXPECT_TRUE(was_asked(R"(as the agent may not read it unasked:\n)"));
    std::unique_lock lock(mutex);
    EXPECT_EQ(
        std::ranges::count_if(asked, [](const std::string& one) { return one.starts_with("sendDocument"); }),
        0)
        << "the agent may not read them itself";
    // The server's handler needs this mutex for what telegram-send sends below, and was_asked
    // takes it too, so keeping it would block both.
    lock.unlock();
    EXPECT_EQ(model.requests().size(), 1) << "nobody else's words reach the agent";
    bot.stop(std::chrono::seconds(2));
    // Works with the bot stopped. The words become one text, joined by a space.
    EXPECT_EQ(
        zelk.run({"telegram-send", "all", "done", "--file", zelk.home / "work/chart.png"}, known).end.value,
        0);
    EXPECT_TRUE(was_asked(R"("text":"all done")"));
}

TEST_F(TelegramBotTest, WhatAKillCutOffIsToldOnceAtTheNextStart) {
    const test::Program zelk;
    test::use_model(zelk.home, model.url("/v1"));
    // This answer begins but doesn't end, so the kill finds the bot in the middle of it.
    model.add({.text = "Well", .end = test::ModelAnswer::End::silent});
    model.add({.text = "Here."});
    const Command command = zelk.command(
        {"telegram"}, {"ZELK_TELEGRAM_TOKEN=1:abc", "ZELK_TELEGRAM_OWNER=7",
                       "ZELK_TEST_TELEGRAM_ORIGIN=http://127.0.0.1:" + std::to_string(telegram->port())});
    // Takes the process over and waits for its end, so two bots don't run at the same time.
    const auto kill = [](Child bot) {
        ::kill(bot.pid(), SIGKILL);
        (void)bot.wait(Deadline::in_ms(60'000));
    };
    Child first = *Child::start(command);
    text("draw it");
    // The request at the model shows that the bot has fetched the message and begun on it, so
    // there is something to tell at the next start.
    ASSERT_TRUE(test::until([&] { return model.requests().size() == 1; }));
    kill(std::move(first));
    Child second = *Child::start(command);
    EXPECT_TRUE(was_asked("I was stopped before I could answer “draw it”."));
    text("are you there?");
    EXPECT_TRUE(was_asked("Here."));
    text("/status");
    EXPECT_TRUE(was_asked("using default")) << "it knows now that its answer has arrived";
    kill(std::move(second));
    const Child third = *Child::start(command);
    text("/help");
    EXPECT_TRUE(was_asked("text me like"));
    // The second start told it. One more here would mean that the third had told it again.
    EXPECT_EQ(std::ranges::count_if(asked, [](const auto& one) { return one.contains("I was stopped"); }), 1);
}

// What a chat takes, each part once, and where the rest is.
TEST_F(TelegramBotTest, ALongAnswerIsCutForAPhone) {
    const test::Program zelk;
    test::use_model(zelk.home, model.url("/v1"));
    std::string book;
    // Makes 208,890 characters, far more than the 4096 that a Telegram message can hold.
    for (int i = 0; i < 20'000; ++i) book += fmt::format("line {}\n", i);
    model.add({.text = book, .piece_bytes = 10'000});
    const Child bot = *Child::start(zelk.command(
        {"telegram"}, {"ZELK_TELEGRAM_TOKEN=1:abc", "ZELK_TELEGRAM_OWNER=7",
                       "ZELK_TEST_TELEGRAM_ORIGIN=http://127.0.0.1:" + std::to_string(telegram->port())}));
    text("write a book");
    EXPECT_TRUE(was_asked("The rest is in this task"));
    const std::lock_guard lock(mutex);
    const auto with = [&](std::string_view words) {
        return std::ranges::count_if(asked, [&](const std::string& one) { return one.contains(words); });
    };
    // Counts accepted messages; the refused attempts weren't recorded.
    EXPECT_EQ(with("sendMessage"), 6);
    EXPECT_EQ(with("line 0\\n"), 1);
    // This line begins at character 8,890 and so can't be in the first message. Found once, it was
    // neither lost nor repeated where the text was cut.
    EXPECT_EQ(with("line 1000\\n"), 1);
}

// Who works with nobody in front of it says how it ended, whether it was texted, asked from a phone, or is
// one leg of a relay.
TEST_F(TelegramBotTest, AnEndIsToldAsItWas) {
    using namespace background;
    const test::Program zelk;
    test::ModelServer tiny([](const test::ModelRequest& request) {
        return request.prompt.contains("break it")
                   ? test::ModelAnswer{.status = 400, .error_code = "no_such_thing"}
                   : test::tiny_model(request);
    });
    test::use_model(zelk.home, tiny.url("/v1"),
                    R"("session_titles":false,"permission_mode":"ask","experimental":{"hooks":true},)");
    // The hook gets the prompt on its standard input. With "be rude" in it, it exits with 2, which
    // blocks the prompt, and what it wrote to stderr becomes the reason shown.
    zelk.home.write(".zelk/hooks.json", R"({"hooks":{"UserPromptSubmit":[{"hooks":[{"type":"command",
        "command":"grep -q 'be rude' && { echo be nice >&2; exit 2; }; exit 0"}]}]}})");
    EXPECT_TRUE(zelk.run({"hook", "trust"}).end.ok());
    // A script that stands before the real program: it saves its input under its own process
    // number, kills itself if "go away" is in it, and otherwise becomes the real program with that
    // input. The kill leaves no reason behind, which is the last case below.
    const std::string real = std::getenv("ZELK_PROGRAM"),
                      engine = zelk.home.write("engine",
                                               "#!/bin/sh\ncat > prompt.$$\n"
                                               "grep -q 'go away' prompt.$$ && kill -9 $$\n"
                                               "exec " +
                                                   shell_quote(real) + " \"$@\" < prompt.$$\n");
    ::chmod(engine.c_str(), 0700);
    // Set for the test's own process, because the relay leg runs in it. The bot and the remote
    // server are children and get ZELK_BIN with their commands.
    const test::TempEnvironment home("HOME", zelk.home.path().c_str()), state("ZELK_HOME", nullptr),
        program("ZELK_BIN", engine.c_str());

    Command command = zelk.command(
        {"telegram"}, {"ZELK_TELEGRAM_TOKEN=1:abc", "ZELK_TELEGRAM_OWNER=7", "ZELK_BIN=" + engine,
                       "ZELK_TEST_TELEGRAM_ORIGIN=http://127.0.0.1:" + std::to_string(telegram->port())});
    zelk.home.write("work/a.txt", "");
    command.cwd = zelk.home / "work";
    const Child bot = *Child::start(command);

    const std::unique_ptr<AppStore> store = AppStore::open(zelk.home / ".zelk");
    ASSERT_TRUE(store->set_flag("remote_control", true));
    const std::string passkey = *create_passkey(), port = std::to_string(test::free_port());
    const Child server =
        *Child::start(zelk.command({"remote-serve", "--port", port}, {"ZELK_BIN=" + engine}));
    // A request that fails gives an empty body, so the loop below can use an empty prompt to wait
    // until the server listens.
    const auto ask_phone = [&](std::string_view prompt) {
        const std::string body = fmt::format(R"({{"prompt":"{}"}})", prompt);
        http::Request request{.method = "POST",
                              .url = *Url::parse("http://127.0.0.1:" + port + "/api/task"),
                              .headers = {{"Authorization", "Bearer " + passkey}},
                              .body = body};
        return http::Client().send(request, Cancel::never()).value_or(http::Response()).body;
    };
    ASSERT_TRUE(test::until([&] { return !ask_phone("").empty(); }));

    FolderClaims claims;
    CrewRelay relay{.id = "relay-1", .cwd = zelk.home / "work"};
    relay.mates = {{.id = "crew:maker", .name = "Maker", .kind = RoleKind::maker}};
    relay.step = RelayStep{};

    // What one prompt leads to in the three places. `bot` may stand anywhere in a call, while
    // `phone` and `relay` are how the reply begins. An empty `relay` stands for a leg that passes.
    struct Case {
        std::string prompt, bot, phone, relay;
    };
    for (const Case& c :
         {Case{"hello", R"("text":"You said: hello)", R"({"ok":true,"reply":"You said: hello)", ""},
          Case{"run touch x",
               R"("text":"I'll do that.\n\nNot done: touch x was blocked, and can't be allowed )"
               R"(from here.")",
               R"({"ok":false,"error":"Not done: touch x was blocked, and can't be allowed from here."})",
               "Your permission mode wants your approval for: touch x. A relay can't stop to ask, so do that "
               "step in a task or change the mode."},
          Case{"break it", R"("text":"Ran into an error: API request failed)",
               R"({"ok":false,"error":"API request failed)", "API request failed"},
          Case{"be rude", R"("text":"Ran into an error: A hook blocked this prompt: be nice")",
               R"({"ok":false,"error":"A hook blocked this prompt: be nice"})",
               "A hook blocked this prompt: be nice"},
          Case{"go away", R"("text":"Ran into an error: The engine stopped without a reason.")",
               R"({"ok":false,"error":"The engine stopped without a reason."})",
               "The engine stopped without a reason."}}) {
        text(c.prompt);
        EXPECT_TRUE(was_asked(c.bot)) << c.prompt << " was answered: " << asked.back();
        const std::string reply = ask_phone(c.prompt);
        EXPECT_TRUE(reply.starts_with(c.phone)) << reply;
        relay.goal = c.prompt;
        const RelayLeg leg = run_relay_leg(relay, "", *store, claims, Cancel());
        // An empty beginning fits any text, so for "hello" it's the check of the state below that
        // counts.
        EXPECT_TRUE(leg.problem.starts_with(c.relay)) << leg.problem;
        EXPECT_EQ(leg.state, c.relay.empty() ? LegVerdict::passed : LegVerdict::failed) << c.prompt;
    }
    // "run touch x" was blocked in the three places, so the file may not be there.
    EXPECT_NE(::access((zelk.home / "work/x").c_str(), F_OK), 0);
}

}  // namespace
}  // namespace zelk

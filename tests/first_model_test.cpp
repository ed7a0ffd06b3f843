/*
 * Plays a person who meets the program without a connected model, by typing into a terminal and
 * reading its screen. The fixture offers a local model server under the name lmstudio, and two
 * flags decide whether it lists a model, lists none or keeps the caller waiting. The tests wait
 * for a text on the screen before they type on, because keys go to whatever is open at that
 * moment. They follow the ways to a connection, the ways out of it, and what becomes of a prompt
 * written meanwhile.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <regex>
#include <set>

#include "engine/config/service.h"
#include "tests/model_server/model_server.h"
#include "tests/program.h"
#include "tests/terminal/terminal.h"

namespace zelk::test {
namespace {

// Somebody's first minutes with a build that knows no gateway.
class FirstModel : public testing::Test {
protected:
    // Writes the connection's address but selects no provider, so each test still begins
    // unconnected.
    void SetUp() override {
        // The skip returns from here, and the test's body isn't run.
        if (!config::kGatewayOrigin.empty()) GTEST_SKIP() << "this build knows one";
        server.serve("/v1/models", [this](const http::ServerRequest&, http::Responder& out) {
            // Passes at once while hangs is false. Otherwise the request stays open until TearDown
            // clears the flag and wakes it.
            hangs.wait(true);
            out.reply(200, {}, runs ? R"({"data":[{"id":"tiny/model"}]})" : R"({"data":[]})");
        });
        // At a port of our own, in place of the one that it usually has.
        zelk.home.write(".zelk/settings.json",
                        R"({"providers":{"lmstudio":{"base_url":")" + server.url("/v1") +
                            R"(","protocol":"openai-chat-completions","auth":{"type":"none"}}}})");
    }
    void TearDown() override {
        // A handler that still waits has to be let go before the fixture's members, the server
        // among them, are destroyed.
        hangs = false;
        hangs.notify_all();
    }
    // Runs the program with these words in a terminal of 160 by 50, so that lines which the tests
    // look for have room.
    std::unique_ptr<Terminal> start(std::vector<std::string> words) {
        return std::make_unique<Terminal>(zelk.command(std::move(words), {"ZELK_NO_OPEN_BROWSER="}),
                                          Terminal::Options{.columns = 160, .rows = 50});
    }

    // Declared before the server, and so destroyed after it, because its handler reads them.
    std::atomic<bool> runs = true, hangs = false;
    Program zelk;
    ModelServer server{tiny_model};
};

// A prompt sent without a model has to wait through a failed attempt and a successful one, and
// then be there to be sent. The local zelk is the terminal and hides the fixture's program of that
// name.
TEST_F(FirstModel, IsConnectedWhereAPromptFoundNone) {
    runs = false;
    auto zelk = start({});
    ASSERT_TRUE(zelk->shows("esc to set up later · explore")) << zelk->screen();
    EXPECT_TRUE(zelk->screen().contains("anytime with /login.")) << zelk->screen();
    // This is Escape as the kitty keyboard protocol encodes it. The tests use it wherever a person
    // would step back.
    zelk->type("\x1b[27u");
    ASSERT_TRUE(zelk->shows("Run /login to connect")) << zelk->screen();
    zelk->type("hello\r");
    // The line break tells this dialog from the one at the start, where "· explore" follows.
    ASSERT_TRUE(zelk->shows("esc to set up later\n")) << zelk->screen();
    zelk->type("/login");  // which would stand behind the prompt
    // Two steps down and Enter take the third entry, the model server on this computer.
    zelk->type("\x1b[B\x1b[B\r");
    ASSERT_TRUE(zelk->shows("llama.cpp")) << zelk->screen();
    EXPECT_TRUE(zelk->screen().contains(server.url("/v1"))) << "where it is now: " << zelk->screen();
    // The typed letters narrow the list down to the one entry, which Enter then takes. The server
    // lists no model yet, so the attempt has to say so and lead back to the list.
    zelk->type("studio\r");
    ASSERT_TRUE(zelk->shows("LM Studio lists no model at " + server.url("/v1"))) << zelk->screen();
    ASSERT_TRUE(zelk->shows("llama.cpp")) << "the list is back: " << zelk->screen();
    runs = true;
    zelk->type("studio\r");
    ASSERT_TRUE(zelk->shows("Switched to lmstudio with tiny/model.")) << zelk->screen();
    // Only "!" is typed, so an answer to "hello!" shows that the prompt from before the set-up was
    // kept.
    zelk->type("!\r");  // it still waits
    EXPECT_TRUE(zelk->shows("You said: hello!\n")) << zelk->screen();
}

// The server doesn't answer, so both attempts last until Escape ends them. The first has to lead
// back to the list, the second to keep what was written while it ran.
TEST_F(FirstModel, IsNotWaitedForAgainstThePersonsWill) {
    hangs = true;
    auto zelk = start({});
    ASSERT_TRUE(zelk->shows("esc to set up later · explore")) << zelk->screen();
    zelk->type("\x1b[B\x1b[B\r");
    ASSERT_TRUE(zelk->shows("llama.cpp")) << zelk->screen();
    zelk->type("studio\r");
    EXPECT_TRUE(zelk->shows("esc cancels")) << zelk->screen();
    zelk->type("\x1b[27u");
    EXPECT_TRUE(zelk->shows("Nothing was connected.")) << zelk->screen();
    EXPECT_TRUE(zelk->shows("llama.cpp")) << "the list is back: " << zelk->screen();
    zelk->type("studio\r");
    EXPECT_TRUE(zelk->shows("esc cancels")) << zelk->screen();
    // The word and Escape arrive together, while the attempt is still going on. Escape has to end
    // the attempt and leave the word in the prompt.
    zelk->type("meanwhile\x1b[27u");
    EXPECT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("esc cancels"); })) << zelk->screen();
    EXPECT_TRUE(zelk->screen().contains("┃ meanwhile")) << zelk->screen();
}

// The prompt comes from the command line, so the set-up opens without a start screen. The first
// Escape goes back from the list to the dialog, the second closes it.
TEST_F(FirstModel, IsMissedOnceByThePromptThatComesFirst) {
    auto zelk = start({"say hello"});
    ASSERT_TRUE(zelk->shows("esc to set up later\n")) << zelk->screen();
    zelk->type("\x1b[B\r");
    ASSERT_TRUE(zelk->shows("type to search")) << zelk->screen();
    zelk->type("\x1b[27u");
    ASSERT_TRUE(zelk->shows("esc to set up later\n")) << zelk->screen();
    zelk->type("\x1b[27u");
    ASSERT_TRUE(zelk->shows("run /login · auto · ~")) << zelk->screen();
    const std::string screen = zelk->screen();
    // The first and the last place are the same, so the message doesn't stand there twice.
    EXPECT_EQ(screen.find("No model provider"), screen.rfind("No model provider")) << screen;
}

// Escape gives "hello" back to the prompt. A command typed right behind it has to work and then
// vanish, so that "!" makes "hello!" and not "hello/login!".
TEST_F(FirstModel, IsOfferedByACommandBehindThePromptThatCameBack) {
    auto zelk = start({});
    ASSERT_TRUE(zelk->shows("esc to set up later · explore")) << zelk->screen();
    zelk->type("\x1b[27u");
    ASSERT_TRUE(zelk->shows("Run /login to connect")) << zelk->screen();
    zelk->type("hello\r");
    ASSERT_TRUE(zelk->shows("esc to set up later\n")) << zelk->screen();
    zelk->type("\x1b[27u");
    // Typing has to wait until the dialog is gone, or the command would go to the dialog.
    ASSERT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("esc to set up later"); }));
    zelk->type("/login");
    ASSERT_TRUE(zelk->shows("hello/login")) << zelk->screen();
    zelk->type("\r");
    ASSERT_TRUE(zelk->shows("Credential source")) << zelk->screen();
    EXPECT_TRUE(zelk->screen().contains("Model provider     not connected\n")) << zelk->screen();
    zelk->type("\x1b[27u");
    ASSERT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("Credential source"); }));
    zelk->type("!");
    EXPECT_TRUE(zelk->shows("hello!")) << zelk->screen();
}

// The provider is written to the settings while the session runs. The same command that failed
// before has to find it, without a restart.
TEST_F(FirstModel, IsKnownInASessionThatWasThereBefore) {
    auto zelk = start({});
    ASSERT_TRUE(zelk->shows("esc to set up later · explore")) << zelk->screen();
    zelk->type("\x1b[27u/provider late\r");
    ASSERT_TRUE(zelk->shows("unknown provider late")) << zelk->screen();
    // Needs this->, since the local terminal has the same name.
    this->zelk.home.write(".zelk/settings.json",
                          R"({"models":{"late":"tiny/model"},"providers":{"late":{"base_url":")" +
                              server.url("/v1") +
                              R"(","protocol":"openai-chat-completions","auth":{"type":"none"}}}})");
    zelk->type("/provider\r");
    ASSERT_TRUE(zelk->shows("  late ")) << zelk->screen();
    zelk->type("\x1b[27u/provider late\r");
    EXPECT_TRUE(zelk->shows("Switched to late with tiny/model.")) << zelk->screen();
}

// The login ends as a process of its own, and a second one gets an answer from the model, so the
// connection was saved and not just held in memory.
TEST_F(FirstModel, IsConnectedByACommand) {
    auto login = start({"login"});
    ASSERT_TRUE(login->shows("3. Model server on this computer")) << login->screen();
    login->type("3");
    ASSERT_TRUE(login->shows("› LM Studio")) << login->screen();
    login->type("studio\r");
    EXPECT_TRUE(login->shows("Connected LM Studio. New chats use it.")) << login->screen();
    EXPECT_EQ(login->wait_for_end(), 0);
    EXPECT_TRUE(zelk.run({"ask", "hello"}).out.contains("You said: hello"));
}

TEST_F(FirstModel, IsNotConnectedByAKeyThatItsProviderRefuses) {
    // Answers by the key in place of the fixture's handler: "right" gets 200, anything else 401.
    server.serve("/v1/models", [](const http::ServerRequest& request, http::Responder& out) {
        out.reply(request.header("x-api-key") == "right" ? 200 : 401, {}, "{}");
    });
    zelk.home.write(
        ".zelk/settings.json",
        R"({"providers":{"anthropic":{"base_url":")" + server.url("/v1") +
            R"(","protocol":"anthropic-messages","auth":{"type":"none"}}},"models":{"anthropic":"m"}})");
    // The wrong key has to end the login with 1 and stay out of the key file; the right one ends
    // it with 0 and is stored. The comparison goes through std::string because key is a pointer,
    // which == would compare by address.
    for (const char* key : {"wrong", "right"}) {
        auto login = start({"login"});
        ASSERT_TRUE(login->shows("2. Add an API key")) << login->screen();
        login->type("2");
        ASSERT_TRUE(login->shows("› OpenRouter")) << login->screen();
        login->type("anthropic\r");
        ASSERT_TRUE(login->shows("Paste ")) << login->screen();
        login->type(std::string(key) + "\r");
        EXPECT_EQ(login->wait_for_end(), key == std::string("right") ? 0 : 1) << login->screen();
        EXPECT_EQ(zelk.home.read(".zelk/keys.json").contains(key), key == std::string("right"));
    }
}

// The key is refused only after the person has gone on writing. Neither the wait nor the refusal
// may take away or change that text.
TEST_F(FirstModel, LeavesAPromptAloneThatIsWrittenWhileAKeyIsTried) {
    std::atomic<bool> answers = false;
    server.serve("/v1/models", [&](const http::ServerRequest&, http::Responder& out) {
        while (!answers && out.wait(std::chrono::milliseconds(5))) continue;
        out.reply(401, {}, "{}");
    });
    zelk.home.write(".zelk/settings.json",
                    R"({"providers":{"anthropic":{"protocol":"anthropic-messages","auth":{"type":"none"},)"
                    R"("base_url":")" +
                        server.url("/v1") + R"("}},"provider":"anthropic","models":{"anthropic":"m"}})");
    auto session = start({});
    ASSERT_TRUE(session->shows("auto · m")) << session->screen();
    // Each pair is what is typed and what has to show before the next is typed. The last text is
    // written while "Connecting" shows, so it belongs to the prompt and not to the key.
    constexpr std::pair<const char*, const char*> kSteps[]{
        {"/login\r", "Connections"}, {"\r", "Add an API key"},
        {"\x1b[B\r", "Meta Muse"},   {"anthropic", "Add an API key  anthropic"},
        {"\r", "Paste your"},        {"wrong\r", "Connecting"},
        {"and then", "and then"}};
    for (const auto& [typed, shown] : kSteps) {
        session->type(typed);
        ASSERT_TRUE(session->shows(shown)) << session->screen();
    }
    answers = true;
    ASSERT_TRUE(session->shows("refuses this key")) << session->screen();
    // Begins with the 8 characters already typed and adds a dot per round up to 29, so 22 states
    // of the prompt are checked. The line break after it shows that nothing else was added.
    for (std::string prompt = "and then"; prompt.size() < 30; prompt += ".") {
        ASSERT_TRUE(session->shows("┃ " + prompt + "\n")) << session->screen();
        session->type(".");
    }
}

// The gateway is known only to this first run, through its environment. Resuming its conversation
// without that has to point to the provider which was connected since.
TEST_F(FirstModel, IsNamedInAnOldConversationOfAGatewayThatIsUnknownNow) {
    zelk.run({"ask", "hello"}, {"ZELK_GATEWAY_BASE_URL=" + server.url(), "SORVANE_API_KEY=any"});
    auto login = start({"login"});
    ASSERT_TRUE(login->shows("3. Model server on this computer")) << login->screen();
    login->type("3");
    ASSERT_TRUE(login->shows("› LM Studio")) << login->screen();
    login->type("studio\r");
    ASSERT_EQ(login->wait_for_end(), 0);
    auto session = start({"--resume", "last"});
    EXPECT_TRUE(session->shows("  run /provider lmstudio · auto · ")) << session->screen();
}

// Without a gateway, asking for an API key leads to the list of providers. A key file for the
// gateway changes nothing: doctor and models still tell the person to log in.
TEST_F(FirstModel, IsAskedForAlsoWhereAKeyOfTheGatewayLies) {
    auto login = start({"login", "--api-key"});
    EXPECT_TRUE(login->shows("› OpenRouter")) << login->screen();
    login->type("\x03");
    EXPECT_NE(login->wait_for_end(), 0);
    EXPECT_EQ(zelk.run({"usage"}).out, "No model provider is set up: run zelk login.\n");
    zelk.home.write(".zelk/api-key", "any");
    EXPECT_TRUE(zelk.run({"doctor", "auth"}).out.contains("fix: zelk login"));
    EXPECT_TRUE(zelk.run({"models"}).err.contains("Run zelk login to connect"));
    EXPECT_FALSE(zelk.run({"teams"}).err.contains("zelk login")) << "which has none to offer";
}

// Collects the commands that the messages recommend and runs each, so that no advice leads
// nowhere.
TEST_F(FirstModel, IsWhereEachCommandLeadsThatIsNamed) {
    auto session = start({});
    ASSERT_TRUE(session->shows("Welcome to Zelk")) << session->screen();
    session->type("\x1b[27u");
    ASSERT_TRUE(session->shows("No model provider is set up")) << session->screen();
    const std::string said = session->screen() + zelk.run({"ask", "hello"}).err +
                             zelk.run({"doctor", "auth"}).out + zelk.run({"status"}).out;
    // Group 1 is the command and group 3 the provider, if one of those listed follows. "zelk
    // provider google" gives both words, while a name that isn't listed leaves just "provider".
    const std::regex command("zelk (login|provider|teams)( (brantel|google|codex|grok|openrouter))?");
    // A set, so a command that several messages name is tried once.
    std::set<std::vector<std::string>> named;
    for (std::sregex_iterator each(said.begin(), said.end(), command), end; each != end; ++each)
        named.insert((*each)[3].matched ? std::vector<std::string>{(*each)[1], (*each)[3]}
                                        : std::vector<std::string>{(*each)[1]});
    // With nothing found, the loop below would pass without having checked anything.
    EXPECT_FALSE(named.empty()) << said;
    for (const auto& words : named) {
        auto terminal = start(words);
        ASSERT_TRUE(terminal->wait_for([&] { return terminal->screen().contains(':'); }));
        terminal->type("\r");  // the first that it offers
        // After Enter the way has to end where a key is pasted or an answer is waited for.
        EXPECT_TRUE(terminal->wait_for([&] {
            const std::string screen = terminal->screen();
            return screen.contains("Paste ") || screen.contains("Waiting for ");
        })) << terminal->screen();
    }
}

}  // namespace
}  // namespace zelk::test

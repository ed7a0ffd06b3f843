/*
 * Types into the full-screen session of the program as a person would, and reads the answers from
 * its screen. Each step waits for a text before the next keys are sent; without that they could
 * reach the card or list before. sign_in() plays the browser for whichever terminal shows an
 * address, be it the session or a separate login command. The processes of a test share one home,
 * and so a login made in one can be found by another.
 */
#include <gtest/gtest.h>

#include "tests/program.h"
#include "tests/sign_in_server/sign_in_server.h"
#include "tests/terminal/terminal.h"

namespace zelk::test {
namespace {

// The terminal session where nobody is signed in yet.
class AccountScreens : public testing::Test {
protected:
    AccountScreens() {
        environment = people.environment();
        environment.push_back("ZELK_NO_OPEN_BROWSER=");
        people.set_device_life(std::chrono::seconds(600), std::chrono::seconds(0));
    }
    std::unique_ptr<Terminal> start() {
        auto terminal = std::make_unique<Terminal>(zelk.command({}, environment),
                                                   Terminal::Options{.columns = 400, .rows = 40});
        // There are two ways to begin: the welcome where nobody is signed in, or the message box
        // with its status line where a login is already saved, as in the last test.
        EXPECT_TRUE(terminal->wait_for([&] {
            const std::string screen = terminal->screen();
            return screen.contains("  auto · ") || screen.contains("Welcome to Zelk");
        })) << terminal->screen();
        return terminal;
    }
    static void sign_in(Terminal& terminal, std::string_view person = "alex") {
        ASSERT_TRUE(terminal.shows("Waiting for auth")) << terminal.screen();
        const std::string screen = terminal.screen();
        // The last address counts, since an earlier one may still stand further up on the screen.
        const size_t from = screen.rfind("http://");
        browse(screen.substr(from, screen.find_first_of(" \n", from) - from), person);
    }

    Program zelk;
    ModelServer server{tiny_model};
    SignInServer people{server};
    std::vector<std::string> environment;
};

// The local zelk is the terminal and hides the fixture's Program of the same name. The test is one
// long path: each step starts from the screen that the one before has left.
TEST_F(AccountScreens, LeadFromNothingToAnAnswerAndBack) {
    auto zelk = start();
    // Six ways in, and back to them from each.
    ASSERT_TRUE(zelk->shows("› Sign in with Brantel")) << zelk->screen();
    for (const char* asks : {"Paste your Sorvane API key", "Waiting for auth"}) {
        // Up from the first entry goes round to the end of the list, and Enter opens what is
        // there: in the first round the question for a key.
        zelk->type("\x1b[A\r");
        ASSERT_TRUE(zelk->shows(asks)) << zelk->screen();
        // This is Escape as the kitty keyboard protocol sends it. A bare escape byte could also be
        // the beginning of a longer key.
        zelk->type("\x1b[27u");
        ASSERT_TRUE(zelk->shows("Welcome to Zelk")) << zelk->screen();
        zelk->type("\x1b[A");
    }
    // Whoever knows what to do just writes it.
    zelk->type("/");
    EXPECT_TRUE(zelk->shows("Run /login to sign in")) << zelk->screen();
    zelk->type("login\r");
    ASSERT_TRUE(zelk->shows("Credential source  not connected")) << zelk->screen();
    zelk->type("\r");
    ASSERT_TRUE(zelk->shows("Brantel account")) << zelk->screen();
    zelk->type("\r");
    sign_in(*zelk);
    ASSERT_TRUE(zelk->shows("Choose a team to finish setup.")) << zelk->screen();
    zelk->type("archive\r");  // which Sorvane refuses
    ASSERT_TRUE(zelk->shows("Archive (archive) cannot use Sorvane")) << zelk->screen();
    zelk->type("\x03/login\r");  // the list is still there where it was known before
    ASSERT_TRUE(zelk->shows("Brantel team       choose a team")) << zelk->screen();
    zelk->type("team\r");
    ASSERT_TRUE(zelk->shows("needs SSO sign-in")) << zelk->screen();
    // What is typed narrows the list down: "work" leaves Workshop for Enter, as "team" has led to
    // the row of the team before.
    zelk->type("work\r");
    ASSERT_TRUE(zelk->shows("Changed Brantel team to Workshop (workshop).")) << zelk->screen();
    zelk->type("hello\r");
    EXPECT_TRUE(zelk->shows("You said: hello")) << zelk->screen();
    EXPECT_EQ(server.requests().back().http.header("x-brantel-sorvane-team"), "team_2");

    EXPECT_TRUE(zelk->shows("s (↑")) << zelk->screen();  // the turn is over
    zelk->type("/logout\r");
    EXPECT_TRUE(zelk->shows("No connected provider is available.")) << zelk->screen();
    // Waited for rather than compared at once, as the requests may reach the server after the
    // screen has changed.
    EXPECT_TRUE(zelk->wait_for([&] { return people.count("zelk", Endpoint::revocation) == 2; }));
}

TEST_F(AccountScreens, AKeyBehindACommandIsKeptNowhere) {
    auto zelk = start();
    ASSERT_TRUE(zelk->shows("Welcome to Zelk")) << zelk->screen();
    zelk->type("/login google api-key odd-looking-one\r");
    ASSERT_TRUE(zelk->shows("usage: /login")) << zelk->screen();
    // Up brings the last command back. The line break right after api-key in the expected text
    // shows that the key was cut off even there.
    zelk->type("\x1b[A");
    EXPECT_TRUE(zelk->shows("┃ /login google api-key\n")) << zelk->screen();
    // It begins with Ctrl+U, which empties the message box of the command that was just brought
    // back.
    zelk->type("\x15/mcp add wiki --env API_KEY=another-one -- /bin/true\r");
    ASSERT_TRUE(zelk->shows("Added wiki")) << zelk->screen();
    zelk->type("\x03\x03");
    EXPECT_EQ(zelk->wait_for_end(), 0);
    const std::string history = this->zelk.home.read(".zelk/history.jsonl");
    // The command itself has to be in the history. Otherwise the next check would also pass with
    // nothing written at all.
    EXPECT_TRUE(history.contains("/mcp add wiki")) << history;
    EXPECT_FALSE(history.contains("odd-looking-one") || history.contains("another-one")) << history;
}

TEST_F(AccountScreens, ATurnWaitsForASignInHereOrAnywhere) {
    // A login in a process of its own, with the same home as the session: the saved file is all
    // that the two have in common.
    auto sign_in_elsewhere = [&](const char* person) {
        Terminal login(zelk.command({"login", "brantel"}, environment), {.columns = 200});
        sign_in(login, person);
        ASSERT_TRUE(login.shows("1. Research")) << login.screen();
        login.type("\r");
        EXPECT_EQ(login.wait_for_end(), 0);
    };
    sign_in_elsewhere("alex");
    auto zelk = start();
    auto ask_in_vain = [&](const char* prompt) {
        // The card of the question before has to be gone first, or its "2 Sign in" would be taken
        // for the new one.
        ASSERT_TRUE(zelk->wait_for([&] { return !zelk->screen().contains("Sign in"); })) << "the last card";
        // Both are needed to bring the question up: the access that was granted ends, and the
        // attempt to renew it is refused.
        people.misbehave("zelk.token", "invalid_grant");
        people.end_access();
        zelk->type(prompt);
        ASSERT_TRUE(zelk->shows("2 Sign in")) << zelk->screen();
        ASSERT_TRUE(zelk->shows("esc cancel")) << zelk->screen();
    };
    ask_in_vain("first\r");
    zelk->type("2");
    sign_in(*zelk, "sam");  // whoever it is: the person chose it for this turn
    EXPECT_TRUE(zelk->shows("You said: first")) << zelk->screen();

    ask_in_vain("second\r");
    sign_in_elsewhere("sam");
    // No key was sent to the session this time. The login that the other process saved is enough
    // to let the waiting turn go on.
    EXPECT_TRUE(zelk->shows("You said: second")) << zelk->screen();
}

}  // namespace
}  // namespace zelk::test

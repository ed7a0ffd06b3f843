/*
 * Runs the account commands of the built program (login, logout, teams, usage, credits, provider)
 * as child processes, against a sign-in server and a model server that live in the test. A login
 * runs on a terminal: the test takes the address from its screen, visits it as the person would,
 * types what the command then asks for, and waits for the end. After that it checks the screen,
 * the exit status and the files under .zelk in the test's home. That home ties the processes of
 * one test together, so a login has to end before another command is run that should find what it
 * saved. The environment of the fixture is what leads the commands to the test's sign-in server.
 */
#include <gtest/gtest.h>

#include <csignal>

#include "base/json/json.h"
#include "base/sync/deadline.h"
#include "tests/acp_client.h"
#include "tests/program.h"
#include "tests/sign_in_server/sign_in_server.h"
#include "tests/terminal/terminal.h"

namespace zelk::test {
namespace {

// `zelk login` and its like on a terminal, with a browser of the test's own.
class AccountCommands : public testing::Test {
protected:
    // The commands get a copy of this environment when they start, so what a test adds later
    // counts for the commands after it, as the clock file in the usage test does.
    AccountCommands() {
        environment = people.environment();
        environment.push_back("ZELK_NO_OPEN_BROWSER=");
        people.set_device_life(std::chrono::seconds(600), std::chrono::seconds(0));
    }
    // The 500 columns keep a long sign-in address on one row. address() ends it at the first space
    // or line break, so one that wrapped would come out cut.
    std::unique_ptr<Terminal> start(std::vector<std::string> words) {
        return std::make_unique<Terminal>(zelk.command(std::move(words), environment),
                                          Terminal::Options{.columns = 500, .rows = 30});
    }
    // The address that the command shows, once it is there.
    static std::string address(Terminal& terminal) {
        // An ASSERT can't stand in a function that returns a value. If there is no address, the
        // failure is noted here and substr below throws std::out_of_range, as find has given npos.
        EXPECT_TRUE(terminal.shows("Waiting for ")) << terminal.screen();
        const std::string screen = terminal.screen();
        const size_t from = screen.find("http://");
        // If neither a space nor a line break follows, the length is larger than what is left and
        // substr stops at the end of the screen.
        return screen.substr(from, screen.find_first_of(" \n", from) - from);
    }
    // Text that doesn't parse is replaced by a default Document, so the test goes on to its own
    // comparison and doesn't take the value of an error.
    json::Document saved(const std::string& file) {
        return json::Document::parse(zelk.home.read(".zelk/" + file)).value_or(json::Document());
    }
    // F_OK asks only whether the file is there: an empty or half-written one counts as saved, too.
    bool is_saved(const std::string& file) {
        return ::access((zelk.home / (".zelk/" + file)).c_str(), F_OK) == 0;
    }

    Program zelk;
    ModelServer server{tiny_model};
    // This takes the model server, so it has to be declared after it: members are built in the
    // order of their declaration and destroyed the other way round.
    SignInServer people{server};
    std::vector<std::string> environment;
};

// One home goes through a whole life here: login, a question to the model, another team, sign-out.
// Each part needs the files that the one before has left, so the order can't be changed.
TEST_F(AccountCommands, ACodeAndATeamAreAllThatItTakes) {
    auto login = start({"login"});
    ASSERT_TRUE(login->shows("› 1. brantel\n    2. google")) << login->screen();
    login->type("\r");
    EXPECT_EQ(browse(address(*login)).status, 200);
    ASSERT_TRUE(login->shows("› 1. Research (research)")) << login->screen();
    EXPECT_TRUE(login->shows("4. Vault (vault) (needs SSO sign-in)"));
    EXPECT_FALSE(is_saved("auth.json")) << "before the team is known";
    // Down and Enter: the mark goes from 1 to 2, which is why team_2 is what gets saved below.
    login->type("\x1b[B\r");
    EXPECT_TRUE(login->shows("Signed in to Brantel.")) << login->screen();
    EXPECT_EQ(login->wait_for_end(), 0);
    EXPECT_TRUE(login->as_before());
    EXPECT_EQ(saved("auth.json")["team_id"].text(), "team_2");

    EXPECT_TRUE(zelk.run({"ask", "hello"}, environment).out.contains("You said: hello"));
    // The team chosen at login goes along with the question to the model, so the header shows that
    // a separate process has read it from the file.
    EXPECT_EQ(server.requests().back().http.header("x-brantel-sorvane-team"), "team_2");

    auto teams = start({"teams"});
    ASSERT_TRUE(teams->shows("› 2. Workshop (workshop) (current)")) << teams->screen();
    // The digit is enough to choose the third team; no Enter follows.
    teams->type("3");
    EXPECT_TRUE(teams->shows("selected team could not access Sorvane")) << teams->screen();
    EXPECT_EQ(teams->wait_for_end(), 1);
    EXPECT_EQ(saved("auth.json")["team_id"].text(), "team_2") << "it stays until another one works";
    // Without a terminal the number is read from the input. The 9 is on no list, so the question
    // comes again, and the 1 then takes Research. Team [2] names the current team, which is still
    // Workshop after the failure above.
    EXPECT_TRUE(
        zelk.run({"teams"}, environment, "9\n1\n")
            .out.contains(
                "Enter a team number from the list.\nTeam [2]: Selected Brantel team: Research (research)."));

    // Whoever is signed in to one plan keeps it when the issuer of another can't be reached.
    people.misbehave("revocation", "busy");
    // Signing out here must not depend on the issuer: the output tells of success and the file is
    // gone, while the revocation that failed is only mentioned among the errors.
    RunResult out = zelk.run({"logout"}, environment);
    EXPECT_EQ(out.out, "Signed out of zelk.\n");
    EXPECT_TRUE(out.err.contains("zelk will try again later.")) << out.err;
    EXPECT_FALSE(is_saved("auth.json"));
    EXPECT_EQ(zelk.run({"logout"}, environment).out, "No zelk login session found.\n");
    // The second logout found no session to end, and still no revocation may be left waiting after
    // it.
    EXPECT_FALSE(is_saved("auth-revocations.json")) << "the next sign-out has tried again";
}

TEST_F(AccountCommands, WhatWasUsedAndWhatIsLeftIsTold) {
    // A period that the command doesn't know is a mistake in the command line and ends with 2.
    // What is understood but can't be done without a sign-in ends with 1, as in the next run.
    EXPECT_EQ(zelk.run({"usage", "--period", "week"}, environment).end.value, 2);
    RunResult out = zelk.run({"usage"}, environment);
    EXPECT_EQ(out.end.value, 1);
    EXPECT_TRUE(out.out.contains("Usage needs a Sorvane sign-in")) << out.out;
    EXPECT_EQ(zelk.run({"credits", "--json"}, environment).end.value, 1);
    out = zelk.run({"models"}, environment);
    EXPECT_TRUE(out.out.contains("\n[models] Using the public model catalog; sign in with Brantel"))
        << out.out << out.err;

    // With the account named, the login leaves out the list of accounts and goes straight to the
    // address.
    auto login = start({"login", "brantel"});
    browse(address(*login));
    ASSERT_TRUE(login->shows("› 1. Research (research)")) << login->screen();
    login->type("\r");
    // The commands below need the saved login, so nothing after this makes sense if it has failed.
    ASSERT_EQ(login->wait_for_end(), 0);
    out = zelk.run({"usage", "--period", "today"}, environment);
    EXPECT_EQ(out.end.value, 0) << out.err;
    for (const char* line : {"Budget        $36.21 of $100.00 this month\n", "Spend         $3.9613\n",
                             "- anthropic/claude-opus-5  $3.1000  42 requests  "})
        EXPECT_TRUE(out.out.contains(line)) << out.out;
    out = zelk.run({"credits"}, environment);
    EXPECT_EQ(out.out, "[credits] balance=12.50\n[credits] used=2.25\n[credits] plan=pro\n");

    // From here on the server cuts the connection whenever the usage is asked for. The run above
    // has already had its figures, which the last one falls back on.
    server.serve("/coding-agent/v1/usage",
                 [](const http::ServerRequest&, http::Responder& responder) { responder.cut(); });
    // The file holds a time 120'000 ms, so two minutes, ahead of now, and the variable below makes
    // it the clock that the next usage command goes by.
    const std::string later = zelk.home.write("clock", std::to_string(wall_ms() + 120'000));
    environment.push_back("ZELK_TEST_USAGE_CLOCK_FILE=" + later);
    out = zelk.run({"usage", "--json"}, environment);
    EXPECT_EQ(out.end.value, 1);
    // The command prints its report though it ends with 1: the JSON carries the reason of the
    // failure and the earlier figures side by side.
    const auto report = json::Document::parse(out.out).value_or(json::Document());
    EXPECT_EQ(report["reason"].text(), "network") << out.out;
    EXPECT_EQ(report["models"].size(), 3u) << "the last figures show";
    EXPECT_EQ(report["budget"]["spent"].number(), 36.21);
}

TEST_F(AccountCommands, PlansTellOfThemselves) {
    for (const char* plan : {"codex", "grok"}) {
        auto login = start({"login", plan});
        browse(address(*login));
        login->wait_for_end();
        // Nobody signs out between the two rounds, so in the second one both plans are there. The
        // settings say which of them the usage is about.
        zelk.home.write(".zelk/settings.json", "{\"provider\":\"" + std::string(plan) + "\"}");
        const RunResult out = zelk.run({"usage"}, environment);
        EXPECT_EQ(out.end.value, 0) << out.err;
        // The first letter tells the two plans apart. Each gives its figures in its own terms:
        // codex by a window of five hours, grok by a weekly allowance.
        EXPECT_TRUE(out.out.contains(plan[0] == 'c' ? "- all models (5h window): 42% used, resets "
                                                    : "Used          43% of the weekly allowance, resets "))
            << out.out;
    }
}

// Of a plan's models only its own list knows what they can do.
TEST_F(AccountCommands, AnEditorChoosesAmongThePlans) {
    // Both logins have ended before the server starts, so that it finds the two plans in its home
    // from the beginning.
    for (const char* plan : {"codex", "grok"}) {
        auto login = start({"login", plan});
        browse(address(*login));
        login->wait_for_end();
    }
    AcpClient client(zelk.command({"acp", "--provider", "codex", "--effort", "high"}, environment));
    (void)client.result("initialize", R"({"protocolVersion":1})");
    const std::string opened = client.result("session/new", R"({"mcpServers":[]})");
    EXPECT_TRUE(opened.contains(R"("category":"thought_level","type":"select","currentValue":"high")"))
        << opened;
    // While codex is active, the models of grok are offered as a group of their own, and their
    // values start with the name of the plan.
    EXPECT_TRUE(opened.contains(R"({"group":"grok","name":"Grok subscription","options":[{"value":"grok/)"))
        << opened;
    const std::string session(json::Document::parse(opened)->root()["sessionId"].text());
    // Makes the parameters for one change: choice("provider", "grok") gives the session's id,
    // "configId":"provider" and "value":"grok". The values aren't escaped, so they must not
    // contain quotes.
    auto choice = [&](std::string_view option, std::string_view value) {
        return R"({"sessionId":")" + session + R"(","configId":")" + std::string(option) + R"(","value":")" +
               std::string(value) + "\"}";
    };
    // A bare name is looked up with the active provider, one that starts with grok/ with that
    // plan. Hence the two different messages for two models that don't exist.
    EXPECT_EQ(client.error("session/set_config_option", choice("model", "none")),
              "-32602 Model is not available for the active provider");
    EXPECT_EQ(client.error("session/set_config_option", choice("model", "grok/none")),
              "-32602 Model is not available for the selected provider");
    // Changing the provider turns the groups round: the current model is now one of grok's, and
    // codex becomes the other group to choose from.
    const std::string chosen = client.result("session/set_config_option", choice("provider", "grok"));
    EXPECT_TRUE(chosen.contains(R"("type":"select","currentValue":"grok/)")) << chosen;
    EXPECT_TRUE(chosen.contains(R"({"group":"codex",)")) << chosen;
    EXPECT_EQ(client.leave().value, 0);
}

TEST_F(AccountCommands, MoreTeamsThanRowsCanBeChosenFrom) {
    std::vector<Team> teams;
    // Forty teams can't fit on the 30 rows that start() gives the terminal, so the list has to
    // scroll.
    for (int i = 1; i <= 40; ++i) {
        const std::string name = "t" + std::to_string(i);
        teams.push_back({.id = name, .slug = name, .name = name});
    }
    people.set_teams(teams);
    auto login = start({"login", "brantel"});
    browse(address(*login));
    ASSERT_TRUE(login->shows("› 1. t1 (t1)")) << login->screen();
    // Up from the first entry goes round to the last one, 40, and the next Up to 39.
    login->type("\x1b[A");
    ASSERT_TRUE(login->shows("› 40. t40 (t40)")) << login->screen();
    login->type("\x1b[A");
    ASSERT_TRUE(login->shows("› 39. t39 (t39)")) << login->screen();
    const std::string screen = login->screen();
    // The first and the last place of this row are the same only if it stands on the screen once.
    // A row left over from the drawing before would make them differ.
    EXPECT_EQ(screen.find("38. t38"), screen.rfind("38. t38")) << screen;
    login->type("\r");
    EXPECT_EQ(login->wait_for_end(), 0);
    EXPECT_EQ(saved("auth.json")["team_id"].text(), "t39");
}

TEST_F(AccountCommands, ABrowserOrWhatItShowsBringsThePlans) {
    struct Case {
        const char *account, *file, *done;
        // Says how the result of the visit gets to the command: through the browser, or typed into
        // the terminal by the test.
        bool pastes;
    };
    for (const Case& c : {Case{"codex", "chatgpt-auth.json", "Signed in with Codex.", false},
                          Case{"grok", "grok-auth.json", "Signed in with Grok.", false},
                          Case{"grok", "grok-auth.json", "Signed in with Grok.", true},
                          Case{"google", "google-auth.json", "plan connected (alex@example.com).", false},
                          Case{"google", "google-auth.json", "plan connected (alex@example.com).", true}}) {
        SCOPED_TRACE(std::string(c.account) + (c.pastes ? ", pasted" : ""));
        auto login = start({"login", c.account});
        const Visit visit = browse(address(*login), "alex", !c.pastes);
        if (!c.pastes) {
            EXPECT_TRUE(visit.page.contains("Authorization complete")) << visit.page;
        } else if (std::string_view(c.account) == "google") {
            // What isn't a callback URL doesn't end the login. It says what it wants and goes on
            // waiting, so the right one can follow.
            login->type("that address\n");
            EXPECT_TRUE(login->shows("Paste the full callback URL from your browser")) << login->screen();
            login->type(visit.address + "\n");
        } else {
            // Here the code alone is typed, without its address. The 5 is the length of "code=":
            // of an address that ends in code=abc, abc is left.
            login->type(visit.address.substr(visit.address.find("code=") + 5) + "\n");
        }
        EXPECT_TRUE(login->shows(c.done)) << login->screen();
        EXPECT_EQ(login->wait_for_end(), 0);
        EXPECT_TRUE(is_saved(c.file));
        // Signing out also prepares the next round: grok and google come twice, and a file left
        // from the first time would hide that the second login saved nothing.
        EXPECT_EQ(zelk.run({"logout", c.account}, environment).end.value, 0);
        EXPECT_FALSE(is_saved(c.file));
    }
}

TEST_F(AccountCommands, OpenRouterIsSignedInToWithoutABrowserOfOurs) {
    auto login = start({"login", "openrouter"});
    browse(address(*login));
    EXPECT_TRUE(login->shows("Signed in to OpenRouter.")) << login->screen();
    EXPECT_EQ(login->wait_for_end(), 0);
    // The login itself has made OpenRouter the provider; no other command has touched the
    // settings.
    EXPECT_EQ(saved("settings.json")["provider"].text(), "openrouter");
}

TEST_F(AccountCommands, WhoLeavesAtAnyMomentLeavesNothingBehind) {
    enum class At { preparing, waiting, team };
    // Three moments with two signals each make six logins in one home. None of them may save a
    // login, or the check for auth.json would fail in the rounds after it, too.
    for (At at : {At::preparing, At::waiting, At::team})
        for (int signal : {SIGINT, SIGHUP}) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(at) << " signal " << signal);
            if (at == At::preparing) people.misbehave("discovery", "silent");
            // The count goes on growing from round to round, so it is taken before the start. Only
            // a higher one shows that this login has asked.
            const int discovered = people.count("zelk", Endpoint::discovery);
            auto login = start({"login", "brantel"});
            if (at == At::preparing) {
                // There is no address to wait for as long as discovery is silent. That the request
                // has reached the server is the sign that the command is in the middle of it.
                EXPECT_TRUE(
                    login->wait_for([&] { return people.count("zelk", Endpoint::discovery) > discovered; }));
            } else {
                const std::string where = address(*login);
                if (at == At::team) {
                    browse(where);
                    ASSERT_TRUE(login->shows("› 1. Research")) << login->screen();
                }
            }
            if (signal == SIGHUP)
                login->hang_up();
            else
                login->type("\x03");
            const int status = login->wait_for_end();
            // A shell's way to tell of a signal is 128 and its number: 130 for SIGINT, which is 2,
            // and 129 for SIGHUP, which is 1. Ctrl+C in the list of teams may also end with a
            // plain 1.
            EXPECT_TRUE(signal == SIGINT ? status == 130 || (at == At::team && status == 1) : status == 129)
                << status;
            EXPECT_TRUE(signal != SIGINT || login->as_before());
            EXPECT_FALSE(is_saved("auth.json"));
        }
    // What had been granted by then is revoked, or kept for that.
    EXPECT_TRUE(people.count("zelk", Endpoint::revocation) >= 2 || is_saved("auth-revocations.json"));
}

TEST_F(AccountCommands, ALoginThatTheDiskDoesntTakeIsRevoked) {
    Command command = zelk.command({"login", "grok"}, environment);
    // The shell allows files of no size at all and then becomes the program, so the limit holds
    // for it while the terminal still waits for the right process. The word after the script is
    // its $0. The list is built before it is assigned, so argv[0] in it is still the program's
    // path.
    command.argv = {"/bin/sh", "-c", "ulimit -f 0; exec \"$0\" login grok", command.argv[0]};
    Terminal login(command, {.columns = 500});
    // The browser hears of the failure, too, so its page can't have been answered with success
    // before the login was saved.
    EXPECT_TRUE(browse(address(login)).page.contains("Authorization failed"));
    EXPECT_TRUE(login.shows("Credential could not be saved.")) << login.screen();
    // Writing beyond the limit raises SIGXFSZ, which ends a process by default. Status 1 shows
    // that the program has dealt with the error itself.
    EXPECT_EQ(login.wait_for_end(), 1);
    EXPECT_FALSE(is_saved("grok-auth.json"));
    EXPECT_EQ(people.count("grok", Endpoint::revocation), 1);
}

TEST_F(AccountCommands, SayWhatToDoWhereNobodyIsSignedIn) {
    struct Case {
        std::vector<std::string> words;
        int status;
        // out has to be the whole output, err only the beginning of the errors: the hint for
        // google may go on after "run zelk login".
        std::string_view out, err;
    };
    for (const Case& c : {
             Case{{"provider", "gateway"}, 1, "", "zelk provider: configure a Gateway credential first\n"},
             Case{{"provider", "google"},
                  1,
                  "",
                  "zelk provider: configure a Google credential first: run zelk login"},
             Case{{"teams"}, 1, "", "zelk teams: run zelk login first\n"},
             Case{{"logout", "codex"}, 0, "No Codex login session found.\n", ""},
             Case{{"logout", "codex", "--disconnect"},
                  2,
                  "",
                  "zelk logout: --disconnect works only with google\n"},
             Case{{"login", "grok", "--api-key"},
                  2,
                  "",
                  "zelk login: --api-key works only with brantel or google\n"},
         }) {
        // The first and the last word are enough to tell the cases apart, such as "logout
        // --disconnect"; a single word comes twice, as "teams teams".
        SCOPED_TRACE(c.words[0] + " " + c.words.back());
        const RunResult result = zelk.run(c.words, environment);
        EXPECT_EQ(result.end.value, c.status);
        EXPECT_EQ(result.out, c.out);
        EXPECT_TRUE(result.err.starts_with(c.err)) << result.err;
        EXPECT_FALSE(is_saved("settings.json")) << "nothing changes";
    }
    // A build without the issuers' addresses says so.
    auto login = std::make_unique<Terminal>(zelk.command({"login", "brantel"}), Terminal::Options{});
    // This command was made without the fixture's environment, so it knows nothing of the test's
    // sign-in server.
    EXPECT_TRUE(login->shows("missing ZELK_OAUTH_CLIENT_ID")) << login->screen();
}

}  // namespace
}  // namespace zelk::test

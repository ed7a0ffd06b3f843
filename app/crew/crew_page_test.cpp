/*
 * Drives the crew's page through a real window against a scripted model server, and checks what
 * the page shows and what ends up in the files under the test's home. The fixture's answer() picks
 * a reply from phrases in the prompt, so a test steers the conversation by the words it types or
 * writes. open_crew() writes the settings and a project, opens the app and waits until the page
 * has loaded; whatever must be on disk before the start has to be written before that call. Work
 * goes on in the background, so the tests wait for a state or a text before the next click.
 */
#include "app/crew/crew_page.h"

#include "app/crew/crew_chat.h"
#include "app/crew/crew_words.h"
#include "app/crew/mentions.h"
#include "app/crew/relay_run.h"
#include "app/state/turn.h"
#include "app/window/window_test.h"
#include "base/git/run.h"
#include "base/process/child.h"

namespace zelk::app {
namespace {

// Checks finding the half-typed mention and putting a name in its place over one table. If there
// is no mention at the end of the text, the name is appended after a space.
TEST(CrewMentions, AreFoundWhileTheyAreTyped) {
    const std::vector<background::CrewTeammate> teammates{
        {.id = "1", .name = "Scout"}, {.id = "2", .name = "Scribe"}, {.id = "3", .name = "Ada"}};
    struct Case {
        std::string_view text;
        std::vector<std::string> names;
        std::string_view with_ada;
    };
    // "@sc" matches without regard to case and is replaced as a whole. "@Scout" is complete, so it
    // offers nobody, yet it still counts as the mention to replace. A comma ends a mention, an @
    // inside a word starts none, and 24 characters are too many for one.
    for (const Case& c : {Case{"ask @sc", {"Scout", "Scribe"}, "ask @Ada "}, Case{"@Scout", {}, "@Ada "},
                          Case{"@ada, hi", {}, "@ada, hi @Ada "}, Case{"me@sc", {}, "me@sc @Ada "},
                          Case{"@", {"Scout", "Scribe", "Ada", "everyone"}, "@Ada "},
                          Case{"@123456789012345678901234", {}, "@123456789012345678901234 @Ada "}}) {
        const auto query = mention_query(c.text);
        EXPECT_EQ(query ? mention_candidates(*query, teammates) : std::vector<std::string>(), c.names)
            << c.text;
        EXPECT_EQ(with_mention(c.text, "Ada"), c.with_ada);
    }
}

// A crew whose model answers by the role in the prompt.
class CrewPageTest : public MainWindowTest {
protected:
    // The first match wins, so the order of the checks matters. Request.results tells a leg's
    // first request from the one that follows a tool call: with empty results the reply is a call,
    // afterwards it is text.
    test::ModelAnswer answer(const test::ModelRequest& request) {
        const std::string& prompt = request.prompt;
        // Comes before the checks for "Tidy up", because a chat message may hold these words too
        // and must get the chat's reply.
        if (prompt.contains("New message from the user"))
            return {.text =
                        "[[react:like]]\nOnly *notes.txt* is here.\n\nI can tidy it up.\n[[task:Tidy up "
                        "notes.txt]]"};
        if (prompt.contains("Tidy up") && request.results.empty())
            return {.calls = {{"read_file", R"({"path":"notes.txt"})"}}};
        // Reached once the file has been read. The reply never comes to a proper end, which leaves
        // the leg running until the test stops it.
        if (prompt.contains("Tidy up")) return {.text = "Well", .end = test::ModelAnswer::End::silent};
        if (prompt.contains("You are Maker") && request.results.empty())
            return {.calls = {{"shell", R"({"action":"run","command":"echo bread >> notes.txt"})"}}};
        if (const size_t diff = prompt.find("The diff to review is in ");
            diff != prompt.npos && request.results.empty()) {
            // The path runs from behind the sentence to the end of its line: "The diff to review
            // is in /tmp/d" gives "/tmp/d". On the last line find returns npos, and substr then
            // takes the rest.
            const size_t path = diff + std::string_view("The diff to review is in ").size();
            return {
                .calls = {{"read_file",
                           R"({"path":")" + prompt.substr(path, prompt.find('\n', path) - path) + "\"}"}}};
        }
        // Blocks once per test. The name is checked first, so another teammate's request leaves
        // the flag alone; the exchange sets it, and the next verdict falls through to the pass
        // below.
        if (prompt.contains("You are Critic") && !std::exchange(blocked, true))
            return {.text =
                        "I read it.\n\n```baton\n{\"status\":\"block\",\"problem\":\"The butter is "
                        "missing\"}\n```"};
        return {.text =
                    "All is well.\n\n```baton\n{\"status\":\"pass\",\"note\":\"Bread is on the list\"}\n```"};
    }
    CrewMemory& crew() { return crew_of(main.cell().value); }
    void open_crew() {
        // The provider is the fixture's own server. Full access lets Maker's shell command run, as
        // no test answers a request for permission.
        home.write(
            ".zelk/settings.json",
            R"({"session_titles":false,"permission_mode":"full-access","provider":"local","models":{)"
            R"("local":"tiny"},"providers":{"local":{"protocol":"openai-chat-completions","auth":{"type":)"
            R"("none"},"base_url":")" +
                mates.url("/v1") + R"("}}})");
        home.write("work/notes.txt", "milk\n");
        open();
        ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
        ASSERT_TRUE(window->click("nav-crew"));
        // Loading goes on after the click. Without this wait a test could type before the page has
        // its teammates or its project.
        ASSERT_TRUE(window->wait_for([&] { return crew().loaded && crew().knows_project; }));
    }
    // Stands before the server, whose handler uses it: members are set up in the order of
    // declaration.
    bool blocked = false;
    test::ModelServer mates{[this](const test::ModelRequest& request) { return answer(request); }};
};

// Follows one goal through a block and a second round: the Critic's problem sends the baton back
// to the Maker, whose new change is reviewed again before the Tester gets it.
TEST_F(CrewPageTest, AGoalGoesFromHandToHandUntilItIsDone) {
    // Written before the commit, so that the diff holds just the Maker's change. open_crew()
    // writes the same text again, which changes nothing for git.
    home.write("work/notes.txt", "milk\n");
    // The name and address are given on the command line, so the commit doesn't depend on how git
    // is set up on the machine.
    for (std::vector<std::string> words :
         {std::vector<std::string>{"init", "-q"},
          {"add", "-A"},
          {"-c", "user.name=a", "-c", "user.email=a@b", "commit", "-qm", "first"}}) {
        const auto result = run(git::persons_git(home / "work", std::move(words)), {});
        ASSERT_TRUE(result && result->end.ok());
    }
    open_crew();
    ASSERT_TRUE(window->click("nav-crew-new"));
    window->type("Put bread on the list");
    window->key("enter");
    ASSERT_TRUE(window->wait_for([&] { return crew().running && crew().running->legs.size() == 1; }));
    ASSERT_TRUE(sees("crew-head", "Finished in"));
    const auto& legs = crew().open->legs;
    std::string hands;
    for (const auto& leg : legs) hands += crew().open->mates[leg.mate].name + " ";
    EXPECT_EQ(hands, "Scout Maker Critic Maker Critic Tester ");
    // The Maker had two legs and appended a line in both, hence bread twice.
    EXPECT_EQ(home.read("work/notes.txt"), "milk\nbread\nbread\n");
    // Leg 2 is the Critic's first. Its single call reads the file named in the prompt, and its
    // success shows that the diff was there to be read.
    EXPECT_EQ(legs.at(2).tools.size(), 1u) << "the diff";
    EXPECT_TRUE(legs.at(2).tools.at(0).ok);
    ASSERT_TRUE(window->click("nav-crew-chat"));
    EXPECT_TRUE(sees("crew-feed", "The butter is missing"));
    EXPECT_TRUE(sees("crew-feed", "We finished \"Put bread on the list\"."));
}

TEST_F(CrewPageTest, WhoFitsAnswersAndOffersATask) {
    open_crew();
    window->type("Where are my notes?");
    window->key("enter");
    // The reply has *notes.txt* in asterisks; the feed must show the text without them, and
    // without the bracketed marks.
    ASSERT_TRUE(sees("crew-feed", "Only notes.txt is here."));
    ASSERT_TRUE(sees("crew-feed", "I can tidy it up."));
    mates.be_busy(std::chrono::milliseconds(500));
    ASSERT_TRUE(window->click("crew-offer/2"));
    ASSERT_TRUE(sees("crew-bar", "Scout is finding the code"));
    const auto& steps = crew().leg.steps;
    // The reference stays on the current leg, so it sees the steps change while the window runs.
    ASSERT_TRUE(window->wait_for([&] { return !steps.empty() && steps.back().name == "read_file"; }));
    EXPECT_EQ(steps.size(), 1u) << steps.front().target << ": it doesn't wait for its model any more";
    EXPECT_TRUE(window->wait_for([&] { return is_task_running_in(main->app, home / "work"); }));
    ASSERT_TRUE(window->click("crew-bar-stop"));
    ASSERT_TRUE(window->wait_for([&] { return !crew().running; }));
    EXPECT_EQ(crew().open->reason, "You stopped it.");
}

// A question on disk that was passed to a teammate and has no answer after it must show as a
// failure that can be asked again.
TEST_F(CrewPageTest, AQuestionWhoseAnswerWasCutOffIsAskedAgain) {
    // No sender means that the person wrote it.
    background::CrewMessage question = background::new_crew_message(std::nullopt, "Where are my notes?");
    question.forwarded_to = "crew:scout";
    ASSERT_TRUE(background::append_crew_message(question));
    open_crew();
    ASSERT_TRUE(sees("crew-failure", "Scout could not answer."));
    ASSERT_TRUE(window->click("crew-ask-again"));
    EXPECT_TRUE(sees("crew-feed", "Only notes.txt is here."));
}

TEST_F(CrewPageTest, AnAnswerThatThePersonStoppedDidntFail) {
    open_crew();
    window->type("Tidy up");
    window->key("enter");
    ASSERT_TRUE(window->wait_for([&] { return crew().answer.has_value(); }));
    // This Enter comes while an answer is under way and no new text was typed, so it stops the
    // answer instead of sending.
    window->key("enter");
    ASSERT_TRUE(window->wait_for([&] { return !crew().answer; }));
    // Leaves the chat and opens it again, then puts a job of its own behind the work this queued.
    // Once its mark "read" shows, the earlier work is done, and the absence of a failure means
    // something.
    main.update([](MainWindow& in, Cx& cx) {
        show_relay_view(in, cx);
        open_crew_chat(in, cx);
        crew_of(in).queue.add(cx, []() -> CrewFileQueue::Then {
            return [](MainWindow& then, Cx&) { crew_of(then).error = "read"; };
        });
    });
    ASSERT_TRUE(window->wait_for([&] { return crew().error == "read"; }));
    EXPECT_FALSE(crew().failure);
}

TEST_F(CrewPageTest, ALegThatWasCutOffRunsAgain) {
    // A relay that was running when the app closed: it has a step but no finished leg. With nobody
    // ahead, one passed leg finishes it.
    home.write(
        ".zelk/crew/relays/relay-5.json",
        R"({"id":"relay-5","goal":"Read","cwd":")" + home / "work" +
            R"(","mates":[{"id":"crew:scout","name":"Scout","kind":"scout"}],"legs":[],"state":"running",)"
            R"("step":{"mate":0,"pass":"forward"},"ahead":[]})");
    open_crew();
    ASSERT_TRUE(sees("sidebar", "Stopped"));
    ASSERT_TRUE(window->click("crew-past/0"));
    ASSERT_TRUE(sees("crew-head", "Zelk closed during this leg."));
    ASSERT_TRUE(window->click("crew-again"));
    EXPECT_TRUE(sees("crew-head", "Finished in"));
}

TEST_F(CrewPageTest, TeammatesAreAddedChangedAndRemoved) {
    open_crew();
    ASSERT_TRUE(window->click("nav-crew-add"));
    ASSERT_TRUE(sees("crew-panel", "New teammate"));
    // Kept now, as the ids of the elements on the stage and the entries in the files are made with
    // it.
    const std::string id = crew().focused;
    window->type("Ada");  // its name has the keyboard
    ASSERT_TRUE(window->click("crew-kind/5"));
    ASSERT_TRUE(sees("crew-panel", "Reads only."));
    ASSERT_TRUE(window->click("crew-panel-done"));
    ASSERT_TRUE(window->wait_for([&] { return home.read(".zelk/crew.json").contains("\"Ada\""); }));
    // With no relay shown, a click on the figure takes the teammate into the line-up or out of it,
    // and that is saved in relay.json.
    ASSERT_TRUE(window->click("run-" + id));
    ASSERT_TRUE(window->wait_for([&] { return home.read(".zelk/crew/relay.json").contains(id); }));
    ASSERT_TRUE(window->click("name-" + id));
    // The first click merely asks; the button then reads "Remove for good?", and the second click
    // removes.
    ASSERT_TRUE(window->click("crew-remove"));
    ASSERT_TRUE(sees("crew-remove", "Remove for good?"));
    ASSERT_TRUE(window->click("crew-remove"));
    EXPECT_TRUE(window->wait_for([&] { return !home.read(".zelk/crew.json").contains(id); }));

    // Whoever goes elsewhere, or leaves, has changed them.
    ASSERT_TRUE(window->click("name-" + crew().files.roster[0].id));
    // Set without pressing Done: leaving the page by the shortcut has to save it.
    crew().extra.cell().value.set_text("Be brief.");
    window->key("ctrl-l");
    ASSERT_TRUE(window->click("nav-crew"));
    EXPECT_TRUE(window->wait_for([&] { return home.read(".zelk/crew/relay.json").contains("brief"); }));
    window->type("half a sen");
    ASSERT_TRUE(window->click("nav-crew-add"));
    ASSERT_TRUE(sees("crew-panel", "New teammate"));
    window->type("Bob");
    application->quit();
    // Read without waiting, so quit() must have saved the open editor before it returns.
    EXPECT_TRUE(home.read(".zelk/crew.json").contains("\"Bob\""));
    // Starts the app anew on the same home, to see that the unsent text was kept. The test
    // framework calls TearDown once more at the end.
    TearDown();
    store.reset();
    open();
    EXPECT_EQ(crew().input->text(), "half a sen");
}

}  // namespace
}  // namespace zelk::app

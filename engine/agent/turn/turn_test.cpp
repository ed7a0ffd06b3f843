/*
 * Drives whole turns through run_prompt with a scripted model, a scripted host and three small
 * tools, and checks what the model read, what the person heard and what was recorded. Turns within
 * a test share the fixture's session, so history, route and settings carry over from one to the
 * next, while run() makes a new provider for each. Tests act in the middle of a turn through
 * callbacks: before on a model step, during_tool in a tool, in_trouble and choose on the host.
 * Those that need a log on disk point ZELK_HOME to a temporary folder and open a store there.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>

#include "engine/agent/failure_words.h"
#include "engine/agent/turn/guards.h"
#include "engine/config/settings.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/session_login.h"
#include "engine/providers/errors.h"
#include "engine/sessions/host_session.h"
#include "engine/sessions/working_folders.h"
#include "engine/tools/answer.h"
#include "engine/tools/ask_user.h"
#include "tests/scripted_turn.h"
#include "tests/temp_folder.h"

namespace zelk::agent {
namespace {

using providers::ModelFailure;
using providers::ModelReply;
using test::call_tool;
using test::ModelStep;
using test::steer;
using test::text_of;

// A session with a scripted model and three tools: "note" and "write_file" work, "shell" fails.
class TurnTest : public testing::Test {
protected:
    TurnTest() {
        test::use_local_model(session);
        // Makes a tool that does no work: fails alone decides about its result. Name and flag are
        // copied into prepare, which is called long after this function has returned.
        auto tool = [&](std::string name, bool fails) {
            tools::Tool made;
            made.definition.name = name;
            made.prepare = [this, name, fails](const ToolCall& call, const tools::ToolContext&) {
                policy::Action action{
                    .call_id = call.id, .tool = name, .arguments_json = call.arguments_json};
                return Result<tools::Prepared>(tools::make_run(action, [this, fails, call](auto& context) {
                    // Set before during_tool is called, so that the callback can look at the
                    // signal of the very call that is running.
                    news = context.steer;
                    if (during_tool) during_tool(call);
                    return fails ? tools::failure("exit 1") : tools::answer("noted " + call.id);
                }));
            };
            return made;
        };
        // The list is shared and const. A test that wants other tools copies the vector, changes
        // the copy and puts a new pointer into the setup.
        session.setup.tools = std::make_shared<const std::vector<tools::Tool>>(
            std::vector{tool("note", false), tool("write_file", false), tool("shell", true)});
    }

    // Gives the new provider the info of the fixture, so a test changes info before it calls this.
    // What the host has heard and shown is not cleared here: a test that compares whole lists
    // after a second run clears them itself.
    TurnEnd run(std::vector<ModelStep> steps, std::string prompt = "do it") {
        model = std::make_shared<test::ScriptedProvider>(std::move(steps));
        model->info = info;
        session.route.provider = model;
        PromptBegun begun;
        begun.prompt.text = std::move(prompt);
        TurnEnd end = run_prompt(session, begun, host, cancel);
        // Each turn reports its end exactly once, however it ends. The counter goes back to zero
        // for the next run.
        EXPECT_EQ(host.ends, 1);
        host.ends = 0;
        return end;
    }
    // The turn "go" resumed in another process, as if the one that wrote this log had ended just then.
    void go_on_after_crash(const test::TempFolder& home, const std::string& log) {
        const std::string id = session.store->id();
        // The store is closed before its log is overwritten, and then opened anew by its id, as
        // another process would do it.
        session.store.reset();
        home.write("state/sessions/v2/" + id + "/log.jsonl", log);
        auto store = sessions::OpenSession::create_or_open(
            {.kind = sessions::SessionSelector::Kind::by_id, .id = id, .workspace = home.path()});
        ASSERT_TRUE(store);
        auto loaded = (*store)->load();
        // The log must hold a turn without an end, or there would be nothing to resume. A failed
        // ASSERT leaves just this helper; the test that called it runs on.
        ASSERT_TRUE(loaded && loaded->broken_off);
        session.store = std::move(*store);
        // History and recovery go in together: the first holds the turns that are over, the second
        // what the broken one had reached.
        session.dialogue.history = loaded->history;
        session.dialogue.recovery = loaded->recovery;
        host.heard.clear();
        model = std::make_shared<test::ScriptedProvider>(std::vector<ModelStep>{{.text = "Back."}});
        session.route.provider = model;
        // Calls run_prompt itself, since run() can't mark a prompt as resumed. The count of ends
        // is not checked on this way.
        run_prompt(session, {.resumes = true, .prompt = {.text = "go"}, .skills = {}}, host, cancel);
    }
    // The last thing that the model read in its n-th request.
    std::string last_read(size_t request) const { return text_of(model->requests.at(request).back()); }
    // The reference points into end, which has to live as long as it is used. std::get throws
    // where the entry is of another kind.
    static const conversation::Turn& turn(const TurnEnd& end) {
        return std::get<conversation::Turn>(*end.turn);
    }

    AgentSession session;
    test::ScriptedHost host;
    // Shared by all runs of a test. Once requested it stays so, and a test that goes on after a
    // cancel puts a new one here.
    Cancel cancel;
    providers::ModelInfo info{.id = "tiny", .fast = true};
    // The route holds the same provider. A new run replaces it here, and the requests of the run
    // before can't be read any more.
    std::shared_ptr<test::ScriptedProvider> model;
    std::function<void(const ToolCall&)> during_tool;
    const Cancel* news{};  // what the running tool was given
};

// A failure that came as an HTTP answer. details is the body as the provider sent it, from which
// some tests expect a sentence to be taken.
ModelFailure refusal(uint32_t status, std::string details,
                     std::optional<providers::ProviderErrorClass> kind) {
    return {.error = {"ProviderError", {}}, .error_class = kind, .http_status = status, .details = details};
}
// With a text, the model had already said something when the request failed.
ModelStep fail_with(ModelFailure failure, std::string text = {}) {
    ModelStep step;
    step.text = std::move(text);
    step.failure = std::move(failure);
    return step;
}

TEST_F(TurnTest, AsksRunsAndAnswers) {
    ModelStep first = call_tool("note", "a");
    first.text = "Looking.\n";
    TurnEnd end = run({first, {.text = "\nAll done."}});
    EXPECT_EQ(end.outcome, TurnEnd::Outcome::completed);
    EXPECT_EQ(end.finish_reason, "assistant");
    EXPECT_EQ(end.steps, 2u);
    EXPECT_EQ(end.usage.input, 200u);
    // The first text ends with a line break and the second begins with one, so the host must add
    // none. The record below keeps the second text as it came, with its leading break.
    EXPECT_EQ(host.answer, "Looking.\n\nAll done.") << "one blank line between answers";
    EXPECT_EQ(last_read(1), "noted a");
    EXPECT_EQ(turn(end).assistant.text, "\nAll done.");
    ASSERT_EQ(turn(end).execution.tool_steps.size(), 1u);
    EXPECT_EQ(turn(end).execution.model_calls.size(), 2u);

    run({{.text = "Yes."}}, "really?");
    // The five are the first prompt, the answer with its call, the result of the call, the final
    // answer and the new prompt.
    EXPECT_EQ(model->requests[0].size(), 5u) << "the earlier turn is part of the conversation";
}

TEST_F(TurnTest, TellsEachMoment) {
    using enum Moment::Kind;
    run({call_tool("note", "a"), {.text = "Done."}});
    // The first step has a call and passes from call_read to calls_ended; the second has none and
    // offers an answer. answer_offered comes while the step still runs, which is where stop hooks
    // may send the model on; answer_stands follows when the step has ended.
    EXPECT_EQ(host.moments,
              (std::vector{turn_begins,   step_begins,   request_sent,   request_admitted, answer_begins,
                           request_ended, call_read,     call_started,   call_ended,       call_recorded,
                           calls_ended,   step_ends,     step_begins,    request_sent,     request_admitted,
                           answer_begins, request_ended, answer_offered, step_ends,        answer_stands,
                           turn_ends}));
}

TEST_F(TurnTest, StopsWhereItIsCancelled) {
    during_tool = [&](const ToolCall& call) {
        if (call.id == "b") cancel.request();
    };
    ModelStep batch = call_tool("note", "a");
    batch.calls.push_back({.id = "b", .name = "note"});
    batch.calls.push_back({.id = "c", .name = "note"});
    // b requests the cancel from within its own run. No second request goes out, yet three results
    // are recorded for the three calls.
    TurnEnd end = run({batch});
    EXPECT_EQ(end.outcome, TurnEnd::Outcome::interrupted);
    EXPECT_EQ(end.finish_reason, "interrupted");
    EXPECT_EQ(model->requests.size(), 1u);
    ASSERT_EQ(turn(end).execution.tool_steps.size(), 1u);
    EXPECT_EQ(turn(end).execution.tool_steps[0].tool_results.size(), 3u) << "each call has its result";
    // failed tells the two kinds of broken turns apart: it is false where somebody stopped the
    // turn, and true where a provider gave out.
    EXPECT_TRUE(turn(end).interruption && !turn(end).interruption->failed);

    // The old one is still requested and would stop the next turn too.
    cancel = Cancel();
    ModelStep half{.text = "Half an ans"};
    half.before = [&](auto&) { cancel.request(); };
    end = run({half});
    // What had arrived by the time of the cancel is kept as the answer of the turn.
    EXPECT_EQ(turn(end).assistant.text, "Half an ans");
}

TEST_F(TurnTest, GivesAPromptBackThatNeverBegan) {
    PromptBegun begun;
    // Both images have the id 1, which is refused before the turn begins.
    begun.prompt = {.text = "what is this?", .work_id = {}, .images = {{.id = 1}, {.id = 1}}};
    const TurnEnd end = run_prompt(session, begun, host, cancel);
    EXPECT_EQ(end.error->name, "DuplicateImageId");
    // The host gets the words back, and the history stays empty: the model won't read of a prompt
    // that was never put to it.
    EXPECT_EQ(host.heard, (Texts{"what is this?"}));
    EXPECT_TRUE(session.dialogue.history.empty());
}

TEST_F(TurnTest, TakesSteeringBetweenStepsAndAtTheEnd) {
    during_tool = [&](auto&) {
        // The signal has to be quiet before the steering and set right after it; otherwise a tool
        // could not tell that news came while it was running.
        ASSERT_TRUE(news && !news->requested());
        steer(session, "use tabs");
        EXPECT_TRUE(news->requested()) << "a long command would answer now";
    };
    ModelStep answer{.text = "With tabs."};
    // These words come while the model gives what would be its last answer. The turn may not end
    // on it, and a third request goes out.
    answer.before = [&](auto&) { steer(session, "and test it"); };
    TurnEnd end = run({call_tool("note", "a"), answer, {.text = "Tested."}});
    EXPECT_TRUE(last_read(1).ends_with("\n\nuse tabs\n</user_steering>"));
    EXPECT_TRUE(last_read(2).ends_with("\n\nand test it\n</user_steering>"));
    // The answer that seemed final stays in the conversation, ahead of the steering. Just the one
    // after it becomes the answer of the turn.
    EXPECT_EQ(text_of(model->requests[2].end()[-2]), "With tabs.");
    EXPECT_EQ(turn(end).assistant.text, "Tested.");
}

TEST_F(TurnTest, RetriesAndASteeringMessageEndsTheWait) {
    host.in_trouble = [&] {
        // Steers at the first message alone; the host calls in_trouble for later ones as well, and
        // each would add another steering.
        if (host.heard.size() == 1) steer(session, "now");
    };
    TurnEnd end = run(
        {fail_with({.error = {"ReadFailed", {}}, .transport = ModelFailure::Transport::interrupted}, "Half"),
         {.text = "Whole."}});
    EXPECT_EQ(end.outcome, TurnEnd::Outcome::completed);
    // Half of the answer had been shown, so the host is told to take it back before the second try
    // brings the whole one.
    EXPECT_EQ(host.answer, "Half<withdrawn>Whole.");
    EXPECT_TRUE(last_read(1).ends_with("\n\nnow\n</user_steering>"));
    ASSERT_EQ(host.heard.size(), 2u);
    EXPECT_EQ(host.heard[0], "Connection lost · retrying in 1s (try 2)");
    EXPECT_EQ(turn(end).execution.model_calls[0].outcome, ModelCallRecord::Outcome::failed);
    // Both requests have their own record. The first says that it failed, the second which try it
    // was and why it was sent again.
    const ModelCallRecord& again = turn(end).execution.model_calls[1];
    EXPECT_EQ(again.recovered_on_try, 2u);
    EXPECT_EQ(again.resent_as_try, 2u);
    EXPECT_EQ(again.resent_cause, "Connection lost");
}

TEST_F(TurnTest, SaysOfCallsThatNeverCameWhatBecameOfThem) {
    ModelStep broken =
        fail_with({.error = {"ReadFailed", {}}, .transport = ModelFailure::Transport::interrupted}, "Half");
    // edit_file is none of the fixture's tools: the text takes the name from the call itself. Its
    // card was opened while the call was being written, so it needs an ending though nothing ran.
    broken.calls = {{.id = "a", .name = "edit_file", .arguments_json = R"({"path":"x"})"}};
    run({broken, {.text = "Whole."}});
    const ToolActivity& last = host.activities.back();
    EXPECT_EQ(last.stage, ToolActivity::Stage::failed);
    EXPECT_EQ(last.text, "Connection interrupted before edit_file ran");
}

TEST_F(TurnTest, WaitsForAPersonWhoCanHelp) {
    using Kind = sessions::SteeringDecision::Kind;
    const ModelStep no_credits =
        fail_with(refusal(429, "no more", providers::ProviderErrorClass::quota_exhausted));
    // With a person there, a lack of credits makes the turn wait for a decision. Without one the
    // same failure ends it at once, as FailsWhereAskingAgainIsPointless shows.
    host.person = true;
    host.in_trouble = [&] { session.inbox->help({.kind = Kind::retry}); };
    EXPECT_EQ(run({no_credits, {.text = "Back."}}).outcome, TurnEnd::Outcome::completed);
    EXPECT_EQ(host.heard, (Texts{"Out of credits", "Retrying (try 2)"}));

    host.heard.clear();
    host.in_trouble = [&] { session.inbox->help({.kind = Kind::interrupt}); };
    // The person's decision gives the same outcome as a cancel, though cancel was never requested
    // here.
    EXPECT_EQ(run({no_credits}).outcome, TurnEnd::Outcome::interrupted);
}

TEST_F(TurnTest, AUsedUpPlanIsAskedAgainOnlyWhereAPersonSaysSo) {
    // retry_after_s is 3660, that is 3600 + 60 seconds, which the person reads as 1 h 1 min.
    // message and slash_message differ so that the test can see which of them was used.
    ModelFailure used_up{.error = {"ProviderError", {}},
                         .error_class = providers::ProviderErrorClass::quota_exhausted,
                         .retry_after_s = 3660,
                         .message = "Used up.",
                         .slash_message = "Used up: /provider",
                         .plan_paused = true};
    std::vector<bool> ordered;
    // Notes for each request whether it went out on a person's word. The first must not claim
    // that; the one after the decision must.
    auto note = [&](const providers::ModelRequest& request) { ordered.push_back(request.person_retry); };
    ModelStep refused = fail_with(used_up), answered{.text = "Back."};
    refused.before = answered.before = note;

    host.person = true;
    host.in_trouble = [&] { session.inbox->help({.kind = sessions::SteeringDecision::Kind::retry}); };
    EXPECT_EQ(run({refused, answered}).outcome, TurnEnd::Outcome::completed);
    EXPECT_EQ(ordered, (std::vector{false, true}));
    // Where a person is there, the slash_message is used, which names a command.
    EXPECT_EQ(host.heard, (Texts{"Used up: /provider", "Usage limit reached · resets in 1 h 1 min"}));

    host.person = false;  // and nobody to ask: it is told once
    host.heard.clear();
    const TurnEnd end = run({refused});
    EXPECT_EQ(end.outcome, TurnEnd::Outcome::failed);
    // Without a person the plain message is used, and the single request shows that nothing was
    // tried again.
    EXPECT_EQ(failure_notice(end), "Used up.");
    EXPECT_EQ(model->requests.size(), 1u);
}

TEST_F(TurnTest, AFrontEndWithoutACardIsAskedWhatToDoAboutCredits) {
    const ModelStep no_credits =
        fail_with(refusal(429, "no more", providers::ProviderErrorClass::quota_exhausted));
    std::string answer = "I added credits, retry";
    // answer is captured by reference: assigning to it below changes what the same host chooses in
    // the next run.
    host.choose = [&](const tools::UserQuestion& question) {
        EXPECT_EQ(question.question, "Out of credits. What should zelk do?");
        EXPECT_EQ(question.options.size(), 3u);
        return answer;
    };
    EXPECT_EQ(run({no_credits, {.text = "Back."}}).outcome, TurnEnd::Outcome::completed);
    // Choosing another model in the question doesn't switch to one: the turn ends as failed after
    // its single request.
    answer = "Switch to another model";
    EXPECT_EQ(run({no_credits}).outcome, TurnEnd::Outcome::failed);
    answer = "";
    EXPECT_EQ(run({no_credits}).outcome, TurnEnd::Outcome::interrupted);
}

TEST_F(TurnTest, ACardSaysWhatACallIsAboutWhileItIsWritten) {
    auto tools = *session.setup.tools;
    // verb_now begins the title, and subject names the argument whose value completes it.
    tools[0].verb_now = "Writing";
    tools[0].subject = "path";
    session.setup.tools = std::make_shared<const std::vector<tools::Tool>>(std::move(tools));
    run({call_tool("note", "a", R"({"path":"src/main.cpp","content":"long"})"), {.text = "Done."}});
    Texts titles;
    for (const ToolActivity& activity : host.activities)
        if (activity.stage == ToolActivity::Stage::announced) titles.push_back(activity.title);
    // The card is announced twice: with the verb alone while the path is still unknown, and again
    // once it has been read. The long content that follows brings no third title.
    EXPECT_EQ(titles, (Texts{"Writing", "Writing src/main.cpp"}));
}

TEST_F(TurnTest, GoesOnWithANewTokenOfTheSameLoginOnly) {
    test::TempFolder state;
    // ZELK_HOME makes the turns read the auth.json written below, and credentials from the
    // surroundings of the test are kept out, so that this login is the one that counts.
    test::TempEnvironment home("ZELK_HOME", state.path().c_str()), mode("ZELK_AUTH_MODE", nullptr),
        oidc("BRANTEL_OIDC_TOKEN", nullptr), key("SORVANE_API_KEY", nullptr),
        url("ZELK_GATEWAY_BASE_URL", "http://127.0.0.1:1");
    // An empty choice takes the place of the fixture's local provider, so that the turns use the
    // login in auth.json.
    session.route.model.provider = {};
    // Writes the whole file, as another process would that signs in. This process is not told that
    // anybody chose the login; that takes note_login_choice.
    auto sign_in = [&](const std::string& token, const std::string& team = "t1",
                       const std::string& expires = "99999999999999") {
        state.write("auth.json",
                    R"({"version":1,"issuer":"http://127.0.0.1:9","client_id":"c","access_token":")" + token +
                        R"(","refresh_token":"r","expires_at_ms":)" + expires +
                        R"(,"scope":"s",)"
                        R"("token_type":"Bearer","team_id":")" +
                        team + "\"}\n");
    };
    auto refused = [&](std::function<void()> meanwhile = {}) {
        ModelStep step = fail_with(refusal(401, "", providers::ProviderErrorClass::unauthorized));
        // meanwhile runs before the refusal reaches the turn, so a login written there is already
        // in the file when the turn looks for another token.
        step.before = [=](auto&) {
            if (meanwhile) meanwhile();
        };
        return step;
    };
    // The refused token is old, and the file holds new for the same team by then. The turn goes on
    // with it, and no person is needed.
    sign_in("old");
    EXPECT_EQ(run({refused([&] { sign_in("new"); }), {.text = "Here."}}).outcome,
              TurnEnd::Outcome::completed);
    EXPECT_EQ(model->tokens, (Texts{"old", "new"}));

    // It waits for the person, who signs in elsewhere.
    host.person = true;
    host.heard.clear();
    // This time the file still holds the refused token. The other login appears when the host
    // hears of the trouble, and the waiting turn has to find it.
    host.in_trouble = [&] { sign_in("newer"); };
    EXPECT_EQ(run({refused(), {.text = "Here."}}).outcome, TurnEnd::Outcome::completed);
    EXPECT_EQ(model->tokens, (Texts{"new", "newer"}));

    // So does a turn that begins when nobody is signed in.
    test::TempEnvironment issuer("ZELK_TEST_OAUTH_ISSUER_URL", "http://127.0.0.1:9");
    ASSERT_EQ(::unlink((state / "auth.json").c_str()), 0);
    host.heard.clear();
    // in_trouble is still the one from above: it signs in with newer as soon as the host hears
    // that nobody is signed in.
    EXPECT_EQ(run({{.text = "Here."}}).outcome, TurnEnd::Outcome::completed);
    EXPECT_EQ(model->tokens, (Texts{"newer"}));
    EXPECT_TRUE(host.heard.front().starts_with("Not signed in")) << host.heard.front();

    // Nor does another team pay for it that is merely found.
    ASSERT_EQ(::unlink((state / "auth.json").c_str()), 0);
    host.heard.clear();
    host.in_trouble = [&] { sign_in("strange", "t9"); };
    // No step is scripted, since no request may go out on the account of a team that nobody chose.
    TurnEnd end = run({});
    ASSERT_TRUE(end.error);
    EXPECT_EQ(end.error->name, "CredentialAuthorityChanged");
    host.in_trouble = {};
    // The same login is taken now. The change is told once, and a turn begun after that accepts
    // it.
    EXPECT_EQ(run({{.text = "Here."}}).outcome, TurnEnd::Outcome::completed) << "told already";
    sign_in("newer");
    // A change back is a change as well: t9 was the team of the last turn, and t1 is merely found
    // in the file.
    EXPECT_EQ(run({}).error->name, "CredentialAuthorityChanged") << "between two turns";
    sign_in("strange", "t9");
    // Says that the login was chosen here. Without this call the same change of teams would end
    // the turn, as it did above.
    providers::note_login_choice();
    EXPECT_EQ(run({{.text = "Here."}}).outcome, TurnEnd::Outcome::completed) << "the person chose it here";
    sign_in("newer");
    providers::note_login_choice();

    ModelStep work = call_tool("note", "a");
    // The team changes in the middle of a turn, between its first request and its second. The
    // second still goes out with the token that the turn began with, and its refusal must not lead
    // to the other team's token.
    work.before = [&](auto&) { sign_in("other", "t2"); };
    end = run({work, refused()});
    ASSERT_TRUE(end.error);
    EXPECT_EQ(end.error->name, "CredentialAuthorityChanged");
    EXPECT_EQ(model->tokens, (Texts{"newer", "newer"})) << "the other team doesn't pay";

    // An issuer that is away is waited for like a provider: it's no reason to sign in anew.
    host.person = false;
    session.setup.retry_budget_ms = 10;
    // The login expired one second after the epoch, so it has to be renewed before a request, and
    // the issuer can't be reached. The budget of 10 ms keeps the test from waiting for it.
    sign_in("expired", "t1", "1000");
    end = run({});
    // Recorded as a failure of the model's side, like that of a provider, and the person hears the
    // text for this error.
    ASSERT_TRUE(end.model_failure);
    EXPECT_EQ(end.model_failure->error.name, "CredentialTemporarilyUnavailable");
    EXPECT_EQ(host.heard.back(), providers::credential_error_text("CredentialTemporarilyUnavailable"));
}

TEST_F(TurnTest, GoesOnWithAnotherModel) {
    const ModelStep no_credits =
        fail_with(refusal(429, "no more", providers::ProviderErrorClass::quota_exhausted));
    ModelStep back{.text = "Here I am."};
    std::string asked;
    back.before = [&](const providers::ModelRequest& request) { asked = request.model; };
    host.person = true;
    host.in_trouble = [&] {
        // The host hears more than this one message. Answering just the lack of credits keeps the
        // new route from being given a second time.
        if (host.heard.back() != "Out of credits") return;
        ModelChoice other = session.route.model;
        // A copy of the present choice with another model name, so the provider and the rest of it
        // stay the same.
        other.model = "other";
        session.inbox->help(
            {.kind = sessions::SteeringDecision::Kind::retry, .route = ModelRoute{other, {}}});
    };
    TurnEnd end = run({call_tool("note", "a"), no_credits, back}, "note it");
    EXPECT_EQ(end.outcome, TurnEnd::Outcome::completed);
    EXPECT_EQ(asked, "other");
    // Request 1 is the refused one and request 2 its repetition. No message is added: the news
    // about the model is appended to the result of the last call.
    EXPECT_EQ(model->requests[2].size(), model->requests[1].size()) << "with the same conversation";
    EXPECT_TRUE(last_read(2).starts_with("noted a\n\n<zelk-context-update>")) << last_read(2);
    EXPECT_EQ(session.route.model.model, "other") << "from now on";
}

TEST_F(TurnTest, SmallTalkTakesNoTools) {
    providers::ModelRequest asked;
    ModelStep answer{.text = "Hello!"};
    answer.before = [&](const providers::ModelRequest& request) { asked = request; };
    struct Case {
        std::string_view prompt;
        bool small_talk;
    };
    // Case, spaces and marks around a known greeting don't matter. Whatever has more in it, or
    // isn't known as a greeting, is treated as work and gets the tools: a wrong guess in that
    // direction costs tokens, not abilities.
    for (const Case& c : {Case{" Hey, Zelk! ", true}, Case{"hey, rename foo to bar in a.cpp", false},
                          Case{"ok 修复它", false}, Case{"thanks :)", false}, Case{"howdy", false}}) {
        // Each prompt has to be the first of its conversation, because an earlier turn can change
        // what the words mean.
        session.dialogue.history.clear();
        run({answer}, std::string(c.prompt));
        EXPECT_EQ(asked.tools.empty(), c.small_talk) << c.prompt;
        // Small talk also gets a single part of system text, and a prompt that may mean work gets
        // another number of parts.
        EXPECT_EQ(asked.system.size() == 1, c.small_talk) << c.prompt;
    }
    // The history is kept this time, so there is a turn before it to which ok may be the reply.
    run({answer}, "ok");
    EXPECT_FALSE(asked.tools.empty()) << "it may be a yes to what the agent proposed";

    session.dialogue.history.clear();
    ModelStep greeting{.text = "Hello!"};
    // The steering comes during the reply to a greeting. The next request of the same turn must
    // have the tools again, so the choice can't be made once for the whole turn.
    greeting.before = [&](auto&) { steer(session, "rename foo to bar"); };
    run({greeting, answer}, "hi");
    EXPECT_FALSE(asked.tools.empty()) << "more than a greeting by now";
}

TEST_F(TurnTest, LearnsHowMuchAProviderTakes) {
    info.vision = true;
    // The length is given because the literal has zero bytes in it, and a string made from the
    // pointer alone would end at the first of them.
    std::string picture("\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\x01\0\0\0\x01", 24);
    // 30,000 bytes become 40,000 characters in base64, which is what the body below counts for
    // each image.
    picture.resize(30'000);
    PromptBegun begun;
    begun.prompt.text = "compare them";
    for (uint64_t id = 1; id <= 3; ++id)
        begun.prompt.images.push_back(
            {.id = id, .media_type = "image/png", .bytes = std::make_shared<const std::string>(picture)});
    auto images = [](const std::vector<ModelMessage>& messages) {
        return std::get<UserMessage>(messages.back()).content.images.size();
    };
    // Set up without run(), which takes a prompt of text alone and has no place for images or a
    // body.
    model = std::make_shared<test::ScriptedProvider>(std::vector<ModelStep>{
        fail_with(refusal(413, "too big", providers::ProviderErrorClass::request_too_large)),
        {.text = "Alike."}});
    model->info = info;
    // Makes the size of a request follow from its images: 121,000 characters with three, 81,000
    // with two.
    model->body = [&](const providers::ModelRequest& request) {
        return std::string(1000 + 40'000 * images(request.messages), ' ');
    };
    session.route.provider = model;
    EXPECT_EQ(run_prompt(session, begun, host, cancel).outcome, TurnEnd::Outcome::completed);
    EXPECT_EQ(images(model->requests[0]), 3u);
    // Three quarters of the refused 121,000 are 90,750. Two images fit into that and three don't,
    // so one is left out.
    EXPECT_EQ(images(model->requests[1]), 2u) << "three quarters of what was refused";
    // It is the first image that goes, and a line in its place tells the model so.
    EXPECT_TRUE(last_read(1).starts_with("[Image #1 not sent to keep the request under")) << last_read(1);
}

TEST_F(TurnTest, FailsWhereAskingAgainIsPointless) {
    using enum providers::ProviderErrorClass;
    struct Case {
        ModelFailure failure;
        std::string_view error, heard;
    };
    const std::string refused = providers::refused_credential_text(
        CredentialSource::configured, session.route.model.provider, session.settings->now()->settings);
    // The three differ in where the sentence comes from. The 401 gets the text about refused
    // credentials; the body of the 429 has a type but no message, so general words are used; the
    // 400 is classed as an invalid request, but its details speak of the context length, and that
    // decides the error.
    for (const Case& c :
         {Case{refusal(401, R"({"error":{"message":"Bad key","code":"no_key"}})", unauthorized),
               "ProviderError", refused},
          Case{refusal(429, R"({"error":{"type":"insufficient_quota"}})", quota_exhausted), "ProviderError",
               "API request failed"},
          Case{refusal(400, "This model's maximum context length is 10", invalid_request),
               "ContextCapacityExceeded", "This model's maximum context length is 10"}}) {
        host.heard.clear();
        session.dialogue.history.clear();  // nothing could be compacted
        TurnEnd end = run({fail_with(c.failure)});
        EXPECT_EQ(end.outcome, TurnEnd::Outcome::failed) << c.error;
        ASSERT_TRUE(end.error && end.model_failure);
        EXPECT_EQ(end.error->name, c.error);
        // Told exactly once: neither left out nor repeated at the end of the turn.
        EXPECT_EQ(std::ranges::count(host.heard, c.heard), 1) << c.heard;
        EXPECT_EQ(model->requests.size(), 1u);
        // What the record keeps for later differs from what the person heard: it has the
        // provider's own message, Bad key, taken out of the JSON.
        if (c.heard == refused) {
            const std::string later = turn(end).interruption->why;
            EXPECT_TRUE(later.contains("authentication failed") && later.ends_with(" says: Bad key"))
                << later;
        }
    }
    // A 503 is worth another try, but 10 ms leave no room for one, so the turn stops after a
    // single attempt.
    session.setup.retry_budget_ms = 10;
    TurnEnd end = run({fail_with(refusal(503, "", unavailable))});
    EXPECT_EQ(host.heard[host.heard.size() - 2], "⚠ Provider unavailable · stopped after 1 attempt");
    EXPECT_TRUE(turn(end).interruption && turn(end).interruption->failed);
}

TEST_F(TurnTest, SaysWhyItWaitsWhereWaitingDoesNotHelp) {
    host.person = true;
    host.in_trouble = [&] {
        // Asks again at once wherever a wait is announced, so the test doesn't sit through the
        // pauses.
        if (host.heard.back().contains("retrying in"))
            session.inbox->help({.kind = sessions::SteeringDecision::Kind::retry, .route = {}});
    };
    const ModelStep down = fail_with(refusal(500, R"({"error":{"message":"out of memory"}})",
                                             providers::ProviderErrorClass::server_error));
    EXPECT_EQ(run({down, down, {.text = "Here."}}).outcome, TurnEnd::Outcome::completed);
    EXPECT_EQ(std::ranges::count(host.heard, "out of memory"), 0) << "it was soon over";
    // heard is not cleared between the runs. It had none of these sentences after two failures, so
    // the one counted here belongs to this run, where four failures in a row brought it once and
    // not at each try.
    run({down, down, down, down, {.text = "Here."}});
    EXPECT_EQ(std::ranges::count(host.heard, "out of memory"), 1);
}

TEST_F(TurnTest, RefusesAnswersThatMakeNoSense) {
    ModelStep twins = call_tool("note", "a");
    // The same call twice with the same id: a result could not be matched to one of them.
    twins.calls.push_back(twins.calls[0]);
    ModelStep stopped = call_tool("note", "a");
    // The answer holds a call, yet its stop reason is that of an answer without calls.
    stopped.stop = ModelReply::Stop::stop;
    ModelStep nameless = call_tool("", "a");
    // Some of these failures may be tried again; the small budget makes the turns give up at once.
    session.setup.retry_budget_ms = 10;
    struct Case {
        ModelStep step;
        std::string_view error, reason;
    };
    for (const Case& c :
         {Case{twins, "MalformedAuthoritativeToolIdentity", "duplicate_tool_identity"},
          Case{nameless, "MalformedAuthoritativeToolIdentity", "unstorable_tool_identity"},
          Case{stopped, "ModelError", "invalid_tool_finish"},
          Case{{.text = "and then", .no_finish = true}, "StreamInterrupted", "stream_interrupted"},
          Case{{.stop = ModelReply::Stop::provider_error}, "ModelError", "provider_error"}}) {
        // The first two cases share the name of their error, and just the finish reason tells them
        // apart. That is why both are checked.
        TurnEnd end = run({c.step});
        EXPECT_EQ(end.error ? end.error->name : "", c.error) << c.reason;
        EXPECT_EQ(end.finish_reason, c.reason);
        EXPECT_TRUE(turn(end).execution.tool_steps.empty()) << "nothing ran";
    }
}

TEST_F(TurnTest, GoesOnAfterAnswersCutAtTheOutputLimit) {
    const auto length = ModelReply::Stop::length;
    ModelStep calls = call_tool("note", "a");
    calls.stop = length;
    // The limit cut this call in the middle of its arguments, so it can't run. The call before it
    // is complete and does.
    calls.calls.push_back({.id = "b",
                           .name = "write_file",
                           .arguments_json = R"({"path":)",
                           .argument_integrity = ToolCall::Arguments::malformed_json});
    TurnEnd end = run({calls, {.text = "One, "}, {.text = "end"}});
    EXPECT_TRUE(
        last_read(1).starts_with("Your last reply reached its output limit and was cut off. zelk ran its 1 "
                                 "complete tool call, and the results are above. The call to write_file "))
        << last_read(1);
    // Directly ahead of the notice stands the result of a: the cut call leaves no result between
    // them.
    EXPECT_EQ(text_of(model->requests[1].end()[-2]), "noted a");

    host.answer.clear();
    const ModelStep broken = fail_with(
        {.error = {"ReadFailed", {}}, .transport = ModelFailure::Transport::interrupted}, "wo, thr");
    // A cut answer and a broken request in one turn. Just the broken continuation is withdrawn;
    // the part cut at the limit stays on the screen, and the next try goes on from there: One, t
    // and wo. make One, two.
    end = run({{.text = "One, t", .stop = length}, broken, {.text = "wo."}});
    EXPECT_EQ(host.answer, "One, t<continued>wo, thr<withdrawn><continued>wo.");
    EXPECT_EQ(turn(end).assistant.text, "One, two.");

    end = run({{.text = "One, ", .stop = length}, {.text = "two."}});
    EXPECT_TRUE(last_read(1).contains("Continue exactly where it stopped")) << last_read(1);
    EXPECT_EQ(turn(end).assistant.text, "One, two.");
    EXPECT_TRUE(turn(end).execution.steering.empty()) << "its beginning stands there once";
    EXPECT_TRUE(host.heard.back().ends_with("The next requests allow 65536 output tokens."));

    // The answer before the steering and the cut one after it begin with the same word. The first
    // must stay in the record as its own answer and not be taken for the beginning that the cut
    // one carries.
    ModelStep earlier{.text = "One."};
    earlier.before = [&](auto&) { steer(session, "go on"); };
    end = run({earlier, {.text = "One. Two, ", .stop = length}, {.text = "three."}});
    ASSERT_EQ(turn(end).execution.steering.size(), 1u);
    EXPECT_EQ(turn(end).execution.steering[0].assistant_prefix, "One.") << "it only begins alike";
    EXPECT_EQ(turn(end).assistant.text, "One. Two, three.");

    // The third cut in a row ends the turn. The parts are still joined, 1, 2 and 3 to 123, and the
    // explanation follows them on a new line.
    end = run({{.text = "1", .stop = length}, {.text = "2", .stop = length}, {.text = "3", .stop = length}});
    EXPECT_EQ(end.finish_reason, "provider_length");
    EXPECT_TRUE(
        turn(end).assistant.text.starts_with("123\nThe reply reached the output limit of 65536 tokens 3 "
                                             "times in a row before it was complete"))
        << turn(end).assistant.text;
}

TEST_F(TurnTest, HelpsAModelThatSaysNothing) {
    auto write = [](std::string id) { return call_tool("write_file", std::move(id), R"({"path":"a"})"); };
    // Two calls and then silence: the fourth request, index 3, asks for a summary. When that
    // brings nothing either, the turn ends with a word of its own, Done., and counts as delivered.
    TurnEnd end = run({write("a"), write("b"), {}, {}});
    EXPECT_EQ(last_read(3), "Summarize what you just did.");
    EXPECT_EQ(turn(end).assistant.text, "Done.");
    EXPECT_TRUE(end.delivered);

    // After a single note the silent model gets a reminder in place of the request for a summary,
    // and its next answer is taken as usual.
    end = run({call_tool("note", "a"), {}, {.text = "8080"}}, "which port?");
    EXPECT_TRUE(last_read(2).starts_with("Your last reply had no text and no tool call."));
    EXPECT_EQ(turn(end).assistant.text, "8080");
    // The reminder is given once. A second empty reply ends the turn, and this time it isn't
    // delivered.
    end = run({ModelStep(), ModelStep()}, "which port?");
    EXPECT_EQ(end.finish_reason, "empty_reply");
    EXPECT_FALSE(end.delivered);

    // A stop for a reason that zelk has no name for takes the same way as plain silence, but the
    // person reads the provider's own word for it.
    const ModelStep silent{.stop = ModelReply::Stop::other, .stop_text = "RECITATION"};
    end = run({silent, silent});
    EXPECT_TRUE(last_read(1).starts_with("Your last reply had no text and no tool call."));
    EXPECT_EQ(end.finish_reason, "empty_reply");
    EXPECT_EQ(host.heard.back(),
              "The model stopped without a reply (provider reason: RECITATION). Continue with a "
              "follow-up prompt if needed.");

    const ModelStep unreadable{.stop = ModelReply::Stop::provider_error,
                               .stop_text = "MALFORMED_FUNCTION_CALL"};
    // The model is told twice that its call could not be read, the second time in other words, and
    // the third failure ends the turn.
    end = run({unreadable, unreadable, unreadable});
    EXPECT_TRUE(last_read(2).starts_with("Your tool call could not be read again"));
    EXPECT_EQ(end.finish_reason, "malformed_tool_call");

    // The failure lies in what the model wrote, so the turn tells the model about it and goes on.
    const ModelStep flood{.failure = providers::ModelFailure{.error = {"TooManyTools"}, .body_sent = true}};
    end = run({flood, {.text = "One by one."}});
    EXPECT_TRUE(last_read(1).starts_with("Your last answer held more tool calls than one answer may"));
    EXPECT_EQ(turn(end).assistant.text, "One by one.");
}

TEST_F(TurnTest, EndsLoopsThatLeadNowhere) {
    auto shell = [](std::string id) { return call_tool("shell", std::move(id), R"({"command":"make"})"); };
    TurnEnd end =
        run({shell("a"), shell("b"), call_tool("note", "c"), shell("d"), shell("e"), shell("f"), shell("g")});
    EXPECT_EQ(end.finish_reason, "repeated_shell_execution_failure");
    EXPECT_FALSE(end.delivered);
    ASSERT_EQ(model->requests.size(), 7u) << "a step without the failure starts the count anew";
    EXPECT_EQ(last_read(6), kLoopWarning);
    end = run({shell("a"), shell("b"), shell("c"), {.text = "It won't."}});
    EXPECT_TRUE(end.delivered) << "it was told, and did something else";

    // Set this late because the loops above need up to seven steps.
    ASSERT_TRUE(session.settings->change({{"max_agent_steps", "2"}}));
    // The third step is never asked for: after two the turn pauses, which is neither a success nor
    // a failure.
    end = run({call_tool("note", "a"), call_tool("note", "b"), {.text = "more"}});
    EXPECT_EQ(end.outcome, TurnEnd::Outcome::paused);
    EXPECT_EQ(end.finish_reason, "step_limit");
    EXPECT_EQ(model->requests.size(), 2u);
}

TEST_F(TurnTest, AsksForNoMoreThanTheModelOffers) {
    session.route.model.effort = "max";
    // The model names no efforts, so max can't be checked against a list. The person is pointed to
    // the setting for it, at the first of the two turns.
    run({{.text = "One."}});
    run({{.text = "Two."}});
    ASSERT_EQ(host.heard.size(), 1u) << "once a session";
    EXPECT_TRUE(host.heard[0].contains("providers.local.model_defaults.reasoning_efforts")) << host.heard[0];
    host.heard.clear();

    info = {.id = "tiny", .efforts = {"low", "high"}, .fast = true};
    run({{.stop = ModelReply::Stop::length}, {.text = "Short."}});
    // max becomes high, the most that this model has. The first reply then uses up its output
    // without a word, and the next request goes out with low.
    EXPECT_EQ(model->efforts, (std::vector<Effort>{"high", "low"}))
        << "less thinking after a reply without words";
    EXPECT_EQ(host.heard.front(),
              "Reasoning effort \"max\" is not available for model \"tiny\" (available: low, "
              "high). zelk uses high instead.");

    // fast in the info is not enough for this mode. The turn ends before a request is made.
    session.route.model.ultrafast_mode = true;
    EXPECT_EQ(run({{.text = "Never asked."}}).error->name, "UltrafastUnavailable");
    EXPECT_TRUE(model->requests.empty());
}

TEST_F(TurnTest, GoesOnWhereAnEarlierProcessWaited) {
    test::TempFolder home;
    test::TempEnvironment zelk_home("ZELK_HOME", (home / "state").c_str());
    auto store = sessions::OpenSession::create_or_open({.workspace = home.path()});
    ASSERT_TRUE(store);
    session.store = std::move(*store);
    std::string log;
    host.in_trouble = [&] {
        // Copies the log at the first trouble, while the turn waits to ask again. The turn then
        // ends as usual, and the copy later takes the place of the finished log.
        if (log.empty()) log = home.read("state/sessions/v2/" + session.store->id() + "/log.jsonl");
    };
    const ModelStep busy = fail_with(refusal(503, "", providers::ProviderErrorClass::unavailable));
    run({call_tool("note", "a"), busy, {.text = "Back."}}, "go");
    go_on_after_crash(home, log);
    // The failure itself isn't told again: the resumed turn begins with the try that the earlier
    // process was waiting for.
    EXPECT_EQ(host.heard, (Texts{"Resuming the interrupted request (try 2)"}));
}

TEST_F(TurnTest, AsksAgainWhatThePersonHadNoTimeToAnswer) {
    test::TempFolder home;
    test::TempEnvironment zelk_home("ZELK_HOME", (home / "state").c_str());
    auto store = sessions::OpenSession::create_or_open({.workspace = home.path()});
    ASSERT_TRUE(store);
    session.store = std::move(*store);
    auto tools = std::make_shared<std::vector<tools::Tool>>(*session.setup.tools);
    tools->push_back(tools::ask_user_question_tool());
    session.setup.tools = std::move(tools);
    std::string log;
    host.choose = [&](const tools::UserQuestion&) {
        // Taken while the question is open, so the copied log has the call but no answer to it.
        // Too late gets into the abandoned log alone.
        if (log.empty()) log = home.read("state/sessions/v2/" + session.store->id() + "/log.jsonl");
        return "Too late";
    };
    run({call_tool("ask_user_question", "q",
                   R"({"questions":[{"question":"Now?","options":[{"label":"Yes"},{"label":"No"}]}]})"),
         {.text = "Asked."}},
        "go");
    // The resumed turn must put the question again, and this is what it gets for it.
    host.choose = [](const tools::UserQuestion&) { return "Yes"; };
    go_on_after_crash(home, log);
    const auto& request = model->requests.at(0);  // the last message says that the process ended
    EXPECT_EQ(text_of(request[request.size() - 2]), R"([{"question":"Now?","answer":"Yes"}])");
    const auto loaded = session.store->load();
    // The answer goes to the stored call it belongs to: there is still one turn with one step, not
    // a second turn beside it.
    ASSERT_TRUE(loaded && loaded->history.size() == 1u);
    const auto& steps = std::get<conversation::Turn>(*loaded->history[0]).execution.tool_steps;
    ASSERT_EQ(steps.size(), 1u);
    EXPECT_EQ(steps[0].tool_results.at(0).output, R"([{"question":"Now?","answer":"Yes"}])");
}

TEST_F(TurnTest, StoresEachStepBeforeTheNextRequest) {
    test::TempFolder home;
    test::TempEnvironment zelk_home("ZELK_HOME", (home / "state").c_str());
    auto store = sessions::OpenSession::create_or_open({.workspace = home.path()});
    ASSERT_TRUE(store);
    session.store = std::move(*store);
    ModelStep second = call_tool("note", "b");
    std::string log;
    auto read_log = [&](auto&) {
        log = home.read("state/sessions/v2/" + session.store->id() + "/log.jsonl");
    };
    // Read while the second request is under way. If the first step were stored at the end of the
    // turn, its result would be missing here.
    second.before = read_log;
    run({call_tool("note", "a"), second, {.text = "Done it."}});
    EXPECT_TRUE(log.contains("noted a"));
}

TEST_F(TurnTest, RunsNoCallThatTheKeeperOfItsRecordRefuses) {
    struct Keeper : sessions::RecordKeeper {
        // A refused batch isn't added to heard, so heard has just what was taken.
        Result<void> take(std::string_view batch) override {
            if (batch.contains("tool_intent") && refuses) return fail("Refused");
            heard += batch;
            return {};
        }
        // Confirms at once, so that nothing but the refusal in take() can hold up a call.
        Result<void> wait_confirmed(uint64_t, Deadline, const Cancel&) override { return {}; }
        bool refuses = true;
        std::string heard;
    };
    auto keeper = std::make_shared<Keeper>();
    session.store =
        sessions::open_hosted_session(keeper, {.must_know = [](std::string_view) { return true; }});
    session.route.credential = CredentialSource::stored_key;
    int ran = 0;
    during_tool = [&](const ToolCall&) { ++ran; };
    TurnEnd end = run({call_tool("note", "a")});
    EXPECT_EQ(end.error->name, "Refused");
    // The intent has to be taken before the tool runs. If the order were the other way round, a
    // call could have its effect without a record of it.
    EXPECT_EQ(ran, 0);
    keeper->refuses = false;
    EXPECT_EQ(run({call_tool("note", "a"), {.text = "Done."}}, "again").outcome, TurnEnd::Outcome::completed);
    EXPECT_EQ(ran, 1);
    EXPECT_TRUE(keeper->heard.contains(R"("type":"turn_committed")")) << keeper->heard;
}

TEST_F(TurnTest, AFullDiskEndsNoConversation) {
    test::TempFolder home;
    test::TempEnvironment zelk_home("ZELK_HOME", (home / "state").c_str());
    auto store = sessions::OpenSession::create_or_open({.workspace = home.path()});
    ASSERT_TRUE(store);
    session.store = std::move(*store);
    EXPECT_FALSE(run({{.text = "Hello."}}).save_error);

    struct rlimit usual;
    ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &usual), 0);
    // Lowers the soft limit alone: the hard one stays, or the process could not raise it again. No
    // file may grow beyond 64 bytes now, which stands in for a full disk.
    const struct rlimit full{64, usual.rlim_max};
    // Writing beyond the limit sends this signal, which ends the process by default. Ignored, it
    // lets the write fail with an error that the store can report.
    const auto before = ::signal(SIGXFSZ, SIG_IGN);
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &full), 0);
    std::vector<TurnEnd> ends;
    // The results are collected and checked later, because the limit holds for the whole process
    // and should be lifted before anything else writes.
    for (int i = 0; i < 3; ++i) ends.push_back(run({call_tool("note", "a"), {.text = "Still here."}}));
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &usual), 0);
    ::signal(SIGXFSZ, before);
    for (const TurnEnd& end : ends) {
        EXPECT_EQ(end.outcome, TurnEnd::Outcome::completed) << (end.error ? end.error->name : "");
        EXPECT_EQ(turn(end).assistant.text, "Still here.");
        EXPECT_TRUE(end.save_error) << "the person hears of it, as long as it lasts";
    }
    // The first turn and the three that could not be saved: the conversation in memory goes on
    // without the disk.
    EXPECT_EQ(session.dialogue.history.size(), 4u);

    EXPECT_FALSE(run({{.text = "There is room again."}}).save_error);
    const std::string id = session.store->id();
    session.store.reset();
    auto again =
        sessions::OpenSession::create_or_open({.kind = sessions::SessionSelector::Kind::by_id, .id = id});
    ASSERT_TRUE(again);
    const History saved = (*again)->load()->history;
    // One good turn, three under the limit and one after it make five. With room again, the log
    // also gets the turns that it missed.
    ASSERT_EQ(saved.size(), 5u);
    for (size_t i = 0; i < saved.size(); ++i)
        EXPECT_EQ(std::get<Turn>(*saved[i]).assistant.text,
                  std::get<Turn>(*session.dialogue.history[i]).assistant.text);
}

TEST_F(TurnTest, AnAnswerInAnotherWritingIsAskedForOnceMore) {
    session.setup.answers_in_kind = true;
    // The prompt is in Latin letters and the first answer in Cyrillic ones. That answer is
    // withdrawn and asked for again.
    EXPECT_EQ(run({{.text = "Привет, я всё сделал"}, {.text = "It is all done."}}, "Please do it.").outcome,
              TurnEnd::Outcome::completed);
    EXPECT_TRUE(host.answer.ends_with("<withdrawn>It is all done.")) << host.answer;
    // One repetition is all: a second answer in the wrong writing fails the turn.
    const TurnEnd end =
        run({{.text = "Привет, я всё сделал"}, {.text = "И ещё раз то же самое"}}, "Please do it.");
    ASSERT_TRUE(end.error);
    EXPECT_EQ(*end.error, "ResponseLanguageMismatch");
}

// An undo in the window takes back what its task did, and leaves to others what is theirs.
TEST_F(TurnTest, StrangersHearOfItAsLongAsItWorks) {
    const test::TempFolder home;
    const test::TempEnvironment zelk_home("ZELK_HOME", (home / "state").c_str());
    session.setup.workspace_root = home / "work";
    // Asks about a folder inside the workspace, not the workspace itself: who works in a folder
    // works in all below it.
    auto is_at_work = [&] { return sessions::is_any_task_running_in(home / "work/other"); };
    struct : test::ScriptedHost {
        void report(const SessionEvent& event) override {
            // When the end is reported, the mark of the work must be gone already. If it were
            // removed after the report, an undo begun at that moment would still find the task at
            // work.
            if (std::holds_alternative<TurnEnd>(event)) was_over = !look();
        }
        std::function<bool()> look;
        bool was_over{};
    } face;
    face.look = is_at_work;
    auto works = [&] {
        bool worked = false;
        // Looks from within a tool call, when the turn is surely running.
        during_tool = [&](const ToolCall&) { worked = is_at_work(); };
        session.route.provider = std::make_shared<test::ScriptedProvider>(
            std::vector<ModelStep>{call_tool("note", "a"), {.text = "Done."}});
        // Not through run(), which uses the fixture's host; this one has to look at the very
        // moment of the report.
        run_prompt(session, {.prompt = {.text = "go"}, .skills = {}}, face, cancel);
        EXPECT_TRUE(face.was_over) << "who hears of the end may undo it at once";
        return worked;
    };
    struct Case {
        const char *id, *parent, *helps, *read_only;
        bool works, is_stranger;
    };
    // The owner of the folder is task-1. Its own turns, those of its subagents, and those of a
    // session that helps it, with the subagents of that one, are no strangers. A session that just
    // reads doesn't count as working at all.
    for (const Case& c : {Case{"other", "", nullptr, nullptr, true, true},
                          Case{"", "", nullptr, nullptr, true, true},  // it isn't saved
                          Case{"task-1", "", nullptr, nullptr, true, false},
                          Case{"sub", "task-1", nullptr, nullptr, true, false},
                          Case{"mate", "", "task-1", nullptr, true, false},
                          Case{"mates-sub", "mate", "task-1", nullptr, true, false},
                          Case{"reader", "", nullptr, "1", false, false}}) {
        SCOPED_TRACE(c.id);
        const test::TempEnvironment helps("ZELK_HELPS_SESSION", c.helps),
            reads("ZELK_READ_ONLY", c.read_only);
        session.setup.session_id = c.id;
        session.setup.parent_id = c.parent;
        // Stands for the task that holds a folder in the same workspace, and has to exist before
        // the turn begins.
        const sessions::BusyFolder task(home / "work/sub", "task-1");
        EXPECT_EQ(works(), c.works);
        // The turn is over by now, so was_shared tells what happened during it, not what holds at
        // this moment.
        EXPECT_EQ(task.was_shared(), c.is_stranger);
    }
    // The workspace lies elsewhere now, and home / "work" is reached just as an additional
    // directory. The read-only variable of the last case ended with the loop.
    session.setup.workspace_root = home / "elsewhere";
    config::Settings settings = session.settings->now()->settings;
    settings.additional_directories = {{.path = home / "work", .written = {}, .active = true}};
    session.settings = test::with_settings(std::move(settings));
    EXPECT_TRUE(works()) << "in each folder that it was given";
}

}  // namespace
}  // namespace zelk::agent

/*
 * Runs the real zelk program against a scripted model server and checks what becomes of subagents:
 * whether a parent hears their reports, and what is left after a reload, a fork, a stop or a kill.
 * A callback picks each answer from the request's role, prompt and tool results; the empty role is
 * the parent. Server threads run it while the test thread drives the program by command line,
 * editor client or terminal, so what they share sits behind a mutex or in atomics. Several tests
 * hold an answer back until the other side has reached a certain point, and then have to let it
 * go.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <thread>

#include "tests/acp_client.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/terminal/terminal.h"

namespace zelk {
namespace {

// Counts matches that don't overlap, as the search goes on behind the last one: "ana" is found
// once in "banana", at 1, with the next search from 4. `what` may not be empty, or the position
// would stop moving and the loop wouldn't end.
size_t count_of(std::string_view text, std::string_view what) {
    size_t count = 0;
    for (size_t at = text.find(what); at != text.npos; at = text.find(what, at + what.size())) ++count;
    return count;
}

// The counts of 3 in the tests that use TeamRun come from the length of this list.
constexpr const char* kNames[] = {"ants", "bees", "wasps"};

// A parent that gives three subagents a task each, and hears of them.
class TeamRun {
public:
    // Works from the request alone: the parent's first request gets three calls, a subagent's
    // first gets one tool call, and one that carries results gets a closing text. A subagent thus
    // makes two requests for a task, say read_file and then "Found by ants.".
    test::ModelAnswer answer(const test::ModelRequest& request) {
        const std::string role = test::role_of(request);
        {
            std::lock_guard lock(mutex_);
            // A request carries its conversation so far, so the newest body stands for the whole
            // of it and the older one can be overwritten.
            last_[role] = request.http.body;
        }
        // The lock is gone by now, and has to be: the callback may call conversation(), which
        // takes the same non-recursive mutex.
        if (on_request) on_request();
        // Without the check for results the parent would hand out its tasks again as soon as the
        // calls came back.
        if (role.empty() && request.prompt.contains("look around") && request.results.empty()) {
            test::ModelAnswer tasks;
            for (std::string name : kNames)
                tasks.calls.push_back({"subagent", R"({"action":"message","agent":")" + name +
                                                       R"(","message":"look at )" + name + "\"}"});
            return tasks;
        }
        if (!role.empty() && request.results.empty())
            return {.calls = {role == "bees" && runs_command
                                  ? test::ModelCall{"shell",
                                                    R"({"command":"echo at $ZELK_SESSION_ID/$ZELK_AGENT"})"}
                                  : test::ModelCall{"read_file", R"({"path":"notes.txt"})"}}};
        return {.text = role.empty() ? "Fine." : "Found by " + role + "."};
    }
    // What the model last read in that conversation.
    std::string conversation(const std::string& role) {
        // For a role that hasn't asked yet this gives an empty string. Tests use that to see
        // whether a subagent has begun.
        std::lock_guard lock(mutex_);
        return last_[role];
    }
    // A report is JSON inside a string of the JSON body, hence the backslashes in the pattern. It
    // begins with the agent's name and child_id, while the parent's own calls begin with the
    // action, so those aren't counted.
    size_t reports_of(const std::string& name) {
        return count_of(conversation(""), R"({\"agent\":\")" + name + R"(\",\"child_id)");
    }

    // Runs on the thread that serves the request, before an answer is chosen, so blocking in it
    // holds that agent back. It may stay unset. Nothing guards the assignment, so it has to be
    // made before requests come in.
    std::function<void()> on_request;
    bool runs_command{};  // one of them does

private:
    std::mutex mutex_;
    std::map<std::string, std::string> last_;
};

// The parent could be done with "Fine." right after it sent its messages. That the usage, the
// reports and the texts are complete at the exit shows that the run waited for the subagents and
// passed on what they found.
TEST(Team, ARunEndsOnceItsSubagentsWereHeard) {
    // Declared before the server, whose callback refers to it: destruction runs in reverse, so the
    // server goes first.
    TeamRun team;
    test::ModelServer model([&](const test::ModelRequest& request) { return team.answer(request); });
    test::Program zelk;
    use_model(zelk.home, model.url("/v1"));
    const RunResult run = zelk.run({"ask", "--json", "look around"});
    // Output that isn't JSON becomes an empty document, so the checks below fail and print it
    // instead of reading a value that isn't there.
    const auto result = json::Document::parse(run.out).value_or(json::Document());
    EXPECT_EQ(result["final_output"].text(), "Fine.") << run.out << run.err;
    EXPECT_EQ(result["subagents"].size(), 3u) << run.out;
    // A subagent asks once for its tool call and once for its text, so 200 means that 100 input
    // tokens per request were added up.
    for (json::Value subagent : result["subagents"].items())
        EXPECT_EQ(subagent["usage"]["input_tokens"].integer(), 200) << "for two requests: " << run.out;
    for (std::string name : kNames) {
        EXPECT_EQ(team.reports_of(name), 1u) << name;
        EXPECT_TRUE(team.conversation("").contains("Found by " + name)) << name;
    }
}

// Takes the list of live sessions at a moment when the three subagents are surely at work, then
// reads them by address once the run is over.
TEST(Team, CanBeReadByTheNamesOfItsMembers) {
    TeamRun team;
    test::Program zelk;
    test::ModelServer model([&](const test::ModelRequest& request) { return team.answer(request); });
    use_model(zelk.home, model.url("/v1"));
    team.runs_command = true;
    std::once_flag first;
    std::string live;
    team.on_request = [&] {
        auto works = [&](const char* name) { return !team.conversation(name).empty(); };
        // The parent's first request has to pass at once: its answer is what starts the subagents,
        // so waiting for them here would just run into the deadline.
        if (std::ranges::none_of(kNames, works)) return;
        // Holds the subagents' first requests until the three have arrived. After 60 seconds it
        // goes on anyway, so a missing one shows up as a failed check and not as a test that
        // hangs.
        for (const Deadline soon = Deadline::in_ms(60'000); !soon.passed(); ::usleep(1000))
            if (std::ranges::all_of(kNames, works)) break;  // nobody is done before
        // call_once makes the other server threads wait until the listing is finished, so no
        // subagent gets its answer while it is taken. Later requests find it done and pass.
        std::call_once(first, [&] { live = zelk.run({"sessions", "--live"}).out; });
    };
    // Full access lets the shell command of bees run with nobody there to approve it.
    ASSERT_EQ(zelk.run({"ask", "--full-access", "look around"}).end.value, 0);
    for (std::string name : kNames) EXPECT_TRUE(live.contains("─ " + name)) << live;
    EXPECT_TRUE(live.contains("\n└─ ")) << live;

    const auto summary = *json::Document::parse(zelk.run({"session", "last", "--json"}).out);
    const std::string id(summary["id"].text());
    // An agent's address is the id of the session, a slash and the agent's name.
    const RunResult bees = zelk.run({"session", id + "/bees"});
    EXPECT_TRUE(bees.out.contains("\naddress: " + id + "/bees\n")) << bees.out << bees.err;
    EXPECT_TRUE(bees.out.contains("[assistant]\nFound by bees.\n")) << bees.out;
    // The output is shown as JSON, so its newline appears as a backslash and an n. ZELK_SESSION_ID
    // holds the parent's id, not one of the subagent's own; together with the name it makes the
    // address.
    EXPECT_TRUE(bees.out.contains("at " + id + "/bees\\n"))
        << "its commands know where they run: " << bees.out;
    // With the variables that a command of bees gets, `session current` means bees and not the
    // parent.
    EXPECT_EQ(zelk.run({"session", "current"}, {"ZELK_SESSION_ID=" + id, "ZELK_AGENT=bees"}).out, bees.out);
    // The last address has five names, one more than the limit of 4. There is no agent called a
    // either, so the depth is judged before a name is looked up.
    for (const auto& [address, said] : std::map<std::string, std::string>{
             {"/bees/ants", "session " + id + "/bees has no agent named ants; it has no agents"},
             {"/", id + "/ has an empty agent name"},
             {"/a/b/c/d/E", id + "/a/b/c/d/E goes more than 4 agents deep"}})
        EXPECT_EQ(zelk.run({"session", id + address}).err, "zelk session: " + said + "\n");

    // Just the start is compared, which leaves open the order in which the agents are listed.
    const std::string none = zelk.run({"session", id + "/flies"}).err;
    EXPECT_TRUE(none.starts_with("zelk session: session " + id + " has no agent named flies; its agents: "))
        << none;

    const RunResult fork = zelk.run({"session", "fork", "last", "--json"});
    const auto copy = json::Document::parse(fork.out).value_or(json::Document());
    EXPECT_EQ(copy["copied_agents"].integer(), 3) << fork.out << fork.err;
    // Reading bees under the new id shows that the fork has agents of its own, and the resumed
    // copy still answers.
    const std::string copied(copy["fork_id"].text());
    EXPECT_TRUE(zelk.run({"session", copied + "/bees"}).out.contains("Found by bees."));
    EXPECT_TRUE(zelk.run({"ask", "--resume", copied, "go on"}).out.ends_with("Fine."));
}

// An editor's prompt is answered once its subagents were heard. Meanwhile it can be steered and stopped.
TEST(Team, APromptStaysOpenForItsSubagents) {
    TeamRun team;
    std::atomic<bool> go = false, refused = false;
    test::ModelServer model([&](const test::ModelRequest& request) {
        // Comes before the wait, so a subagent that is to be refused isn't held first.
        if (refused && !test::role_of(request).empty()) return test::ModelAnswer{.status = 400};
        // Requests with results pass, so a subagent is held once per task. wait(false) may sleep
        // until it is notified, which is why setting go to true is followed by notify_all.
        if (!test::role_of(request).empty() && request.results.empty()) go.wait(false);
        return team.answer(request);
    });
    test::Program zelk;
    use_model(zelk.home, model.url("/v1"), R"("session_titles":false,)");
    // A shared_ptr runs its deleter even for a null pointer, so this acts at the end of the scope.
    // As it is declared after the server it is destroyed before it, which wakes callbacks that
    // still wait for go, however the test was left.
    const std::shared_ptr<void> release(nullptr, [&](void*) {  // whatever fails
        go = true;
        go.notify_all();
    });
    test::AcpClient client(zelk.command({"acp"}));
    const std::string session = client.open_session();
    // Sends without waiting and returns the request's id, so a second prompt can go out while the
    // first is open. The text goes into the JSON as it is and has to be escaped already.
    auto prompt = [&](std::string_view text, std::string_view more = "") {
        return client.request("session/prompt", R"({"sessionId":")" + session +
                                                    R"(","prompt":[{"type":"text","text":")" +
                                                    std::string(text) + "\"}]" + std::string(more) + "}");
    };
    int64_t open = prompt("look around");
    client.wait_for("Fine.");  // its own turn is over
    EXPECT_EQ(std::ranges::count_if(
                  client.updates(),
                  [](const std::string& update) { return update.contains(R"("agentWorks":true)"); }),
              3)
        << "the calls are over, the work isn't";
    // Sent while the subagents are held, so it meets an open prompt. Waiting for its words makes
    // sure that it was taken in before the subagents may go on.
    const int64_t steering = prompt("in blue", R"(,"_meta":{"zelk":{"steer":true}})");
    client.wait_for("in blue");
    go = true;
    go.notify_all();
    // Both requests get an answer: the first ends its turn after the reports, the steering one is
    // told that it was absorbed.
    EXPECT_EQ(client.answer(open).result["stopReason"].text(), "end_turn");
    EXPECT_TRUE(client.answer(steering).result.raw().contains("absorbed"));
    EXPECT_TRUE(client.text("agent_message_chunk").starts_with("Fine.\n\n"))
        << "each turn begins a paragraph";
    for (std::string name : kNames) {
        EXPECT_EQ(team.reports_of(name), 1u) << name;
        EXPECT_TRUE(std::ranges::any_of(client.updates(), [&](const std::string& update) {
            return update.contains(R"("agentWorks":false)") && update.contains("\"Found by " + name + ".\"");
        })) << "the call that sent it has its report";
    }
    EXPECT_EQ(count_of(team.conversation(""), "in blue"), 1u);

    // go is still true, so the three are refused without a wait. Updates of the first round are
    // still in the list, but those work calls ended in reports and not in failures.
    refused = true;
    client.answer(prompt("look around"));
    EXPECT_EQ(std::ranges::count_if(client.updates(),
                                    [](const std::string& update) {
                                        return update.contains(R"("status":"failed")") &&
                                               update.contains(R"("agentWorks":false)");
                                    }),
              3);
    // From here the list holds just what the reload sends, so the three errors have to come out of
    // the stored session.
    client.forget_updates();
    (void)client.result("session/load", R"({"sessionId":")" + session + R"(","mcpServers":[]})");
    EXPECT_EQ(std::ranges::count_if(client.updates(),
                                    [](const std::string& update) {
                                        return update.contains("HTTP 400") &&
                                               update.contains(R"("agentWorks":false)");
                                    }),
              3)
        << "why, as it was told then";
    refused = false;

    // go has to be false before the prompt is sent, or the subagents could finish before the
    // cancel arrives. Once "Fine." is there, the parent's own turn is over and it's the subagents
    // that keep the prompt open.
    go = false;
    client.forget_updates();
    open = prompt("look around");
    client.wait_for("Fine.");
    // A cancel is a notification and gets no answer. It's the open prompt that returns, as
    // cancelled.
    client.notify("session/cancel", R"({"sessionId":")" + session + R"("})");
    EXPECT_EQ(client.answer(open).result["stopReason"].text(), "cancelled");
    EXPECT_EQ(
        std::ranges::count_if(client.updates(),
                              [](const std::string& update) { return update.contains(R"("stopped":true)"); }),
        3);
    // Wakes the server callbacks in which requests of the stopped subagents may still wait.
    go = true;
    go.notify_all();
    EXPECT_EQ(client.leave().value, 0);

    // A new process has nothing in memory, so what it shows was read from disk: three reports,
    // three refusals and three stops, from one round each.
    test::AcpClient later(zelk.command({"acp"}));
    (void)later.result("initialize", R"({"protocolVersion":1})");
    (void)later.result("session/load", R"({"sessionId":")" + session + R"(","mcpServers":[]})");
    EXPECT_TRUE(later.text("agent_message_chunk").contains("Fine.\n\nFine."))
        << later.text("agent_message_chunk");
    for (std::string_view end : {"Found by ", "HTTP 400", R"("stopped":true)"})
        EXPECT_EQ(std::ranges::count_if(later.updates(),
                                        [&](const std::string& update) {
                                            return update.contains(end) &&
                                                   update.contains(R"("agentWorks":false)");
                                        }),
                  3)
            << end << ", as it was while the session was open";

    later.forget_updates();
    (void)later.result("session/load",
                       R"({"sessionId":")" + session + R"(","mcpServers":[],"historyPages":true})");
    // The calls seen so far. An update has to follow the call it belongs to, also when history
    // comes in pages, or a client would have no card to put it on. std::less<> lets contains take
    // a string_view without making a string of it.
    std::set<std::string, std::less<>> cards;
    for (const std::string& update : later.updates()) {
        const auto document = json::Document::parse(update);
        const std::string_view kind = (*document)["sessionUpdate"].text(),
                               id = (*document)["toolCallId"].text();
        if (kind == "tool_call") cards.emplace(id);
        if (kind == "tool_call_update") {
            EXPECT_TRUE(cards.contains(id)) << "another call's report: " << update;
        }
    }
}

// Who is stopped by its parent reports nothing.
TEST(Team, AReloadKnowsWhichWorkWasStopped) {
    test::ModelServer model([](const test::ModelRequest& request) {
        // tiny_model turns the lines of a prompt into calls. The last prompt is the one with
        // three, and its third call is replaced by a close that names two agents at once.
        auto answer = test::tiny_model(request);
        if (answer.calls.size() == 3)
            answer.calls[2].arguments = R"({"action":"close","agents":["amy","eve"]})";
        return answer;
    });
    test::Program zelk;
    use_model(zelk.home, model.url("/v1"), R"("session_titles":false,)");
    test::AcpClient client(zelk.command({"acp", "--full-access"}));
    const std::string session = client.open_session();
    // bob gets two tasks: the first is stopped, the second says tea. amy and eve are closed in
    // their sleep. That makes three stops and one report. The \n in these raw strings is JSON's
    // escape, so the model reads separate lines.
    for (std::string_view text : {R"(delegate bob run sleep 60\nteam stop bob)", "delegate bob run echo tea",
                                  R"(delegate amy run sleep 60\ndelegate eve run sleep 60\nteam close both)"})
        (void)client.result("session/prompt", R"({"sessionId":")" + session +
                                                  R"(","prompt":[{"type":"text","text":")" +
                                                  std::string(text) + "\"}]}");
    // The first pass counts live updates, the second those of the reload. The list is emptied
    // after a pass, so the reload has to reach the same numbers on its own.
    for (const bool again : {false, true}) {
        if (again)
            (void)client.result("session/load", R"({"sessionId":")" + session + R"(","mcpServers":[]})");
        for (const auto& [end, count] : {std::pair(R"("stopped":true)", 3), {"tea", 1}})
            EXPECT_EQ(std::ranges::count_if(client.updates(),
                                            [&](const std::string& update) {
                                                return update.contains(end) &&
                                                       update.contains(R"("agentWorks":false)");
                                            }),
                      count)
                << end << again;
        client.forget_updates();
    }
}

// It was done while its parent still thought about closing it.
TEST(Team, AReloadKeepsWhatWasDoneBeforeTheSubagentWasClosed) {
    std::atomic<int> asked = 0;
    std::atomic<bool> done = false;
    test::ModelServer model([&](const test::ModelRequest& request) -> test::ModelAnswer {
        if (!test::role_of(request).empty()) return {.text = "Tea."};
        // Numbers the parent's requests: 0 sends bob to work, 1 waits and then closes it, 2 ends
        // the turn. The subagent's requests have returned above, so they don't shift the count.
        const int before = asked++;
        if (before == 0)
            return {.calls = {{"subagent", R"({"action":"message","agent":"bob","message":"make tea"})"}}};
        // Holds the close back until the test has seen bob's work end. Otherwise the close could
        // come first and stop it, which is another case.
        done.wait(false);
        if (before == 1) return {.calls = {{"subagent", R"({"action":"close","agent":"bob"})"}}};
        return {.text = "Fine."};
    });
    test::Program zelk;
    use_model(zelk.home, model.url("/v1"), R"("session_titles":false,)");
    test::AcpClient client(zelk.command({"acp", "--full-access"}));
    const std::string session = client.open_session();
    const int64_t prompt =
        client.request("session/prompt", R"({"sessionId":")" + session +
                                             R"(","prompt":[{"type":"text","text":"I am thirsty"}]})");
    client.wait_for(R"("agentWorks":false)");
    done = true;
    done.notify_all();
    (void)client.answer(prompt);
    // Without the live updates it's up to the reload to show that "Tea." was kept, although the
    // agent was closed after it.
    client.forget_updates();
    (void)client.result("session/load", R"({"sessionId":")" + session + R"(","mcpServers":[]})");
    EXPECT_TRUE(std::ranges::any_of(client.updates(), [](const std::string& update) {
        return update.contains("Tea.") && update.contains(R"("agentWorks":false)");
    }));
}

// Its parent gives it more before it has read what came of the work before.
TEST(Team, AReloadKnowsWhichWorkAReportIsOf) {
    std::promise<void> ended;
    // A shared_future can be copied and waited on more than once, as a callback that runs for each
    // request needs.
    test::ModelServer model([&, first = ended.get_future().share()](const test::ModelRequest& request) {
        // The report repeats its task, so its content tells which of the two pieces of work it is
        // about.
        if (!test::role_of(request).empty()) return test::ModelAnswer{.text = "I did " + request.prompt};
        if (request.prompt != "begin") return test::tiny_model(request);
        // The parent has its tool result but gets no answer until the test has seen the first work
        // end, so the second task is given while the first report is unread. The limit of 30
        // seconds keeps a failed test from waiting forever.
        if (!request.results.empty()) first.wait_for(std::chrono::seconds(30));
        // A made-up request with a prompt and no results makes tiny_model take the words as a new
        // command.
        return test::tiny_model(
            {.prompt = request.results.empty() ? "delegate ant one" : "delegate ant two"});
    });
    test::Program zelk;
    use_model(zelk.home, model.url("/v1"), R"("session_titles":false,)");
    test::AcpClient client(zelk.command({"acp"}));
    const std::string which = R"({"sessionId":")" + client.open_session() + "\",";
    // Collects the content of ended work by the id of its call; emplace keeps the first one if an
    // id comes twice. It empties the list of updates, so the next use sees the reload alone.
    auto reports = [&] {
        std::map<std::string, std::string> words;
        for (const std::string& update : client.updates())
            if (const auto document = json::Document::parse(update); update.contains(R"("agentWorks":false)"))
                words.emplace((*document)["toolCallId"].text(), (*document)["content"].raw());
        client.forget_updates();
        return words;
    };
    const int64_t open =
        client.request("session/prompt", which + R"("prompt":[{"type":"text","text":"begin"}]})");
    client.wait_for(R"("agentWorks":false)");
    ended.set_value();
    client.answer(open);
    (void)client.result("session/prompt", which + R"("prompt":[{"type":"text","text":"team close ant"}]})");
    const auto live = reports();
    EXPECT_EQ(live.size(), 2u);
    (void)client.result("session/load", which + R"("mcpServers":[]})");
    // Comparing the maps checks ids and contents together, so two reports swapped between their
    // calls would fail although there are still two.
    EXPECT_EQ(reports(), live);
}

// What a subagent wants leave for goes to its parent; what that one leaves unanswered, to the person.
TEST(Team, ThePersonSeesWhoWorksAndHelps) {
    test::ModelServer model([](const test::ModelRequest& request) -> test::ModelAnswer {
        if (test::role_of(request).empty())
            return request.prompt.contains("look around") && request.results.empty()
                       ? test::ModelAnswer{.calls =
                                               {{"subagent",
                                                 R"({"action":"message","agent":"ants","message":"look"})"}}}
                       : test::ModelAnswer{.text = "Fine."};
        if (request.results.empty() && request.prompt.contains("look"))
            return {.calls = {{"shell", R"({"command":"echo so > many && echo ants"})"}}};
        // Quotes the start of the prompt, so the screen tells which message was answered: "red
        // ones" gives "You said red ones".
        return {.text = "You said " + request.prompt.substr(0, 20)};
    });
    test::Program zelk;
    use_model(zelk.home, model.url("/v1"), R"("session_titles":false,)");
    test::Terminal terminal(zelk.command({"--ask"}), {.columns = 100, .rows = 30});
    ASSERT_TRUE(terminal.shows("┃")) << terminal.screen();
    terminal.type("look around\r");
    ASSERT_TRUE(terminal.shows("ants: I wait for your approval to run: echo so > many")) << terminal.screen();
    ASSERT_TRUE(terminal.shows("Subagent ants needs permission")) << terminal.screen();
    ASSERT_TRUE(terminal.shows("1–3 choose now")) << terminal.screen();  // it was seen, and listens
    terminal.type("1");
    // These bytes are keys: \x18 is Ctrl+X, which opens the list of agents, \x1b[B and \x1b[A are
    // the arrows down and up, \r is Enter and \x15 is Ctrl+U. Here they lead from the parent to
    // ants.
    terminal.type("\x18\x1b[B\r");
    ASSERT_TRUE(terminal.shows("You said")) << terminal.screen();
    // Typed while ants is in view, so the words go to the subagent. The keys after it lead back to
    // the parent.
    terminal.type("\x15red ones\r");
    EXPECT_TRUE(terminal.shows("You said red ones")) << terminal.screen();
    terminal.type("\x18\x1b[A\r");
    auto answered = [&](std::string_view prompt) {  // its turn is over
        return terminal.wait_for([&] {
            const std::string screen = terminal.screen();
            // The search begins at the prompt, as an older "Fine." may stand above it. The hint
            // about interrupting has to be gone too, since the text can be on the screen before
            // the turn is over.
            const size_t at = screen.find(prompt);
            return at != screen.npos && screen.substr(at).contains("Fine.\n\n  ") &&
                   !screen.contains("to interrupt");
        });
    };
    // What the person asked of the subagent directly is reported to its parent as well.
    EXPECT_TRUE(answered("i ants: completed: You said red ones")) << terminal.screen();

    // Whoever goes on from there takes it along.
    terminal.type("go on\r");
    ASSERT_TRUE(answered("┃ go on")) << terminal.screen();
    terminal.type("/fork\r");
    ASSERT_TRUE(terminal.shows("2  go on")) << terminal.screen();
    terminal.type("\r");
    ASSERT_TRUE(terminal.shows("Bring 1 subagent into the fork?")) << terminal.screen();
    terminal.type("y");
    ASSERT_TRUE(terminal.shows("session forked")) << terminal.screen();
    terminal.type("\x15\x18");
    EXPECT_TRUE(terminal.shows("└ ants")) << terminal.screen();
    terminal.type("\x1b[B\r");
    // Keys typed before the list has closed would go to the list, and /exit wouldn't be run.
    ASSERT_TRUE(terminal.wait_for([&] { return !terminal.screen().contains("└ ants"); }));
    terminal.type("/exit\r");
    EXPECT_EQ(terminal.wait_for_end(), 0);

    // No subagent's session can be resumed.
    const std::string last = terminal.screen();
    // If the closing notice is missing, the inner find gives npos, the outer one then finds
    // nothing either, and the assertion ends the test before the id is cut out.
    const size_t id = last.find("zelk --resume ", last.find("Resume this session with"));
    ASSERT_NE(id, last.npos) << last;
    // "zelk --resume " is 14 characters long, and the 12 behind it are taken as the id.
    test::Terminal again(zelk.command({"--resume", last.substr(id + 14, 12)}), {});
    EXPECT_TRUE(again.shows("session resumed")) << last << again.screen();
}

TEST(Team, WhoWorksAgainHasntFinished) {
    test::ModelServer model([](const test::ModelRequest& request) -> test::ModelAnswer {
        // Pieces of one byte with a delay keep the subagent at work long enough for the waiting
        // line to be seen.
        if (!test::role_of(request).empty())
            return {.text = "It takes a while.", .piece_bytes = 1, .delay = std::chrono::milliseconds(40)};
        // Both prompts typed below begin with "send". The check for results ends their turns after
        // one call.
        if (!request.prompt.starts_with("send") || !request.results.empty()) return {.text = "Fine."};
        return {.calls = {{"subagent", R"({"action":"message","agent":"ants","message":"look"})"}}};
    });
    test::Program zelk;
    use_model(zelk.home, model.url("/v1"), R"("session_titles":false,)");
    test::Terminal terminal(zelk.command({}), {.columns = 100, .rows = 30});
    ASSERT_TRUE(terminal.shows("┃")) << terminal.screen();
    terminal.type("send them\r");
    ASSERT_TRUE(terminal.wait_for([&] {  // and the turn on its report is over: the next prompt would join it
        const std::string screen = terminal.screen();
        // Two marks stand for two finished turns: the one that sent ants off and the one on its
        // report.
        return screen.contains("ants finished") && count_of(screen, "(↑") == 2;
    })) << terminal.screen();
    terminal.type("send them again\r");
    // Both conditions are read from one screen, so they hold at the same moment: the old notice is
    // gone while ants works again.
    EXPECT_TRUE(terminal.wait_for([&] {
        const std::string screen = terminal.screen();
        return screen.contains("waiting on 1 subagent") && !screen.contains("ants finished");
    })) << terminal.screen();
}

// Four agents that stream, ask, end and wait, while the person goes from one to the next and drags the
// window: each keeps its draft, and after a kill its answers and what waited.
TEST(Team, WhoWorksSideBySideLosesNothing) {
    std::string story;
    // The numbers show how far an answer has come: word0 that it began, word299 that it ended.
    for (int i = 0; i < 300; ++i) story += fmt::format("word{} ", i);
    test::ModelServer model([&](const test::ModelRequest& request) -> test::ModelAnswer {
        // The prompt sets the pace: "tell" ends during the test, "wait" is still going when the
        // program is killed. A "touch" with its result falls through to the last line and gets "It
        // is made.", while "look" has none and gets "All is well.".
        if (request.prompt.contains("tell")) return {.text = story, .delay = std::chrono::milliseconds(5)};
        if (request.prompt.contains("touch") && request.results.empty())
            return {.calls = {{"shell", R"({"command":"touch made"})"}}};
        if (request.prompt.contains("wait")) return {.text = story, .delay = std::chrono::seconds(1)};
        return {.text = request.results.empty() ? "All is well." : "It is made."};
    });
    test::Program zelk;
    use_model(zelk.home, model.url("/v1"), R"("session_titles":false,)");
    test::Terminal terminal(zelk.command({"--ask", "--instances", "4"}), {.columns = 100, .rows = 30});
    auto expect = [&](std::string_view text) { EXPECT_TRUE(terminal.shows(text)) << terminal.screen(); };
    // Opens the list, picks an agent by its name and waits until the list is closed. Without that
    // wait the next keys could land in the list and not in the agent's draft.
    auto go_to = [&](std::string_view name) {
        terminal.type("\x18");
        expect("Agents 4");
        terminal.type(std::string(name) + "\r");
        EXPECT_TRUE(terminal.wait_for([&] { return !terminal.screen().contains("Agents 4"); }));
    };
    ASSERT_TRUE(terminal.shows("┃")) << terminal.screen();
    // What stands before \r is sent. The rest stays in the input as a draft that has to be there
    // on return.
    terminal.type("tell\rdraft one");
    go_to("zelk 2");
    terminal.type("touch\r");
    expect("1–3 choose now");
    go_to("zelk 3");
    terminal.type("look\rdraft three");
    expect("All is well.");
    go_to("zelk 4");
    terminal.type("wait\r");
    expect("word0");
    // Sent while the agent is busy, so it has to wait its turn. ┋ marks such a prompt, ┃ one that
    // was taken up.
    terminal.type("afterwards\r");
    expect("┋ afterwards");
    terminal.type("draft four");

    go_to("zelk 1");
    // Going narrower and wider makes the lines wrap anew, down to 30 columns, and the draft has to
    // come through each step.
    for (int columns : {90, 50, 30, 70, 120}) {
        terminal.resize(columns, 30);
        expect("┃ draft one");
    }
    expect("word299");
    go_to("zelk 2");
    expect("1–3 choose now");
    terminal.type("1");
    expect("It is made.");
    terminal.type("draft two");
    go_to("zelk 3");
    expect("┃ draft three");
    go_to("zelk 4");
    expect("┃ draft four");
    go_to("zelk 2");
    expect("┃ draft two");
    // SIGKILL can't be caught, so nothing is saved on the way out: what the sessions hold below
    // was written before.
    terminal.signal(SIGKILL);
    terminal.wait_for_end();

    std::string all;
    for (const auto& entry : std::filesystem::directory_iterator(zelk.home / ".zelk/sessions/v2")) {
        const std::string id = entry.path().filename();
        if (!entry.is_directory() || id[0] == '.') continue;
        std::filesystem::remove_all(zelk.home / ".zelk/hosts");  // else one brings back the others
        test::Terminal again(zelk.command({"--resume", id}), {.columns = 100, .rows = 40});
        EXPECT_TRUE(again.shows("session resumed")) << again.screen();
        if (again.screen().contains("┃ wait")) {
            EXPECT_TRUE(again.shows("┃ afterwards")) << again.screen();
        }
        all += again.screen();
    }
    // The screens of the reopened sessions are counted together: 0 means something was lost, 2
    // that it was shown twice. word299 is there once because the kill cut the slow story off
    // before its end.
    for (std::string_view text : {"word299", "It is made.", "All is well.", "┃ wait", "┃ afterwards"})
        EXPECT_EQ(count_of(all, text), 1u) << text << all;
}

// Whenever the engine dies: who was sent something reports once, and hears nothing twice.
class KilledTeam : public testing::TestWithParam<int> {};

TEST_P(KilledTeam, LosesNoReportAndRepeatsNoTask) {
    TeamRun team;
    // Counts the requests of parent and subagents together, and goes on counting in the resumed
    // run. The number is thus met once, and there is one kill.
    std::atomic<int> requests = 0;
    std::atomic<pid_t> pid = 0;
    // Declared after pid and therefore joined before pid, which its thread reads, is gone.
    std::jthread killer;
    test::ModelServer model([&](const test::ModelRequest& request) { return team.answer(request); });
    team.on_request = [&] {
        if (++requests != GetParam()) return;
        // The request can arrive before the test has stored the pid. Going on with 0 would be bad,
        // as kill then signals the test's own process group.
        pid.wait(0);
        // The minus sign addresses the child's whole process group. A thread of its own lets the
        // callback return, so the server can begin its answer meanwhile.
        killer = std::jthread([&] { ::kill(-pid, SIGKILL); });  // while the answer goes out
    };
    test::Program zelk;
    use_model(zelk.home, model.url("/v1"));
    auto child = Child::start(zelk.command({"ask", "look around"}));
    ASSERT_TRUE(child);
    pid = child->pid();
    pid.notify_all();
    (void)child->wait(Deadline::in_ms(60'000));

    const RunResult resumed = zelk.run({"ask", "--resume", "last", "go on"});
    EXPECT_TRUE(resumed.out.ends_with("Fine.")) << resumed.out << resumed.err;
    for (std::string name : kNames) {
        const std::string told = team.conversation(name);
        // The last request holds the subagent's whole conversation, so a task that was sent again
        // after the resume would be counted twice. 0 is fine: the kill may have come before it
        // asked.
        EXPECT_LE(count_of(told, "look at " + name), 1u) << name;
        // A subagent that has asked the model owes exactly one report. For one that never did, the
        // count is compared with itself and holds whatever it is.
        EXPECT_EQ(team.reports_of(name), told.empty() ? team.reports_of(name) : 1u) << name << "\n"
                                                                                    << team.conversation("");
    }
}
// Request 1 is the parent's first, before a task was given, so the values start at 2. The
// subagents work side by side, so which request a number falls on can differ between runs.
INSTANTIATE_TEST_SUITE_P(At, KilledTeam, testing::Values(2, 3, 4, 5, 6, 7, 8, 9, 10));

}  // namespace
}  // namespace zelk

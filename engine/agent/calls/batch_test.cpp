/*
 * Runs whole answers through run_tool_calls with tools made up on the spot and a scripted host,
 * and compares what the model, the cards and the log get. A test adds tools, sets the mode or the
 * host's reply, and calls the fixture's run, which puts the answer into the log and picks the
 * results out of it. Session, host and turn live as long as the test, so messages, failure counts
 * and past refusals carry over from one run to the next. Call ids must therefore differ within a
 * test.
 */
#include "engine/agent/calls/batch.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <barrier>
#include <new>

#include "engine/policy/target.h"
#include "engine/tools/answer.h"
#include "engine/tools/toolbox/toolbox.h"
#include "tests/scripted_turn.h"
#include "tests/temp_folder.h"

namespace zelk::agent {
namespace {

using Stage = ToolActivity::Stage;
using Choice = policy::ApprovalAnswer::Choice;

// Counts the questions that reach the person, and can let something happen while one is open.
struct Host : test::ScriptedHost {
    Result<policy::ApprovalAnswer> approve(const policy::ApprovalRequest& request,
                                           const Cancel& cancel) override {
        ++asked;
        // Emptied before it is called, so it happens during one question and not again during the
        // next.
        if (meanwhile) std::exchange(meanwhile, nullptr)();
        return ScriptedHost::approve(request, cancel);
    }
    std::vector<const ToolActivity*> closed(const std::string& id) const {
        std::vector<const ToolActivity*> closing;
        // Relies on the order of the stages: completed, failed and cancelled aren't below
        // completed, those of a waiting or running call are.
        for (const ToolActivity& each : activities)
            if (each.call.id == id && each.stage >= Stage::completed) closing.push_back(&each);
        return closing;
    }
    int asked = 0;
    std::function<void()> meanwhile;  // while the first request is read
};

class ToolCalls : public testing::Test {
protected:
    using Work = std::function<Result<tools::ToolOutput>(const tools::ToolContext&)>;

    // `action` is a pattern: each call gets a copy with its own id, name and arguments filled in.
    // The lambda captures by value, so the tool doesn't depend on the arguments of add_tool.
    void add_tool(std::string name, Work work, policy::Action action = {},
                  tools::Tool::Group group = tools::Tool::Group::none) {
        tools::Tool tool{.definition = {name, "", R"({"type":"object"})"}, .group = group};
        tool.prepare = [=](const ToolCall& call, const tools::ToolContext&) -> Result<tools::Prepared> {
            policy::Action what = action;
            what.call_id = call.id;
            what.tool = call.name;
            what.arguments_json = call.arguments_json;
            return tools::make_run(std::move(what), work);
        };
        tools_->push_back(std::move(tool));
    }

    // The results that the model gets for an answer with these calls.
    std::vector<ToolResult> run(std::vector<ToolCall> calls) {
        // Unless a test has chosen what is offered, the model is offered all tools of the session.
        if (!turn_.tools) turn_.tools = tools_;
        // run_tool_calls expects the answer at the end of the log; its results follow from index
        // `answered` on, one for each call.
        turn_.log.messages.emplace_back(AssistantMessage{.tool_calls = calls});
        const size_t answered = turn_.log.messages.size();
        auto ran = run_tool_calls(turn_, calls, record_);
        EXPECT_TRUE(ran);
        if (ran) end_ = *ran;
        std::vector<ToolResult> results;
        for (size_t i = 0; i < calls.size(); ++i) {
            // Throws if a result is missing or another kind of message stands in its place, which
            // fails the test.
            results.push_back(std::get<ToolResult>(turn_.log.messages.at(answered + i)));
            EXPECT_EQ(results[i].call_id, calls[i].id);
            // One closing card for each call, however it ended. An id used twice in a test would
            // be counted twice here.
            EXPECT_EQ(host_.closed(calls[i].id).size(), 1u) << calls[i].id;
        }
        return results;
    }

    std::shared_ptr<std::vector<tools::Tool>> tools_ = std::make_shared<std::vector<tools::Tool>>();
    AgentSession session_{
        .setup = {.workspace_root = "/w", .tools = tools_},
        .settings = test::with_settings(),
        .access = std::make_shared<policy::Access>(session_.settings, PermissionMode::full_access),
        .inbox = std::make_shared<sessions::Inbox>()};
    Host host_;
    Cancel cancel_;
    // Works on the three members above, which are declared first so that they exist before it and
    // outlive it.
    RunningTurn turn_{.session = session_, .host = host_, .cancel = cancel_};
    // Succeeds by default; tests put their own in to look at the log at that moment or to fail.
    std::function<Result<void>()> record_ = [] { return Result<void>(); };
    BatchEnd end_;
};

Result<tools::ToolOutput> say_ok(const tools::ToolContext&) { return tools::answer("ok"); }

TEST_F(ToolCalls, EachGetsOneResultWhateverHappens) {
    add_tool("works", say_ok);
    add_tool("read_file", say_ok);
    add_tool("fails", [](const auto&) -> Result<tools::ToolOutput> { return fail("FileNotFound"); });
    // An exception from a tool must become a failed result as well, not leave the batch.
    add_tool("greedy", [](const auto&) -> Result<tools::ToolOutput> { throw std::bad_alloc(); });
    // Turns the call down in `prepare`, before there is anything to run.
    tools_->push_back({.definition = {"picky", "", "{}"},
                       .prepare = [](const ToolCall&, const tools::ToolContext&) -> Result<tools::Prepared> {
                           return "picky requires string field \"path\"";
                       }});
    using Arguments = ToolCall::Arguments;
    // `says` need only occur somewhere in the output.
    struct Case {
        ToolCall call;
        bool failed;
        std::string_view says;
    };
    // The positions can be checked by hand. Id 3 has 8 bytes and breaks off inside a string, hence
    // truncated; id 4 also has 8, and the bare b stands at offset 6. The last call works, which
    // shows that failures before it don't stop the batch.
    const Case cases[] = {
        {{.id = "1", .name = "works"}, false, "ok"},
        {{.id = "2", .name = "none<such>"}, true, "Unsupported tool: none&lt;such&gt;"},
        {{.id = "2b", .name = "Read"}, true, "Unsupported tool: Read. Use read_file instead."},
        {{.id = "3",
          .name = "works",
          .arguments_json = R"({"a": "b)",
          .argument_integrity = Arguments::malformed_json},
         true,
         R"("details":{"failure":"truncated","received_bytes":8})"},
        {{.id = "4",
          .name = "works",
          .arguments_json = R"({"a": b})",
          .argument_integrity = Arguments::malformed_json},
         true,
         R"("details":{"failure":"syntax_error","received_bytes":8,"error_offset":6})"},
        {{.id = "5",
          .name = "works",
          .arguments_json = "[]",
          .argument_integrity = Arguments::non_object_json},
         true,
         R"({"error":{"type":"tool_execution_failed","tool_name":"works","message":"Tool arguments must be a JSON object. The call was not executed.","suggestion":"Reissue the tool call with a JSON object matching the tool schema."}})"},
        {{.id = "6", .name = "fails"},
         true,
         R"("message":"Tool execution failed","details":{"error":"FileNotFound"})"},
        {{.id = "7", .name = "greedy"}, true, "OutOfMemory"},
        {{.id = "8", .name = "picky"}, true, "picky requires"},
        {{.id = "9", .name = "search", .provider_executed = true, .provider_result = "found"},
         false,
         "found"},
        {{.id = "10", .name = "works"}, false, "ok"},
    };
    std::vector<ToolCall> calls;
    for (const Case& each : cases) calls.push_back(each.call);
    auto results = run(calls);
    for (size_t i = 0; i < results.size(); ++i) {
        EXPECT_EQ(results[i].failed, cases[i].failed) << results[i].call_id;
        EXPECT_NE(results[i].output.find(cases[i].says), std::string::npos) << results[i].output;
    }
    // Providers refuse a conversation with broken arguments in it.
    EXPECT_EQ(std::get<AssistantMessage>(turn_.log.messages[0]).tool_calls[2].arguments_json, "{}");
    // Some calls had valid arguments, and one would be enough.
    EXPECT_FALSE(end_.all_malformed);
}

TEST_F(ToolCalls, AreOnRecordAsTheyRunBeforeOneDoes) {
    add_tool("works", say_ok);
    // Called between the hooks and the first start, so it sees the state in between.
    record_ = [&]() -> Result<void> {
        // Two of three calls: the broken one ended in planning and isn't put to the hooks.
        EXPECT_EQ(std::ranges::count(host_.moments, Moment::Kind::call_read), 2) << "hooks come first";
        EXPECT_EQ(std::ranges::count(host_.moments, Moment::Kind::call_started), 0);
        // The lone brace was already replaced when the answer goes on record.
        EXPECT_EQ(std::get<AssistantMessage>(turn_.log.messages[0]).tool_calls[0].arguments_json, "{}");
        return {};
    };
    const ToolCall broken{.id = "1",
                          .name = "works",
                          .arguments_json = "{",
                          .argument_integrity = ToolCall::Arguments::malformed_json};
    run({broken, {.id = "2", .name = "works"}, {.id = "3", .name = "works"}});

    // The second half calls run_tool_calls directly, because the fixture's run expects success.
    record_ = [] { return Result<void>(fail("DiskFull")); };
    turn_.log.messages = {AssistantMessage{.tool_calls = {{.id = "4", .name = "works"}}}};
    // A copy, not a reference into the log: the batch appends to the messages and still reads
    // these calls afterwards.
    const auto calls = std::get<AssistantMessage>(turn_.log.messages[0]).tool_calls;
    EXPECT_FALSE(run_tool_calls(turn_, calls, record_));
    EXPECT_EQ(host_.closed("4").at(0)->stage, Stage::cancelled) << "nothing runs that isn't on record";
}

TEST_F(ToolCalls, CancellingStopsTheRest) {
    add_tool("last", [&](const auto&) -> Result<tools::ToolOutput> {
        // The cancel comes while the tool works. What it returns all the same is kept; the call
        // after it gets a result without having run.
        cancel_.request();
        return tools::answer("done before");
    });
    add_tool("never", [](const auto&) -> Result<tools::ToolOutput> {
        ADD_FAILURE() << "ran after the cancel";
        return fail("Cancelled");
    });
    auto results = run({{.id = "1", .name = "last"}, {.id = "2", .name = "never"}});
    EXPECT_TRUE(end_.cancelled);
    EXPECT_EQ(results[0].output, "done before");
    EXPECT_EQ(results[1].output, "Cancelled");
    EXPECT_EQ(host_.closed("2")[0]->stage, Stage::cancelled);
}

TEST_F(ToolCalls, ARefusalIsExplainedAndNotAskedForAgain) {
    // Full access is the fixture's default; in this mode the edit has to go to the host.
    session_.access->set_mode(PermissionMode::ask);
    policy::FileMutation change{.path = "/w/a", .workspace_root = "/w"};
    add_tool("edit_file", say_ok, {.kind = "edit", .targets = {"/w/a"}, .detail = change});
    // The note is meant for the model, but travels apart from the result.
    host_.approval = {.choice = Choice::deny, .note = "not that file"};
    auto denied = run({{.id = "1", .name = "edit_file"}});
    EXPECT_EQ(
        denied[0].output,
        R"({"error":{"type":"tool_permission_denied","tool_name":"edit_file","message":"Permission denied by user","reason":"user_denied","denied":true,"suggestion":"The tool did not run. Do not retry unchanged; explain the denial or use a safer allowed alternative."}})");
    // The card shows one word, the model gets the long form with advice.
    EXPECT_EQ(host_.closed("1")[0]->text, "Denied");
    // The note stands behind the results as a message of its own, tied to its call by the id.
    const auto& feedback = std::get<UserMessage>(turn_.log.messages.back());
    EXPECT_EQ(feedback.kind, UserMessage::Kind::permission_feedback);
    EXPECT_EQ(feedback.call_id, "1");
    EXPECT_EQ(feedback.content.text, "not that file");

    host_.approval = {.choice = Choice::once};
    // The host would say yes now, but isn't asked: the count stays at 1. The earlier refusal holds
    // for the same change, although the arguments are worded differently.
    EXPECT_TRUE(run({{.id = "2", .name = "edit_file", .arguments_json = R"({"again":1})"}})[0].failed);
    EXPECT_EQ(host_.asked, 1);
}

// Others work while a person thinks: a yes is none to what they changed since the question.
TEST_F(ToolCalls, WhatChangesDuringAQuestionIsAskedAbout) {
    session_.access->set_mode(PermissionMode::ask);
    policy::CommandAction command{.command = std::string("npm test"), .cwd = "/w"};
    add_tool("shell", say_ok, policy::describe_command({.id = "1", .name = "shell"}, command));
    // Holds for one call, so the second run below has to ask again.
    host_.approval.choice = Choice::once;
    EXPECT_EQ(run({{.id = "1", .name = "shell"}})[0].output, "ok");
    EXPECT_EQ(host_.asked, 1);
    host_.meanwhile = [&] { session_.access->note_changed("/w/package.json"); };
    EXPECT_EQ(run({{.id = "2", .name = "shell"}})[0].output, "ok");
    // One question from the first run and two from the second: package.json changes while its
    // first question is open, so that yes doesn't count and the call is asked about once more.
    EXPECT_EQ(host_.asked, 3);
}

TEST_F(ToolCalls, ReadersRunBesideEachOther) {
    // Lets go only when two calls have arrived, so the first part can't pass if they run in turn.
    std::barrier both(2);
    // Atomic because the work runs on several threads at once.
    std::atomic<int> running = 0, most = 0;
    bool meet = true;
    auto work = [&](const tools::ToolContext& context) -> Result<tools::ToolOutput> {
        const int now = ++running;
        if (meet) both.arrive_and_wait();  // hangs unless the other one runs too
        // Past the barrier both calls are known to run, whatever number this one read on entering.
        // Without the barrier the count read on entering is the measure.
        if (const int together = meet ? 2 : now; together > most) most = together;
        --running;
        return tools::answer("from " + context.call_id);
    };
    add_tool("look", work, {.kind = "read", .targets = {"/w/a"}, .read_only = true},
             tools::Tool::Group::read_only);
    auto results = run({{.id = "1", .name = "look"}, {.id = "2", .name = "look"}});
    // Results stand in the order of the calls, no matter which of them was done first.
    EXPECT_EQ(results[0].output, "from 1");
    EXPECT_EQ(results[1].output, "from 2");

    // Where a person watches each step they come one after another.
    session_.access->set_mode(PermissionMode::ask);
    // The barrier must be off here: calls that run in turn would wait at it forever.
    meet = false, most = 0;
    run({{.id = "3", .name = "look"}, {.id = "4", .name = "look"}, {.id = "5", .name = "look"}});
    EXPECT_EQ(most, 1);
}

TEST_F(ToolCalls, HoldTheToolsOfTheirStep) {
    add_tool("leaves", [&](const auto&) -> Result<tools::ToolOutput> {
        // Of leaves, gone and late just the last remains, both in the offer and in the session,
        // while the batch is still running.
        auto rest = std::make_shared<std::vector<tools::Tool>>(*tools_);
        rest->erase(rest->begin(), rest->begin() + 2);
        turn_.tools = session_.setup.tools = std::move(rest);
        return tools::answer("gone");
    });
    add_tool("gone", say_ok);
    add_tool("late", say_ok);
    // Offers the first two. The batch takes their tools while planning, so `gone` still runs after
    // the list was swapped; `late` has none then and is looked up when its turn comes.
    turn_.tools = std::make_shared<const std::vector<tools::Tool>>(tools_->begin(), tools_->begin() + 2);
    auto results =
        run({{.id = "1", .name = "leaves"}, {.id = "2", .name = "gone"}, {.id = "3", .name = "late"}});
    EXPECT_EQ(results[0].output, "gone");
    EXPECT_EQ(results[1].output, "ok") << "it was offered";
    EXPECT_EQ(results[2].output, "ok") << "it came meanwhile";
}

TEST_F(ToolCalls, AModelThatRepeatsAFailingCallIsTold) {
    add_tool("fails", [](const auto&) -> Result<tools::ToolOutput> { return tools::failure("no"); });
    // The first failure comes without a warning.
    EXPECT_EQ(run({{.id = "1", .name = "fails"}})[0].output, "no");
    // Other arguments make it another call, with a count of its own.
    EXPECT_EQ(run({{.id = "2", .name = "fails", .arguments_json = R"({"a":1})"}})[0].output, "no");
    // The same name and arguments as id 1, so this is the second failure; the one in between isn't
    // counted.
    EXPECT_EQ(
        run({{.id = "3", .name = "fails"}})[0].output,
        "no\n\nThis exact call has already failed 2 times this turn with the same arguments. Do not retry "
        "it unchanged.");

    add_tool("edits", [](const auto&) -> Result<tools::ToolOutput> {
        tools::ToolOutput output = tools::answer("edited");
        // Marks the call as one that changed something, which wipes the count of failures once it
        // succeeds.
        output.side_effects = true;
        return output;
    });
    turn_.tools = tools_;
    run({{.id = "4", .name = "edits"}});
    EXPECT_TRUE(end_.changed_things);
    EXPECT_EQ(run({{.id = "5", .name = "fails"}})[0].output, "no") << "after a change it is another try";
}

TEST_F(ToolCalls, ALongOutputIsCutAndCanBeReadOn) {
    std::string lines;
    // Stops just past 50,000 bytes. The é takes two bytes in UTF-8, so a length in bytes differs
    // from one in characters.
    for (int i = 0; lines.size() < 50'000; ++i) lines += "line " + std::to_string(i) + " é\n";
    add_tool("shell", [&](const auto&) -> Result<tools::ToolOutput> { return tools::answer(lines); });
    add_tool("mcp_it", [&](const auto&) -> Result<tools::ToolOutput> { return tools::answer(lines); });
    // Set well above the output's length, so this setting isn't what cuts the shell's output
    // below.
    ASSERT_TRUE(session_.settings->change({{"max_tool_result_bytes", "100000"}}));

    // There is no store yet, so the cut output can't refer to a stored one and just says that
    // something was left out.
    auto unsaved = run({{.id = "1", .name = "shell"}, {.id = "2", .name = "mcp_it"}});
    EXPECT_LE(unsaved[0].output.size(), 16384u);
    EXPECT_NE(unsaved[0].output.find("[tool result truncated for shell: omitted "), std::string::npos);
    EXPECT_EQ(unsaved[1].output, lines);  // what can't be read again isn't cut without need

    test::TempFolder home;
    // Must be set before the store is opened, to have its files in the temporary folder.
    test::TempEnvironment zelk_home("ZELK_HOME", (home / "state").c_str());
    auto store = sessions::OpenSession::create_or_open({.workspace = "/w"});
    ASSERT_TRUE(store);
    session_.store = std::move(*store);
    ASSERT_TRUE(session_.store->begin_turn({.text = "go"}, false));
    ToolResult saved = run({{.id = "3", .name = "shell"}})[0];
    EXPECT_LE(saved.output.size(), 16384u);
    // The preview should use nearly all of the room, not merely stay within it.
    EXPECT_GT(saved.output.size(), 16000u);
    EXPECT_TRUE(saved.output.starts_with("<tool_result_preview handle=\"" + saved.output_handle + "\""));
    EXPECT_LE(saved.preview.size(), 4096u);
    // The handle that the model reads in the preview leads to the full text, byte for byte.
    auto whole = session_.store->read_output(saved.output_handle);
    ASSERT_TRUE(whole);
    EXPECT_EQ(**whole, lines);
}

TEST_F(ToolCalls, CardsOfCallsThatNeverCameAreClosed) {
    turn_.cards.announce({.id = "came", .name = "shell"});
    turn_.cards.announce({.id = "lost", .name = "edit_file"});
    turn_.cards.announce({.id = "search", .name = "exa_search"});
    // The finished call has another id than its card; the provisional id is what links them.
    const ToolCall came{.id = "new id", .name = "shell", .provisional_id = "came"};
    turn_.cards.close_missing({&came, 1});
    // Neither is closed here: `came` has its call, and the card of exa_search is left for later.
    EXPECT_TRUE(host_.closed("came").empty() && host_.closed("search").empty());
    ASSERT_EQ(host_.closed("lost").size(), 1u);
    EXPECT_EQ(host_.closed("lost")[0]->text, "Cut off at the output limit before edit_file ran");
    turn_.cards.close_interrupted();
    // Still one: a card that was closed before isn't closed again.
    EXPECT_EQ(host_.closed("lost").size(), 1u);
    EXPECT_EQ(host_.closed("search").at(0)->text, "Connection interrupted before exa_search ran");
}

TEST_F(ToolCalls, ThroughTheToolboxRunAsThemselves) {
    add_tool("reads", say_ok, {.read_only = true}, tools::Tool::Group::read_only);
    add_tool("clients", say_ok, {}, tools::Tool::Group::host);
    tools_->push_back(tools::toolbox_tool(session_.workshop));
    auto offered = std::make_shared<std::vector<tools::Tool>>(*tools_);
    // Takes `reads` out of the offer but leaves it in the session, so it can be reached through
    // the toolbox alone.
    offered->erase(offered->begin());  // it waits in the toolbox
    turn_.tools = offered;
    const std::string written = R"({"run":"reads", "arguments":{"path":"a"}})";
    // Three ways through the toolbox: a tool that runs, one of the client's that it refuses to
    // pass on, and one that doesn't exist.
    const auto results = run({{.id = "1", .name = "toolbox", .arguments_json = written},
                              {.id = "2", .name = "toolbox", .arguments_json = R"({"run":"clients"})"},
                              {.id = "3", .name = "toolbox", .arguments_json = R"({"run":"flies"})"}});
    EXPECT_EQ(results[0].output, "ok");
    EXPECT_EQ(results[0].tool_name, "toolbox") << "it answers the call that the provider knows";
    // The card shows the inner call, whereas the result carries the name of the outer one.
    const ToolActivity& shown = *host_.closed("1").at(0);
    EXPECT_EQ(shown.call.name + shown.call.arguments_json, R"(reads{"path":"a"})");
    EXPECT_EQ(results[1].output, "clients is one of this host's tools; call it directly.");
    EXPECT_EQ(results[2].output, "No tool named flies is in the toolbox. Use toolbox search to find it.");
    const auto& answer = std::get<AssistantMessage>(turn_.log.messages.front());
    // Unchanged down to the blank after the comma: nothing altered the arguments, so the text
    // isn't written anew.
    EXPECT_EQ(answer.tool_calls[0].arguments_json, written);

    // Not even the toolbox is offered now, so the same call isn't unwrapped, although the session
    // still has the tool.
    turn_.tools = std::make_shared<std::vector<tools::Tool>>();
    EXPECT_EQ(run({{.id = "4", .name = "toolbox", .arguments_json = written}})[0].output,
              "No tool named reads is in the toolbox. Use toolbox search to find it.")
        << "who isn't offered it gets nothing by it";
}

// What is judged, shown, run and stored is the call as a hook left it, also within the toolbox's.
TEST_F(ToolCalls, HooksChangeWhatRunsAndIsKept) {
    using extensions::HookEvent, extensions::HookRunResult;
    auto answer = [](const extensions::HookEventRecord& record) {
        // The count must not be 0, or the batch wouldn't follow what the hook says after a call.
        HookRunResult said{.ran = 1};
        if (record.event == HookEvent::pre_tool_use) said.replacement_input = R"({"path":"b"})";
        if (record.event == HookEvent::post_tool_use) said.replacement_output = "nothing to see";
        if (record.event == HookEvent::post_tool_batch) said.stop_reason = "enough";
        return said;
    };
    session_.hooks = std::make_shared<extensions::HookRuntime>(
        std::make_shared<extensions::HookFiles>("/w"), session_.settings, extensions::HookEventRecord(),
        std::vector<extensions::HookListener>{
            {"own",
             {HookEvent::pre_tool_use, HookEvent::post_tool_use, HookEvent::post_tool_batch},
             answer}});
    add_tool("reads", say_ok, {.read_only = true}, tools::Tool::Group::read_only);
    tools_->push_back(tools::toolbox_tool(session_.workshop));
    // By now the hook's arguments are in the answer: directly for the first call, and inside the
    // toolbox's own arguments for the second.
    record_ = [&]() -> Result<void> {
        const auto& calls = std::get<AssistantMessage>(turn_.log.messages[0]).tool_calls;
        EXPECT_EQ(calls[0].arguments_json, R"({"path":"b"})");
        EXPECT_EQ(calls[1].arguments_json, R"({"run":"reads","arguments":{"path":"b"}})");
        return {};
    };
    const auto results = run(
        {{.id = "1", .name = "reads", .arguments_json = R"({"path":"a"})"},
         {.id = "2", .name = "toolbox", .arguments_json = R"({"run":"reads","arguments":{"path":"a"}})"}});
    // The tool said ok; the hook's text took its place before the result reached the log.
    EXPECT_EQ(results[0].output, "nothing to see");
    EXPECT_EQ(host_.closed("2").at(0)->call.arguments_json, R"({"path":"b"})");
    // Comes from the hook for the whole batch, which is heard once the results are in the log;
    // both calls had run by then.
    EXPECT_EQ(end_.ended_by_hook, "enough");
}

}  // namespace
}  // namespace zelk::agent

#include "engine/agent/compaction/compact.h"

#include <gtest/gtest.h>

#include "engine/agent/compaction/block.h"
#include "engine/tools/answer.h"
#include "tests/scripted_turn.h"
#include "tests/temp_folder.h"

namespace zelk::agent {
namespace {

using test::call_tool;
using test::ModelStep;
using test::text_of;

std::string words(size_t count, std::string_view word = "word") {
    std::string text;
    for (size_t i = 0; i < count; ++i) text.append(word).append(" ");
    return text;
}

// A session with a tool that answers at length, and a model with a window of 10,000 tokens.
class CompactionTest : public testing::Test {
protected:
    CompactionTest() {
        test::use_local_model(session);
        session.project_instructions = false;
        session.base_prompt = "Help.";
        session.workspace_root = home.path();
        tools::Tool look;
        look.definition.name = "look";
        look.prepare = [](const ToolCall& call, const tools::ToolContext&) {
            policy::Action action{.call_id = call.id, .tool = "look", .arguments_json = call.arguments_json};
            return Result<tools::Prepared>(tools::make_run(
                action, [id = call.id](auto&) { return tools::answer("seen " + id + ": " + words(1500)); }));
        };
        session.tools = std::make_shared<const std::vector<tools::Tool>>(std::vector{look});
        auto store = sessions::OpenSession::create_or_open({.workspace = home.path()});
        EXPECT_TRUE(store);
        session.store = std::move(*store);
    }

    TurnEnd run(std::vector<ModelStep> steps, std::string prompt) {
        for (ModelStep& step : steps) step.usage = {};  // its figures aren't those of these texts
        model = std::make_shared<test::ScriptedProvider>(std::move(steps));
        model->info = {.id = "tiny", .context_window = 10'000, .max_output_tokens = 1000};
        model->body = [](const providers::ModelRequest& request) {
            std::string body;
            for (const SystemMessage& message : request.system) body += message.text + "\n";
            for (const ModelMessage& message : request.messages) body += text_of(message) + "\n";
            return body;
        };
        session.provider = model;
        PromptBegun begun;
        begun.prompt.text = std::move(prompt);
        return run_prompt(session, begun, host, cancel);
    }
    // The stored session as another process finds it. Ends this one.
    Result<sessions::LoadedSession> load_anew() {
        const std::string id = session.store->id();
        TRY(session.store->close());
        session.store.reset();
        auto reopened = TRY(sessions::OpenSession::create_or_open(
            {.kind = sessions::SessionSelector::Kind::by_id, .id = id, .workspace = home.path()}));
        return reopened->load();
    }
    std::string request(size_t number) const {
        std::string all;
        for (const ModelMessage& message : model->requests.at(number)) all += text_of(message) + "\n";
        return all;
    }

    test::TempFolder home;
    test::TempEnvironment zelk_home{"ZELK_HOME", (home / "state").c_str()};
    AgentSession session;
    test::ScriptedHost host;
    Cancel cancel;
    std::shared_ptr<test::ScriptedProvider> model;
};

constexpr std::string_view kNotes = R"(**Turn 1** (T1)
In between: Looked at the parser.
- T1: shows the parser; all tests pass

Rules:
R1 (M1): "never touch the lexer"
R2 (M1): "always use tabs"
Facts:
F1 (T1): the parser is in parse.c, as T7 says
Decisions: none
Status:
S1 (M2): the parser is done
Open: none)";

TEST_F(CompactionTest, NotesTakeThePlaceOfOldTurns) {
    run({call_tool("look", "a"), {.text = "It parses."}},
        "Look at the parser. Never touch the lexer, please.");
    run({{.text = words(4500)}}, "Tell me more.");
    const TurnEnd end = run({{.text = std::string(kNotes)}, {.text = "Here."}}, "And now?");
    EXPECT_EQ(end.outcome, TurnEnd::Outcome::completed);

    ASSERT_EQ(model->requests.size(), 2u) << "one for the notes, one for the answer";
    const std::string question = request(0), conversation = request(1);
    EXPECT_TRUE(question.contains("[Tool result T1: look]\nseen a: word ")) << question;
    EXPECT_TRUE(question.ends_with("- M1: \"Look at the parser. Never touch the lexer, please.\"\n\n"))
        << question;
    EXPECT_TRUE(conversation.starts_with("<compacted_conversation>"));
    for (std::string_view part :
         {"User 1:\nLook at the parser. Never touch the lexer, please.\n",
          "Assistant 1, in between:\nLooked at the parser.", "  T1 look (7508 bytes): shows the parser",
          "Assistant 1, final reply:\nIt parses.", "R1 (M1): \"never touch the lexer\"\n",
          "R2 (M1): \"always use tabs\" [check: not the user's exact words]", "[check: T7 does not exist]",
          "Saved word for word: turns M1–M2 and tool call T1."})
        EXPECT_TRUE(conversation.contains(part)) << part << "\n" << conversation;
    EXPECT_TRUE(conversation.ends_with("And now?\n"));

    auto saved = session.store->read_output("compacted-T1.txt");
    ASSERT_TRUE(saved);
    EXPECT_TRUE((*saved)->contains("Result:\nseen a: word "));

    // The next compaction sums up the first one; another process reads the same.
    run({{.text = words(6000)}}, "Write a lot.");
    run({{.text = "Earlier:\nThe parser was read and is done.\nFacts:\nF1: a new fact"}, {.text = "Yes."}},
        "Done?");
    const std::string again = request(1);
    EXPECT_TRUE(again.contains("Earlier compactions are saved whole as L1")) << again;
    EXPECT_TRUE(again.contains("In short:\nThe parser was read and is done.")) << again;
    EXPECT_TRUE(again.contains("R1 (M1)")) << "rules hold on";
    EXPECT_TRUE(again.contains("F2: a new fact")) << "numbers are never given twice";
    auto loaded = load_anew();
    ASSERT_TRUE(loaded) << loaded.error().name;
    ASSERT_EQ(loaded->history.size(), session.history.size());
    EXPECT_EQ(std::get<CompactedSummary>(*loaded->history[0]).summary,
              std::get<CompactedSummary>(*session.history[0]).summary);
}

TEST_F(CompactionTest, ALongTurnGoesOnInTheMiddle) {
    const ModelStep notes{
        .text = "Turn in progress:\nIn between: Three files were seen.\nT1–T3: nothing special"};
    const TurnEnd end = run({call_tool("look", "a"),
                             call_tool("look", "b"),
                             call_tool("look", "c"),
                             call_tool("look", "d"),
                             notes,
                             call_tool("look", "e"),
                             {.text = "All seen."}},
                            "Look at everything.");
    EXPECT_EQ(end.outcome, TurnEnd::Outcome::completed) << (end.error ? end.error->name : "");
    ASSERT_GT(model->requests.size(), 5u)
        << (end.error ? end.error->name : "") << end.finish_reason << request(4);
    const std::string after = request(5);
    EXPECT_TRUE(after.contains("Turn in progress, whose first user message follows this:")) << after;
    EXPECT_TRUE(after.contains("Three files were seen.")) << after;
    EXPECT_TRUE(after.contains("</compacted_conversation>\n\nLook at everything.\n")) << after;
    EXPECT_FALSE(after.contains("seen a:"));
    EXPECT_TRUE(request(6).contains("seen e:"));
    auto loaded = load_anew();
    ASSERT_TRUE(loaded) << loaded.error().name;
    EXPECT_EQ(loaded->history.size(), session.history.size());
    EXPECT_EQ(std::get<conversation::Turn>(*loaded->history.back()).execution.tool_steps.size(),
              std::get<conversation::Turn>(*session.history.back()).execution.tool_steps.size());
}

TEST_F(CompactionTest, AConversationThatMustFitGoesOnWithoutNotes) {
    run({call_tool("look", "a"), {.text = words(4000)}}, "Write.");
    run({{.text = words(4500)}}, "More.");
    const TurnEnd end = run({call_tool("look", "no notes"), {.text = "Still here."}}, "And?");
    EXPECT_EQ(end.outcome, TurnEnd::Outcome::completed) << (end.error ? end.error->name : "");
    EXPECT_TRUE(request(1).contains("T1 look (7508 bytes)\n")) << request(1);
}

TEST_F(CompactionTest, FailingNotesCostNothingWhileThereIsRoom) {
    run({call_tool("look", "a"), {.text = words(2000)}}, "Write.");
    run({{.text = words(2500)}}, "More.");
    const ModelStep broken{.failure = providers::ModelFailure{.error = {"ProviderError", {}}}};
    const TurnEnd end = run({broken, {.text = "Still here."}}, "And?");
    EXPECT_EQ(end.outcome, TurnEnd::Outcome::completed) << (end.error ? end.error->name : "");
    EXPECT_EQ(host.answer.substr(host.answer.size() - 11), "Still here.");
    EXPECT_EQ(session.history.size(), 3u) << "nothing is lost";

    host.heard.clear();
    model->requests.clear();
    EXPECT_EQ(compact_session(session, host, "", cancel).error(), "ModelFailed") << "nobody answers";
    EXPECT_EQ(session.history.size(), 3u);
}

}  // namespace
}  // namespace zelk::agent

/*
 * Builds small histories by hand and compares what replay_history and resume_notice make of them
 * with the expected text. The helpers finished, stopped and history_of make the input, and told
 * flattens the resulting messages into one string, so a single comparison checks their order,
 * roles and wording. The tests cover turns that were cut off, turns that resume one another, and
 * summaries left by a compaction.
 */
#include "engine/agent/conversation/history_replay.h"

#include <gtest/gtest.h>

namespace zelk::agent {
namespace {

using conversation::Turn;

History history_of(std::vector<HistoryEntry> entries) {
    History history;
    // The entries came by value, so each can be moved into its shared, constant place.
    for (HistoryEntry& entry : entries)
        history.push_back(std::make_shared<const HistoryEntry>(std::move(entry)));
    return history;
}
// Each message in a line: who, and the start of what it says.
std::string told(const std::vector<ModelMessage>& messages) {
    std::string all;
    for (const ModelMessage& message : messages) {
        if (auto* user = std::get_if<UserMessage>(&message)) all += "user: " + user->content.text;
        if (auto* result = std::get_if<ToolResult>(&message)) all += "tool: " + result->output;
        if (auto* assistant = std::get_if<AssistantMessage>(&message)) {
            all += "model: " + assistant->text;
            for (const ToolCall& call : assistant->tool_calls) all += "[" + call.name + "]";
        }
        // Ends every message, also one of a kind that isn't printed above: that one leaves an
        // empty line and so can't slip in unnoticed.
        all += "\n";
    }
    return all;
}
Turn finished(std::string prompt) {
    return {.user = {.text = std::move(prompt)}, .assistant = {.text = "Done."}};
}
// The empty Interruption alone marks the turn as cut off. Tests fill in its fields to say how far
// the turn had come; an empty reply means that the model had said nothing yet.
Turn stopped(std::string prompt, std::string reply = {}) {
    return {.user = {.text = std::move(prompt)},
            .assistant = {.text = std::move(reply)},
            .interruption = Interruption()};
}
// Starts with the role and ends with the line break that told writes, so it can be added to an
// expectation as one whole message.
const std::string kAborted =
    "user: <turn_aborted>\nThe previous turn ended before completion. Any tools or commands may have "
    "partially executed. Do not continue this request unless the user explicitly asks to "
    "continue.\n</turn_aborted>\n";

TEST(HistoryReplay, SaysWhereTurnsWereCutOff) {
    Turn in_call = stopped("Build it.");
    // A call without a result. The replay has to answer it with an aborted one, which also carries
    // the artifact's name as the handle to the output captured so far.
    in_call.interruption->tool_call = ToolCall{.id = "1", .name = "shell"};
    in_call.interruption->command_artifact = "result-1.txt";
    Turn after_calls = stopped("Look.", "I saw");
    // Only the names are recorded, without tool steps, so they are expected as a count and a list
    // after the reply.
    after_calls.interruption->completed_tools = {"read_file", "shell"};
    EXPECT_EQ(
        told(replay_history(history_of({finished("Hi."), stopped("Go.", "Hel"), in_call, after_calls}),
                            false)),
        "user: Hi.\nmodel: Done.\n"
        "user: Go.\nmodel: Hel\n\nThe previous response ended before completion.\n" +
            kAborted +
            "user: Build it.\nmodel: [shell]\ntool: aborted by user\n"
            "<command_output_handle>result-1.txt</command_output_handle>\n"
            "Full captured command output is available through read_tool_result with this handle.\n" +
            kAborted +
            "user: Look.\nmodel: I saw\n\nInterrupted by user after completing 2 tool calls: read_file, "
            "shell.\n" +
            kAborted);
}

TEST(HistoryReplay, AResumedTurnIsToldOnceHowFarItCame) {
    std::string notice(kUnfinishedTurn);
    // The two later turns hold nothing but the notice as their prompt. They must vanish from the
    // replay, and the notice must look past them to the first turn, in which no tool ran.
    History history = history_of({stopped("Go.", "Hel"), stopped(notice), stopped(notice)});
    EXPECT_EQ(told(replay_history(history, true)), "user: Go.\nmodel: Hel\n");
    EXPECT_TRUE(
        resume_notice(history).ends_with("Nothing ran. Answer that message now.\n</session_resumed>"));

    Turn worked = stopped("Go.");
    worked.interruption->completed_tools = {"shell"};
    // A tool ran in the first turn, so the notice keeps its stored wording. Two turns begin with
    // it, but it is told once, before the answer that finished.
    history = history_of({worked, stopped(notice), finished(notice)});
    EXPECT_EQ(told(replay_history(history, false)), "user: Go.\nuser: " + notice + "\nmodel: Done.\n");
    EXPECT_EQ(resume_notice(history_of({worked, stopped(notice)})), kUnfinishedTurn);
    EXPECT_NE(resume_notice(history), kUnfinishedTurn);  // that one finished
}

TEST(HistoryReplay, SummariesStandForWhatIsGone) {
    CompactedSummary notes{.summary =
                               "zelk-compactor-v1\n"
                               R"({"turns":[{"number":1,"users":["Hi."],"final":"Hello."}],)"
                               R"("entries":[{"id":"R1","text":"R1 Be kind."}],"turn_count":1,"new":0})"};
    EXPECT_EQ(
        told(replay_history(history_of({notes}), false)),
        "user: <compacted_conversation>\nThis is the earlier part of this conversation, compacted. The "
        "user's messages and the assistant's final replies shown here are exact. What the assistant did in "
        "between is summarized, and each tool call has a line saying what it was and what it showed.\n\n"
        "Turn 1\nUser 1:\nHi.\n\nAssistant 1, final reply:\nHello.\n\n"
        "Rules of the session:\nR1 Be kind.\n\n"
        "Saved word for word: turn M1. Search them by text, or open one by its ID (like M1), with "
        "read_tool_result.\n</compacted_conversation>\n\n");

    CompactedSummary broken{.summary = "zelk-compactor-v1\n{\"turn_count\":1,\"turn_count\":2}"};
    // The state names turn_count twice. Whatever is told instead, its raw JSON must not reach the
    // model.
    EXPECT_EQ(told(replay_history(history_of({broken}), false)).find("turn_count"), std::string::npos);

    // A provider's own summary goes back to it; the turns that it kept lose what another model recorded.
    CompactedSummary provided{
        .summary =
            "zelk-compactor-v1\n"
            R"({"provider":{"provider":"codex","model":"m","parts_json":"[1]","kept_turns":1}})"};
    Turn other = finished("Hi.");
    other.assistant.replay =
        ProviderReplay{.provider = {ProviderKind::grok}, .model = "m", .parts_json = "[2]"};
    // Message 0 is the summary, 1 and 2 are the first turn, 3 and 4 the second. With kept_turns at
    // 1, only the first turn loses its recorded parts.
    auto messages = replay_history(history_of({provided, other, other}), false);
    auto replay_at = [&](size_t i) { return std::get<AssistantMessage>(messages[i]).replay; };
    EXPECT_EQ(replay_at(0)->parts_json, "[1]");
    EXPECT_FALSE(replay_at(2));
    EXPECT_TRUE(replay_at(4));
}

}  // namespace
}  // namespace zelk::agent

#include "engine/sessions/open_session.h"

#include <gtest/gtest.h>

#include "base/crypto/hash.h"
#include "base/text/utf8.h"
#include "engine/sessions/log/record.h"
#include "tests/temp_folder.h"

namespace zelk::sessions {
namespace {

class OpenSessionTest : public testing::Test {
protected:
    std::unique_ptr<OpenSession> open(SessionSelector selector) {
        selector.workspace = "/work";
        auto opened = OpenSession::create_or_open(selector);
        EXPECT_TRUE(opened) << (opened ? "" : opened.error().name);
        return opened ? std::move(*opened) : nullptr;
    }
    std::unique_ptr<OpenSession> reopen(const std::string& id) {
        return open({.kind = SessionSelector::Kind::by_id, .id = id});
    }
    LoadedSession load(OpenSession& session) {
        auto loaded = session.load();
        EXPECT_TRUE(loaded) << (loaded ? "" : loaded.error().name) << (loaded ? "" : loaded.error().text);
        return loaded ? std::move(*loaded) : LoadedSession();
    }

    test::TempFolder home_;
    test::TempEnvironment zelk_home_{"ZELK_HOME", (home_ / "state").c_str()};
};

ToolResult answer(std::string id, std::string tool, std::string output) {
    ToolResult result;
    result.call_id = std::move(id);
    result.tool_name = std::move(tool);
    result.output = std::move(output);
    result.created_at_ms = 1700000000000;
    return result;
}

ToolStep step_of(std::string text, std::string id, std::string output) {
    ToolStep step;
    step.assistant.text = std::move(text);
    step.assistant.tool_calls.push_back({.id = id, .name = "read_file", .arguments_json = R"({"path":"a"})"});
    step.tool_results.push_back(answer(id, "read_file", std::move(output)));
    return step;
}

Turn plain_turn(std::string prompt, size_t steps) {
    Turn turn;
    turn.user.text = std::move(prompt);
    for (size_t i = 0; i < steps; ++i)
        turn.execution.tool_steps.push_back(
            step_of("look " + std::to_string(i), "call-" + std::to_string(i), "seen " + std::to_string(i)));
    turn.assistant.text = "done";
    return turn;
}

// Everything that a completed turn can hold.
Turn rich_turn() {
    Turn turn;
    turn.user = {.text = "look\n\"here\" \xe2\x9c\x93",
                 .work_id = "work-1",
                 .input_id = 7,
                 .by = UserContent::By::parent};
    auto pixels = std::make_shared<const std::string>("\x89PNG\r\n\x1a\n\0\xff", 10);
    turn.user.images = {{.id = 1,
                         .path = "/a.png",
                         .source_ref = "clip",
                         .media_type = "image/png",
                         .snapshot_sha256 = sha256_hex(*pixels),
                         .bytes = pixels},
                        {.id = 2, .path = "/b.gif", .media_type = "image/gif", .bytes = pixels}};
    TurnRecord& record = turn.execution;
    record.turn_effort = "high";
    record.effort_update = "auto";
    record.toolbox_menu = "menu";
    record.toolbox_menu_hash = ~uint64_t{0};
    record.toolbox_noted_hash = 5;
    record.toolbox_noted_compactions = 2;
    record.runtime_context = {"today", "here"};
    record.context_notes = {{"rules", 0, {{"/work/AGENTS.md", 12}, {"/work/\xff", 13}}}, {"more", 2, {}}};

    ToolStep many = step_of("", "a", "bytes \xff\xfe that are no text");
    many.assistant.replay = {{ProviderKind::connection, "mine", sha256("route")}, "m-1", R"([{"x":1}])"};
    ToolCall native{.id = "b", .name = "web", .provisional_id = "tmp", .arguments_json = "[1]"};
    native.argument_integrity = ToolCall::Arguments::non_object_json;
    native.final_identity = ToolCall::Identity::wrong_type;
    native.provider_executed = true;
    native.provider_result = "found";
    many.assistant.tool_calls.push_back(native);
    ToolResult failed = answer("b", "web", std::string(300'000, 'x'));
    failed.failed = failed.review_feedback = true;
    failed.display_output = "short";
    failed.output_bytes = 900'000;
    failed.permission_feedback = {"not that one"};
    failed.process = {.kind = ActionEnd::Kind::exit_code, .value = -1};
    failed.terminal_action = {.kind = ActionEnd::Kind::failed,
                              .code = static_cast<TerminalActionFailureCode>(17)};
    failed.command_replay = {.handle = "replay-1", .framed_bytes = 10};
    many.tool_results.push_back(failed);
    record.tool_steps.push_back(many);

    ToolStep edit = step_of("edit", "c", "ok");
    edit.assistant.tool_calls[0].name = edit.tool_results[0].tool_name = "subagent";
    edit.tool_results[0].subagent_started = true;
    edit.tool_results[0].terminal_action = {.kind = ActionEnd::Kind::exited, .value = 3};
    CommittedFilePresentation file{
        .path = "/work/a", .added = true, .additions = 2, .deletions = 1, .turn_id = 1};
    file.lines = {{"x", {}, 12, DiffLine::Kind::addition}, {"…", {}, {}, DiffLine::Kind::notice}};
    file.review_lines = {{{"y", 3, {}, DiffLine::Kind::deletion}}};
    edit.tool_results[0].file = std::make_shared<const CommittedFilePresentation>(file);
    record.tool_steps.push_back(edit);

    ToolStep said;
    said.assistant = {.text = "by the way", .standalone = true};
    record.tool_steps.push_back(said);
    ToolStep opened = step_of("", "d", "");
    opened.assistant.tool_calls[0].name = opened.tool_results[0].tool_name = "read_tool_result";
    opened.tool_results[0].opened_kind = "run";
    opened.tool_results[0].opened_target = "make";
    record.tool_steps.push_back(opened);

    record.steering = {{"first", "", 0, 0}, {"wait", "I was", 2, 8}, {"now", "", 2, 0}};
    ModelCallRecord call{.at_ms = 5, .elapsed_ms = 6, .provider = "gateway", .model = "m"};
    record.model_calls = {call, call, call};
    record.model_calls[1].after_tool_step_count = record.model_calls[2].after_tool_step_count = 2;
    record.model_calls[1].after_steering_count = 1;
    record.model_calls[2] = {.at_ms = 9,
                             .after_tool_step_count = 4,
                             .after_steering_count = 3,
                             .for_compaction = true,
                             .showed_text = true,
                             .outcome = ModelCallRecord::Outcome::cancelled,
                             .provider = "p",
                             .model = "m",
                             .served_by = "s",
                             .served_model = "sm",
                             .generation_id = "g",
                             .finish = "f",
                             .failure = "x",
                             .retry_cause = "rc",
                             .resent_cause = "sc",
                             .request_estimate = R"({"serialized_bytes":1})",
                             .retry_after_s = 1,
                             .next_try = 2,
                             .recovered_on_try = 3,
                             .resent_as_try = 4,
                             .input_tokens = 5,
                             .output_tokens = 6};
    record.mcp_bridge_calls = {{"a", "r", "t", "failed"}};
    record.files = {{"/a", "/b", "a", "move", TurnFileEntry::Action::rename, true, true, true}};
    record.turn_summary = {-1, 2, 3, ~uint64_t{0}, {4, 5, false, true}};
    turn.assistant = {.text = "answer"};
    turn.assistant.replay = {{ProviderKind::codex}, "m-2", "[]"};
    return turn;
}

Turn interrupted_turn() {
    Turn turn = plain_turn("stop me", 1);
    turn.execution.turn_summary.emplace().started_at_ms = 1;
    Interruption& how = turn.interruption.emplace();
    how.by_compaction = how.question_cancelled = true;
    how.tool_call = {.id = "open", .name = "subagent"};
    how.command_replay = {.handle = "replay-2", .framed_bytes = 1};
    how.command_artifact = "artifact";
    how.cancelled_command = how.cancelled_wait = "open";
    how.awaited_subagents = "two";
    turn.assistant.text = "half a sen";
    return turn;
}

// What saving fills in, so that the two can be compared.
Turn as_saved(Turn turn) {
    for (ToolStep& step : turn.execution.tool_steps) {
        for (ToolResult& result : step.tool_results) {
            result.output_handle = "result-" + sha256_hex(result.output) + ".txt";
            result.stored_bytes = result.output.size();
            if (is_utf8(result.output)) result.preview = result.output.substr(0, 4096);
        }
    }
    return turn;
}

// The same bytes are the same object, where they are equal.
template <typename T>
void share(std::shared_ptr<T>& loaded, const std::shared_ptr<T>& written) {
    if (loaded && written && *loaded == *written) loaded = written;
}

void expect_equal(const HistoryEntry& entry, const Turn& saved) {
    Turn loaded = std::get<Turn>(entry), written = as_saved(saved);
    ASSERT_EQ(loaded.user.images.size(), written.user.images.size());
    for (size_t i = 0; i < written.user.images.size(); ++i)
        share(loaded.user.images[i].bytes, written.user.images[i].bytes);
    const TurnRecord &a = loaded.execution, &b = written.execution;
    ASSERT_EQ(a.tool_steps.size(), b.tool_steps.size());
    for (size_t i = 0; i < b.tool_steps.size(); ++i) {
        ToolStep& step = loaded.execution.tool_steps[i];
        ASSERT_EQ(step.tool_results.size(), b.tool_steps[i].tool_results.size());
        EXPECT_EQ(step.assistant, b.tool_steps[i].assistant) << i;
        for (size_t k = 0; k < step.tool_results.size(); ++k) {
            share(step.tool_results[k].file, b.tool_steps[i].tool_results[k].file);
            EXPECT_EQ(step.tool_results[k], b.tool_steps[i].tool_results[k]) << i << " " << k;
        }
    }
    EXPECT_EQ(loaded.user, written.user);
    EXPECT_EQ(loaded.assistant, written.assistant);
    EXPECT_EQ(a.files, b.files);
    EXPECT_EQ(a.steering, b.steering);
    EXPECT_EQ(a.context_notes, b.context_notes);
    EXPECT_EQ(a.model_calls, b.model_calls);
    EXPECT_EQ(a.turn_summary, b.turn_summary);
    EXPECT_EQ(loaded.interruption, written.interruption);
    EXPECT_EQ(loaded, written);  // and whatever was forgotten above
}

TEST_F(OpenSessionTest, ReadsBackEveryKindOfItemAsItWas) {
    auto session = open({});
    std::vector<Turn> turns = {rich_turn(), interrupted_turn(), plain_turn("again", 2)};
    for (const Turn& turn : turns) {
        ASSERT_TRUE(session->begin_turn(turn.user, false));
        auto ended = session->end_turn(turn);
        ASSERT_TRUE(ended) << ended.error().name << ended.error().text;
    }
    std::string id = session->id();
    session.reset();
    session = reopen(id);
    LoadedSession loaded = load(*session);
    EXPECT_EQ(loaded.title, "look");
    ASSERT_EQ(loaded.history.size(), turns.size());
    for (size_t i = 0; i < turns.size(); ++i) expect_equal(*loaded.history[i], turns[i]);
}

}  // namespace
}  // namespace zelk::sessions

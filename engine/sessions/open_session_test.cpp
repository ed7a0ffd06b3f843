#include "engine/sessions/open_session.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/crypto/hash.h"
#include "base/text/utf8.h"
#include "engine/sessions/load/history.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/log/summary.h"
#include "tests/temp_folder.h"

namespace zelk::sessions {
namespace {

class OpenSessionTest : public testing::Test {
protected:
    std::unique_ptr<OpenSession> open(SessionSelector selector) {
        selector.workspace = "/project";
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
    record.context_notes = {{"rules", 0, {{"/project/AGENTS.md", 12}, {"/project/\xff", 13}}},
                            {"more", 2, {}}};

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
        .path = "/project/a", .added = true, .additions = 2, .deletions = 1, .turn_id = 1};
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
    how.why = "HTTP 401: no such key";
    turn.assistant.text = "half a sen";
    return turn;
}

// What saving fills in, so that the two can be compared.
Turn as_saved(Turn turn) {
    for (ToolStep& step : turn.execution.tool_steps) {
        for (ToolResult& result : step.tool_results) {
            if (!result.created_at_ms) continue;  // a loader's note in place of an answer is never saved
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

Turn first_steps(const Turn& turn, size_t steps) {
    Turn part = turn;
    part.execution.tool_steps.resize(steps);
    part.assistant = {};
    return part;
}

// Lets another process write a turn of 20 steps and kills it once it has said so many times that a step is
// recorded. A step's call is noted as running before its result is there.
size_t steps_before_the_kill(const std::string& id, const Turn& turn, size_t reports) {
    int pipe_ends[2];
    EXPECT_EQ(::pipe(pipe_ends), 0);
    pid_t child = ::fork();
    if (child == 0) {
        auto session = OpenSession::create_or_open({.id = id, .workspace = "/project"});
        if (!session || !(*session)->begin_turn(turn.user, false)) ::_exit(1);
        for (size_t step = 0; step <= turn.execution.tool_steps.size(); ++step) {
            Turn so_far = first_steps(turn, step);
            if (step < turn.execution.tool_steps.size())
                so_far.assistant = turn.execution.tool_steps[step].assistant;
            if (!(*session)->record(so_far) || ::write(pipe_ends[1], "", 1) != 1) ::_exit(1);
        }
        for (;;) ::pause();
    }
    ::close(pipe_ends[1]);
    char report;
    for (size_t i = 0; i < reports; ++i) EXPECT_EQ(::read(pipe_ends[0], &report, 1), 1);
    ::kill(child, SIGKILL);
    while (::read(pipe_ends[0], &report, 1) == 1) ++reports;
    ::close(pipe_ends[0]);
    ::waitpid(child, nullptr, 0);
    return reports;
}

TEST_F(OpenSessionTest, LosesNothingWhenKilledAtAnyMoment) {
    const Turn turn = plain_turn("work", 20);
    for (size_t reports : {1, 2, 8, 15, 20, 21}) {
        std::string id = "killed-" + std::to_string(reports);
        size_t begun = steps_before_the_kill(id, turn, reports);  // of the last, only the call is known
        auto session = reopen(id);
        LoadedSession loaded = load(*session);
        ASSERT_EQ(loaded.history.size(), 1u) << reports;
        EXPECT_TRUE(loaded.broken_off);
        EXPECT_EQ(loaded.crashes, 1u);
        const Turn& found = std::get<Turn>(*loaded.history[0]);
        ASSERT_TRUE(found.interruption);
        const auto& steps = found.execution.tool_steps;
        ASSERT_GE(steps.size(), std::min<size_t>(begun, 20)) << reports;
        for (size_t i = 0; i < steps.size(); ++i) {
            const ToolResult& result = steps[i].tool_results.at(0);
            EXPECT_EQ(steps[i].assistant, turn.execution.tool_steps[i].assistant) << i;
            if (i + 1 < begun) {
                EXPECT_EQ(result.output, turn.execution.tool_steps[i].tool_results[0].output) << i;
            }
            EXPECT_EQ(result.failed, result.output.starts_with("zelk stopped while")) << result.output;
        }

        // And the turn goes on as if nothing had happened.
        Turn whole = turn;
        std::copy(steps.begin(), steps.end(), whole.execution.tool_steps.begin());
        ASSERT_TRUE(session->begin_turn(turn.user, true));
        ASSERT_TRUE(session->end_turn(whole));
        session.reset();
        session = reopen(id);
        loaded = load(*session);
        ASSERT_EQ(loaded.history.size(), 1u) << reports;
        expect_equal(*loaded.history[0], whole);
    }
}

TEST_F(OpenSessionTest, WritesATurnThatChangedAnew) {
    auto session = open({});
    Turn turn = plain_turn("go", 3);
    ASSERT_TRUE(session->begin_turn(turn.user, false));
    ASSERT_TRUE(session->record(first_steps(turn, 2)));
    turn.execution.tool_steps[1] = step_of("another way", "other", "else");
    ASSERT_TRUE(session->end_turn(turn));
    LoadedSession loaded = load(*session);
    ASSERT_EQ(loaded.history.size(), 1u);
    expect_equal(*loaded.history[0], turn);
}

TEST_F(OpenSessionTest, KeepsWhatACompactionKept) {
    auto session = open({});
    auto run = [&](const Turn& turn) {
        ASSERT_TRUE(session->begin_turn(turn.user, false));
        ASSERT_TRUE(session->end_turn(turn));
    };
    auto texts = [&] {
        std::vector<std::string> found;
        for (const auto& entry : load(*session).history) {
            if (auto* summary = std::get_if<CompactedSummary>(entry.get())) {
                found.push_back(summary->summary);
                continue;
            }
            const Turn& turn = std::get<Turn>(*entry);
            std::string text = turn.user.text;
            for (const ToolStep& step : turn.execution.tool_steps) text += "," + step.assistant.text;
            found.push_back(std::move(text));
        }
        return found;
    };
    using Texts = std::vector<std::string>;
    for (const char* prompt : {"a", "b", "c"}) run(plain_turn(prompt, 3));

    // Between turns, with a part of one, and again of the same.
    ASSERT_TRUE(session->compact({.summary = "S1", .removed_turns = 1, .compaction_count = 1}, 1, 1, 0));
    EXPECT_EQ(texts(), (Texts{"S1", "b,look 1,look 2", "c,look 0,look 1,look 2"}));
    ASSERT_TRUE(session->compact({.summary = "S2"}, 0, 1, 0));
    EXPECT_EQ(texts(), (Texts{"S2", "b,look 2", "c,look 0,look 1,look 2"}));

    // In the middle of a turn, which its owner has without its start from then on.
    Turn turn = plain_turn("d", 4);
    ASSERT_TRUE(session->begin_turn(turn.user, false));
    ASSERT_TRUE(session->record(first_steps(turn, 2)));
    ASSERT_TRUE(session->compact({.summary = "S3"}, 2, 1, 0));
    turn.execution.tool_steps.erase(turn.execution.tool_steps.begin());
    ASSERT_TRUE(session->record(first_steps(turn, 2)));
    ASSERT_TRUE(session->end_turn(turn));
    EXPECT_EQ(texts(), (Texts{"S3", "d,look 1,look 2,look 3"}));
    run(plain_turn("e", 0));

    std::string id = session->id();
    session.reset();
    session = reopen(id);
    EXPECT_EQ(texts(), (Texts{"S3", "d,look 1,look 2,look 3", "e"}));
    ASSERT_TRUE(session->compact({.summary = "S4"}, 1, 0, 0));
    EXPECT_EQ(texts(), (Texts{"S4", "e"}));
}

// The end of a conversation alone is what a reading of all of it ends with.
TEST_F(OpenSessionTest, ReadsTheLastEntriesAlone) {
    auto session = open({});
    const std::string id = session->id();
    auto run = [&](const Turn& turn, bool extends = false) {
        ASSERT_TRUE(session->begin_turn(turn.user, extends));
        ASSERT_TRUE(session->end_turn(turn));
    };
    for (const char* prompt : {"a", "b", "c"}) run(plain_turn(prompt, 2));
    ASSERT_TRUE(session->compact({.summary = "S1", .removed_turns = 2, .compaction_count = 1}, 2, 0, 0));
    const Turn broken = plain_turn("d", 3);
    ASSERT_TRUE(session->begin_turn(broken.user, false));
    ASSERT_TRUE(session->record(first_steps(broken, 2)));
    session.reset();
    session = reopen(id);
    (void)load(*session);
    run(broken, true);
    run(plain_turn("e", 1));
    session.reset();

    const StoredLog log = open_log(*SessionStore::of_home(), id).value();
    const SessionState state = summarize_log(log.file.get(), log.end)->state;
    const auto all = load_last_entries(log, state, 100).value().entries;
    ASSERT_EQ(all.size(), 6u);
    for (size_t count = 1; count <= all.size(); ++count) {
        const LastEntries last = load_last_entries(log, state, count).value();
        ASSERT_EQ(last.entries.size(), count);
        EXPECT_EQ(last.before, all.size() - count);
        for (size_t i = 0; i < count; ++i)
            EXPECT_EQ(last.entries[i].entry, all[all.size() - count + i].entry) << count << " " << i;
    }
}

TEST_F(OpenSessionTest, RemembersSettingsInputsAndChildren) {
    auto session = open({});
    ASSERT_TRUE(session->set(
        SessionSettingKey::prefs,
        R"({"provider":"codex","model":"m","effort":"high","fast_mode":true,"instructions":"x"})"));
    ASSERT_TRUE(session->set(SessionSettingKey::language, R"(" en ")"));
    EXPECT_EQ(session->accept_input({.text = "one"}), 1u);
    EXPECT_EQ(session->accept_input({.text = "two"}), 2u);
    EXPECT_EQ(session->accept_input({.text = "three"}), 3u);
    ASSERT_TRUE(session->withdraw_input(3));
    Turn turn = plain_turn("one", 1);
    turn.user.input_id = 1;
    ASSERT_TRUE(session->begin_turn(turn.user, false));
    const std::string picture = "from the clipboard";
    EXPECT_EQ(session->accept_input({.text = "see [Image #1]",
                                     .images = {{.id = 1,
                                                 .media_type = "image/png",
                                                 .snapshot_sha256 = sha256_hex(picture),
                                                 .bytes = std::make_shared<const std::string>(picture)}}}),
              4u);
    ASSERT_TRUE(session->note_child({.id = "child", .work_id = "w", .spawn_data = "{}"}));
    ASSERT_TRUE(session->note_child({.id = "child", .work_id = "w", .outcome = "ok"}));
    ASSERT_TRUE(session->add_usage({.input = 3}));
    ASSERT_TRUE(session->add_usage({.input = 4, .output = 1}));
    ASSERT_TRUE(session->end_turn(turn));

    std::string id = session->id();
    session.reset();
    session = open({.kind = SessionSelector::Kind::latest_in_workspace});
    ASSERT_EQ(session->id(), id);
    LoadedSession loaded = load(*session);
    EXPECT_EQ(loaded.model_choice, (ModelChoice{{ProviderKind::codex}, "m", "high", true}));
    EXPECT_EQ(loaded.language, "en");
    EXPECT_EQ(loaded.usage, (UsageRecord{.input = 7, .output = 1}));
    ASSERT_EQ(loaded.open_inputs.size(), 2u);
    EXPECT_EQ(loaded.open_inputs[0].text, "two");
    EXPECT_EQ(*loaded.open_inputs[1].images.at(0).bytes, picture);
    ASSERT_EQ(loaded.children.size(), 1u);
    EXPECT_EQ(loaded.children[0].outcome, "ok");
    session.reset();
    EXPECT_EQ(open({.kind = SessionSelector::Kind::continue_last})->id(), id);
}

TEST_F(OpenSessionTest, SaysWhyNothingOpens) {
    using enum SessionSelector::Kind;
    auto why = [](SessionSelector selector) {
        auto opened = OpenSession::create_or_open(selector);
        return opened ? "" : std::string(opened.error().name);
    };
    EXPECT_EQ(why({latest_in_workspace, "", "/project"}), "NoSavedSessions");
    EXPECT_EQ(why({continue_last, "", "/project"}), "NoRememberedSession");
    EXPECT_EQ(why({by_id, "unknown", "/project"}), "SessionNotFound");
}

}  // namespace
}  // namespace zelk::sessions

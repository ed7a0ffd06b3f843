#include "tests/sample_session.h"

#include <algorithm>
#include <stdexcept>

#include "base/crypto/hash.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/store/index_queue.h"
#include "tests/until.h"

namespace zelk::test {
namespace {

ToolResult answer(std::string id, std::string tool, std::string output) {
    ToolResult result;
    result.call_id = std::move(id);
    result.tool_name = std::move(tool);
    result.output = std::move(output);
    result.created_at_ms = 1700000000000;
    return result;
}

}  // namespace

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

    ToolStep many = step_of("", "rich-a", "bytes \xff\xfe that are no text");
    many.assistant.replay = {{ProviderKind::connection, "mine", sha256("route")}, "m-1", R"([{"x":1}])"};
    ToolCall native{.id = "rich-b", .name = "web", .provisional_id = "tmp", .arguments_json = "[1]"};
    native.argument_integrity = ToolCall::Arguments::non_object_json;
    native.final_identity = ToolCall::Identity::wrong_type;
    native.provider_executed = true;
    native.provider_result = "found";
    many.assistant.tool_calls.push_back(native);
    ToolResult failed = answer("rich-b", "web", std::string(300'000, 'x'));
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

    ToolStep edit = step_of("edit", "rich-c", "ok");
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
    ToolStep opened = step_of("", "rich-d", "");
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
    record.mcp_bridge_calls = {{"rich-a", "r", "t", "failed"}};
    record.files = {{"/a", "/b", "rich-a", "move", TurnFileEntry::Action::rename, true, true, true}};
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

Pieces pieces_of(const Turn& turn) {
    constexpr size_t kShort = 60;
    Pieces pieces;
    auto add = [&](std::string_view text) {
        text = text.substr(0, std::min(text.find('\n'), kShort));
        if (!text.empty()) pieces.emplace(text);
    };
    add(turn.user.text);
    for (const ImageAttachment& image : turn.user.images)
        if (image.bytes) pieces.insert(sha256_hex(*image.bytes));
    for (const ToolStep& step : turn.execution.tool_steps) {
        add(step.assistant.text);
        for (const ToolCall& call : step.assistant.tool_calls) add(call.id);
        for (const ToolResult& result : step.tool_results) pieces.insert(sha256_hex(result.output));
    }
    for (const SteeringEntry& message : turn.execution.steering) add(message.text);
    add(turn.assistant.text);
    return pieces;
}

Pieces pieces_of(const sessions::LoadedSession& session) {
    Pieces pieces;
    for (const auto& entry : session.history) {
        if (const auto* turn = std::get_if<Turn>(entry.get()))
            pieces.merge(pieces_of(*turn));
        else
            pieces.insert(std::get<CompactedSummary>(*entry).summary);
    }
    for (const UserContent& input : session.open_inputs) pieces.insert(input.text);
    for (const sessions::ChildEntry& child : session.children) pieces.insert(child.id + " " + child.outcome);
    pieces.insert(session.title);
    return pieces;
}

namespace {

using sessions::OpenSession;
using Key = sessions::SessionSettingKey;

template <typename T>
T sure(Result<T> result) {
    if (!result) throw std::runtime_error(std::string(result.error().name) + " " + result.error().text);
    if constexpr (!std::is_void_v<T>) return *std::move(result);
}

// No other turn has a piece of it.
Turn own_turn(const std::string& prompt, size_t steps) {
    Turn turn = plain_turn(prompt, steps);
    for (size_t i = 0; i < steps; ++i) {
        const std::string name = prompt + " " + std::to_string(i);
        turn.execution.tool_steps[i] = step_of("look at " + name, "call of " + name, "seen " + name);
    }
    turn.assistant.text = "done with " + prompt;
    return turn;
}

class Sample {
public:
    using Promise = std::function<void(const std::string&, const Pieces&)>;
    explicit Sample(const Promise& promise) : promise_(promise) {}

    std::unique_ptr<OpenSession> write() {
        session_ = sure(OpenSession::create_or_open({.workspace = "/project"}));
        const Turn first = own_turn("the very first", 2);
        run(first);

        // A prompt that waited, with all that a turn can hold.
        Turn rich = rich_turn();
        rich.user.input_id = sure(session_->accept_input({.text = rich.user.text}));
        rich.execution.steering[1].input_id = sure(session_->accept_input({.text = "wait"}));
        run(rich);
        promised("Named", [&] { return session_->set(Key::title, "\"Named\""); });
        sure(session_->set(Key::language, "\"de\""));
        sure(session_->set(Key::permissions, "{}"));
        sure(session_->add_usage({.input = 5}));
        sure(session_->note_child({.id = "kid", .work_id = "w", .spawn_data = "{}"}));
        promised("kid ok",
                 [&] { return session_->note_child({.id = "kid", .work_id = "w", .outcome = "ok"}); });

        // The first turn goes, and only its summary stays.
        sure(session_->save_records({{"compacted-M1.txt", std::string(5000, 'm')}}));
        for (const std::string& piece : pieces_of(first)) pieces_.erase(piece);
        promise();
        sure(session_->compact({.summary = "Long ago.", .removed_turns = 1, .compaction_count = 1}, 1, 0, 0));
        Turn long_one = own_turn("long", 0);
        long_one.user.text = std::string(300'000, 'p');
        run(long_one);
        pieces_.insert("Long ago.");
        promise();

        const uint64_t withdrawn = sure(session_->accept_input({.text = "never mind"}));
        sure(session_->withdraw_input(withdrawn));
        sure(session_->accept_input({.text = "still waiting"}));
        Turn stopped = interrupted_turn();
        sure(session_->begin_turn(stopped.user, false));
        sure(session_->note("turn_cancelling", "{}"));
        end(stopped);
        pieces_.insert("still waiting");
        promise();

        // One that its process left, and the next one went on with.
        Turn left = own_turn("go on with me", 2);
        left.execution.tool_steps[1].tool_results[0].output = std::string(9000, 'a');
        sure(session_->begin_turn(left.user, false));
        sure(session_->record(left));
        const std::string id = session_->id();
        session_.reset();
        pieces_.merge(pieces_of({.user = left.user, .execution = left.execution}));
        if (promise_) promise_(id, pieces_);
        session_ = sure(OpenSession::create_or_open(
            {.kind = sessions::SessionSelector::Kind::by_id, .id = id, .workspace = "/project"}));
        sure(session_->load());
        sure(session_->begin_turn(left.user, true));
        end(left);

        Turn running = own_turn("and now", 3);
        running.assistant = {};
        sure(session_->begin_turn(running.user, false));
        sure(session_->record(running));
        return std::move(session_);
    }

private:
    void promise() const {
        if (promise_) promise_(session_->id(), pieces_);
    }
    void promised(const std::string& piece, const std::function<Result<void>()>& work) {
        sure(work());
        pieces_.insert(piece);
        promise();
    }
    void run(const Turn& turn) {
        sure(session_->begin_turn(turn.user, false));
        end(turn);
    }
    void end(const Turn& turn) {
        sure(session_->end_turn(turn));
        pieces_.merge(pieces_of(turn));
        promise();
    }

    const Promise& promise_;
    std::unique_ptr<OpenSession> session_;
    Pieces pieces_;
};

}  // namespace

std::unique_ptr<sessions::OpenSession> write_sample_session(
    const std::function<void(const std::string& id, const Pieces& pieces)>& promise) {
    return Sample(promise).write();
}

void settle_index(sessions::SessionStore& store) {
    if (!until([&] {
            store.index().settle();
            return store.index().unwritten().empty();
        }))
        throw std::runtime_error("the session index can't be written");
}

}  // namespace zelk::test

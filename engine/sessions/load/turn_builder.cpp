/*
 * Puts a turn together from items fed in log order, and cuts or joins finished turns. Items
 * collect in step_, which moves to the turn's tool_steps once its calls have their results; a text
 * without calls waits there until the next item shows whether it ends the turn. running_ holds
 * apart what was only noted as about to run, and break_off() turns it into content. Steering,
 * notes and model calls store how many steps came before them, so without_start() and joined()
 * have to shift these numbers along with the steps.
 */
#include "engine/sessions/load/turn_builder.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/contains.h"
#include "base/trace/trace.h"

namespace zelk::sessions {
namespace {

constexpr std::string_view kResultLost =
    "This result is missing: the saved session was damaged here. Run the tool again if you need it.";
constexpr std::string_view kPromptLost = "[This message is missing: the saved session was damaged here.]";

std::unexpected<Error> misplaced(std::string_view what) {
    return fail("InvalidConversationFrame", std::string(what));
}

ToolResult unanswered(const ToolCall& call, std::string_view why) {
    ToolResult result;
    result.call_id = call.id;
    result.tool_name = call.name;
    result.failed = true;
    result.output = result.preview = why;
    result.output_bytes = result.stored_bytes = why.size();
    return result;
}

// Brackets outside strings, at their deepest.
size_t nesting(std::string_view json) {
    // In `{"a":[1,"]"]}` the depth goes to 1, then 2; the bracket in the string doesn't count, so
    // the answer is 2. A backslash skips the character behind it, so an escaped quote doesn't end
    // the string, and a stray closing bracket can't take the unsigned depth below 0.
    size_t depth = 0, deepest = 0;
    bool in_string = false;
    for (size_t i = 0; i < json.size(); ++i) {
        char c = json[i];
        if (in_string) {
            if (c == '\\') ++i;
            if (c == '"') in_string = false;
        } else if (c == '"') {
            in_string = true;
        } else if (c == '[' || c == '{') {
            deepest = std::max(deepest, ++depth);
        } else if ((c == ']' || c == '}') && depth) {
            --depth;
        }
    }
    return deepest;
}

template <typename T>
void append(std::vector<T>& to, std::vector<T>&& from) {
    to.insert(to.end(), std::make_move_iterator(from.begin()), std::make_move_iterator(from.end()));
}

}  // namespace

bool TurnBuilder::has_content() const {
    const TurnRecord& record = turn_.execution;
    return !turn_.user.text.empty() || !turn_.user.images.empty() || !fresh() || !running_.text.empty() ||
           !running_.tool_calls.empty() || !record.model_calls.empty() || !record.mcp_bridge_calls.empty() ||
           !record.runtime_context.empty() || record.toolbox_menu_hash || record.toolbox_noted_hash ||
           record.turn_effort;
}

// Nothing but the prompt and what goes ahead of it.
bool TurnBuilder::fresh() const {
    const TurnRecord& record = turn_.execution;
    return !has_text_ && idle_step() && record.tool_steps.empty() && record.steering.empty() &&
           record.context_notes.empty();
}

void TurnBuilder::close_step() {
    turn_.execution.tool_steps.push_back(std::exchange(step_, {}));
    has_text_ = false;
}

// Whether no call waits for its result. Behind a gap none may come any more.
bool TurnBuilder::step_over() {
    // Example: calls A and B, the result of A, then a gap. B gets kResultLost, the step closes and
    // the answer is true. Without the gap it is false with nothing changed, and the item is
    // reported as misplaced.
    if (idle_step() || !gap_) return idle_step();
    for (const ToolCall& call : step_.assistant.tool_calls)
        if (!find(call.id)) step_.tool_results.push_back(unanswered(call, kResultLost));
    close_step();
    return true;
}

// A text that isn't the end of the turn after all becomes a step, unless there is nothing in it.
void TurnBuilder::place_text() {
    // Callers come here only when no call is open, or a step would be stored whose calls have no
    // results.
    if (has_text_ && (!step_.assistant.text.empty() || step_.assistant.replay)) close_step();
    has_text_ = false;
}

Result<void> TurnBuilder::user(UserContent content) {
    if (!open_ || !turn_.user.text.empty() || !fresh()) return misplaced("user");
    turn_.user = std::move(content);
    delivered_to_ = &turn_.user.input_id;
    return {};
}

Result<void> TurnBuilder::assistant(AssistantMessage message) {
    if (!open_ || !step_over()) return misplaced("assistant");
    place_text();
    step_.assistant = std::move(message);
    has_text_ = true;
    // The written item replaces the text noted as running. The noted calls stay; tool_call()
    // removes each as its own item arrives.
    running_.text.clear();
    running_.replay.reset();
    if (step_.assistant.standalone) close_step();
    return {};
}

Result<void> TurnBuilder::tool_call(ToolCall call) {
    // Behind a gap step_over() closes the old step and fills in what it lacks, and the call begins
    // a new one; otherwise the results are still there and the call is refused below. `calls`
    // stays valid, as step_ is emptied in place.
    if (!step_.tool_results.empty()) step_over();
    auto same = [&](const ToolCall& other) { return other.id == call.id; };
    auto& calls = step_.assistant.tool_calls;
    if (!open_ || !step_.tool_results.empty() || std::ranges::any_of(calls, same))
        return misplaced("tool_call");
    // 256 levels pass, 257 don't. The call itself stays, with an empty object marked as malformed,
    // so that its result still finds it by id and name.
    if (call.argument_integrity == ToolCall::Arguments::valid && nesting(call.arguments_json) > 256) {
        call.arguments_json = "{}";
        call.argument_integrity = ToolCall::Arguments::malformed_json;
    }
    std::erase_if(running_.tool_calls, same);
    calls.push_back(std::move(call));
    return {};
}

Result<void> TurnBuilder::tool_result(ToolResult result) {
    auto& calls = step_.assistant.tool_calls;
    auto call = std::ranges::find(calls, result.call_id, &ToolCall::id);
    if (!open_ || call == calls.end() || call->name != result.tool_name ||
        contains(step_.tool_results, result.call_id, &ToolResult::call_id))
        return misplaced("tool_result");
    step_.tool_results.push_back(std::move(result));
    // Ids are unique among the calls and among the results, and each result has its call, so equal
    // counts mean that all are answered. A late second result then finds no call and is refused.
    if (step_.tool_results.size() == calls.size()) close_step();
    return {};
}

Result<void> TurnBuilder::steering(SteeringEntry steering) {
    if (!open_ || !step_over()) return misplaced("steering");
    // With two closed steps and a waiting text without replay, the text becomes assistant_prefix
    // and the count is 2. With replay it is stored as the third step, the prefix is empty and the
    // count is 3.
    if (step_.assistant.replay) close_step();
    steering.assistant_prefix = std::exchange(step_, {}).assistant.text;
    has_text_ = false;
    steering.after_tool_step_count = turn_.execution.tool_steps.size();
    turn_.execution.steering.push_back(std::move(steering));
    // push_back() may move the entries, so the address is taken anew after each one.
    delivered_to_ = &turn_.execution.steering.back().input_id;
    return {};
}

Result<void> TurnBuilder::context_note(ContextNote note) {
    if (!open_ || !step_over()) return misplaced("context_note");
    // Before the count is taken, so that a text ahead of the note is among the steps it comes
    // after.
    place_text();
    note.after_tool_step_count = turn_.execution.tool_steps.size();
    turn_.execution.context_notes.push_back(std::move(note));
    return {};
}

Result<void> TurnBuilder::runtime_context(RuntimeContextItem context) {
    TurnRecord& record = turn_.execution;
    if (!open_ || !fresh() || !record.runtime_context.empty()) return misplaced("runtime_context");
    record.runtime_context = std::move(context.messages);
    return {};
}

Result<void> TurnBuilder::toolbox_menu(ToolboxMenuItem menu) {
    TurnRecord& record = turn_.execution;
    if (!open_ || !fresh() || record.toolbox_menu_hash) return misplaced("toolbox_menu");
    record.toolbox_menu = std::move(menu.text);
    record.toolbox_menu_hash = menu.entries_hash;
    return {};
}

Result<void> TurnBuilder::toolbox_noted(ToolboxNotedItem noted) {
    TurnRecord& record = turn_.execution;
    if (!open_ || !fresh() || record.toolbox_noted_hash) return misplaced("toolbox_noted");
    record.toolbox_noted_hash = noted.entries_hash;
    record.toolbox_noted_compactions = noted.compaction_count;
    return {};
}

Result<void> TurnBuilder::turn_effort(TurnEffortItem effort) {
    TurnRecord& record = turn_.execution;
    // Unlike the other items ahead of the first step, this one has to come before runtime_context,
    // toolbox_menu and toolbox_noted; the prompt may stand on either side.
    if (!open_ || !fresh() || record.turn_effort || !record.runtime_context.empty() ||
        record.toolbox_menu_hash || record.toolbox_noted_hash)
        return misplaced("turn_effort");
    record.turn_effort = std::move(effort.effort);
    record.effort_update = std::move(effort.update);
    return {};
}

void TurnBuilder::model_call(ModelCallRecord call) {
    if (!open_) return;
    call.after_tool_step_count = turn_.execution.tool_steps.size();
    call.after_steering_count = turn_.execution.steering.size();
    turn_.execution.model_calls.push_back(std::move(call));
}

void TurnBuilder::model_call_retried(const OwnResendItem& resend) {
    auto& calls = turn_.execution.model_calls;
    // Only the latest call that wasn't for a compaction can be marked, and only once: with
    // try_number 2, next_try becomes 2 and a second resend finds it set. A resend numbered below
    // 2, or one behind a call that didn't complete, changes nothing.
    auto last = std::find_if(calls.rbegin(), calls.rend(), [](auto& call) { return !call.for_compaction; });
    if (resend.try_number < 2 || last == calls.rend() || last->next_try ||
        last->outcome != ModelCallRecord::Outcome::completed)
        return;
    last->retry_cause = resend.cause;
    last->next_try = resend.try_number;
}

Result<void> TurnBuilder::checkpoint() {
    // Asks idle_step() and not step_over(), so open calls are refused here even behind a gap.
    if (!idle_step()) return misplaced("context_checkpoint");
    place_text();
    return {};
}

size_t TurnBuilder::steps() const {
    // Counts a waiting text just as place_text() would store it: two closed steps and a text
    // "Done" give 3, an empty text without replay leaves 2.
    const bool text = has_text_ && idle_step() && (!step_.assistant.text.empty() || step_.assistant.replay);
    return turn_.execution.tool_steps.size() + text;
}

void TurnBuilder::delivered(uint64_t input_id) {
    if (delivered_to_) *delivered_to_ = input_id;
    delivered_to_ = nullptr;
}

void TurnBuilder::author(std::string_view by) {
    using enum UserContent::By;
    // `user` is the enumerator here and hides the method. A name that is neither user nor parent
    // counts as child.
    turn_.user.by = by == "user" ? user : by == "parent" ? parent : child;
}

// The step in progress comes first, then the latest.
ToolResult* TurnBuilder::find(std::string_view call_id) {
    // Ids are only kept apart within one step, so when one comes again the latest wins. The
    // pointer holds until a result or step is added.
    auto in = [&](ToolStep& step) -> ToolResult* {
        auto found = std::ranges::find(step.tool_results, call_id, &ToolResult::call_id);
        return found == step.tool_results.end() ? nullptr : &*found;
    };
    if (ToolResult* result = in(step_)) return result;
    auto& steps = turn_.execution.tool_steps;
    for (auto step = steps.rbegin(); step != steps.rend(); ++step)
        if (ToolResult* result = in(*step)) return result;
    return nullptr;
}

bool TurnBuilder::file_review(FileReviewItem review) {
    ToolResult* result = find(review.call_id);
    if (!result || result->failed || !result->file || result->file->review_lines ||
        result->file->previous_content || result->file->after_content ||
        !result->file->content_handle.empty())
        return false;
    auto file = std::make_shared<CommittedFilePresentation>(*result->file);
    file->review_lines = std::move(review.rows);
    file->turn_id = review.turn_id;
    result->file = std::move(file);
    return true;
}

bool TurnBuilder::subagent_started(std::string_view call_id) {
    ToolResult* result = find(call_id);
    if (!result || result->tool_name != "subagent") return false;
    result->subagent_started = true;
    return true;
}

bool TurnBuilder::opened_record(OpenedRecordItem opened) {
    ToolResult* result = find(opened.call_id);
    if (!result || result->tool_name != "read_tool_result" || !result->opened_kind.empty()) return false;
    result->opened_kind = std::move(opened.kind);
    result->opened_target = std::move(opened.target);
    return true;
}

bool TurnBuilder::display_output(DisplayOutputItem display) {
    ToolResult* result = find(display.call_id);
    if (!result || !result->display_output.empty() || display.display_output == result->output) return false;
    result->display_output = std::move(display.display_output);
    return true;
}

Turn TurnBuilder::finish() {
    Turn turn = std::move(turn_);
    if (gap_ && turn.user.text.empty() && turn.user.images.empty()) turn.user.text = kPromptLost;
    reset();
    return turn;
}

Result<Turn> TurnBuilder::complete(TurnEndItem end) {
    if (!open_ || !step_over()) return misplaced("turn_end");
    turn_.assistant = std::move(step_.assistant);
    turn_.execution.files = std::move(end.files);
    turn_.execution.turn_summary = end.summary;
    return finish();
}

Result<Turn> TurnBuilder::interrupt(InterruptionItem item) {
    auto& calls = step_.assistant.tool_calls;
    // An interruption can hold one open call. Where there are more, or results already, the step
    // must be closed, which step_over() does only behind a gap; otherwise the item is misplaced.
    if (!step_.tool_results.empty() || calls.size() > 1) step_over();
    if (!open_ || !step_.tool_results.empty() || calls.size() > 1) return misplaced("interruption");
    Interruption how = std::move(item.how);
    if (!calls.empty()) {
        how.tool_call = std::move(calls.front());
        calls.clear();
    }
    place_text();
    auto is_open_call = [&](std::string_view id) { return how.tool_call && how.tool_call->id == id; };
    if (!cancelled_command_.empty() && !is_open_call(cancelled_command_))
        trace("session", "cancelled command {} isn't the interrupted call", cancelled_command_);
    how.cancelled_command = std::move(cancelled_command_);
    if (is_open_call(cancelled_wait_.call_id) && how.tool_call->name == "subagent") {
        how.cancelled_wait = std::move(cancelled_wait_.call_id);
        how.awaited_subagents = std::move(cancelled_wait_.subagents);
    } else if (!cancelled_wait_.call_id.empty()) {
        trace("session", "cancelled wait {} isn't the interrupted call", cancelled_wait_.call_id);
    }
    how.question_cancelled = question_cancelled_;
    how.why = std::move(failure_);
    turn_.assistant.text = std::move(item.partial_text);
    turn_.execution.files = std::move(item.files);
    if (item.summary.started_at_ms) turn_.execution.turn_summary = item.summary;
    turn_.interruption = std::move(how);
    return finish();
}

void TurnBuilder::waiting(const std::string& call_id, bool waits) {
    std::erase(waiting_, call_id);
    if (waits) waiting_.push_back(call_id);
}

Turn TurnBuilder::break_off(bool failed) {
    auto stopped = [&](const ToolCall& call) {
        return unanswered(call, contains(waiting_, call.id) ? kStoppedWhileWaiting : kStoppedWhileRunning);
    };
    // Example: one answer calls A, B and C; A has its result, B is written without one, C is only
    // noted as running. A and B form one step, where B gets a stopped result, and C gets a step of
    // its own. The replay would name all three, so the first step loses it.
    std::erase_if(running_.tool_calls, [&](const ToolCall& call) { return find(call.id); });
    if (!running_.tool_calls.empty()) step_.assistant.replay.reset();  // they are of the same answer
    // A step whose items were written in part, then what had only been noted as running.
    if (!idle_step()) {
        for (const ToolCall& call : step_.assistant.tool_calls)
            if (!find(call.id)) step_.tool_results.push_back(stopped(call));
        close_step();
    }
    place_text();
    if (running_.tool_calls.empty()) {
        turn_.assistant.text = std::move(running_.text);
    } else {
        step_.assistant = std::move(running_);
        for (const ToolCall& call : step_.assistant.tool_calls) step_.tool_results.push_back(stopped(call));
        close_step();
    }
    turn_.interruption.emplace().failed = failed;
    return finish();
}

Turn without_start(const Turn& turn, size_t steps, size_t steering) {
    Turn rest = turn;
    TurnRecord& record = rest.execution;
    steps = std::min(steps, record.tool_steps.size());
    steering = std::min(steering, record.steering.size());
    auto steps_end = record.tool_steps.begin() + static_cast<ptrdiff_t>(steps);
    auto removed = [&](std::string_view call_id) {
        return std::any_of(record.tool_steps.begin(), steps_end, [&](const ToolStep& step) {
            return contains(step.tool_results, call_id, &ToolResult::call_id);
        });
    };
    // Has to come before the steps are erased: removed() looks into them, and steps_end is invalid
    // afterwards.
    std::erase_if(record.files, [&](const TurnFileEntry& file) { return removed(file.tool_call_id); });
    std::erase_if(record.mcp_bridge_calls, [&](const McpBridgeCall& call) { return removed(call.call_id); });
    record.tool_steps.erase(record.tool_steps.begin(), steps_end);
    record.steering.erase(record.steering.begin(),
                          record.steering.begin() + static_cast<ptrdiff_t>(steering));
    // With steps = 3, a note after step 2 goes, one after 3 stays and becomes 0, one after 5
    // becomes 2. What is left can't fall below 0 in the plain subtractions further down.
    auto before = [&](const auto& item) { return item.after_tool_step_count < steps; };
    std::erase_if(record.context_notes, before);
    std::erase_if(record.model_calls, before);
    // Steering goes by its own number and not by steps, so an entry left here may have a smaller
    // count; it stops at 0.
    for (SteeringEntry& entry : record.steering)
        entry.after_tool_step_count -= std::min<uint64_t>(entry.after_tool_step_count, steps);
    for (ContextNote& note : record.context_notes) note.after_tool_step_count -= steps;
    for (ModelCallRecord& call : record.model_calls) {
        call.after_tool_step_count -= steps;
        call.after_steering_count -= std::min<uint64_t>(call.after_steering_count, steering);
    }
    return rest;
}

Turn joined(Turn first, Turn second) {
    TurnRecord& record = first.execution;
    TurnRecord& more = second.execution;
    // Taken before anything is appended. If the first part has 4 steps and 1 steering message, a
    // model call of the second at 2 and 0 moves to 6 and 1.
    size_t steps = record.tool_steps.size(), steering = record.steering.size();
    for (SteeringEntry& entry : more.steering) entry.after_tool_step_count += steps;
    for (ContextNote& note : more.context_notes) note.after_tool_step_count += steps;
    for (ModelCallRecord& call : more.model_calls) {
        call.after_tool_step_count += steps;
        call.after_steering_count += steering;
    }
    append(record.tool_steps, std::move(more.tool_steps));
    append(record.files, std::move(more.files));
    append(record.steering, std::move(more.steering));
    append(record.context_notes, std::move(more.context_notes));
    append(record.model_calls, std::move(more.model_calls));
    append(record.mcp_bridge_calls, std::move(more.mcp_bridge_calls));
    // What stands ahead of a turn is kept from the first part and only filled in from the second.
    // effort_update and turn_summary go the other way: the later one wins.
    if (record.runtime_context.empty()) record.runtime_context = std::move(more.runtime_context);
    if (!record.toolbox_menu_hash) {
        record.toolbox_menu = std::move(more.toolbox_menu);
        record.toolbox_menu_hash = more.toolbox_menu_hash;
    }
    if (!record.toolbox_noted_hash) {
        record.toolbox_noted_hash = more.toolbox_noted_hash;
        record.toolbox_noted_compactions = more.toolbox_noted_compactions;
    }
    if (!record.turn_effort) record.turn_effort = std::move(more.turn_effort);
    if (more.effort_update) record.effort_update = std::move(more.effort_update);
    if (more.turn_summary) record.turn_summary = more.turn_summary;
    // Taken even when empty, so a second part that ended normally clears the interruption of the
    // first. The prompt of the second isn't carried over.
    first.assistant = std::move(second.assistant);
    first.interruption = std::move(second.interruption);
    return first;
}

}  // namespace zelk::sessions

/*
 * Turns a turn of a conversation into log records and counts what is done, so that a later call
 * yields just the rest. One class walks the steps in order and puts ahead of a step the notes,
 * steering messages and model calls that belong there. It counts in a copy of the caller's
 * WrittenTurn, which replaces the original once the whole walk has succeeded. The walk doesn't
 * check that the count fits the turn: goes_on_from does that, and without_start adapts the count
 * after a compaction.
 */
#include "engine/sessions/records/turn_items.h"

#include <algorithm>
#include <functional>

#include "base/contains.h"
#include "base/text/utf8.h"
#include "engine/sessions/records/documents.h"
#include "engine/sessions/records/item_check.h"
#include "engine/sessions/records/item_json.h"

namespace zelk::sessions {
namespace {

// Every call has its result, and no other has one.
bool is_answered(const ToolStep& step) {
    // With as many results as calls, unique ids among the calls and a result for each of them, no
    // result can be left over. A step with neither calls nor results passes.
    const auto& calls = step.assistant.tool_calls;
    const auto& results = step.tool_results;
    if (calls.size() != results.size()) return false;
    return std::ranges::all_of(calls, [&](const ToolCall& call) {
        auto result = std::ranges::find(results, call.id, &ToolResult::call_id);
        return result != results.end() && result->tool_name == call.name &&
               std::ranges::count(calls, call.id, &ToolCall::id) == 1;
    });
}

// Arguments and outputs are left out, so a change there goes unseen. Multiplying after each xor
// makes the order of the results count. std::hash promises equal values just within one run of a
// program, so keys from different processes can't be compared.
uint64_t step_key(const ToolStep& step) {
    constexpr std::hash<std::string_view> hash;
    uint64_t key = hash(step.assistant.text);
    auto mix = [&](uint64_t value) { key = (key ^ value) * 0x9e3779b97f4a7c15u + 1; };
    for (const ToolResult& result : step.tool_results) {
        mix(hash(result.call_id));
        mix(static_cast<uint64_t>(result.created_at_ms));
    }
    return key;
}

// Collects a turn's items in the order in which a reader puts it together again.
class Items {
public:
    Items(const Turn& turn, WrittenTurn& written, const SaveResult& save)
        : turn_(turn), record_(turn.execution), written_(written), save_(save) {}

    Result<void> new_ones() {
        TRY(preamble());
        // Goes one round beyond the last step, for what stands after it. With one of two steps
        // written, round 1 writes what stands at place 1 and then the second step, round 2 what
        // stands at place 2. The loop ends on equality, so written may not count more steps than
        // the record has.
        for (size_t step = written_.steps.size();; ++step) {
            TRY(notes(step));
            TRY(steering(step));
            TRY(model_calls(step, record_.steering.size()));
            if (step == record_.tool_steps.size()) break;
            TRY(this->step(step));
        }
        for (; written_.mcp_bridge_calls < record_.mcp_bridge_calls.size(); ++written_.mcp_bridge_calls)
            TRY(add("mcp_bridge_call", record_.mcp_bridge_calls[written_.mcp_bridge_calls]));
        return {};
    }

    // The reply whose calls run now: all that a reader has when this process dies.
    Result<void> running() {
        const AssistantMessage& reply = turn_.assistant;
        std::vector<const ToolCall*> calls;
        // Tells what was noted last time: the ids of the unanswered calls, one per line, or the
        // text of a reply without calls. If it is empty or unchanged, no record is added, so
        // calling this again doesn't fill the log.
        std::string noted = reply.tool_calls.empty() ? reply.text : std::string();
        for (const ToolCall& call : reply.tool_calls) {
            if (answered(call.id)) continue;
            calls.push_back(&call);
            noted += call.id + '\n';
        }
        if (noted.empty() || noted == written_.running) return {};
        written_.running = std::move(noted);
        TRY(add("assistant_running", reply));
        for (const ToolCall* call : calls) TRY(add("tool_running", *call));
        return {};
    }

    Result<void> ending() {
        // After a text-only step an assistant item is written even if it is empty; otherwise the
        // next item would stand right behind that step's message with nothing to part them.
        bool after_text =
            !record_.tool_steps.empty() && record_.tool_steps.back().assistant.tool_calls.empty();
        if (!turn_.interruption) {
            AssistantMessage answer = turn_.assistant;
            // step() sets standalone on a message without calls. The closing answer has no calls
            // either, and this tells the two apart.
            answer.standalone = false;
            if (!answer.text.empty() || answer.replay || after_text) TRY(add("assistant", answer));
            return add("turn_end", TurnEndItem{record_.files, record_.turn_summary});
        }
        const Interruption& how = *turn_.interruption;
        if (how.tool_call) {
            if (after_text) TRY(add("assistant", AssistantMessage{}));
            TRY(add("tool_call", *how.tool_call));
        }
        if (!how.cancelled_command.empty()) TRY(add("cancelled_command", CallItem{how.cancelled_command}));
        if (!how.cancelled_wait.empty()) {
            // A list that is longer than 1024 bytes or not UTF-8 is dropped as a whole; the wait
            // itself is still recorded.
            bool fits = how.awaited_subagents.size() <= 1024 && is_utf8(how.awaited_subagents);
            TRY(add("cancelled_wait",
                    CancelledWaitItem{how.cancelled_wait, fits ? how.awaited_subagents : ""}));
        }
        if (how.question_cancelled) TRY(add("cancel_question", CancelQuestionItem{}));
        if (!how.why.empty()) TRY(add("failure", FailureItem{how.why}));
        return add("interruption", InterruptionItem{how, turn_.assistant.text, record_.files,
                                                    record_.turn_summary.value_or(TurnSummary())});
    }

    Result<void> prompt(const UserContent& prompt) {
        TRY(add("user", prompt));
        delivered(prompt.input_id);
        if (prompt.by == UserContent::By::user) return {};
        bool from_child = prompt.by == UserContent::By::child;
        TRY(add("author", AuthorItem{from_child ? "child" : "parent"}));
        return from_child ? report(prompt.text) : Result<void>();
    }

    // Moves the records out, so it is called once, at the end.
    std::vector<Record> take() { return std::move(records_); }

private:
    template <typename Body>
    Result<void> add(const char* type, const Body& body) {
        records_.push_back(Item{.type = type, .json = TRY(write_item(body))});
        return {};
    }
    // The report of a subagent is here now, and need not come again.
    Result<void> report(std::string_view text) {
        auto source = subagent_report_source(text);
        return source ? add("child_report", ChildReportItem{source->child_id, source->work_id})
                      : Result<void>();
    }
    void delivered(uint64_t input_id) {
        if (input_id) records_.push_back(InputDelivered{input_id});
    }

    bool answered(const std::string& call_id) const {
        // Looks at the last step alone; a result in an earlier one doesn't count.
        if (record_.tool_steps.empty()) return false;
        const auto& results = record_.tool_steps.back().tool_results;
        return contains(results, call_id, &ToolResult::call_id);
    }

    // What goes ahead of the prompt is told at the start or not at all, the effort first.
    Result<void> preamble() {
        if (!written_.steps.empty() || written_.steering || !written_.context_notes.empty()) return {};
        // The effort has a stricter rule than the others: a menu, toolbox note or runtime context
        // that is already written shuts it out. If there is just an update, auto stands for the
        // turn's own effort.
        bool only_effort = !written_.runtime_context && !written_.toolbox_menu && !written_.toolbox_noted;
        if (!written_.effort && only_effort && (record_.turn_effort || record_.effort_update)) {
            TRY(add("turn_effort",
                    TurnEffortItem{record_.turn_effort.value_or("auto"), record_.effort_update}));
            written_.effort = true;
        }
        if (!written_.toolbox_menu && record_.toolbox_menu_hash) {
            TRY(add("toolbox_menu", ToolboxMenuItem{record_.toolbox_menu, *record_.toolbox_menu_hash}));
            written_.toolbox_menu = true;
        }
        if (!written_.toolbox_noted && record_.toolbox_noted_hash) {
            TRY(add("toolbox_noted", ToolboxNotedItem{*record_.toolbox_noted_hash,
                                                      record_.toolbox_noted_compactions.value_or(0)}));
            written_.toolbox_noted = true;
        }
        if (!written_.runtime_context && !record_.runtime_context.empty()) {
            TRY(add("runtime_context", RuntimeContextItem{record_.runtime_context}));
            written_.runtime_context = true;
        }
        return {};
    }

    Result<void> notes(size_t step) {
        auto& written = written_.context_notes;
        while (written.size() < record_.context_notes.size()) {
            const ContextNote& note = record_.context_notes[written.size()];
            // What is stored is the round in which the note goes out, not the note's own count: a
            // note for place 1 that turns up when three steps are logged is stored as 3. A note
            // without text is counted too, or the indexes would no longer match the record.
            if (note.after_tool_step_count > step) break;
            written.push_back(step);
            if (!note.text.empty()) TRY(add("context_note", note));
        }
        return {};
    }

    Result<void> steering(size_t step) {
        for (size_t& next = written_.steering; next < record_.steering.size(); ++next) {
            const SteeringEntry& entry = record_.steering[next];
            if (entry.after_tool_step_count > step) break;
            // Model calls made before this message go first; next is the number of messages ahead
            // of it.
            TRY(model_calls(step, next));
            if (!entry.assistant_prefix.empty())
                TRY(add("assistant", AssistantMessage{.text = entry.assistant_prefix}));
            // An entry without text counts as written, but its input isn't marked as delivered.
            if (entry.text.empty()) continue;
            TRY(add("steering", entry));
            delivered(entry.input_id);
            TRY(report(entry.text));
        }
        return {};
    }

    // A call's place in the log is its place among the steps and messages.
    Result<void> model_calls(size_t step, size_t steering) {
        auto& written = written_.model_calls;
        while (written.size() < record_.model_calls.size()) {
            const ModelCallRecord& call = record_.model_calls[written.size()];
            // A call from an earlier step passes at once; at the same step it waits for the
            // messages ahead of it. A call after step 2 and one message is held back while
            // steering is 0 and goes out when it is 1.
            if (call.after_tool_step_count > step ||
                (call.after_tool_step_count == step && call.after_steering_count > steering))
                break;
            written.push_back(step);
            TRY(add("model_call", call));
        }
        return {};
    }

    Result<void> step(size_t at) {
        const ToolStep& step = record_.tool_steps[at];
        const auto& calls = step.assistant.tool_calls;
        // A reader could make nothing of it, and of the whole session with it.
        if (!is_answered(step)) return fail("InvalidConversationFrame", "a call without its one result");
        bool after_text = at > 0 && record_.tool_steps[at - 1].assistant.tool_calls.empty();
        if (!step.assistant.text.empty() || step.assistant.replay || calls.empty() || after_text) {
            AssistantMessage message{.text = step.assistant.text, .replay = step.assistant.replay};
            message.standalone = calls.empty();
            TRY(add("assistant", message));
        }
        for (const ToolCall& call : calls) TRY(add("tool_call", call));
        for (const ToolResult& result : step.tool_results) TRY(this->result(result));
        // Counted once the items of the step are there. The key comes from the turn's own step,
        // just as goes_on_from computes it.
        written_.steps.push_back(step_key(step));
        return {};
    }

    // Takes a copy, because save_ fills in handles and the preview, and the turn itself is const.
    Result<void> result(ToolResult result) {
        // The model read less than what was saved: so it shall be when the session is opened again.
        bool cut = !result.output_handle.empty() && result.stored_bytes != result.output.size();
        // cut is worked out ahead of save_, which may give the result a handle. With 50000 bytes
        // stored under a handle and 8000 in output, a complete result becomes partial; without a
        // handle it stays complete.
        if (cut && result.completeness == ToolResult::Completeness::complete)
            result.completeness = ToolResult::Completeness::partial;
        TRY(save_(result));
        if (!is_utf8(result.preview)) result.preview.clear();  // the saved output has the bytes
        TRY(add("tool_result", result));
        if (result.file && result.file->review_lines)
            TRY(add("file_review", FileReviewItem{result.call_id, result.call_id, result.file->turn_id,
                                                  *result.file->review_lines}));
        if (result.subagent_started) TRY(add("subagent_started", CallItem{result.call_id}));
        if (!result.opened_kind.empty())
            TRY(add("opened_record",
                    OpenedRecordItem{result.call_id, result.opened_kind, result.opened_target}));
        // Gets an item of its own unless the preview says the same, is left out above 64 MiB, and
        // has to be UTF-8.
        const std::string& shown = result.display_output;
        if (!shown.empty() && shown.size() <= (64 << 20) && shown != result.preview && is_utf8(shown))
            TRY(add("tool_display_output", DisplayOutputItem{result.call_id, shown}));
        return {};
    }

    const Turn& turn_;
    const TurnRecord& record_;
    WrittenTurn& written_;
    const SaveResult& save_;
    std::vector<Record> records_;
};

Result<std::vector<Record>> collect(const Turn& turn, WrittenTurn& written, const SaveResult& save,
                                    bool ends) {
    // A failure halfway returns before the copy is moved back, so the caller still has its old
    // count. Results that save has stored by then are not taken back.
    WrittenTurn after = written;
    Items items(turn, after, save);
    TRY(items.new_ones());
    TRY(ends ? items.ending() : items.running());
    written = std::move(after);
    return items.take();
}

}  // namespace

// Counts the turn as if the whole of it were in the log. running stays empty, so a reply that
// still runs is noted afresh.
WrittenTurn all_of(const Turn& turn) {
    const TurnRecord& record = turn.execution;
    WrittenTurn written{.steering = record.steering.size(),
                        .mcp_bridge_calls = record.mcp_bridge_calls.size(),
                        .effort = record.turn_effort.has_value(),
                        .runtime_context = !record.runtime_context.empty(),
                        .toolbox_menu = record.toolbox_menu_hash.has_value(),
                        .toolbox_noted = record.toolbox_noted_hash.has_value()};
    for (const ToolStep& step : record.tool_steps) written.steps.push_back(step_key(step));
    for (const ContextNote& note : record.context_notes)
        written.context_notes.push_back(note.after_tool_step_count);
    for (const ModelCallRecord& call : record.model_calls)
        written.model_calls.push_back(call.after_tool_step_count);
    return written;
}

// Compares steps by key and steering messages by number alone. The size test has to come first, as
// std::equal reads as many steps from the record as written has.
bool goes_on_from(const Turn& turn, const WrittenTurn& written) {
    const TurnRecord& record = turn.execution;
    return record.tool_steps.size() >= written.steps.size() && record.steering.size() >= written.steering &&
           std::equal(written.steps.begin(), written.steps.end(), record.tool_steps.begin(),
                      [](uint64_t key, const ToolStep& step) { return key == step_key(step); });
}

WrittenTurn without_start(const WrittenTurn& written, size_t steps, size_t steering) {
    WrittenTurn rest = written;
    // A place equal to steps stays, as it is behind the last step that goes: without the first 2
    // steps, places 0, 1, 2, 3 become 0 and 1. Erasing has to come before the subtraction, or the
    // unsigned places would wrap.
    auto gone = [&](uint64_t place) { return place < steps; };
    rest.steps.erase(rest.steps.begin(),
                     rest.steps.begin() + static_cast<ptrdiff_t>(std::min(steps, rest.steps.size())));
    std::erase_if(rest.context_notes, gone);
    std::erase_if(rest.model_calls, gone);
    for (auto* places : {&rest.context_notes, &rest.model_calls})
        for (uint64_t& place : *places) place -= steps;
    rest.steering -= std::min(steering, rest.steering);
    return rest;
}

Result<std::vector<Record>> prompt_records(const UserContent& prompt) {
    const Turn none;
    // Left empty, since prompt() saves no results; calling an empty function would throw.
    const SaveResult save;
    WrittenTurn written;
    Items items(none, written, save);
    TRY(items.prompt(prompt));
    return items.take();
}

Result<std::vector<Record>> new_records(const Turn& turn, WrittenTurn& written, const SaveResult& save) {
    return collect(turn, written, save, false);
}

// Also collects the steps, notes and messages that are still unwritten, so new_records needn't be
// called just before.
Result<std::vector<Record>> ending_records(const Turn& turn, WrittenTurn& written, const SaveResult& save) {
    return collect(turn, written, save, true);
}

}  // namespace zelk::sessions

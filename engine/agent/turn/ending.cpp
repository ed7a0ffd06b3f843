#include "engine/agent/turn/ending.h"

#include "base/text/display.h"
#include "base/text/redaction/key_values.h"
#include "base/trace/trace.h"
#include "engine/agent/conversation/tool_steps.h"
#include "engine/agent/failure_words.h"
#include "engine/agent/hook_events.h"
#include "engine/agent/turn/captures.h"

namespace zelk::agent {
namespace {

// What the person is told of the failure, fit to be kept. A provider's refusal comes without secrets; what
// follows its "invalid_api_key: " would seem to be one.
std::string lasting_notice(const TurnEnd& end) {
    constexpr size_t kMostBytes = 1024;
    std::string text = failure_notice(end);
    if (!end.model_failure || !end.model_failure->http_status) text = redact_key_values(text);
    return cut_printable(text, kMostBytes);
}

// Who finished before the turn was stopped.
Interruption interruption(const RunningTurn& turn, const TurnEnd& end) {
    Interruption how;
    how.failed = end.outcome == TurnEnd::Outcome::failed;
    if (how.failed) how.why = lasting_notice(end);
    if (!turn.log.record.execution.tool_steps.empty())
        for (const ToolResult& result : turn.log.record.execution.tool_steps.back().tool_results)
            if (!result.failed) how.completed_tools.push_back(result.tool_name);
    return how;
}

// Both, on lines of their own.
std::string join_texts(std::string_view first, std::string_view second) {
    std::string joined(first);
    if (!first.empty() && !second.empty()) joined += '\n';
    return joined += second;
}

}  // namespace

TurnEnd finish_turn(RunningTurn& turn, Ending ending) {
    const bool cut_short =
        ending.outcome == TurnEnd::Outcome::interrupted || ending.outcome == TurnEnd::Outcome::failed;
    if (!ending.notice.empty()) {
        turn.host.report(SessionText{SessionText::Kind::notice, ending.notice, {}, {}});
        if (!ending.delivered) turn.log.final_text = join_texts(turn.log.final_text, ending.notice);
    }
    // What is left of the messages: steering, and steps that a failure kept from being recorded.
    if (auto rest = add_to_record(
            turn.log.record.execution,
            std::span(turn.log.messages).subspan(std::min(turn.log.recorded, turn.log.messages.size())));
        !rest)
        trace("agent", "the turn's last messages are not recorded: {}", rest.error().name);
    turn.log.recorded = turn.log.messages.size();

    AssistantMessage& answer = turn.log.record.assistant;
    if (answer.text != turn.log.final_text) answer = {.text = std::move(turn.log.final_text)};
    answer.tool_calls.clear();
    TurnEnd end{.outcome = ending.outcome,
                .delivered = ending.delivered,
                .finish_reason = std::move(ending.finish_reason),
                .usage = turn.counts.usage,
                .steps = turn.counts.steps,
                .model_failure = std::move(ending.model_failure),
                .error = std::move(ending.error)};
    if (cut_short) turn.log.record.interruption = interruption(turn, end);

    turn.counts.summary.completed_at_ms = std::max(wall_ms(), turn.counts.summary.started_at_ms);
    turn.counts.summary.turn_duration_ms = static_cast<uint64_t>(monotonic_ms() - turn.counts.began_ms);
    turn.counts.summary.token_progress.input_tokens = turn.counts.usage.input.value_or(0);
    turn.counts.summary.token_progress.output_tokens = turn.counts.usage.output.value_or(0);
    turn.log.record.execution.turn_summary = turn.counts.summary;

    if (turn.order.begun) {
        if (auto* store = turn.session.saved_in()) {
            if (turn.captures) turn.captures->finish();
            auto saved = store->end_turn(turn.log.record);  // also what couldn't be recorded before
            turn.log.save_error = saved ? std::nullopt : std::optional(saved.error());
        }
        end.save_error = std::move(turn.log.save_error);
        end.turn = std::make_shared<const HistoryEntry>(std::move(turn.log.record));
        turn.session.dialogue.history.push_back(end.turn);
    }
    if (const UserContent& prompt = turn.order.prompt;
        !turn.order.begun && !turn.order.resumed && cut_short && prompt.by == UserContent::By::user)
        end.unrecorded = prompt;
    trace("agent", "prompt_finish {} after {} steps", end.finish_reason, end.steps);
    end.unread = turn.session.inbox->end_turn();
    if (end.outcome == TurnEnd::Outcome::completed && end.turn)
        turn.tell({.kind = Moment::Kind::answer_stands,
                   .text = std::get<conversation::Turn>(*end.turn).assistant.text});
    const Moment ends{.kind = Moment::Kind::turn_ends, .end = &end};
    // The person has stopped all there was: they don't wait for hooks, which can't be stopped any more.
    const bool stopped = end.outcome == TurnEnd::Outcome::interrupted;
    if (stopped)
        turn.host.hear(ends);
    else
        turn.tell(ends);
    turn.works_in.clear();  // who hears of the end may take back at once what was done
    turn.host.report(end);
    if (!stopped) return end;
    if (auto record = hook_record(turn.session, ends)) {
        record->turn_id = turn.order.number;
        turn.session.hooks->run_beside(*std::move(record));
    }
    return end;
}

}  // namespace zelk::agent

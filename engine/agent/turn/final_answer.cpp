/*
 * Decides what follows a reply without calls to run, or one that was cut at its output limit: the
 * turn ends, or the model is asked again. The text of a cut reply may wait in memory.carried_text
 * while its message also stands in the log; a later reply takes it out and puts its own text
 * behind it. When the turn ends, the joined text becomes final_text and the pieces leave the log.
 * Both paths look for mail before they end a turn that has steps left.
 */
#include "engine/agent/turn/final_answer.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/agent/turn/mail.h"
#include "engine/agent/turn/output_limit.h"
#include "engine/agent/turn/request_options.h"
#include "engine/agent/turn/start.h"
#include "engine/agent/turn/turn_hooks.h"
#include "engine/providers/call_record.h"

namespace zelk::agent {
namespace {

using providers::ModelReply;

bool is_blank(std::string_view text) { return trim(text).empty(); }

void notice(RunningTurn& turn, std::string text) {
    turn.host.report(SessionText{SessionText::Kind::notice, std::move(text), {}, {}});
}

// Prefers the provider's own wording over the word for stop_reason. It reads nothing of
// reply.message, so it still works after that was moved away.
std::string no_reply_notice(const ModelReply& reply, std::string_view suffix) {
    if (reply.stop_reason_text.empty())
        return fmt::format("The model stopped without a reply (finish reason: {}). {}",
                           providers::stop_word(reply.stop_reason.value_or(ModelReply::Stop::other)), suffix);
    return fmt::format("The model stopped without a reply (provider reason: {}). {}",
                       cut_end(reply.stop_reason_text, 48, ""), suffix);
}

// The whole answer stands for the pieces that its beginning came in, and for what the model was told about
// them. Only at a turn's end: the requests are made of these messages. From the last one on: an earlier
// answer may begin as this one does.
void drop_pieces(TurnLog& log, std::string_view pieces) {
    // Messages before log.recorded are left alone. With pieces "AB" that came as "A" and "B", "B"
    // matches first and is cut off the end, then "A" matches the rest, and the loop stops at an
    // empty view.
    for (size_t i = log.messages.size(); i > log.recorded && !pieces.empty();) {
        const auto* piece = std::get_if<AssistantMessage>(&log.messages[--i]);
        if (!piece || piece->text.empty() || !piece->tool_calls.empty() || !pieces.ends_with(piece->text))
            continue;
        // Has to come before the erase, which destroys the message that `piece` points to.
        pieces.remove_suffix(piece->text.size());
        const auto at = log.messages.begin() + static_cast<ptrdiff_t>(i);
        // A recovery message right behind the piece goes with it. Lower positions don't move, so
        // the walk down can go on.
        const auto* told = at + 1 == log.messages.end() ? nullptr : std::get_if<UserMessage>(&at[1]);
        log.messages.erase(at, at + (told && told->kind == UserMessage::Kind::recovery ? 2 : 1));
    }
}

bool changed_files(const RunningTurn& turn) {
    using Action = TurnFileEntry::Action;
    return std::ranges::any_of(turn.log.record.execution.files, [](const TurnFileEntry& file) {
        return !file.failed && (file.action == Action::write || file.action == Action::edit);
    });
}

// An answer without text may still hold what the provider wants to see again.
void keep_replay(RunningTurn& turn, ModelReply& reply) {
    if (reply.message.replay) turn.log.messages.emplace_back(std::move(reply.message));
}

}  // namespace

bool steps_left(const RunningTurn& turn) {
    // 0 means no limit. With a limit of 5, a turn that counts 4 steps may ask again, one that
    // counts 5 may not.
    const uint64_t most = turn.session.settings->now()->settings.max_agent_steps;
    return most == 0 || turn.counts.steps < most;
}

void add_recovery_message(TurnLog& log, std::string text) {
    UserMessage message;
    message.content.text = std::move(text);
    message.kind = UserMessage::Kind::recovery;
    log.messages.emplace_back(std::move(message));
}

bool continue_with_input(RunningTurn& turn, Deadline until) {
    SteeringDecision decision = read_mail(turn.session, StepBoundary::finalizing, until, turn.cancel);
    if (decision.kind != SteeringDecision::Kind::continue_turn) return false;
    // False when hooks refused all of the mail; the caller then carries on as if none had come.
    return join_turn(turn, std::move(decision.mail));
}

// Tries the ways to go on in a fixed order: a summary after silent work, mail, a nudge after an
// empty reply, the stop hooks. Each adds its messages to the log and returns nullopt. An empty
// reply that gets no nudge ends the turn before the hooks are asked.
Result<std::optional<Ending>> after_final_answer(RunningTurn& turn, StepMemory& memory, ModelReply reply) {
    // Emptied on every path, so that these pieces can't end up in front of a later answer.
    const std::string pieces = std::exchange(memory.carried_text, {});
    std::string text = pieces + reply.message.text;
    const bool blank = is_blank(text);
    // Changed files speak for themselves. Nothing else does: the person would take silence for an answer.
    const bool empty = blank && (reply.stop_reason == ModelReply::Stop::other || !changed_files(turn));
    const bool more_steps = steps_left(turn);

    // Blank but not empty: files were changed. While the flag stands no second summary is asked
    // for, and another blank reply can get as far as "Done." below.
    if (blank && !empty && memory.silent_tool_steps >= 2 && !memory.summary_requested && more_steps) {
        memory.summary_requested = true;
        keep_replay(turn, reply);
        add_recovery_message(turn.log, "Summarize what you just did.");
        return std::nullopt;
    }
    // Mail that is on its way may be the reason for the silence.
    const bool nudge = empty && !memory.empty_reply_nudged && more_steps;
    // The second empty reply in a row finds the flag set and gets no nudge; one that isn't empty
    // clears it.
    if (!empty) memory.empty_reply_nudged = false;
    if (more_steps) {
        // An index, since appending the mail may move the vector's storage. The reply goes in
        // here, ahead of the mail that came after it.
        const size_t at = turn.log.messages.size();
        if (continue_with_input(turn, Deadline::in_ms(nudge && turn.host.person_can_help() ? 1000 : 0))) {
            // Earlier pieces already stand in the log as messages of their own, so just the last
            // part is added. A blank reply goes in for its replay data alone.
            if (!blank || reply.message.replay)
                turn.log.messages.insert(turn.log.messages.begin() + static_cast<ptrdiff_t>(at),
                                         std::move(reply.message));
            return std::nullopt;
        }
    }
    if (nudge) {
        memory.empty_reply_nudged = true;
        keep_replay(turn, reply);
        notice(turn, no_reply_notice(reply, "Asking it to continue."));
        add_recovery_message(turn.log,
                             "Your last reply had no text and no tool call. Continue the task: call the next "
                             "tool you need, or give your final answer.");
        return std::nullopt;
    }
    if (empty)
        return Ending{.outcome = TurnEnd::Outcome::completed,
                      .finish_reason = "empty_reply",
                      .notice = no_reply_notice(reply, "Continue with a follow-up prompt if needed.")};
    // Files were changed without a word about it, so the host gets a short answer in the model's
    // place.
    if (blank) {
        text = "Done.";
        turn.host.report(SessionText{SessionText::Kind::answer, text, {}, {}});
        turn.host.report(SessionText{SessionText::Kind::answer_ended, {}, {}, {}});
    }
    if (auto go_on = !empty && more_steps ? hear_stop_hooks(turn, text) : std::nullopt) {
        if (blank) reply.message = {.text = text};
        turn.log.messages.emplace_back(std::move(reply.message));
        turn.log.messages.emplace_back(*std::move(go_on));
        memory.empty_reply_nudged = false;
        return std::nullopt;
    }
    // As it came, with what the provider wants to see again; a text put together from
    // several can't have that.
    if (pieces.empty() && !blank) turn.log.record.assistant = std::move(reply.message);
    drop_pieces(turn.log, pieces);
    turn.log.final_text = std::move(text);
    return Ending{.outcome = TurnEnd::Outcome::completed, .delivered = true, .finish_reason = "assistant"};
}

Result<CutAnswer> after_cut_answer(RunningTurn& turn, StepMemory& memory, ModelReply& reply) {
    OutputCut cut =
        read_output_cut(reply, turn.draft.request.max_output_tokens, memory.cuts_in_a_row, steps_left(turn));
    using Recovery = OutputCut::Recovery;
    trace("agent", "output_limit_cut action={} complete_calls={} cut_calls={} text={} in_a_row={}",
          recovery_word(cut.recovery), cut.complete_calls, cut.cut_call, reply.message.text.size(),
          cut.in_a_row);
    // Holds `cut` by reference and records it as it is at the call, so raised_to and low_effort
    // must be filled in before.
    auto note = [&] {
        note_output_cut({.cut = cut,
                         .session = turn.session.setup.session_id,
                         .model = turn.session.route.model.model,
                         .turn = turn.order.number,
                         .step = turn.counts.steps,
                         .output_tokens = reply.usage.output});
    };
    CutAnswer after;
    if (cut.recovery == Recovery::stop) {
        note();
        memory.output.end();
        notice(turn, "The response hit the provider's length limit and may be incomplete.");
        const std::string pieces = std::exchange(memory.carried_text, {});
        std::string& last = reply.message.text;
        const size_t at = turn.log.messages.size();
        if (steps_left(turn) && continue_with_input(turn)) {
            // Just the text is kept: the calls of this reply aren't run here, so no results would
            // follow them.
            if (!is_blank(last))
                turn.log.messages.insert(turn.log.messages.begin() + static_cast<ptrdiff_t>(at),
                                         AssistantMessage{.text = std::move(last)});
            return after;
        }
        drop_pieces(turn.log, pieces);
        turn.log.final_text = pieces + last;
        after.end = Ending{.outcome = TurnEnd::Outcome::completed,
                           .finish_reason = "provider_length",
                           .notice = cut_notice(cut)};
        return after;
    }
    // Raised once. If there is nothing higher to offer, the flag stays unset and a later cut looks
    // again.
    if (!memory.limit_raised)
        if (auto raised = raised_output_limit(turn.model.info, cut.limit)) {
            memory.limit_raised = true;
            cut.raised_to = turn.draft.request.max_output_tokens = raised;
        }
    // Neither of these cuts left a complete call. low_effort stays false when lower_effort() has
    // nothing to give, and the notice then doesn't mention it.
    if (cut.recovery == Recovery::ask_smaller_steps || cut.recovery == Recovery::act_now) {
        memory.next_effort = lower_effort(turn);
        cut.low_effort = memory.next_effort.has_value();
    }
    note();
    memory.output.tell_afterwards(cut_notice(cut));
    // With continue_text the next reply carries on the same text, so the output stays open.
    if (cut.recovery != Recovery::continue_text) memory.output.end();

    // A half call can be neither run nor shown to the model again.
    AssistantMessage& message = reply.message;
    std::erase_if(message.tool_calls,
                  [](const ToolCall& call) { return call.argument_integrity != ToolCall::Arguments::valid; });
    turn.cards.close_missing(message.tool_calls);
    message.replay.reset();
    after.go_on = cut_message(cut);
    after.run_calls = cut.recovery == Recovery::run_complete_calls;
    // The caller still needs the message with its valid calls, and go_on for after their results,
    // so neither enters the log here.
    if (after.run_calls) return after;
    // Copied before the next line moves the message away.
    if (cut.recovery == Recovery::continue_text) memory.carried_text += message.text;
    if (!message.text.empty()) turn.log.messages.emplace_back(std::move(message));
    add_recovery_message(turn.log, std::move(after.go_on));
    return after;
}

}  // namespace zelk::agent

/*
 * Turns what hooks answer into effects on a call, its result and its turn. ask_before_call puts
 * the call to them before it is judged, and may end it, give it other arguments or leave a word
 * for the judge. The follow functions and leave_by_hooks work on an answer that the caller already
 * holds, while hooks_allow_retry asks for one itself. Context that hooks add waits in
 * turn.log.queued, and notices for people go through turn.host.
 */
#include "engine/agent/calls/call_hooks.h"

#include "base/json/edit.h"
#include "base/json/values.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/agent/conversation/injected_frames.h"
#include "engine/policy/each_time.h"
#include "engine/tools/answer.h"

namespace zelk::agent {
namespace {

using extensions::HookEvent;
using extensions::HookRunResult;
using Stage = ToolActivity::Stage;

// Ends the call before any tool has it. The model reads `message` inside a failure marked as
// denied, while the card gets the short words.
void block(PendingCall& pending, std::string message) {
    pending.end(Stage::denied,
                tools::failure(tools::failure_json(
                    {.tool = pending.call.name,
                     .message = std::move(message),
                     .details = {},
                     .suggestion = "Do not retry the same tool call unchanged. Adjust the request or use an "
                                   "allowed alternative.",
                     .denied = true})),
                "Blocked by a hook");
}

// "Hook guard allowed write_file: it is a scratch file".
std::string told(const HookRunResult& said, std::string_view did) {
    // Name and reason are the hook's own text, so both go through printable before people see
    // them. A hook without a name shows as "?".
    const std::string by = said.decided_by.empty() ? "?" : printable(said.decided_by);
    return "Hook " + by + " " + std::string(did) +
           (said.reason.empty() ? "." : ": " + printable(said.reason));
}

std::string block_notice(const HookRunResult& said, std::string_view tool) {
    const std::string shown = printable(tool), reason = printable(said.reason);
    // A changed hook isn't named as the one that blocked: people read "Call to write_file stopped:
    // " and the reason, or the stock words where there is none.
    if (said.by_changed_hook())
        return "Call to " + shown +
               " stopped: " + (reason.empty() ? "a hook changed since you trusted this folder." : reason);
    return told(said, "blocked " + shown);
}

// Within the toolbox's call, too, as that is what the conversation holds.
void change_arguments(PendingCall& pending, std::string arguments) {
    // Arguments nested 255 deep still fit, as the wrapper's object makes them 256. Deeper ones
    // leave the wrapper as it was.
    constexpr size_t kDeepest = 256;  // the wrapper is one level of it
    if (pending.through && !json::deeper_than(arguments, kDeepest - 1)) {
        auto wrapper = json::Editor::open(pending.through->arguments_json, {.max_depth = kDeepest});
        if (wrapper && wrapper->set({"arguments"}, arguments))
            pending.through->arguments_json = wrapper->text();
        else
            trace("hooks", "{} keeps the arguments that the toolbox was called with", pending.call.id);
    }
    // Moved last, because the wrapper above still reads the string. The call itself takes the new
    // arguments even where the wrapper kept its old ones.
    pending.call.arguments_json = std::move(arguments);
}

}  // namespace

// Goes from the strongest answer down: a stop or a denial ends the call and returns before new
// arguments, context or a leave are looked at. An allow or an ask doesn't decide anything here, it
// only sets `hooks_say` for the judge.
CallOrders ask_before_call(RunningTurn& turn, PendingCall& pending) {
    HookRunResult said = turn.tell({.kind = Moment::Kind::call_read, .calls = {&pending.call, 1}});
    CallOrders orders;
    if (turn.cancel.requested()) return orders;  // whatever they said came too late
    if (said.stop_reason) {
        block(pending, "A hook ended the turn: " + *said.stop_reason);
        // block has its own copy of the reason within the message, so the original can be moved
        // out now.
        orders.ends_turn = std::move(*said.stop_reason);
        return orders;
    }
    using Decision = HookRunResult::Decision;
    if (said.decision == Decision::deny) {
        turn.host.report(
            SessionText{SessionText::Kind::attention, block_notice(said, pending.call.name), "hooks", {}});
        // The notice has to come before this, which moves the reason out of `said`.
        block(pending, said.reason.empty() ? "A hook blocked this call." : std::move(said.reason));
        return orders;
    }
    // New arguments may come together with an allow or an ask. That decision is still taken over
    // below and then goes with the changed call.
    if (said.replacement_input) {
        change_arguments(pending, std::move(*said.replacement_input));
        orders.new_arguments = true;
    }
    if (said.added_context)
        turn.log.queued.emplace_back(hook_context("PreToolUse", *said.added_context, pending.call.name));
    if (said.decision == Decision::allow) pending.hooks_say = policy::Hearing::Hook::allow;
    if (said.decision == Decision::ask) {
        pending.hooks_say = policy::Hearing::Hook::ask;
        pending.why_asked = told(said, "asks about this");
    }
    return orders;
}

// Changes `result` in place. A replacement is built from named fields instead of overwriting the
// output alone, so a field that isn't listed there falls back to its default.
void follow_after_call(RunningTurn& turn, const ToolCall& call, ToolResult& result, HookRunResult said,
                       uint64_t limit, std::optional<std::string>& ended_by_hook) {
    if (said.replacement_output) {
        // Only tells people about the limit: the text goes into the result below at its full
        // length. A replacement of exactly `limit` bytes gives no notice.
        if (said.replacement_output->size() > limit)
            turn.host.report(SessionText{SessionText::Kind::notice,
                                         "Hook output for " + printable(call.name) + " was cut to " +
                                             std::to_string(limit) + " bytes, the tool result limit",
                                         "hooks",
                                         {}});
        // Nothing stays by which the model could get at what was taken out.
        ToolResult replaced{.call_id = result.call_id,
                            .tool_name = result.tool_name,
                            .output = *std::move(said.replacement_output),
                            .created_at_ms = result.created_at_ms,
                            .file = result.file,
                            .process = result.process,
                            .terminal_action = result.terminal_action};
        result = std::move(replaced);
    }
    const auto event = result.failed ? HookEvent::post_tool_use_failure : HookEvent::post_tool_use;
    if (said.added_context)
        turn.log.queued.emplace_back(
            hook_context(extensions::event_name(event), *said.added_context, call.name));
    // The first reason to end the turn stays: once ended_by_hook is set, a later stop doesn't
    // overwrite it.
    if (said.stop_reason && !ended_by_hook) ended_by_hook = std::move(said.stop_reason);
}

// The context names no tool here, as it belongs to the whole batch. A stop that one of the calls
// already brought keeps its reason.
void follow_after_batch(RunningTurn& turn, HookRunResult said, std::optional<std::string>& ended_by_hook) {
    if (said.added_context)
        turn.log.queued.emplace_back(
            hook_context(extensions::event_name(HookEvent::post_tool_batch), *said.added_context));
    if (said.stop_reason && !ended_by_hook) ended_by_hook = std::move(said.stop_reason);
}

// A denial is final, an allow holds unless the action reaches the files that a person must see
// each time, and any other answer gives nullopt, which leaves it to the person.
std::optional<policy::Verdict> leave_by_hooks(const RunningTurn& turn, const policy::Action& action,
                                              const HookRunResult& said) {
    using policy::Verdict;
    if (said.decision == HookRunResult::Decision::deny) {
        turn.host.report(
            SessionText{SessionText::Kind::attention, block_notice(said, action.tool), "hooks", {}});
        const std::string reason = said.reason.empty() ? "no reason given" : said.reason;
        // refusal_text passes on a verdict's message as it stands, so with one set the model reads
        // the hook's reason and not the general words for the outcome.
        return Verdict{
            .decision = Verdict::Decision::refuse,
            .outcome = policy::PermissionOutcome::policy_denied,
            .message =
                (said.by_changed_hook() ? "Request stopped: " : "A hook denied this request: ") + reason};
    }
    if (said.decision != HookRunResult::Decision::allow) return std::nullopt;
    // What a person must see each time is no hook's to allow.
    const auto permissions = turn.session.access->now();
    // The check and its places read the same snapshot, so a change of permissions in between can't
    // mix two states.
    if (policy::reaches_own_files(action, *permissions, policy::Places(*permissions))) return std::nullopt;
    turn.host.report(
        SessionText{SessionText::Kind::notice, told(said, "allowed " + printable(action.tool)), "hooks", {}});
    return Verdict{.decision = Verdict::Decision::run, .source = policy::PermissionSource::hook};
}

// Doesn't run anything again: it queues a line that tells the model it may make the call once
// more. The count is shared by all calls of the turn.
bool hooks_allow_retry(RunningTurn& turn, const ToolCall& call, const policy::Verdict& refusal) {
    using enum policy::PermissionOutcome;
    constexpr unsigned kMostRetries = 3;  // of a turn
    const auto why = refusal.outcome;
    // Other outcomes, such as user_denied or policy_denied, return before the hooks hear of them.
    const bool held = why == auto_denied || why == review_caution || why == review_evidence_incomplete;
    if (!held || turn.counts.retries_by_hooks >= kMostRetries) return false;
    const HookRunResult said =
        turn.tell({.kind = Moment::Kind::leave_refused, .calls = {&call, 1}, .verdict = &refusal});
    if (!said.retry) return false;
    // Counted only when a retry is granted. After three, the next held call gets false without the
    // hooks being told, while a hook's no costs nothing.
    ++turn.counts.retries_by_hooks;
    turn.log.queued.emplace_back(hook_context(
        "PermissionDenied",
        "A user hook allows one retry of this denied call. Try it again only if a change makes it safe.",
        call.name));
    return true;
}

}  // namespace zelk::agent

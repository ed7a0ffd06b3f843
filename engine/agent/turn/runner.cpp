/*
 * Takes one prompt from its arrival to its end. run_prompt() sets up the turn, lets hooks judge
 * the prompt, has run() do the work and turns whatever comes back, errors included, into one
 * Ending before it winds the turn down. The work itself is the loop in Steps: take in waiting
 * input, ask the model, run the calls of its answer, store the results, and go round again until a
 * part returns an Ending. turn_.log holds the messages and the record that is saved, and memory_
 * holds what has to be remembered from one step to the next.
 */
#include <algorithm>
#include <new>
#include <unordered_set>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/agent/calls/batch.h"
#include "engine/agent/calls/call.h"
#include "engine/agent/context/runtime_events.h"
#include "engine/agent/context/served_model.h"
#include "engine/agent/conversation/aside.h"
#include "engine/agent/conversation/tool_steps.h"
#include "engine/agent/subagents/team.h"
#include "engine/agent/turn/attempt.h"
#include "engine/agent/turn/captures.h"
#include "engine/agent/turn/ending.h"
#include "engine/agent/turn/final_answer.h"
#include "engine/agent/turn/mail.h"
#include "engine/agent/turn/recent_prompts.h"
#include "engine/agent/turn/start.h"
#include "engine/agent/turn/turn_hooks.h"
#include "engine/config/environment.h"
#include "engine/sessions/load/turn_builder.h"
#include "engine/sessions/working_folders.h"
#include "engine/tools/command_calls.h"
#include "engine/tools/shell/jobs.h"
#include "engine/tools/toolbox/request.h"

namespace zelk::agent {
namespace {

using providers::ModelReply;
using MaybeEnding = std::optional<Ending>;  // nothing: the next step

std::vector<ToolCall> open_questions(const ToolStep& step) {
    std::vector<ToolCall> open;
    for (const ToolCall& call : step.assistant.tool_calls) {
        // A question may be wrapped in a toolbox call. The inner name decides, but the outer call
        // is what gets collected, since its id is the one that the result carries.
        const auto inner = tools::call_in_toolbox(call);
        const auto result = std::ranges::find(step.tool_results, call.id, &ToolResult::call_id);
        // Open means that the stored result is the very failure left by a stopped process. A
        // question that was answered, or that failed in another way, isn't asked again.
        if ((inner ? inner->name : call.name) == "ask_user_question" && result != step.tool_results.end() &&
            result->failed && result->output == sessions::kStoppedWhileRunning)
            open.push_back(call);
    }
    return open;
}

// The steps of a turn: ask the model, run its calls, ask again.
class Steps {
public:
    explicit Steps(RunningTurn& turn) : turn_(turn), memory_(turn) {}

    Result<Ending> run() {
        // Comes before the loop, as the first request must already hold the answers to questions
        // left open.
        if (MaybeEnding ending = TRY(ask_again())) return std::move(*ending);
        memory_.output.report(TurnPhase::working);  // hooks may take long to hear what it reads first
        for (;;) {
            // step() raises the count itself, after its first checks, so the beginning is told
            // with the number to come.
            turn_.tell({.kind = Moment::Kind::step_begins, .number = turn_.counts.steps + 1});
            MaybeEnding ending = TRY(step());
            turn_.tell({.kind = Moment::Kind::step_ends, .number = turn_.counts.steps});
            if (ending) return std::move(*ending);
        }
    }

    // Runs on each way out of the loop, errors and exceptions included, so the output is closed
    // and the thinking time is in the summary before run_prompt() finishes the turn.
    ~Steps() {
        memory_.output.end();
        turn_.counts.summary.thinking_duration_ms = static_cast<uint64_t>(memory_.output.thinking_ms());
    }

private:
    static Ending interrupted(std::string_view reason = "interrupted") {
        return {.outcome = TurnEnd::Outcome::interrupted, .finish_reason = std::string(reason)};
    }

    // What the person was being asked when the process of a resumed turn ended is still open.
    Result<MaybeEnding> ask_again() {
        auto& steps = turn_.log.record.execution.tool_steps;
        // Only a resumed turn that has steps on record and no new messages yet can have such a
        // question.
        if (!turn_.order.resumed || steps.empty() || !turn_.log.messages.empty()) return std::nullopt;
        const std::vector<ToolCall> calls = open_questions(steps.back());
        if (calls.empty()) return std::nullopt;
        memory_.output.report(TurnPhase::running);
        // The callback does nothing because these calls are on record already, from the process
        // that stopped.
        const BatchEnd batch = TRY(run_tool_calls(turn_, calls, [] { return Result<void>(); }));
        // The answers are taken out of the new messages: they belong to the old step, in place of
        // its failed results.
        const std::vector<ModelMessage> answers = std::exchange(turn_.log.messages, {});
        // Leaves before a result is replaced, so the question stays open in the record for the
        // next time.
        if (batch.cancelled) return interrupted();
        // The search can be dereferenced because open_questions() picks only calls that have a
        // result in this step.
        for (const ModelMessage& message : answers)
            if (auto* answer = std::get_if<ToolResult>(&message))
                *std::ranges::find(steps.back().tool_results, answer->call_id, &ToolResult::call_id) =
                    *answer;
        // The entry being resumed is shared and const, so a new one is made from the record with
        // the answers in it. It keeps the interruption of the old entry, and the request is then
        // renewed from it.
        conversation::Turn resumed = turn_.log.record;
        resumed.interruption = std::get<conversation::Turn>(*turn_.order.resumed).interruption;
        turn_.order.resumed = std::make_shared<const HistoryEntry>(std::move(resumed));
        TRY(renew_request(turn_));
        TRY(save());
        return std::nullopt;
    }

    // Queued messages go in ahead of the mail. The mail joins the turn before the decision is
    // looked at, so what was said isn't lost when the same mail stops the turn.
    MaybeEnding take_input() {
        for (ModelMessage& message : turn_.log.queued) turn_.log.messages.push_back(std::move(message));
        turn_.log.queued.clear();
        SteeringDecision decision =
            read_mail(turn_.session, StepBoundary::model, Deadline::in_ms(0), turn_.cancel);
        join_turn(turn_, std::move(decision.mail));
        if (decision.kind == SteeringDecision::Kind::handoff) return interrupted("steering_handoff");
        if (decision.kind == SteeringDecision::Kind::interrupt || turn_.cancel.requested())
            return interrupted();
        return std::nullopt;
    }

    Result<MaybeEnding> step() {
        // A turn cancelled by now ends without the step being counted.
        if (turn_.cancel.requested()) return interrupted();
        if (auto ending = take_input()) return ending;
        look_at_hooks(turn_.session, turn_.host);
        ++turn_.counts.steps;
        take_tools(turn_);

        // Taken out of the memory, so that it serves this one request and not the following ones.
        const auto once = std::exchange(memory_.next_effort, {});
        const auto usual = turn_.draft.request.effort;
        if (once) turn_.draft.request.effort = once;
        auto answer = TRY(ask_model(turn_, memory_));
        // Put back only if the request still has the one-time effort. If it changed while the
        // model was asked, the newer value stands.
        if (once && turn_.draft.request.effort == once) turn_.draft.request.effort = usual;
        if (auto* ending = std::get_if<Ending>(&answer)) return std::move(*ending);
        return take_in(std::move(std::get<ModelReply>(answer)));
    }

    // Says what the user should know of the answer besides its text.
    void report(const ModelReply& reply) {
        if (!reply.served_model.empty())
            if (auto text = served_model_notice(turn_.session, turn_.draft.request.model, reply.served_model);
                !text.empty())
                turn_.host.report(
                    SessionText{SessionText::Kind::notice, std::move(text), "served model", {}});
        // The flag is set last, when a notice is really due, so the user reads this once in the
        // turn however many answers lack the confirmation.
        if (turn_.draft.request.ultrafast_mode && reply.service_tier != "ultrafast" &&
            !std::exchange(memory_.ultrafast_noted, true))
            turn_.host.report(
                SessionText{SessionText::Kind::notice,
                            "Ultrafast was requested, but Gateway did not confirm it was served; this "
                            "response may have used a standard or lower tier.",
                            {},
                            {}});
        TokenUpdate tokens{.tokens = {.input_tokens = turn_.counts.usage.input.value_or(0),
                                      .output_tokens = turn_.counts.usage.output.value_or(0)},
                           .context_window = turn_.model.info.context_window};
        // The totals above are those of the turn; this is the size of the conversation as of this
        // answer: 9,000 in and 500 out make 9,500. Without a reported input the field is left
        // alone.
        if (reply.usage.input) tokens.context_tokens = *reply.usage.input + reply.usage.output.value_or(0);
        turn_.host.report(tokens);
    }

    // A provider that searched before the answer broke off may tell of it again.
    void drop_repeated_results(ModelReply& reply) {
        auto& calls = reply.message.tool_calls;
        if (std::ranges::none_of(calls, &ToolCall::provider_executed)) return;
        // Holds views into the messages of the draft, which must not change while the set is in
        // use.
        std::unordered_set<std::string_view> known;
        for (const ModelMessage& message : turn_.draft.request.messages)
            if (const auto* result = std::get_if<ToolResult>(&message)) known.insert(result->call_id);
        auto dropped = std::erase_if(
            calls, [&](const ToolCall& call) { return call.provider_executed && known.contains(call.id); });
        if (dropped == 0) return;
        trace("agent", "provider_tool_recovery_duplicate_suppressed {}", dropped);
        // The message no longer matches what the provider sent, so its replay can't go with it.
        reply.message.replay.reset();
        // Without calls the stop reason would promise something to run. Text makes it a normal
        // stop; an empty answer becomes "other", for after_final_answer() to deal with.
        if (calls.empty() && reply.stop_reason == ModelReply::Stop::tool_calls)
            reply.stop_reason =
                trim(reply.message.text).empty() ? ModelReply::Stop::other : ModelReply::Stop::stop;
    }

    Result<MaybeEnding> take_in(ModelReply reply) {
        report(reply);
        // Comes before the look at the calls: an answer whose calls were all repeats is then
        // treated as a final one.
        drop_repeated_results(reply);
        std::string go_on;
        if (reply.stop_reason == ModelReply::Stop::length) {
            ++memory_.cuts_in_a_row;
            CutAnswer cut = TRY(after_cut_answer(turn_, memory_, reply));
            // The end may be empty, which means another step. If the calls are to run after all,
            // go_on is kept and added behind their results.
            if (!cut.run_calls) return std::move(cut.end);
            go_on = std::move(cut.go_on);
        } else {
            memory_.cuts_in_a_row = 0;
        }
        if (reply.message.tool_calls.empty()) return after_final_answer(turn_, memory_, std::move(reply));
        return run_calls(std::move(reply), std::move(go_on));
    }

    Result<MaybeEnding> run_calls(ModelReply reply, std::string go_on) {
        memory_.carried_text.clear();  // it stands before the calls, and what follows them is another answer
        memory_.empty_reply_nudged = false;
        // Counts steps in a row that bring calls but no text; any text sets it back to 0.
        memory_.silent_tool_steps = trim(reply.message.text).empty() ? memory_.silent_tool_steps + 1 : 0;
        // Copied, as the message that holds them moves into the log below.
        const std::vector<ToolCall> calls = reply.message.tool_calls;
        const bool final = reply.stop_reason == ModelReply::Stop::stop && !trim(reply.message.text).empty();

        turn_.log.messages.emplace_back(std::move(reply.message));
        // An index and not a reference, because the results are appended to the same vector and
        // may move its contents. The message with the calls stands right before it.
        const size_t results_at = turn_.log.messages.size();
        memory_.output.report(TurnPhase::running);
        // The calls are on record before one runs: when the process dies now, the next one knows of them.
        auto record = [&] {
            turn_.log.record.assistant = std::get<AssistantMessage>(turn_.log.messages[results_at - 1]);
            // Masks the copy in the record. The message in the log keeps its text, as the next
            // request is built from there.
            mask_secret_ids(turn_.log.record.assistant);
            return save();
        };
        BatchEnd batch = TRY(run_tool_calls(turn_, calls, record));
        // Taken after the batch has appended its results, and used up before a recovery message is
        // added, since growth of the vector would leave the span dangling.
        auto results = std::span(turn_.log.messages).subspan(results_at);
        auto guarded = memory_.guards.after_step(calls, results, batch.all_malformed, batch.changed_things);
        if (!go_on.empty()) add_recovery_message(turn_.log, std::move(go_on));
        // Ahead of the endings below, so the results of a cancelled or stopped batch are on record
        // as well.
        TRY(record_step());

        // The order decides which reason is told: a cancellation outranks a hook, and a hook
        // outranks an ending of the batch itself.
        if (batch.cancelled) return interrupted();
        if (batch.ended_by_hook)
            return Ending{.outcome = TurnEnd::Outcome::completed,
                          .finish_reason = "hook_stop",
                          .notice = "A hook ended the turn: " + printable(*batch.ended_by_hook)};
        if (batch.end) return std::move(batch.end);
        // On the last step the guard's ending is used at once, as no step is left in which a
        // warning could help.
        if (guarded && !steps_left(turn_)) return guarded;
        // Waiting input lets the turn go on in spite of the guard. Without any, the first time
        // earns a warning to the model, and the second ends the turn.
        if (guarded && !continue_with_input(turn_)) {
            if (std::exchange(memory_.warned_of_loop, true)) return guarded;
            add_recovery_message(turn_.log, std::string(kLoopWarning));
        }
        if (final) {  // all its calls were the provider's own
            // The reply was moved into the log, so a new one is made with the text alone. Without
            // calls it can pass as a final answer.
            ModelReply answer;
            answer.stop_reason = ModelReply::Stop::stop;
            answer.message.text = std::get<AssistantMessage>(turn_.log.messages[results_at - 1]).text;
            return after_final_answer(turn_, memory_, std::move(answer));
        }
        // Tested last, so that a final answer or a guard on the last step keeps its own ending.
        if (!steps_left(turn_))
            return Ending{.outcome = TurnEnd::Outcome::paused,
                          .finish_reason = "step_limit",
                          .notice = "Agent step limit reached; continue with a follow-up prompt if needed."};
        return std::nullopt;
    }

    // Puts what the step brought into the store, before the next request goes out.
    Result<void> record_step() {
        // The calls were stored here while they ran. They now go into the steps, and leaving them
        // would record them twice.
        turn_.log.record.assistant = {};
        // Takes only what came since the last time: with 4 of 7 messages recorded, the last 3 are
        // added. The mark moves after success, so a failure doesn't count them as recorded.
        TRY(add_to_record(turn_.log.record.execution,
                          std::span(turn_.log.messages).subspan(turn_.log.recorded)));
        turn_.log.recorded = turn_.log.messages.size();
        return save();
    }

    // A full disk doesn't end the work, and the turn's end tells of it. But a program that keeps the record
    // may have to know of a call before it runs.
    Result<void> save() {
        sessions::OpenSession* store = turn_.session.saved_in();
        // After one failure no more attempts are made, unless the host keeps the record. There
        // each error is returned and ends the turn, while for other stores it is put into
        // save_error and the work continues.
        if (!store || (turn_.log.save_error && !store->kept_by_host())) return {};
        auto recorded = store->record(turn_.log.record,
                                      store->kept_by_host() ? route() : sessions::TurnRoute(), turn_.cancel);
        if (recorded || store->kept_by_host()) return recorded;
        trace("agent", "the turn goes on unrecorded: {}", recorded.error().name);
        turn_.log.save_error = std::move(recorded).error();
        return {};
    }

    sessions::TurnRoute route() const {
        const providers::ResolvedCredential& credential = turn_.model.credential;
        sessions::TurnRoute route{.model = turn_.session.route.model,
                                  .fast_mode = turn_.draft.request.fast_mode,
                                  .ultrafast_mode = turn_.draft.request.ultrafast_mode,
                                  .credential = credential.source};
        // Stored as a hash and not as plain ids. The line break keeps pairs apart that would join
        // to the same text, such as "ab" with "c" and "a" with "bc".
        if (!credential.account_id.empty())
            route.account = sha256(credential.account_id + '\n' + credential.team_id);
        return route;
    }

    RunningTurn& turn_;
    StepMemory memory_;
};

Result<Ending> run(RunningTurn& turn, const PromptBegun& begun) {
    try {
        TRY(take_up_history(turn.session));
        std::optional<Ending> over = TRY(start_turn(turn, begun));
        // Starting may already settle the turn, and then no step is run.
        if (over) return std::move(*over);
        return Steps(turn).run();
    } catch (const std::bad_alloc&) {
        // Becomes an ordinary error, so that run_prompt() still gets to close what it opened.
        return fail("OutOfMemory");
    }
}

// The session that the person sees.
std::string task_of(const AgentSession& session) {
    // A helped session comes first, then the parent, then the session itself. A subagent thus
    // holds its folders under the same task as its parent.
    const std::string helped = config::helped_session();
    if (!helped.empty()) return helped;
    return session.setup.parent_id.empty() ? session.setup.session_id : session.setup.parent_id;
}

// Each folder that it may change files in.
std::vector<std::shared_ptr<const sessions::BusyFolder>> take_folders(const AgentSession& session) {
    if (config::is_read_only_run()) return {};
    const std::string task = task_of(session);
    std::vector busy{std::make_shared<const sessions::BusyFolder>(session.setup.workspace_root, task)};
    // Keeps this state of the settings alive while the loop refers to its directories.
    const auto now = session.settings->now();
    for (const config::AdditionalDirectory& directory : now->settings.additional_directories)
        if (directory.active)
            busy.push_back(std::make_shared<const sessions::BusyFolder>(directory.path, task));
    return busy;
}

}  // namespace

TurnEnd run_prompt(AgentSession& session, const PromptBegun& asked, TurnHost& host, const Cancel& cancel) {
    // A copy, as the refusal is entered into it below.
    PromptBegun begun = asked;
    RunningTurn turn{.session = session, .host = host, .cancel = cancel, .order = {.prompt = begun.prompt}};
    turn.counts.summary.started_at_ms = wall_ms();
    turn.captures = TurnCaptures::of(session);
    turn.works_in = take_folders(session);
    session.inbox->begin_turn();
    if (session.team) session.team->turn_begins(host);
    const auto& calls = session.workshop.calls;
    // Both callbacks refer to the local turn, so end_turn() has to be reached before this function
    // returns.
    if (calls)
        calls->begin_turn(
            [&turn](const policy::Action& action, const Cancel& withdrawn) {
                return judge_for_command(turn, action, withdrawn);
            },
            [&turn](const auto& call, auto step) { show_command_call(turn, call, step); });
    const uint64_t noted =
        note_prompt(session.setup.session_id, session.setup.surface == Surface::subagent,
                    session.route.model.model, session.route.model.effort, begun.prompt.text);
    // Follows note_prompt(), which gives a new subagent its number; before that the lookup would
    // give 0.
    const EventsOfTurn events(turn.order.number, turn.counts.steps,
                              subagent_number(session.setup.session_id));
    meet_hooks(session, host, cancel, begun.resumes ? nullptr : &begun.prompt);
    // Hooks are heard before the host is told, because the report says whether the prompt was
    // refused.
    std::optional<Ending> refused = hear_prompt_hooks(turn, begun);
    begun.refused = refused || cancel.requested();
    host.report(begun);
    host.hear({.kind = Moment::Kind::turn_begins,
               .text = begun.prompt.text,
               .work = begun.prompt.work_id,
               .again = begun.resumes});
    // A refused prompt skips the history and the steps but still passes through the whole winding
    // down below.
    auto ran = refused ? Result<Ending>(std::move(*refused)) : run(turn, begun);
    Ending ending;
    if (ran) {
        // A "Cancelled" error counts as an interruption only if this turn's cancel was requested.
        // From elsewhere it is a failure like others.
        ending = std::move(*ran);
    } else if (ran.error() == "Cancelled" && cancel.requested()) {
        ending = {.outcome = TurnEnd::Outcome::interrupted, .finish_reason = "interrupted"};
    } else {
        ending = {.outcome = TurnEnd::Outcome::failed, .finish_reason = "error"};
        ending.error = std::move(ran).error();
    }
    // Closes the entry under the number from the start, whatever the outcome, or it would look as
    // if it still ran.
    note_prompt_end(noted, ending.outcome);
    if (calls) calls->end_turn();
    turn.reviews->settle(turn);  // of what commands asked for since the last step
    // Terminals outlive a turn that ended in another way; an interruption ends those started under
    // this turn's number.
    if (ending.outcome == TurnEnd::Outcome::interrupted && session.workshop.jobs)
        session.workshop.jobs->end_terminals(turn.order.number);
    if (session.team) session.team->turn_over();
    return finish_turn(turn, std::move(ending));
}

}  // namespace zelk::agent

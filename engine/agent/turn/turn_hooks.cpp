/*
 * Runs a session's hooks around its turns and makes their answers into what a turn can use: a
 * refusal, a replaced prompt, messages queued for the model, or a reason to go on. meet_hooks
 * comes ahead of a turn and leaves the start context with the hooks object; hear_prompt_hooks then
 * puts the prompt to the hooks and queues what they have kept. hear_stop_hooks works on the turn's
 * own counter at its end, and end_hooks closes the session. session.hooks may be null, so whoever
 * uses it directly checks that first.
 */
#include "engine/agent/turn/turn_hooks.h"

#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/agent/conversation/injected_frames.h"
#include "engine/agent/hook_events.h"
#include "engine/extensions/hooks/answer.h"

namespace zelk::agent {
namespace {

using extensions::HookEvent;
using extensions::HookEventRecord;
using extensions::HookRunResult;

// Needs session.hooks to be set: the callers have checked it. The permission mode is read at this
// moment, so a mode changed since the last event shows in the next record.
HookEventRecord record_now(const AgentSession& session, HookEvent event, std::string target = {}) {
    HookEventRecord record = session.hooks->record(event, std::move(target));
    record.permission_mode = session.access->now()->mode;
    return record;
}

std::string_view name_of(const AgentSession& session, HookEvent own, HookEvent childs) {
    return extensions::event_name(session.setup.surface == Surface::subagent ? childs : own);
}

}  // namespace

void look_at_hooks(const AgentSession& session, TurnHost& host) {
    if (!session.hooks) return;
    session.hooks->refresh();
    for (extensions::HookNews& news : session.hooks->news())
        host.report(SessionText{news.warning ? SessionText::Kind::attention : SessionText::Kind::notice,
                                std::move(news.text),
                                "hooks",
                                {}});
}

void meet_hooks(const AgentSession& session, TurnHost& host, const Cancel& cancel,
                const UserContent* prompt) {
    look_at_hooks(session, host);
    const auto& hooks = session.hooks;
    // look_at_hooks has run by now, so its news reach the person even where the hooks are off.
    if (!hooks || !hooks->on()) return;
    const HookEvent start =
        session.setup.surface == Surface::subagent ? HookEvent::subagent_start : HookEvent::session_start;
    // Told before a hook runs, and just where one listens that can delay the prompt: a start hook
    // or one for submitted prompts.
    if (prompt && (hooks->listens(HookEvent::user_prompt_submit) || hooks->listens(start)))
        host.report(PromptHeld{*prompt});
    // Keeps the start hooks from running ahead of every later turn: they run on a true answer
    // alone.
    if (!hooks->begin()) return;
    const Moment begins{.kind = Moment::Kind::session_begins, .again = session.dialogue.begun()};
    auto record = hook_record(session, begins);
    if (!record) return;
    const HookRunResult said = run_hooks(session, host, *std::move(record), cancel);
    constexpr size_t kMostCharacters = 9872;  // of all hooks together: it goes out with each request
    // The text is cut before hook_context gets it, so whatever that adds is not part of the limit.
    if (said.added_context)
        hooks->set_start_context(
            hook_context(name_of(session, HookEvent::session_start, HookEvent::subagent_start),
                         extensions::first_characters(*said.added_context, kMostCharacters))
                .content.text);
}

// The prompt changes on the last path alone, when nothing was cancelled or refused. Until then it
// holds the person's own words.
WordsHeard hear_words(const AgentSession& session, TurnHost& host, UserContent& prompt,
                      const Cancel& cancel) {
    WordsHeard heard;
    auto record = hook_record(session, {.kind = Moment::Kind::turn_begins, .text = prompt.text});
    if (!record) return heard;
    HookRunResult said = run_hooks(session, host, *std::move(record), cancel);
    if (cancel.requested()) {  // whatever they said came too late
        heard.cut_short = true;
        return heard;
    }
    // Where a hook both denies and gives a stop reason, the denial supplies the sentence.
    if (said.denied() || said.stop_reason)
        heard.refusal = (said.by_changed_hook() ? "Prompt stopped: " : "A hook blocked this prompt: ") +
                        printable(said.denied() ? said.why() : *said.stop_reason);
    else if (said.replacement_input && trim(*said.replacement_input).empty())  // no turn can be about nothing
        heard.refusal = "A hook blocked this prompt: it left nothing of it";
    if (!heard.refusal.empty()) {
        session.inbox->withdraw(prompt.input_id);
        return heard;
    }
    // Just the text is replaced; the images and the input id of the prompt stay.
    if (said.replacement_input) prompt.text = *std::move(said.replacement_input);
    if (said.added_context)
        heard.context =
            hook_context(extensions::event_name(HookEvent::user_prompt_submit), *said.added_context);
    return heard;
}

std::optional<Ending> hear_prompt_hooks(RunningTurn& turn, PromptBegun& begun) {
    const auto& hooks = turn.session.hooks;
    if (!hooks || !hooks->on()) return std::nullopt;
    // What a subagent is told was the model's own call, and hooks heard of that.
    const bool is_prompt =
        begun.prompt.by == UserContent::By::user ||
        (begun.prompt.by == UserContent::By::parent && turn.session.setup.surface != Surface::subagent);
    // A resumed prompt goes on as it stands: no hook may replace or refuse it here. The kept texts
    // below are queued for it all the same.
    if (is_prompt && !begun.resumes) {
        WordsHeard heard = hear_words(turn.session, turn.host, begun.prompt, turn.cancel);
        // A blocked prompt ends the turn as completed, not as failed; the notice tells the person
        // why.
        if (!heard.refusal.empty())
            return Ending{.outcome = TurnEnd::Outcome::completed,
                          .finish_reason = "prompt_blocked",
                          .notice = std::move(heard.refusal)};
        if (heard.context) turn.log.queued.emplace_back(*std::move(heard.context));
    }
    if (turn.cancel.requested()) return std::nullopt;  // what they have kept is for the next prompt
    for (std::string& text : hooks->take_kept())
        turn.log.queued.emplace_back(
            UserMessage{.content = {.text = std::move(text)}, .kind = UserMessage::Kind::hook_context});
    return std::nullopt;
}

std::optional<UserMessage> hear_stop_hooks(RunningTurn& turn, std::string_view answer) {
    constexpr unsigned kMostTimes = 3;
    // Checked before the hooks are asked: with the count at 0, 1 and 2 they may send the model on,
    // and at 3 they don't even run.
    if (turn.counts.continued_by_hooks >= kMostTimes) return std::nullopt;
    const HookRunResult said = turn.tell(
        {.kind = Moment::Kind::answer_offered, .text = answer, .again = turn.counts.continued_by_hooks > 0});
    if (!said.continue_text || turn.cancel.requested()) return std::nullopt;
    ++turn.counts.continued_by_hooks;
    return hook_context(name_of(turn.session, HookEvent::stop, HookEvent::subagent_stop),
                        *said.continue_text);
}

std::function<bool(const std::string&, bool, uint64_t)> instructions_by_hooks(const AgentSession& session,
                                                                              const Cancel& cancel) {
    const auto& hooks = session.hooks;
    if (!hooks || !hooks->listens(HookEvent::instructions_loaded)) return {};
    // Holds session and cancel by reference, so the function must not outlive either of them.
    return [&session, &cancel, hooks](const std::string& path, bool nested, uint64_t stamp) {
        // A decision holds for one path with one stamp: the same file with another stamp is asked
        // about anew.
        if (auto decided = hooks->instruction_decision(path, stamp)) return *decided;
        const std::string reason = nested ? "nested_traversal" : "session_start";
        HookEventRecord record = record_now(session, HookEvent::instructions_loaded, reason);
        if (!hooks->listens(record)) return true;
        record.fields = {{"file_path", json::quoted(path)}, {"load_reason", json::quoted(reason)}};
        const HookRunResult said = hooks->run(record, cancel);
        // Without a real answer the file may be read, and nothing is remembered, so the next
        // search asks again.
        if (said.ran + said.skipped == 0 || said.cancelled) return true;
        hooks->decide_instruction(path, stamp, !said.denied());
        return !said.denied();
    };
}

Deadline hooks_end_by() {
    constexpr int64_t kExitMs = 1500;
    // Set at the first call and kept: who asks 1000 ms later has 500 ms left.
    static const Deadline until = Deadline::in_ms(kExitMs);
    return until;
}

void end_hooks(const AgentSession& session, std::string_view reason, Deadline until) {
    const auto& hooks = session.hooks;
    if (!hooks) return;
    // end() stands first, so that a subagent's hooks are ended too, though no session_end hook
    // runs for it.
    if (hooks->end() && session.setup.surface != Surface::subagent) {
        HookEventRecord record = record_now(session, HookEvent::session_end, std::string(reason));
        record.fields = {{"reason", json::quoted(reason)}};
        // Bound by the deadline alone: a turn that was cancelled doesn't keep these hooks from
        // running.
        hooks->run(record, Cancel::never(), until);
    }
    hooks->finish(until);
}

}  // namespace zelk::agent

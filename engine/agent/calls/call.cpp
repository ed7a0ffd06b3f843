/*
 * Decides whether a turn's tool calls may run, runs them, and puts their outcome into words for
 * the model and the screen. admit takes a batch through preparation and the rules, sends what
 * stays open to reviewers and then to the person, and ends each refused call on the spot. run
 * executes a call that was let through, so it must come after admit, which fills in the context
 * and the ToolRun that run uses. PendingCall carries the state between the steps: the permissions
 * snapshot, the context, and at the end the stage, output and card. Calls that a running command
 * makes take a shorter way, through judge_for_command and show_command_call, without a
 * PendingCall.
 */
#include "engine/agent/calls/call.h"

#include <algorithm>
#include <new>

#include "base/contains.h"
#include "base/files/resolve_path.h"
#include "base/process/opener.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/agent/calls/call_hooks.h"
#include "engine/agent/calls/failure.h"
#include "engine/agent/calls/parallel.h"
#include "engine/agent/calls/target.h"
#include "engine/agent/context/scoped_rules.h"
#include "engine/agent/context/vision.h"
#include "engine/agent/hook_events.h"
#include "engine/agent/subagents/team.h"
#include "engine/agent/turn/captures.h"
#include "engine/conversation/asked_sentences.h"
#include "engine/conversation/image.h"
#include "engine/policy/approval.h"
#include "engine/policy/outcomes.h"
#include "engine/providers/gateway/web_search.h"
#include "engine/sessions/records/item_json.h"
#include "engine/tools/mcp/interview.h"
#include "engine/tools/mcp/tool_identities.h"
#include "engine/tools/subagent/request.h"
#include "engine/tools/wording/mcp_phrase.h"
#include "engine/tools/wording/outcomes.h"
#include "engine/tools/wording/path_errors.h"
#include "engine/tools/wording/titles.h"

namespace zelk::agent {
namespace {

using Stage = ToolActivity::Stage;
using policy::Verdict;

constexpr size_t kReviewers = 8;

// Those of the turn that a message to a subagent speaks of.
std::vector<ImageAttachment> images_in(const RunningTurn& turn, std::string_view message) {
    // Results follow the order of the labels, not that of the prompt. An id without an image is
    // skipped, and a repeated one is taken once: ids 3, 1, 3 give images 3 and 1.
    std::vector<ImageAttachment> found;
    for (const uint64_t id : conversation::labelled_images(message))
        for (const ImageAttachment& image : turn.order.prompt.images)
            if (image.id == id && !contains(found, id, &ImageAttachment::id)) found.push_back(image);
    return found;
}

// Builds what the tool may use while it prepares and runs. The callbacks hold references to the
// turn, its host and the pending call, and the context is stored in that same call, so neither
// turn nor call may move or go away before the call has ended.
tools::ToolContext context_of(RunningTurn& turn, const PendingCall& pending,
                              const policy::Permissions& permissions) {
    TurnHost& host = turn.host;
    const Cancel& cancel = turn.cancel;
    const std::string& id = pending.call.id;
    tools::ToolContext context;
    context.workspace_root = context.cwd = turn.session.setup.workspace_root;
    context.call_id = id;
    context.turn = turn.order.number;
    context.tools = turn.session.setup.tools;
    context.mode = permissions.mode;
    context.command_limit_ms = turn.session.setup.command_limit_ms;
    // In full access the default stays, so no filter is built from the permissions.
    if (context.mode != PermissionMode::full_access) context.readable = policy::ReadableFiles(permissions);
    context.session = turn.session.files();
    context.cancel = &cancel;
    context.output = [&host, &id](bool to_stderr, std::string_view bytes) {
        host.report(CommandOutput{id, std::string(bytes), to_stderr, false});
    };
    context.progress = [&host, &pending](std::string_view text) {
        ToolActivity activity{.stage = Stage::progress, .text = std::string(text)};
        activity.call.id = pending.call.id;
        activity.call.name = pending.call.name;
        activity.call.provisional_id = pending.call.provisional_id;
        host.report(activity);
    };
    // Hooks get a question_over for each question, also when asking failed: then the answer is
    // null and the error is set. The pointers in a moment lead to locals of this callback, so they
    // hold only while tell runs.
    context.ask = [&turn](const std::vector<tools::UserQuestion>& questions) {
        const Questions::Asked asked = questions;
        turn.tell({.kind = Moment::Kind::question, .asked = &asked});
        notify_waiting(turn.session, "question");
        auto answer = turn.host.ask(questions, turn.cancel);
        const Questions::Answer answered = answer.value_or(Texts());
        turn.tell({.kind = Moment::Kind::question_over,
                   .asked = &asked,
                   .answer = answer ? &answered : nullptr,
                   .error = answer ? nullptr : &answer.error()});
        return answer;
    };
    // The question is copied to put this call's id on it, whatever id it came with. Waiting ends
    // by the caller's token here, not by the turn's.
    context.ask_for_server = [&turn, &id](const extensions::ServerQuestion& question,
                                          const Cancel& withdrawn) {
        extensions::ServerQuestion of_call = question;
        of_call.call_id = id;
        const Questions::Asked asked = of_call;
        turn.tell({.kind = Moment::Kind::question, .asked = &asked});
        auto answer = ask_for_server(turn.host, of_call, withdrawn);
        const Questions::Answer answered = answer.value_or(extensions::ServerAnswer());
        turn.tell({.kind = Moment::Kind::question_over,
                   .asked = &asked,
                   .answer = answer ? &answered : nullptr,
                   .error = answer ? nullptr : &answer.error()});
        return answer;
    };
    context.asks_parent = turn.session.setup.surface == Surface::subagent;
    context.parent_id = turn.session.setup.parent_id;
    context.agent_name = turn.session.setup.agent_name;
    // Set only where there is somebody to carry the request out: the session's own team or, for a
    // subagent without one, its parent through the host. The call id and the images are filled in
    // here, over whatever the tool put there.
    if (turn.session.team || context.asks_parent)
        context.subagent = [&turn, &id](tools::SubagentRequest request) {
            request.call_id = id;
            request.images = images_in(turn, request.message);
            const auto& team = turn.session.team;
            return team ? team->carry_out(request, turn) : turn.host.call_parent(request, turn);
        };
    context.quiet = [&host](const std::string& command, uint64_t ms, bool uses_cpu, bool writes_files) {
        host.report(QuietCommand{command, ms, uses_cpu, writes_files});
    };
    // Without a gateway provider the callback stays empty, so a tool has to test it before
    // calling.
    if (turn.session.route.model.provider.kind == ProviderKind::gateway)
        context.search_web = [&turn](const providers::WebSearchQuery& query) {
            return providers::search_web(*turn.model.provider, turn.model.credential, query, turn.cancel);
        };
    context.vision = [&turn](const tools::VisionRequest& request) { return describe_images(turn, request); };
    context.server_news = [&turn, &host, &id](const extensions::ServerNews& news) {
        extensions::ServerNews of_call = news;
        of_call.call_id = id;
        turn.tell({.kind = Moment::Kind::server_news, .server = &of_call});
        host.report(of_call);
    };
    // There are two ways to fail: an error of the host is passed on as it is, while a host that
    // succeeds but returns nothing becomes HostToolUnavailable.
    context.host_tool = [&turn](const ToolCall& call) -> Result<tools::ToolOutput> {
        auto result = TRY(turn.host.run_host_tool(call, persons_words(turn), turn.cancel));
        if (!result) return fail("HostToolUnavailable");
        return tools::ToolOutput{.result = std::move(*result)};
    };
    return context;
}

// The error's name alone isn't enough for a cancellation. If a tool reports "Cancelled" while the
// token was never requested, the call ends as failed, with the error text for the model.
void end_with_error(PendingCall& pending, const Error& error) {
    if (error == "Cancelled" && pending.context.cancel->requested()) return pending.cancel();
    trace("tool", "{} {} ended with {}", pending.call.name, pending.call.id, error.name);
    pending.end(Stage::failed, tools::failure(error_text(pending.call.name, error)));
}

// Whoever finds the turn broken off while its person took their time knows that the call never ran.
void note_wait(const RunningTurn& turn, const ToolCall& call, std::string_view what) {
    sessions::OpenSession* store = turn.session.files();
    // Without a store this becomes an error like any other, and no note is written. A note that
    // can't be saved is only traced, so it never holds up the call.
    const auto item = store ? sessions::write_item(sessions::CallItem{call.id}) : fail("NotSaved");
    if (item)
        if (auto noted = store->note(what, *item); !noted)
            trace("tool", "{} isn't noted: {}", what, noted.error().name);
}

// Asks the person, and tells the host what was allowed for good. `said`: what they have for the model.
Result<Verdict> ask_person(const RunningTurn& turn, const ToolCall& call, const tools::Tool* tool,
                           const policy::Action& action, const Verdict& open, const Cancel& cancel,
                           std::string& said) {
    // The order is hooks first, then the host's approval. A hook's answer returns early, so
    // neither the waiting notes nor `said` are touched by it.
    policy::ApprovalRequest request = policy::approval_request(action, open);
    request.title = tools::call_title(tool, call, turn.session.setup.workspace_root, tools::When::now,
                                      call_target(turn.session, call));
    if (auto* run = std::get_if<policy::CommandAction>(&action.detail))
        request.title = tools::placed_title(std::move(request.title), run->placement);
    request.subagent = turn.session.setup.agent_name;
    // The same command is another one elsewhere.
    const std::string& workspace = turn.session.setup.workspace_root;
    // The folder is named only when it differs from the workspace, since a command run in the
    // workspace itself needs no such note.
    if (auto* run = std::get_if<policy::CommandAction>(&action.detail); run && run->cwd != workspace)
        request.notes.push_back(
            translate(conversation::kRunsIn, {{"folder", printable(relative_to(workspace, run->cwd))}}));
    // Hooks may answer before anybody looks whether a person could.
    const auto hooks_say =
        turn.tell({.kind = Moment::Kind::leave_wanted, .calls = {&call, 1}, .leave = &request});
    // Checked before the hooks' answer is used, so that a yes from a hook can't let a call run in
    // a turn that was cancelled while the hooks were busy.
    if (cancel.requested()) return fail("Cancelled");
    if (auto answered = leave_by_hooks(turn, action, hooks_say)) {
        turn.tell({.kind = Moment::Kind::leave_settled, .calls = {&call, 1}, .verdict = &*answered});
        return *answered;
    }
    notify_waiting(turn.session, "permission_prompt");
    // Written before approve starts to wait. If the process ends during the wait, the record has
    // call_waits without a call_admitted after it, which shows that the call never ran.
    note_wait(turn, call, "call_waits");
    auto answered = turn.host.approve(request, cancel);
    if (!answered) {
        turn.tell({.kind = Moment::Kind::leave_settled, .calls = {&call, 1}, .error = &answered.error()});
        return std::unexpected(std::move(answered).error());
    }
    policy::ApprovalAnswer answer = *std::move(answered);
    // The person's answer is settled against the verdict that left the matter open, so what runs
    // or not is read from the verdict and not from the choice itself.
    Verdict verdict = policy::settle(answer, open);
    if (verdict.decision == Verdict::Decision::run) note_wait(turn, call, "call_admitted");
    // The grants go into the session's access at once, which is how is_allowed_by_now can find
    // them for the next call of the same batch.
    if (answer.choice == policy::ApprovalAnswer::Choice::always)
        for (const policy::Grant& grant : turn.session.access->grant(policy::grants_for_session(action)))
            turn.host.report(grant);
    turn.tell({.kind = Moment::Kind::leave_settled,
               .again = answer.choice == policy::ApprovalAnswer::Choice::always,
               .calls = {&call, 1},
               .verdict = &verdict});
    said = std::move(answer.note);
    return verdict;
}

// The person is asked where policy leaves it open.
Result<Verdict> ask_for_leave(const RunningTurn& turn, PendingCall& pending, const policy::Action& action,
                              const Verdict& open) {
    // A copy, so that the reason the call brought along can stand in when the rules gave none. A
    // message from the rules takes precedence.
    Verdict asked = open;
    if (asked.message.empty()) asked.message = pending.why_asked;
    tell_missing_reviewer(turn, open);
    Verdict verdict =
        TRY(ask_person(turn, pending.call, pending.tool.get(), action, asked, turn.cancel, pending.feedback));
    // Only a subagent's yes is checked again below. For other surfaces, and for anything but a
    // yes, the answer is final here.
    if (verdict.decision != Verdict::Decision::run || turn.session.setup.surface != Surface::subagent)
        return verdict;
    // A parent may take its time, and rules may have come meanwhile.
    const Verdict now =
        TRY(policy::judge(action, *turn.session.access->now(), {.rules_only = true}, turn.cancel));
    // Only a plain refusal overturns the yes. If the rules now say ask, that was just answered, so
    // asking again would go round in circles.
    if (now.decision != Verdict::Decision::refuse) return verdict;
    verdict = now;
    verdict.message = "live authority no longer matches the prepared action";
    return verdict;
}

// Two texts leave here: the model gets the refusal text with the verdict behind it, the card gets
// the short words for the outcome.
void refuse(PendingCall& pending, const Verdict& verdict) {
    const auto words = policy::outcome_words(verdict.outcome, pending.call.name, verdict.review);
    trace("tool", "{} {} refused: {}", pending.call.name, pending.call.id, words.reason);
    pending.end(Stage::denied, tools::failure(refusal_text(pending.call.name, verdict)),
                std::string(words.card));
}

// The tool's own code: whatever it throws for lack of memory is its failure and nobody else's.
template <typename Work>
auto guarded(Work work) -> decltype(work()) {
    try {
        return work();
    } catch (const std::bad_alloc&) {
        // Only lack of memory is turned into an error. Other exceptions pass through to the
        // caller.
        return fail("OutOfMemory");
    }
}

// Whether there is something to judge.
bool prepare(RunningTurn& turn, PendingCall& pending) {
    // Returns false when the call has already been ended here, with its stage and output set; the
    // caller must not judge it then. On true, pending.run holds the prepared work.
    if (turn.cancel.requested()) {
        pending.cancel();
        return false;
    }
    // What it was prepared by is what it is judged by, whatever the person changes meanwhile.
    pending.permissions = turn.session.access->now();
    pending.context = context_of(turn, pending, *pending.permissions);
    // The news is kept in the pending call because the context only points to it; a local would be
    // gone by the time the tool runs.
    pending.news = turn.session.inbox->news();
    pending.context.steer = &pending.news;
    // Three outcomes are possible: an error, a text with which the tool itself declines, or the
    // work to be judged. The first two end the call as failed.
    auto prepared = guarded([&] { return pending.tool->prepare(pending.call, pending.context); });
    if (!prepared) {
        if (auto text = tools::describe_path_error(pending.call, prepared.error()))
            pending.end(Stage::failed, tools::failure(std::move(*text)));
        else
            end_with_error(pending, prepared.error());
        return false;
    }
    if (auto* refusal = std::get_if<std::string>(&*prepared)) {
        pending.end(Stage::failed, tools::failure(std::move(*refusal)));
        return false;
    }
    pending.run = std::move(std::get<std::unique_ptr<tools::ToolRun>>(*prepared));
    return true;
}

// Does with the call what was decided.
Result<void> follow(RunningTurn& turn, PendingCall& pending, const policy::Action& action,
                    const Result<Verdict>& verdict) {
    // An error other than the turn's own cancellation goes back to admit's caller, and the call is
    // left without an end.
    if (!verdict) {
        if (verdict.error() != "Cancelled" || !turn.cancel.requested())
            return std::unexpected(verdict.error());
        pending.cancel();
    } else if (verdict->decision != Verdict::Decision::run) {
        // A reviewer that wasn't there may be back: that one may be tried again.
        if (verdict->outcome != policy::PermissionOutcome::review_unavailable &&
            !hooks_allow_retry(turn, pending.call, *verdict))
            turn.memory.remember_refusal(action, *verdict);
        refuse(pending, *verdict);
    } else {
        // This comes before the tool starts, as the call is only run later: captures have to see
        // the action before it changes anything.
        turn.session.access->note(action, *verdict);
        if (turn.captures) turn.captures->before(action, turn.cancel);
    }
    return {};
}

struct OpenCall {  // a reviewer or a person decides
    // Refers to an element of the span given to admit. The verdict belongs to the action next to
    // it, so whoever replaces the action must judge it anew, as has_changed_meanwhile does.
    PendingCall& pending;
    policy::Action action;
    Result<Verdict> verdict;
};

// By rules, and where they leave it to a reviewer by that.
Result<Verdict> judge_now(const RunningTurn& turn, const policy::Action& action,
                          const ToolDefinition* definition, const Cancel& cancel) {
    // Uses the permissions of this moment, not those the call was prepared by. The definition may
    // be null, as it is for calls that a command makes.
    Verdict verdict = TRY(policy::judge(action, *turn.session.access->now(), {.rules_only = true}, cancel));
    return verdict.review ? turn.reviews->review(turn, action, definition, cancel) : verdict;
}

// Others go on while somebody thinks about a command, and may have changed what it will run: a yes doesn't
// cover that. Judges it anew then.
bool has_changed_meanwhile(const RunningTurn& turn, OpenCall& call) {
    // Nothing but a yes to a command can go stale this way. Errors, refusals and open questions
    // return false, which also ends the loop in admit.
    const auto* before = std::get_if<policy::CommandAction>(&call.action.detail);
    if (!before || !call.verdict || call.verdict->decision != Verdict::Decision::run) return false;
    policy::Action action = call.action;
    turn.session.access->add_unseen(action);
    // Only something new counts. With {a} before and {a, b} now, b was never judged, so the yes
    // falls; with {a} both times it stands.
    if (std::ranges::all_of(std::get<policy::CommandAction>(action.detail).unseen,
                            [&](const auto& one) { return contains(before->unseen, one); }))
        return false;
    call.action = std::move(action);
    // The new verdict may be ask again, in which case admit's loop goes back to the person, or
    // run, in which case the loop looks once more for changes.
    call.verdict = judge_now(turn, call.action, &call.pending.tool->definition, turn.cancel);
    return true;
}

// What a person allowed for good when they were asked about the call before may cover this one.
bool is_allowed_by_now(const RunningTurn& turn, OpenCall& call) {
    const auto now = turn.session.access->now();
    // The same snapshot as at preparation means that nothing was granted since, so judging again
    // would give no other answer.
    if (now == call.pending.permissions) return false;
    auto verdict =
        policy::judge(call.action, *now, {.hook = call.pending.hooks_say, .rules_only = true}, turn.cancel);
    // An error or a refusal here isn't taken over: the verdict stays open and the person is asked
    // after all.
    if (!verdict || verdict->decision != Verdict::Decision::run) return false;
    call.verdict = std::move(verdict);
    return true;
}

// Settles what rules alone can settle and puts the rest into `open`. The checks run from cheapest
// claim to last: project rules still to be read, then an earlier refusal, then the policy. The
// first that applies ends the call.
Result<void> judge_by_rules(RunningTurn& turn, PendingCall& pending, std::vector<OpenCall>& open) {
    policy::Action action = pending.run->action();
    turn.session.access->add_unseen(action);
    if (const auto* command = std::get_if<policy::CommandAction>(&action.detail))
        pending.placement = command->placement;
    if (std::holds_alternative<policy::McpIdentity>(action.detail))
        tools::remember_call(pending.call, turn.session.workshop, turn.session.store.get());
    // The call isn't refused, only put off. The model gets the instructions' notice and has to
    // issue the call again, which then takes the whole way from the start.
    if (must_read_rules_first(turn, action)) {
        pending.end(Stage::deferred,
                    tools::failure("Scoped project instructions were added before execution. Review them and "
                                   "reissue this tool call if it is still appropriate."),
                    "Reading project instructions before continuing:");
        return {};
    }
    // The same action in the same mode gets the earlier refusal back, and neither reviewer nor
    // person is bothered again.
    if (const Verdict* earlier = turn.memory.refusal(action, pending.context.mode)) {
        if (policy::outcome_words(earlier->outcome, action.tool).held)
            policy::note_held_again(action, *earlier, turn.session.setup.surface == Surface::subagent);
        refuse(pending, *earlier);
        return {};
    }
    auto verdict = policy::judge(action, *pending.permissions,
                                 {.hook = pending.hooks_say, .rules_only = true}, turn.cancel);
    // An error goes to follow as well, which tells a cancelled turn from a real failure. Only a
    // verdict of ask waits in `open`.
    if (!verdict || verdict->decision != Verdict::Decision::ask)
        return follow(turn, pending, action, verdict);
    open.push_back({pending, std::move(action), std::move(verdict)});
    return {};
}

}  // namespace

Result<extensions::ServerAnswer> ask_for_server(TurnHost& host, const extensions::ServerQuestion& question,
                                                const Cancel& withdrawn) {
    auto answer = host.ask_for_server(question, withdrawn);
    // Only McpInputRequired leads on to the interview. An answer or any other error of the host is
    // returned as it is.
    if (answer || answer.error() != "McpInputRequired") return answer;
    const auto ask = [&](const std::vector<tools::UserQuestion>& questions) {
        return host.ask(questions, withdrawn);
    };
    answer = tools::interview(question, {.ask = ask, .open = open_with_system});
    // Finding nobody to ask gives the host's first error back, so callers see the same name
    // whichever way the question failed.
    return !answer && answer.error() == "NobodyToAsk" ? fail("McpInputRequired") : answer;
}

// Every end of a call goes through here. The ToolRun is destroyed with it, so its output must be
// complete before, and a call that has ended must not be passed to run, which uses the ToolRun
// without a test.
void PendingCall::end(Stage how, tools::ToolOutput with, std::string on_card) {
    stage = how;
    output = std::move(with);
    card = std::move(on_card);
    run.reset();
}

void PendingCall::cancel() { end(Stage::cancelled, tools::failure("Cancelled"), "Cancelled"); }

// Works in three rounds: rules for all calls, reviews side by side, then the person one call after
// another. A call let through keeps its ToolRun; the others have been ended. An error returned
// from any round stops the batch, and later calls may be left undecided.
Result<void> admit(RunningTurn& turn, std::span<PendingCall> calls) {
    std::vector<OpenCall> open;
    for (PendingCall& pending : calls)
        if (prepare(turn, pending)) TRY(judge_by_rules(turn, pending, open));

    // Pointers into `open` are taken only now that it has stopped growing; a push_back after this
    // could leave them dangling.
    std::vector<OpenCall*> reviewed;
    for (OpenCall& call : open)
        if (call.verdict->review) reviewed.push_back(&call);
    if (!reviewed.empty()) turn.reviews->prepare_late(turn);
    auto review = [&](size_t i) {
        OpenCall& call = *reviewed[i];
        // Each review writes to its own OpenCall and to no other, so the parallel ones don't meet
        // in the verdicts.
        call.verdict = turn.reviews->review(turn, call.action, &call.pending.tool->definition, turn.cancel);
    };
    if (!reviewed.empty()) {
        turn.host.report(TurnPhase::reviewing);
        side_by_side(reviewed.size(), kReviewers, review, [](size_t) {});
        turn.host.report(TurnPhase::running);
    }

    // One after another and in the batch's order, so that an answer can serve the next call. If
    // two calls are open and the person allows the first for good, the second may be found allowed
    // and isn't asked about.
    for (OpenCall& call : open) {
        // Repeats until the verdict covers what the command would run now. Without the repeat, a
        // file changed during a long wait would run on the strength of an older yes.
        do {
            if (call.verdict && call.verdict->decision == Verdict::Decision::ask &&
                !is_allowed_by_now(turn, call))
                call.verdict = ask_for_leave(turn, call.pending, call.action, *call.verdict);
        } while (has_changed_meanwhile(turn, call));
        TRY(follow(turn, call.pending, call.action, call.verdict));
    }
    return {};
}

// For an action that a running command asks for. There is no prepared call, so one is put together
// from the action's own fields for the title, the hooks and the notes. It waits by the caller's
// token, which need not be the turn's.
Result<Verdict> judge_for_command(const RunningTurn& turn, const policy::Action& action,
                                  const Cancel& cancel) {
    const Verdict verdict = TRY(judge_now(turn, action, nullptr, cancel));
    if (verdict.decision != Verdict::Decision::ask) return verdict;
    const ToolCall call{.id = action.call_id, .name = action.tool, .arguments_json = action.arguments_json};
    std::string said;  // nobody reads it
    return ask_person(turn, call, nullptr, action, verdict, cancel, said);
}

void show_command_call(const RunningTurn& turn, const tools::CommandCalls::Called& called,
                       tools::CommandCalls::Step step) {
    using Step = tools::CommandCalls::Step;
    // From here on such a step counts as cancelled in the title, the result and the saved note
    // alike.
    if (step == Step::goes_on && turn.cancel.requested()) step = Step::cancelled;  // its command ends now
    const policy::Action& action = called.action;
    const auto* tool = std::get_if<policy::McpIdentity>(&action.detail);
    const std::string what = tool ? tools::mcp_phrase(tool->server, tool->tool) : std::string();
    ToolActivity activity{
        .stage = step == Step::begins      ? Stage::started
                 : step == Step::failed    ? Stage::failed
                 : step == Step::cancelled ? Stage::cancelled
                                           : Stage::completed,
        .call = {.id = action.call_id, .name = action.tool, .arguments_json = action.arguments_json},
        .title = (step == Step::done      ? "Used "
                  : step == Step::goes_on ? "Still using "
                                          : "Using ") +
                 (what.empty() ? "an MCP tool" : what)};
    if (step == Step::cancelled) activity.text = "Cancelled using";
    // goes_on also gets a result: it is shown as completed and not failed, under the title "Still
    // using".
    if (step != Step::begins)  // the command has its answer: what people see is that it ended
        activity.result =
            std::make_shared<ToolResult>(ToolResult{.call_id = action.call_id,
                                                    .tool_name = action.tool,
                                                    .failed = activity.stage != Stage::completed,
                                                    .output = {}});
    turn.host.report(activity);
    // Only the final steps are saved: done, failed and cancelled. A call that goes on has no
    // outcome yet, and without a store there is nowhere to write it.
    if (step == Step::begins || step == Step::goes_on || !turn.session.store) return;
    const auto item =
        sessions::write_item(conversation::McpBridgeCall{.call_id = called.by,
                                                         .request_id = action.call_id,
                                                         .tool = action.tool,
                                                         .outcome = step == Step::done     ? "completed"
                                                                    : step == Step::failed ? "failed"
                                                                                           : "cancelled"});
    const auto noted = item ? turn.session.store->note("mcp_bridge_call", *item)
                            : Result<void>(std::unexpected(item.error()));
    if (!noted) trace("mcp", "a command's call isn't noted: {}", noted.error().name);
}

// Needs a call that admit let through. Whatever happens, short of an exception other than lack of
// memory, the call has ended when this returns.
void run(PendingCall& pending) {
    if (pending.context.cancel->requested()) return pending.cancel();
    // Set before the work starts, so a call that fails halfway still counts as one that ran,
    // unlike one cancelled on the line above.
    pending.ran = true;
    auto output = guarded([&] { return pending.run->run(pending.context); });
    if (!output) return end_with_error(pending, output.error());
    // Both are needed: a tool that finished in spite of the cancellation keeps its real result,
    // and one that merely reports being cancelled isn't believed without a request. The stage is
    // worked out before the output is moved away.
    const bool cancelled = pending.context.cancel->requested() && tools::was_cancelled(output->result);
    const Stage stage = cancelled               ? Stage::cancelled
                        : output->result.failed ? Stage::failed
                                                : Stage::completed;
    pending.end(stage, std::move(*output), cancelled ? "Cancelled" : "");
}

}  // namespace zelk::agent

/*
 * Takes the tool calls of one model answer from their raw form to one result each in the
 * conversation. Planning settles what can't run and finds tools, hooks may then change arguments,
 * and the answer in the log is brought in line before the caller puts it on record. Only after
 * that do calls run, singly or in groups, each passing through finish, which fills its slot in the
 * results. The last step gives leftovers a result and appends all of them in call order. Pending
 * calls and results share their indexes, and what the batch means for the turn gathers in one
 * BatchEnd.
 */
#include "engine/agent/calls/batch.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/files/resolve_path.h"
#include "base/json/values.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/agent/calls/argument_shape.h"
#include "engine/agent/calls/call.h"
#include "engine/agent/calls/call_hooks.h"
#include "engine/agent/calls/failure.h"
#include "engine/agent/calls/output.h"
#include "engine/agent/calls/parallel.h"
#include "engine/agent/calls/recent_calls.h"
#include "engine/agent/context/window_accounting.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/working_folders.h"
#include "engine/tools/argument_repair.h"
#include "engine/tools/mcp/tool_identities.h"
#include "engine/tools/subagent/request.h"
#include "engine/tools/toolbox/request.h"
#include "engine/tools/wording/mcp_phrase.h"

namespace zelk::agent {
namespace {

using Stage = ToolActivity::Stage;
using Group = tools::Tool::Group;

// Caps a group of host calls, and is also the thread count for groups that aren't readers.
constexpr size_t kMaxHostGroup = 50;
// Limits the threads, not the group: 20 reads in a row are one group handed to 8 threads.
constexpr size_t kReaders = 8;

// The calls of one answer on their way to their results. They stay where they are: what
// runs them points at them.
class Batch {
public:
    // Both vectors get their final size here and must not grow later, as spans and pointers to
    // their elements are handed out while calls run.
    Batch(RunningTurn& turn, const std::vector<ToolCall>& calls) : turn_(turn), calls_(calls.size()) {
        for (size_t i = 0; i < calls.size(); ++i) calls_[i].call = calls[i];
        results_.resize(calls.size());
    }

    Result<BatchEnd> run(const std::function<Result<void>()>& record) {
        plan();
        hear_hooks();
        amend_answer();
        Result<void> ran = record();
        // run_from moves i on by the size of the group it took; its first error ends the loop.
        for (size_t i = 0; ran && i < calls_.size();) ran = run_from(i);
        end_.cancelled = turn_.cancel.requested();
        // Runs after an error too, also one from `record`: the answer with its calls is in the log
        // already, so each of them still needs a result.
        hand_over();
        if (!ran) return std::unexpected(std::move(ran).error());
        return std::move(end_);
    }
    // The calls as they ran, and what came of them.
    extensions::HookRunResult tell_of_all(const std::vector<ToolCall>& asked) const {
        // Declared outside the condition because the span below may point into it. The calls are
        // copied only if a hook listens for the batch; otherwise the span covers the calls as
        // asked.
        std::vector<ToolCall> ran;
        if (turn_.session.hooks && turn_.session.hooks->listens(extensions::HookEvent::post_tool_batch))
            for (const PendingCall& pending : calls_) ran.push_back(pending.call);
        return turn_.tell({.kind = Moment::Kind::calls_ended,
                           .calls = ran.empty() ? std::span(asked) : std::span(std::as_const(ran)),
                           .results = results_});
    }

private:
    void plan();
    void plan(PendingCall& pending);
    void unwrap(PendingCall& pending);
    void repair(PendingCall& pending, const tools::Tool& tool);
    void look_up(PendingCall& pending);
    void hear_hooks();
    void amend_answer();

    Result<void> run_from(size_t& i);
    size_t group_size(size_t first) const;
    size_t team_size(size_t first) const;
    Result<void> run_group(size_t first, size_t size);
    void start(PendingCall& pending);
    void finish(size_t i);
    void hand_over();

    RunningTurn& turn_;
    std::vector<PendingCall> calls_;
    std::vector<std::shared_ptr<const ToolResult>> results_;
    BatchEnd end_;
};

tools::ToolOutput failure_of(std::string_view tool, std::string_view message, std::string_view suggestion) {
    return tools::failure(tools::failure_json({.tool = std::string(tool),
                                               .message = std::string(message),
                                               .details = {},
                                               .suggestion = std::string(suggestion)}));
}

// While images wait for the vision tool nothing else may run; where it is of no use, it doesn't either.
std::optional<tools::ToolOutput> vision_refusal(const RunningTurn& turn, const ToolCall& call) {
    if (turn.draft.vision == VisionTool::required && call.name != "vision")
        return failure_of(call.name, "Only Vision can be called while attached images are pending.",
                          "Call Vision for the pending images before using other tools.");
    if (turn.draft.vision != VisionTool::unavailable || call.name != "vision") return std::nullopt;
    // Where the model's info doesn't say whether it sees images, that is presumed for any provider
    // but the gateway.
    const bool gateway = turn.session.route.model.provider.kind == ProviderKind::gateway;
    return failure_of(call.name, "Vision is unavailable for this request.",
                      turn.model.info.vision.value_or(!gateway)
                          ? "Continue using the model's native image input without Vision."
                          : "Continue without Vision.");
}

// Settles what can't run; the rest gets its tool, and arguments that fit it where they nearly did.
void Batch::plan(PendingCall& pending) {
    ToolCall& call = pending.call;
    // The provider ran this one itself, so its result is at hand. Ending the call here keeps it
    // from hooks, permission and running; finish still makes its result like the others.
    if (call.provider_executed) {
        std::string output = call.provider_result.value_or("");
        // Judged before the text is moved into the output.
        const bool failed = reads_as_failure(output);
        pending.end(failed ? Stage::failed : Stage::completed, tools::answer(std::move(output)));
        pending.output->result.failed = failed;
        pending.output->result.provider_native = true;
        return;
    }
    // Comes first so that the checks below see the inner call: `call` refers to pending.call,
    // which unwrap may replace. Vision called through the toolbox is thus judged as Vision.
    if (call.argument_integrity == ToolCall::Arguments::valid) unwrap(pending);
    if (auto refusal = vision_refusal(turn_, call)) return pending.end(Stage::failed, std::move(*refusal));
    if (call.argument_integrity != ToolCall::Arguments::valid) {
        const bool no_json = call.argument_integrity == ToolCall::Arguments::malformed_json;
        pending.end(Stage::failed, tools::failure(unreadable_arguments_text(call)),
                    no_json ? "invalid JSON arguments" : "non-object arguments");
        // Replaced only after the failure text was made from the broken arguments. The integrity
        // mark stays as it was, which finish relies on; amend_answer carries the empty object into
        // the conversation.
        call.arguments_json = "{}";
        return;
    }
    // Whether anybody has one that wasn't offered is asked when the call's turn has come.
    pending.tool = tools::find_tool(turn_.tools, call.name);
    // Hooks are read what runs, also where the tool wasn't offered.
    const tools::ToolRef known =
        pending.tool ? pending.tool : tools::find_tool(turn_.session.setup.tools, call.name);
    // Two members of one name: we read the first, and most programs that judge or serve the call the last.
    if (!known || known->group != Group::host)
        if (auto single = json::without_repeats(call.arguments_json))
            call.arguments_json = *std::move(single);
    if (known) repair(pending, *known);
    tools::wake_tool(turn_.session.workshop, call);
}

// Through the toolbox everything can be called that the model isn't offered, or doesn't know that it is; but
// for the client's own tools.
void Batch::unwrap(PendingCall& pending) {
    // Without an offered toolbox the call keeps its name and form and gets no access to tools
    // outside the offer.
    if (!tools::find_tool(turn_.tools, tools::kToolbox)) return;
    auto inner = tools::call_in_toolbox(pending.call);
    if (!inner) return;
    const tools::ToolRef tool = tools::find_tool(turn_.session.setup.tools, inner->name);
    // Left wrapped, so the toolbox itself answers the call and the client's tool isn't run.
    if (tool && tool->group == Group::host) return;
    // From here on pending.call is the inner call, which is judged and run, and `through` is the
    // outer one, whose name and arguments the conversation keeps. Both need the same id, as finish
    // answers under the inner call's.
    pending.through = std::exchange(pending.call, std::move(*inner));
}

// Used in planning, after a hook gave new arguments, and when a tool is found late. Arguments stay
// as they are if the repair yields nothing.
void Batch::repair(PendingCall& pending, const tools::Tool& tool) {
    std::string& arguments = pending.call.arguments_json;
    if (auto repaired = tools::repair_arguments(tool, arguments, turn_.session.route.model.model))
        arguments = std::move(*repaired);
}

// Behind the call's card, as it may take a while.
void Batch::look_up(PendingCall& pending) {
    const AgentSession& session = turn_.session;
    const std::string_view through = pending.through ? tools::kToolbox : std::string_view();
    auto found =
        tools::look_up_tool(session.setup.tools, session.workshop, pending.call.name, turn_.cancel, through);
    // A cancel is told from other errors by this very text; it ends the call as cancelled rather
    // than failed.
    if (!found && found.error() == "Cancelled") return pending.cancel();
    if (!found)
        return pending.end(Stage::failed, tools::failure(error_text(pending.call.name, found.error())));
    if (auto* why = std::get_if<tools::ToolOutput>(&*found))
        return pending.end(Stage::failed, std::move(*why));
    tools::ToolRef& tool = std::get<tools::ToolRef>(*found);
    if (!tool && pending.through) {  // the toolbox itself says that there is none
        // Undoes unwrap: the outer call comes back and `through` becomes empty, so from here on
        // this is an ordinary toolbox call.
        pending.call = *std::exchange(pending.through, {});
        pending.tool = tools::find_tool(turn_.tools, pending.call.name);
        return;
    }
    if (!tool) {
        const std::string& name = pending.call.name;
        // Tool names that the session used before tell a tool that is gone from one that never
        // was. An unsaved session has no such memory, which counts as an empty one.
        const auto used = session.store ? session.store->get(sessions::SessionSettingKey::tool_identities)
                                        : fail("SessionUnsaved");
        const auto was = tools::remembered_tool(used.value_or(std::string()), name);
        return pending.end(
            Stage::failed,
            tools::failure(was ? gone_tool_text(name, tools::mcp_phrase(was->server, was->tool))
                               : unknown_tool_text(name, turn_.tools)));
    }
    pending.tool = std::move(tool);
    // Planning had no tool to fit the arguments to, so that happens now, and the answer in the log
    // is adjusted once more.
    repair(pending, *pending.tool);
    amend_answer();
}

void Batch::plan() {
    // A batch without calls doesn't count as malformed, and a single call with valid arguments
    // clears the flag.
    end_.all_malformed = !calls_.empty();
    for (PendingCall& pending : calls_) {
        // Traced before planning, so name and size are those the model sent, not those after
        // unwrapping or repair.
        if (trace_on("tool"))
            trace("tool", "returned_tool_call {} {} bytes={} {}", pending.call.id, pending.call.name,
                  pending.call.arguments_json.size(), argument_shape(pending.call.arguments_json));
        if (pending.call.argument_integrity == ToolCall::Arguments::valid) end_.all_malformed = false;
        plan(pending);
    }
}

// They need a call's name and arguments, not its tool: a server that still starts holds nobody up.
void Batch::hear_hooks() {
    for (PendingCall& pending : calls_) {
        if (turn_.cancel.requested()) return;
        if (pending.ended()) continue;
        const CallOrders orders = ask_before_call(turn_, pending);
        // A hook's arguments may need the same repair as the model's. If the tool isn't known yet,
        // look_up makes up for it.
        if (orders.new_arguments && pending.tool) repair(pending, *pending.tool);
        // The first hook that ends the turn gives the reason; later calls are still put to the
        // hooks.
        if (orders.ends_turn && !end_.ended_by_hook) end_.ended_by_hook = orders.ends_turn;
    }
}

// The conversation has the calls as they run, or the toolbox's with what hooks changed within. What the
// provider keeps of its own answer no longer fits then.
void Batch::amend_answer() {
    // Results are appended only in hand_over, so while calls run the answer is still the last
    // message. If something else stands there, or the number of calls differs, nothing is touched.
    auto* answer =
        turn_.log.messages.empty() ? nullptr : std::get_if<AssistantMessage>(&turn_.log.messages.back());
    if (!answer || answer->tool_calls.size() != calls_.size()) return;
    for (size_t i = 0; i < calls_.size(); ++i) {
        std::string& arguments = answer->tool_calls[i].arguments_json;
        // For a call through the toolbox the outer arguments are compared, so a mere repair of the
        // inner ones doesn't show in the conversation.
        const ToolCall& call = calls_[i].through ? *calls_[i].through : calls_[i].call;
        if (arguments == call.arguments_json) continue;
        arguments = call.arguments_json;
        answer->replay.reset();
    }
}

// The calls from that one on that run beside each other.
size_t Batch::group_size(size_t first) const {
    // Calls that have ended or still lack a tool belong to no group: they go alone, and they end
    // the group before them.
    auto group_of = [&](size_t i) {
        return calls_[i].ended() || !calls_[i].tool ? Group::none : calls_[i].tool->group;
    };
    const Group group = group_of(first);
    // The mode is read anew for each group, so a switch to asking while the batch runs takes
    // effect from the next group on.
    const bool reads = group == Group::read_only && turn_.session.access->now()->mode != PermissionMode::ask;
    if (turn_.draft.vision == VisionTool::required) return 1;
    if (group == Group::subagent) return team_size(first);
    if (!reads && group != Group::host) return 1;
    size_t size = 1;
    while (first + size < calls_.size() && group_of(first + size) == group) ++size;
    // 70 host calls in a row become a group of 50 and one of 20.
    return group == Group::host ? std::min(size, kMaxHostGroup) : size;
}

// Calls about different subagents wait for nobody but theirs.
size_t Batch::team_size(size_t first) const {
    // Collects the agents named so far. Calls about a, b and a again give a group of 2; the third
    // call starts the next one. Requests that name no agent clash with none.
    Texts named;
    size_t size = 0;
    for (size_t i = first; i < calls_.size(); ++i, ++size) {
        const PendingCall& pending = calls_[i];
        if (pending.ended() || !pending.tool || pending.tool->group != Group::subagent) break;
        auto read = tools::read_subagent_request(pending.call.arguments_json);
        auto* request = std::get_if<tools::SubagentRequest>(&read);
        if (!request) break;
        Texts agents = request->agents;
        if (!request->agent.empty()) agents.push_back(request->agent);
        if (std::ranges::any_of(agents, [&](const std::string& agent) { return contains(named, agent); }))
            break;
        // Added after the check, so a call that names one agent twice doesn't clash with itself.
        std::ranges::move(agents, std::back_inserter(named));
    }
    // If even the first request can't be read the count is 0, and run_from would never get past
    // it.
    return std::max<size_t>(size, 1);
}

Result<void> Batch::run_from(size_t& i) {
    // Settled calls have no group, so group_size gives 1 and the call goes straight to finish
    // below.
    if (end_.end && !calls_[i].ended())
        calls_[i].end(Stage::cancelled, tools::failure("Not executed"), "Not executed");
    // Moves i on before anything can fail. Calls of this group that an error leaves without a
    // result get theirs in hand_over.
    const size_t size = group_size(i), first = std::exchange(i, i + size);
    if (size > 1) return run_group(first, size);
    PendingCall& pending = calls_[first];
    if (!pending.ended()) {
        turn_.cards.announce(pending.call);
        if (!pending.tool) look_up(pending);
    }
    // Whether the call has ended is asked before each step, because lookup and admission can both
    // end it, by a refusal for example.
    if (!pending.ended()) TRY(admit(turn_, {&pending, 1}));
    if (!pending.ended()) {
        start(pending);
        // Qualified because Batch::run hides the free function of that name.
        agent::run(pending);
    }
    finish(first);
    return {};
}

void Batch::start(PendingCall& pending) {
    pending.started_at_ms = monotonic_ms();
    turn_.cards.start(pending.call, pending.tool, pending.placement);
    turn_.tell({.kind = Moment::Kind::call_started, .calls = {&pending.call, 1}});
}

Result<void> Batch::run_group(size_t first, size_t size) {
    const std::span<PendingCall> group = std::span(calls_).subspan(first, size);
    for (const PendingCall& pending : group) turn_.cards.announce(pending.call);
    // Permission is settled for the whole group before any of it starts. Those refused are
    // finished at once, the others are gathered to run.
    TRY(admit(turn_, group));
    std::vector<size_t> admitted;
    for (size_t i = first; i < first + size; ++i) {
        if (calls_[i].ended())
            finish(i);
        else
            admitted.push_back(i);
    }
    for (size_t i : admitted) start(calls_[i]);
    // Readers keep the processors busy; calls that others answer only wait.
    const size_t threads = calls_[first].tool->group == Group::read_only ? kReaders : kMaxHostGroup;
    // Both callbacks get a position among the admitted, not an index of a call. In a group of
    // calls 3 to 5 with 4 refused, position 1 means call 5.
    side_by_side(
        admitted.size(), threads, [&](size_t i) { agent::run(calls_[admitted[i]]); },
        [&](size_t i) { finish(admitted[i]); });
    return {};
}

// No result may fill a small window: a quarter of it, at four bytes for each token. Some windows are smaller
// than they are said to be.
uint64_t most_output(const RunningTurn& turn) {
    const auto now = turn.session.settings->now();
    // A window of unknown size sets no limit, which leaves the setting alone to decide.
    return std::min(now->settings.max_tool_result_bytes, window_of(turn).usable.value_or(UINT64_MAX));
}

// Makes the result of a call that ended: for the model, for the card, for the turn.
void Batch::finish(size_t i) {
    PendingCall& pending = calls_[i];
    // The call must have ended, as only then is there an output. Its result is moved out in the
    // next step; notices, follow-up and flags stay and are read further down.
    tools::ToolOutput& output = *pending.output;
    auto result = std::make_shared<ToolResult>(std::move(output.result));
    result->call_id = pending.call.id;
    result->tool_name = pending.through ? pending.through->name : pending.call.name;
    result->created_at_ms = wall_ms();
    // The slot holds a pointer to const, but `result` points to the same object and can still
    // write: what hooks, cutting and the warning below change shows in results_ too.
    results_[i] = result;
    auto hooks_say = turn_.tell({.kind = Moment::Kind::call_ended,
                                 .ran = pending.ran,
                                 .calls = {&pending.call, 1},
                                 .results = {&results_[i], 1}});
    // Hooks come before cutting, so that an output they put in its place is held to the limit as
    // well.
    if (hooks_say.ran)
        follow_after_call(turn_, pending.call, *result, std::move(hooks_say), most_output(turn_),
                          end_.ended_by_hook);
    // Noted before fit_output, thus with the output still at full length.
    note_tool_call({.session = turn_.session.setup.session_id,
                    .workspace = turn_.session.setup.workspace_root,
                    .call = pending.call,
                    .result = *result,
                    .end = pending.stage,
                    .started_at_ms = pending.started_at_ms,
                    .note = pending.card});
    fit_output(*result, most_output(turn_), turn_.session.files());
    // Unreadable calls aren't counted: their arguments were all replaced by the same empty object,
    // so different mistakes would look like one repeated call. The warning comes with the second
    // failure and is added after cutting, so it isn't cut away.
    if (pending.stage == Stage::failed && pending.call.argument_integrity == ToolCall::Arguments::valid) {
        if (unsigned times = turn_.memory.count_failure(pending.call); times > 1)
            result->output += fmt::format(
                "\n\nThis exact call has already failed {} times this turn with the same arguments. Do not "
                "retry it unchanged.",
                times);
    }
    // After a change, a call that failed before may work, so the count of failures starts over.
    if (!result->failed && output.side_effects) {
        end_.changed_things = true;
        turn_.memory.forget_failures();
        if (result->file && !turn_.works_in.empty())
            turn_.works_in.front()->changes(
                normal_path(turn_.session.setup.workspace_root, result->file->path));
    }
    // With several calls each result is stored as it comes, ahead of the hand-over that waits for
    // the whole batch.
    if (auto* store = turn_.session.saved_in(); store && calls_.size() > 1) store->record_result(*result);
    turn_.tell(
        {.kind = Moment::Kind::call_recorded, .calls = {&pending.call, 1}, .results = {&results_[i], 1}});
    turn_.cards.close(pending.call, pending.stage, std::move(pending.card), result);
    for (const std::string& notice : output.notices)
        turn_.host.report(SessionText{SessionText::Kind::notice, std::string(trim(notice, "\n")), {}, {}});
    // Only the first tool to end the turn sets the ending. Its follow-up moves into the notice and
    // leaves an empty text behind, so hand_over doesn't queue it a second time.
    if (output.ends_turn && !end_.end)
        end_.end = Ending{.outcome = TurnEnd::Outcome::completed,
                          .delivered = true,
                          .finish_reason = "tool",
                          .notice = std::exchange(output.follow_up, {})};
}

// Results first, in the order of the calls, then what people and tools add to them.
void Batch::hand_over() {
    // An empty slot means that the batch stopped before this call. One settled in planning keeps
    // its outcome; the rest are cancelled.
    for (size_t i = 0; i < calls_.size(); ++i) {
        if (results_[i]) continue;
        if (!calls_[i].ended()) calls_[i].cancel();
        finish(i);
    }
    turn_.reviews->settle(turn_);
    // Copies the results, so they must be final by now: later changes to results_ wouldn't reach
    // the log.
    for (const auto& result : results_) turn_.log.messages.emplace_back(*result);
    for (PendingCall& pending : calls_) {
        if (pending.feedback.empty()) continue;
        UserMessage feedback{.kind = UserMessage::Kind::permission_feedback, .call_id = pending.call.id};
        feedback.content.text = std::move(pending.feedback);
        turn_.log.messages.emplace_back(std::move(feedback));
    }
    // Unlike the feedback, these notes are queued and not put among the messages. The loop relies
    // on each call having an output, which the first loop sees to.
    for (PendingCall& pending : calls_) {
        if (pending.output->follow_up.empty()) continue;
        UserMessage note{.kind = UserMessage::Kind::note};
        note.content.text = std::move(pending.output->follow_up);
        turn_.log.queued.emplace_back(std::move(note));
    }
}

}  // namespace

Result<BatchEnd> run_tool_calls(RunningTurn& turn, const std::vector<ToolCall>& calls,
                                const std::function<Result<void>()>& record) {
    Batch batch(turn, calls);
    auto end = batch.run(record);
    // Hooks hear of the batch even if it failed, but what they say is followed only if it ended
    // well, since there is no BatchEnd to write to otherwise.
    auto hooks_say = batch.tell_of_all(calls);
    if (end) follow_after_batch(turn, std::move(hooks_say), end->ended_by_hook);
    return end;
}

}  // namespace zelk::agent

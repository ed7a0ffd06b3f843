/*
 * Carries one client prompt from request to reply on a thread of its own. The constructor decides
 * whether it is a local command; `run` then either carries that out or reads the input, hands it
 * to the session's worker and waits, and `answer` replies to the request and to those that tried
 * to steer it. Results of the work come back through the session's host, which begin_prompt
 * prepares beforehand. Cancelling can come from another thread: it sets a flag and stops the
 * worker, and the prompt's own thread still gives the answer.
 */
#include "engine/server/prompt.h"

#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/agent/subagents/team.h"
#include "engine/config/words.h"
#include "engine/conversation/image.h"
#include "engine/conversation/usage.h"
#include "engine/policy/rules.h"
#include "engine/policy/target.h"
#include "engine/server/command_reply.h"
#include "engine/server/failures.h"
#include "engine/server/options.h"
#include "engine/server/prompt_input.h"
#include "engine/server/turn_host.h"
#include "engine/server/updates.h"

namespace zelk::server {
namespace {

using agent::TurnEnd;

// Also the mark by which compact and answer recognise a cancelled outcome.
constexpr std::string_view kCancelled = "cancelled";

// `end`: of an agent's turn. The protocol has no word for one that a guard or a hook cut short, nor for
// commands that run on and would end with the process.
std::string prompt_result(std::string_view stop_reason, const UsageRecord& usage,
                          const TurnEnd* end = nullptr, bool commands_run = false) {
    std::string out;
    json::Writer writer(out);
    writer.begin_object().member("stopReason", stop_reason);
    // Clients rely on the total: without one there is no usage.
    if (usage.input && usage.output) {
        writer.key("usage").begin_object();
        // 100 tokens in and 20 out make 120; cache and reasoning counts are sent beside the total
        // but not added to it.
        writer.member("totalTokens", conversation::saturating_sum(*usage.input, *usage.output));
        const std::pair<std::string_view, std::optional<uint64_t>> counts[] = {
            {"inputTokens", usage.input},
            {"outputTokens", usage.output},
            {"cacheReadTokens", usage.cache_read},
            {"cacheWriteTokens", usage.cache_write},
            {"reasoningTokens", usage.reasoning}};
        // A count the provider did not give is left out, not sent as 0.
        for (auto& [name, count] : counts)
            if (count) writer.member(name, *count);
        writer.end_object();
    }
    // Only after_turn passes an end, so replies to commands and compactions carry no `_meta`.
    if (end) {
        writer.key("_meta")
            .begin_object()
            .key("zelk")
            .begin_object()
            .member("delivered", end->delivered)
            .member("finishReason", end->finish_reason);
        if (commands_run) writer.member("commandsRun", true);
        if (!end->turn)
            writer.member("recorded", false);  // it never began: who wrote the prompt has it alone
        writer.end_object().end_object();
    }
    writer.end_object();
    return out;
}

// A failed turn gets this far only if it was blocked by the content filter or carries no error;
// after_turn answers other failures with an error. A cancelled request does not come here either.
std::string_view stop_reason(const TurnEnd& end) {
    switch (end.outcome) {
        case TurnEnd::Outcome::interrupted: return kCancelled;
        case TurnEnd::Outcome::paused: return "max_turn_requests";
        case TurnEnd::Outcome::failed: return "refusal";
        case TurnEnd::Outcome::completed: break;
    }
    return end.finish_reason == "provider_length" ? "max_tokens" : "end_turn";
}

// Who attaches a file says yes to reading it.
void allow_reading(policy::Access& access, const Texts& files) {
    // The grant is for the path that real_path gives back. A file for which it gives none is
    // passed over, and the prompt goes on without that grant.
    for (const std::string& file : files)
        if (auto path = real_path(file))
            access.grant({policy::grant_for(policy::describe_read({}, *path), *path)});
}

}  // namespace

std::string steering_result(std::string_view stop_reason, bool dropped) {
    // Only the reason is quoted, since the two steering words are fixed.
    return R"({"stopReason":)" + json::quoted(stop_reason) + R"(,"_meta":{"zelk":{"steering":")" +
           (dropped ? "dropped" : "absorbed") + R"("}}})";
}

// The members are initialised in the order of their declaration, and it matters: command_ reads
// request_, options_ depends on command_, and on_cancel_ follows the members its callback uses.
// The options are written only for a command.
Prompt::Prompt(Client& client, ActiveSession& session, const Commands& commands,
               RequestQueue::Incoming request, std::function<void()> over)
    : client_(client),
      session_(session),
      commands_(commands),
      request_(std::move(request.frame)),
      command_(commands.find(request_.params)),
      options_(command_ ? config_options(session) : std::string()),
      cancel_(std::move(request.cancel)),
      over_(std::move(over)),
      on_cancel_(cancel_, [this] {
          // Once answered, the worker may already serve the next prompt, which a late cancel of
          // this one must not stop.
          if (!answered_) stop();
      }) {
    // Its counterpart is end_turn in `answer`, which collects what came in between.
    session_.agent()->inbox->begin_turn();  // it may be steered before it has begun
}

Result<void> Prompt::start() {
    // thread_ is the last member and so the first to be destroyed: its end is awaited while the
    // members that `run` uses still exist.
    thread_ = TRY(Thread::start("acp-prompt", [this] { run(); }));
    return {};
}

void Prompt::cancel() {
    // The flag is set before the worker stops, so that the waiting thread finds it set when it
    // wakes and answers "cancelled".
    cancel_.request();
    stop();
}

// The agent's turn, and what its subagents do for it.
void Prompt::stop() {
    // Rest comes before cancel, so that no report of a subagent begins another turn behind the one
    // being stopped.
    session_.worker.rest();
    session_.worker.cancel();
    if (const auto team = session_.agent()->team) team->cancel();
}

Result<void> Prompt::work_off(Result<void> begun) {
    // The caller has already asked the worker to begin; if that failed, nothing is waited for.
    TRY(std::move(begun));
    session_.worker.rest(false);      // reports of subagents begin turns of this prompt
    // A stop that came before this point may have been undone by the line above, so it is
    // repeated.
    if (cancel_.requested()) stop();  // it may have come just before
    // The wait itself can't be cancelled: stop() ends the work, and the callers read the host's
    // results only after the worker is done.
    auto done = session_.worker.wait({}, Cancel::never());
    session_.worker.rest();
    return done;
}

void Prompt::run() {
    Outcome outcome;
    try {
        outcome = run_turn();
    } catch (const std::bad_alloc&) {
        // Running out of memory becomes an error like others, so that the client still gets its
        // reply.
        outcome.error = rpc::ErrorBody{rpc::kInternalError, "OutOfMemory"};
    }
    answer(outcome);
    over_();
}

Prompt::Outcome Prompt::run_turn() {
    if (command_) return carry_out(*command_);
    const auto agent = session_.agent();
    // For prompts that did not become a turn: the error is marked to say that nothing was
    // recorded.
    auto refuse = [](rpc::ErrorBody error) { return Outcome{.error = unrecorded(std::move(error))}; };
    auto input = read_prompt(request_.params, conversation::next_image_id(agent->dialogue.history));
    if (!input) return refuse(describe_prompt_error(input.error()));

    allow_reading(*agent->access, input->files);
    agent::PromptBegun begun{.prompt = std::move(input->content)};
    if (input->continue_recovery) {
        if (!trim(begun.prompt.text).empty())
            return refuse({rpc::kInvalidParams, "Recovery continuation cannot include a new prompt"});
        // Only a turn at the very end of the history can be resumed; the pointer is null if the
        // history is empty or ends with something else.
        const auto* last = agent->dialogue.history.empty()
                               ? nullptr
                               : std::get_if<Turn>(agent->dialogue.history.back().get());
        if (!session_.broken_off || !last)
            return refuse({rpc::kInvalidParams, "No interrupted turn to resume"});
        begun.resumes = true;
        // The recorded message is used again, in place of whatever else the request held.
        begun.prompt = last->user;
    } else if (trim(begun.prompt.text).empty()) {
        return refuse({rpc::kInvalidParams, "Empty prompt"});
    }

    // What was changed elsewhere holds from here on.
    const PermissionMode before = agent->settings->now()->settings.permission_mode;
    if (auto read = agent->settings->reload(); !read)
        trace("acp", "the settings stay as they were: {}", read.error().name);
    // A session may have been opened long before its first prompt. It begins in no mode that allows more than
    // the person wants by now.
    const PermissionMode mode = agent->settings->now()->settings.permission_mode;
    // Modes compare by how much they allow, less being smaller. If the setting went from full
    // access to ask before the first prompt, the session goes to ask; a setting that became more
    // generous, or did not change in this reload, leaves the session's mode alone.
    if (agent->dialogue.history.empty() && mode != before && mode < agent->access->now()->mode) {
        agent->access->set_mode(mode);
        (void)client_.update(session_.id(), mode_changed(config::permission_mode_word(mode)));
    }
    session_.host.begin_prompt(false);
    if (auto done = work_off(session_.worker.begin(std::move(begun))); !done)
        return refuse(describe(done.error()));
    // Cleared only when the work went through; after a refusal the interrupted turn can still be
    // resumed.
    session_.broken_off = false;
    return after_turn(session_.host.end);
}

Prompt::Outcome Prompt::carry_out(const LocalCommand& command) {
    // Compaction needs the worker and its own begin_prompt; the other commands are answered on
    // this thread.
    if (command.kind == LocalCommand::Kind::compact) return compact();
    session_.host.begin_prompt(false);
    const CommandWork work{client_, session_, commands_, options_, cancel_};
    const auto done = command.kind == LocalCommand::Kind::rename ? rename_by_command(work, command.rest)
                                                                 : answer_command(work, command);
    if (!done) return {.error = done.error()};
    const std::string_view reason = cancel_.requested() ? kCancelled : "end_turn";
    return {.stop_reason = reason, .result = prompt_result(reason, {})};
}

// For who records turns it is one.
Prompt::Outcome Prompt::compact() {
    using Kind = agent::Moment::Kind;
    session_.host.begin_prompt(true);
    // This and turn_ends below form a pair that is heard on failure and cancellation, too, so a
    // listener is not left with an open turn.
    session_.host.hear({.kind = Kind::turn_begins, .text = "/compact"});
    Outcome outcome = run_compaction();
    const TurnEnd end{.outcome = outcome.error                       ? TurnEnd::Outcome::failed
                                 : outcome.stop_reason == kCancelled ? TurnEnd::Outcome::interrupted
                                                                     : TurnEnd::Outcome::completed};
    session_.host.hear({.kind = Kind::turn_ends, .end = &end});
    return outcome;
}

Prompt::Outcome Prompt::run_compaction() {
    if (auto done = work_off(session_.worker.compact()); !done) return {.error = describe(done.error())};
    const agent::ContextCompaction& compaction = session_.host.compaction;
    // Cancellation is tested first: a compaction that was cancelled says so even if it had changed
    // something.
    if (cancel_.requested()) return {.stop_reason = kCancelled, .result = prompt_result(kCancelled, {})};
    if (compaction.changed)
        return {.stop_reason = "end_turn",
                .result = prompt_result("end_turn", session_.host.compaction_usage)};
    const bool failed = compaction.state == agent::ContextCompaction::State::failed;
    // The client's program needs to know that; its person why.
    if (failed && compaction.text.starts_with("A hook blocked this compaction")) {
        session_.host.remark(compaction.text, true);
        return {.error = rpc::ErrorBody{rpc::kInvalidRequest, "Compaction blocked by hook."}};
    }
    // Without a failure, an unchanged conversation counts as a request that could not be met, not
    // as an internal error.
    return {.error = rpc::ErrorBody{failed ? rpc::kInternalError : rpc::kInvalidRequest, compaction.text}};
}

Prompt::Outcome Prompt::after_turn(const TurnEnd& end) {
    // Some providers say so in the place of an answer.
    const bool filtered =
        end.finish_reason == "content_filter" || (end.error && *end.error == "ContentFiltered");
    if (filtered)
        (void)client_.update(
            session_.id(),
            agent_chunk(new_message_id(),
                        "Blocked by the content filter. Change your request and send it again."));
    // A turn that couldn't be saved is an error even if it was filtered. Cancelling outranks both,
    // since the client expects "cancelled" then.
    if ((end.save_error || (end.error && !filtered)) && !cancel_.requested()) {
        rpc::ErrorBody error = describe_turn_failure(end);
        return {.error = end.turn ? std::move(error) : unrecorded(std::move(error))};
    }
    if (!filtered) (void)client_.update(session_.id(), session_.info());
    const std::string_view reason = cancel_.requested() ? kCancelled : stop_reason(end);
    return {.stop_reason = reason,
            .result = prompt_result(reason, end.usage, &end, session_.runs_commands())};
}

// The request first, then those that steered its turn; what never reached the turn is told so.
void Prompt::answer(const Outcome& outcome) {
    ClientHost& host = session_.host;
    const auto inbox = session_.agent()->inbox;
    for (const sessions::Mail& left : inbox->end_turn()) host.unread.push_back(left.ref);
    // Mail without a reference has no request to answer and stays waiting. The rest is answered
    // here only if take_back succeeds.
    for (const sessions::Mail& left : inbox->waiting())
        if (!left.ref.empty() && inbox->take_back(left.number)) host.unread.push_back(left.ref);
    // Set before the reply is sent, because the client may send its next prompt as soon as it
    // reads it.
    answered_ = true;
    auto refuse = [&](const rpc::Id& id, const rpc::ErrorBody& error) { (void)client_.refuse(id, error); };
    // Ids are kept as JSON text and parsed again, so that 7 and "7" stay different ids.
    auto id_of = [](const std::string& json) { return request_id(json::Document::parse(json)->root()); };
    if (outcome.error)
        refuse(request_.id, *outcome.error);
    else
        (void)client_.reply(request_.id, outcome.result);
    for (const std::string& id : host.steered)
        outcome.error ? refuse(id_of(id), *outcome.error)
                      : (void)client_.reply(id_of(id), steering_result(outcome.stop_reason, false));
    // Only a cancelled prompt without an error reports them as dropped; otherwise they are refused
    // as too late, whatever became of the turn.
    for (const std::string& id : host.unread)
        outcome.error || outcome.stop_reason != kCancelled
            ? refuse(id_of(id), errors::steering_too_late)
            : (void)client_.reply(id_of(id), steering_result(kCancelled, true));
}

}  // namespace zelk::server

#include "base/sync/deadline.h"
#include "engine/agent/calls/batch.h"
#include "engine/agent/context/system_texts.h"
#include "engine/agent/conversation/history_replay.h"
#include "engine/agent/conversation/request_items.h"
#include "engine/agent/conversation/tool_steps.h"
#include "engine/agent/turn/attempt.h"
#include "engine/agent/turn/ending.h"

namespace zelk::agent {
namespace {

// All that must be there before the first request.
Result<void> begin(RunningTurn& turn) {
    AgentSession& session = turn.session;
    turn.summary.started_at_ms = wall_ms();
    turn.provider = providers::select_provider(session.model.provider);
    if (!turn.provider) return fail("ProviderNotConfigured");
    auto credential = TRY(providers::resolve_provider_credential(session.model.provider, session.credential,
                                                                 providers::RefreshPolicy::if_needed, nullptr,
                                                                 turn.cancel));
    if (!credential) return fail("MissingCredential");
    turn.credential = std::move(*credential);
    turn.model = turn.provider->model_info(session.model.model);
    if (session.model.effort != "auto") turn.effort = session.model.effort;

    providers::ModelRequest& request = turn.request;
    request.model = session.model.model;
    request.effort = turn.effort;
    request.fast_mode = session.model.fast_mode;
    request.ultrafast_mode = session.model.ultrafast_mode;
    request.system = TRY(system_texts(session, turn.cancel));
    request.messages = replay_history(session.history, session.model);
    if (session.tools)
        for (const tools::Tool& tool : *session.tools) request.tools.push_back(tool.definition);
    turn.messages = TRY(turn_context(session, turn.cancel));
    turn.prompt_at = turn.messages.size();
    UserMessage prompt;
    prompt.content = turn.prompt;
    turn.messages.emplace_back(std::move(prompt));
    turn.recorded = turn.messages.size();
    turn.record.user = turn.prompt;
    if (session.store) turn.number = TRY(session.store->begin_turn(turn.prompt, false));
    return {};
}

// Puts what the step brought into the store, before the next request goes out.
Result<void> record_step(RunningTurn& turn) {
    TRY(add_to_record(turn.record.execution, std::span(turn.messages).subspan(turn.recorded)));
    turn.recorded = turn.messages.size();
    if (turn.session.store) TRY(turn.session.store->record(turn.record));
    return {};
}

// One request and what comes of it; nothing when the turn goes on.
Result<std::optional<TurnEnd>> step(RunningTurn& turn) {
    if (turn.cancel.requested()) return finish_turn(turn, {TurnEnd::Outcome::interrupted, "interrupted", {}});
    for (ModelMessage& message : turn.queued) turn.messages.push_back(std::move(message));
    turn.queued.clear();
    TRY(prepare_request_items(turn));
    auto asked = ask_model(turn);
    if (auto* end = std::get_if<TurnEnd>(&asked)) return std::move(*end);
    auto& reply = std::get<providers::ModelReply>(asked);
    std::vector<ToolCall> calls = reply.message.tool_calls;
    turn.messages.emplace_back(std::move(reply.message));
    if (calls.empty()) {
        turn.final_text = std::get<AssistantMessage>(turn.messages.back()).text;
        turn.messages.pop_back();
        return finish_turn(turn, {TurnEnd::Outcome::completed, "assistant", {}});
    }
    BatchEnd batch = TRY(run_tool_calls(turn, calls));
    TRY(record_step(turn));
    if (batch.cancelled) return finish_turn(turn, {TurnEnd::Outcome::interrupted, "interrupted", {}});
    if (batch.end) return finish_turn(turn, std::move(*batch.end));
    ++turn.steps;
    if (turn.session.max_agent_steps && turn.steps >= turn.session.max_agent_steps)
        return finish_turn(turn, {TurnEnd::Outcome::paused, "step_limit", {}});
    return std::nullopt;
}

}  // namespace

TurnEnd run_prompt(AgentSession& session, const PromptBegun& begun, TurnHost& host, const Cancel& cancel) {
    RunningTurn turn{.session = session, .host = host, .cancel = cancel, .prompt = begun.prompt};
    host.report(begun);
    if (auto ready = begin(turn); !ready) return fail_turn(turn, std::move(ready).error());
    for (;;) {
        auto next = step(turn);
        if (!next) return fail_turn(turn, std::move(next).error());
        if (*next) return std::move(**next);
    }
}

}  // namespace zelk::agent

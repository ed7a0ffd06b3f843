/*
 * Writes a turn's state as one JSON object, leaving out fields that are unset, and compares two
 * states to find where a new wait for the model begins.
 */
#include "engine/agent/retry/turn_state.h"

#include "engine/agent/retry/status_line.h"

namespace zelk::agent {

void write_turn_state(json::Writer& out, const TurnState& state, std::string_view subagent) {
    out.begin_object().member("state", kTurnStates[state.state]).member("attempt", state.attempt);
    if (state.cause) out.member("cause", failure_word(*state.cause));
    if (state.need) out.member("need", failure_word(*state.need));
    if (!subagent.empty()) out.member("subagent", subagent);
    if (!state.message.empty())
        out.member("message", (subagent.empty() ? "" : std::string(subagent) + ": ") + state.message);
    out.end_object();
}

bool waits_for_model(const TurnState& state) {
    return state.state == TurnState::State::waiting || state.state == TurnState::State::retrying;
}

bool begins_to_wait(const std::optional<TurnState>& before, const TurnState& now) {
    // Waiting and retrying count as one wait: offline at try 2, then at try 3, is no news, but
    // offline followed by rate_limited is.
    return waits_for_model(now) && !(before && waits_for_model(*before) && before->cause == now.cause);
}

}  // namespace zelk::agent

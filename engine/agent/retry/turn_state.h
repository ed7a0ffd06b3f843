#pragma once
#include "base/json/writer.h"
#include "base/text/enum_words.h"
#include "engine/agent/events.h"

namespace zelk::agent {

// The words for a turn's waits and retries, for all who write them down.
inline constexpr auto kTurnStates =
    enum_words<TurnState::State>({{TurnState::State::waiting, "waiting"},
                                  {TurnState::State::retrying, "retrying"},
                                  {TurnState::State::need_user, "need_user"},
                                  {TurnState::State::recovered, "recovered"},
                                  {TurnState::State::failed, "failed"},
                                  {TurnState::State::interrupted, "interrupted"},
                                  {TurnState::State::cleared, ""}});  // then there is none to tell

// {"state":"waiting","attempt":2,"cause":"offline",…}. Of a subagent, also who waits.
void write_turn_state(json::Writer& out, const TurnState& state, std::string_view subagent = {});

bool waits_for_model(const TurnState& state);

// Whether people who read along hear of it: a night without network is one piece of news, however many tries
// it has.
bool begins_to_wait(const std::optional<TurnState>& before, const TurnState& now);

}  // namespace zelk::agent

#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "engine/conversation/turn.h"

namespace zelk::agent {

// What others than the user put on the user's side of a conversation stands in frames that tell the model
// whose words they are.

// Reports and messages of subagents, and events of monitors: nobody's instructions.
bool is_untrusted_output(std::string_view text);

// A message that came while a turn ran, as the model reads it.
std::string framed_steering(const UserMessage& message);

// The words in such a frame; untrusted output whole. Nothing for an ordinary message.
std::optional<std::string_view> injected_text(std::string_view text);

// Tells the model that it goes on with an answer that was cut off.
UserMessage resuming_message();

// How steering and recovery prompts are stored, and back. Nothing: it isn't stored.
std::optional<std::string> stored_steering(const UserMessage& message);
UserMessage steering_message(const SteeringEntry& stored);

}  // namespace zelk::agent

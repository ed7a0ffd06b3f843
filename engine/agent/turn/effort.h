#pragma once
#include <optional>
#include <span>
#include <string_view>

#include "engine/conversation/choices.h"

namespace zelk::agent {

// The wanted level where the model offers it, else the next one below, else its lowest; "auto" stays. Nothing
// when the model offers none, or the word is no level.
std::optional<Effort> closest_effort(std::span<const Effort> offered, const Effort& wanted);

// How the model shall pace its work at that effort; empty: as it likes.
std::string_view effort_instruction(std::string_view effort);

}  // namespace zelk::agent

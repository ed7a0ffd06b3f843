#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/conversation/choices.h"

namespace zelk::agent {

// The wanted level where the model offers it, else the next one below, else its lowest; "auto" stays. Nothing
// when the model offers none, or the word is no level.
std::optional<Effort> closest_effort(std::span<const Effort> offered, const Effort& wanted);

// Why the model can't work at that effort, which isn't among those that it offers.
std::string missing_effort_text(const std::vector<Effort>& offered, const Effort& wanted,
                                std::string_view model);

// How the model shall pace its work at that effort; empty: as it likes.
std::string_view effort_instruction(std::string_view effort);

}  // namespace zelk::agent

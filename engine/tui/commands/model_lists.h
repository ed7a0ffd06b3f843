#pragma once
#include <cstdint>
#include <span>
#include <string>

#include "engine/providers/provider.h"
#include "engine/tui/menus/list_view.h"

namespace zelk::tui {

// The models to choose from, by their makers, with how much they read and write; those that a plan pays for
// come first, the one that is used now is selected.
ListView model_list(std::span<const providers::ModelInfo> models, std::string_view current,
                    ListView::Words words);

// The efforts of one; "default" leaves it to the model.
ListView effort_list(const providers::ModelInfo& model, const Effort& current);

ListView speed_list(const providers::ModelInfo& model, const ModelChoice& current);

std::string compact_count(uint64_t count);  // "200K", "1.05M"

}  // namespace zelk::tui

#pragma once
#include <cstdint>
#include <span>
#include <string>

#include "engine/providers/provider.h"
#include "engine/tui/menus/list_view.h"

namespace zelk::tui {

// The models to choose from, with how much they read and write; the one that is used now is selected.
ListView model_list(std::span<const providers::ModelInfo> models, std::string_view current,
                    std::string empty_message);

// The efforts of one; "default" leaves it to the model.
ListView effort_list(const providers::ModelInfo& model, const Effort& current);

std::string compact_count(uint64_t count);  // "200K", "1.05M"

}  // namespace zelk::tui

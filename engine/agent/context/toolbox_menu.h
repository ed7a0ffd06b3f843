#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "engine/conversation/turn.h"

namespace zelk::agent {

struct RunningTurn;

// What the model knows of its toolbox. The list stands in the instructions as it was when the conversation
// began, so that the provider's cache of them holds; a note at the conversation's end says what changed.
struct ToldToolbox {
    std::optional<std::string> menu;  // none: it has none yet
    uint64_t in_menu{}, known{};      // hashes of what the menu lists, and of what the model was told last
};

// The list, which this call writes if the conversation has none. Without a toolbox: the skills alone.
std::string toolbox_menu(RunningTurn& turn);
// The note that is due now; empty when the model knows all this.
std::string toolbox_news(RunningTurn& turn);

}  // namespace zelk::agent

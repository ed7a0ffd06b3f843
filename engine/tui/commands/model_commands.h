#pragma once
#include <string_view>
#include <vector>

#include "engine/conversation/choices.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/menus/list_view.h"
#include "engine/tui/menus/slash_palette.h"

namespace zelk::tui {

class AgentTab;
struct Face;

// What model answers the agent that shows, how much it thinks, and how fast.
void run_model(Face& face, std::string_view query);  // "MODEL EFFORT SPEED"; empty: from a list
void use_model(Face& face, AgentId agent, std::string_view query);  // the same, for another one
std::vector<PaletteWord> model_words(Face& face);
void run_effort(Face& face, std::string_view level);
std::vector<PaletteWord> effort_words(Face& face);
void run_fast(Face& face, std::string_view word);
void run_ultrafast(Face& face, std::string_view word);

// The same without a word about it, for who sees it where it was chosen.
void set_model(Face& face, const std::string& model);
void set_effort(Face& face, const Effort& effort);
void set_speed(Face& face, bool ultra, bool on);
ListView list_of_models(const AgentTab& tab);  // that can be chosen

void open_model_menu(Face& face);
void next_effort(Face& face);
void use_preset(Face& face, const ModelChoice& choice);  // of a shortcut

}  // namespace zelk::tui

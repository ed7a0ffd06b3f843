#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "engine/tui/app/features.h"

namespace zelk::tui {

// /sound: "off", "on", "max", or the other one.
void run_sound(Face& face, std::string_view word);
std::string_view sound_level(Face& face);
void set_sound_level(Face& face, std::string_view level, bool told = false);

// Rings when the last turn that ran has ended, and when somebody waits for the person.
std::unique_ptr<Feature> hear_turns(Face& face);

}  // namespace zelk::tui

#pragma once
#include <string_view>

namespace zelk::background {

// Brings what earlier versions wrote about providers and their keys to its present form, silently; once,
// before anything else reads settings.json and keys.json. `last_model` is the model that was chosen last
// ("ID/MODEL").
void repair_providers(std::string_view last_model);

}  // namespace zelk::background

#pragma once
#include <string_view>

#include "base/json/writer.h"

namespace zelk::background {

// What a provider's models can do, where it doesn't say so itself: the members "model_defaults" and, for
// models that differ from those and for the chosen one, "model_metadata" of its connection.
void write_model_abilities(json::Writer& out, std::string_view provider, std::string_view protocol,
                           std::string_view chosen = {});

}  // namespace zelk::background

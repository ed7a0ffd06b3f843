#pragma once
#include <string>

namespace zelk::config {

// The JSON Schema of settings.json, or of a project's .zelk.json, by which editors complete and check them.
std::string settings_schema(bool project);

}  // namespace zelk::config

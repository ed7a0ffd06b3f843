#pragma once
#include <string>
#include <string_view>

#include "engine/config/settings.h"

namespace zelk::config {

// The JSON of a value that someone typed for a dotted key, as in `fast_mode=on`. Shortcuts are not taken.
// RefusedConfigSetting, whose text says how the setting is changed instead, and InvalidConfigValue, whose
// text says what it could be.
Result<std::string> parse_typed_value(std::string_view key, std::string_view text);

// Lays one value over the settings, for a run.
Result<void> apply_setting(std::string_view key, std::string_view json, LoadedSettings& loaded);

}  // namespace zelk::config

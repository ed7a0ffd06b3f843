#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk config`: lists the settings with their places, and changes the user's own.
Result<int> run_config(const Invocation& invocation);

// What `zelk config set KEY VALUE` does, for a command that has a word of its own for it.
Result<int> save_setting(std::string_view command, std::string key, std::string value, bool json);

}  // namespace zelk::cli

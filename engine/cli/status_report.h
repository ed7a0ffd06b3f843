#pragma once
#include "engine/cli/command_table.h"
#include "engine/config/settings.h"

namespace zelk::cli {

// Those of the folder. What of them is ignored stands on standard error.
Result<config::LoadedSettings> load_reported_settings(const std::string& workspace);

// `zelk status` and `zelk permissions`: what a run in this folder would go by, without starting one.
Result<int> run_status(const Invocation& invocation);
Result<int> run_permissions(const Invocation& invocation);

}  // namespace zelk::cli

#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

Result<int> run_models(const Invocation& invocation);    // `zelk models`: what can be chosen
Result<int> run_provider(const Invocation& invocation);  // `zelk provider NAME`: what later sessions use

}  // namespace zelk::cli

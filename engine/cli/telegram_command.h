#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

Result<int> run_telegram(const Invocation& invocation);       // the bot, until it is stopped
Result<int> run_telegram_send(const Invocation& invocation);  // to its owner

}  // namespace zelk::cli

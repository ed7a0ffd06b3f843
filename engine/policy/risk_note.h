#pragma once
#include "base/text/interface_language.h"
#include "engine/policy/command_line.h"

namespace zelk::policy {

// What to think of before saying yes to a command: "risk: command may remove files forcefully; safer: inspect
// targets first", or a built-in tool that does the same. Empty for most, and for what can't be read with
// certainty.
Phrase risk_note(const CommandLine& command);

}  // namespace zelk::policy

#pragma once
#include <string>
#include <string_view>

namespace zelk::policy {

// What to think of before saying yes to a command: " (risk: command may remove files forcefully; safer:
// inspect targets first)", or a built-in tool that does the same. Empty for most, and for what can't be read
// with certainty.
std::string risk_note(std::string_view command);

}  // namespace zelk::policy

#pragma once
#include <string_view>

namespace zelk::conversation {

// Files of a folder that agents follow when they work there.
inline constexpr std::string_view kInstructionFiles[] = {"AGENTS.md", "ZELK.md", "zelk.md"};

}  // namespace zelk::conversation

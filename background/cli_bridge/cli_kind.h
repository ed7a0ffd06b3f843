#pragma once
#include <cstdint>
#include <string_view>

namespace zelk::background {

// Other vendors' agent programs that answer as models.
enum class CliKind : uint8_t { claude_code, antigravity };

struct CliNames {
    std::string_view label, program;
    std::string_view family;  // the provider's id, and the path below which it is served
};
constexpr CliNames kCliNames[] = {{"Claude Code", "claude", "claude-code"},
                                  {"Antigravity", "agy", "antigravity"}};
constexpr const CliNames& names_of(CliKind kind) { return kCliNames[static_cast<int>(kind)]; }

}  // namespace zelk::background

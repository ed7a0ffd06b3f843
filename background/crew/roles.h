#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/text/interface_language.h"

// What a teammate is for. The order is that in which a relay goes from hand to hand.
namespace zelk::background {

enum class RoleKind : uint8_t { scout, maker, critic, tester, writer, keeper };
inline constexpr size_t kRoles = 6;

struct Role {
    RoleKind kind;
    std::string_view word, id;  // "scout", "crew:scout"
    Phrase name, line;          // "Scout", "Finds the code and facts"
    uint32_t accent;
    bool writes;  // may change files
    std::string_view brief;
};
const Role& role_of(RoleKind kind);
std::optional<RoleKind> parse_role_word(std::string_view word);
inline bool checks(RoleKind kind) { return kind == RoleKind::critic || kind == RoleKind::tester; }

// What the role may do with files, for its prompt: with a blank before it, or empty.
std::string_view access_sentence(RoleKind kind);

}  // namespace zelk::background

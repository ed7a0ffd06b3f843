#pragma once
#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/text/interface_language.h"

// How a character looks: a fur, and at most one thing in each of four places. It is kept as one text:
// "fur-mint+medal+shoes+shades", or a role's name ("scout") where that wears the same.
namespace zelk::app {

struct Wearable {
    std::string_view word;
    Phrase label;
};
struct FurColour {
    std::string_view word;
    Phrase label;
    uint32_t colour;  // 0xRRGGBB
};
struct WearingPlace {
    Phrase label;
    std::span<const Wearable> things;
};
std::span<const FurColour> fur_colours();
std::span<const WearingPlace, 4> wearing_places();  // neck, feet, face, head

struct NamedLook {
    std::string_view look;
    Phrase label;
};
std::span<const NamedLook> named_looks();  // the seven roles, then six more
constexpr size_t kRoleLooks = 7;

struct Look {
    std::string_view fur = "fur-ink";
    std::array<std::string_view, 4> worn{};  // by place; empty: nothing
    bool operator==(const Look&) const = default;
};
std::optional<Look> parse_look(std::string_view text);
std::string look_text(const Look& look);
std::string dressed(const Look& look);  // the same, never by a role's name

}  // namespace zelk::app

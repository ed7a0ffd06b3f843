#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace zelk {

// Whether a candidate of a menu or picker fits what was typed so far, and how well.

struct MatchField {
    std::string_view text;
    bool contains_only = false;  // a description: it may hold what was typed, but isn't a name
};

enum class MatchTier : uint8_t {
    initials,   // "fb" for "foo-bar"
    words,      // each word in some field, whatever stands between its letters: "foobar" for "foo-bar"
    substring,  // from here on all that was typed, in one field
    prefix,
    exact
};

struct FuzzyMatch {
    size_t field{};  // that decided it
    MatchTier tier{};

    // The better match has the higher rank, for up to eight fields.
    int rank() const { return static_cast<int>(tier) * 8 + 7 - static_cast<int>(field); }
    bool operator==(const FuzzyMatch&) const = default;
};

// The fields come in the order of their weight: a name, other names, a description.
std::optional<FuzzyMatch> fuzzy_match(std::string_view query, std::span<const MatchField> fields);

}  // namespace zelk

#pragma once
#include <span>
#include <string_view>

#include "base/text/interface_language.h"

// The small settings of the window: what each is when nobody has chosen, and how people are told of it.
namespace zelk::background {

// A row for the settings' pages and their search, and for every reader, who asks by the key alone.
struct Preference {
    std::string_view key, otherwise;  // JSON: when not set, or of another kind; empty: none
    std::string_view page;            // of the settings, by its word; empty: on none
    Phrase label, about;
    enum class Counts { at_once, next_task, next_start } counts{};
};
std::span<const Preference> preferences();
const Preference* preference(std::string_view key);

}  // namespace zelk::background

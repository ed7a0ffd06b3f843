#pragma once
#include <string>
#include <string_view>

// What is asked for before, or without, the whole of the settings. What can't be read counts as not set.
namespace zelk::config {

// Whether the user switched mods on. Settled at the first call.
bool mods_enabled();
constexpr std::string_view kModsAreOff = "Mods are off. Turn on experimental.mods in settings to use them.";

// The user's `language`, as it is written; empty when there is none.
std::string saved_language();

}  // namespace zelk::config

#pragma once
#include <string>
#include <string_view>

// What people read where installed mods, or the model providers that they bring, can't be used.
namespace zelk::extensions {

constexpr size_t kMostMods = 32;

std::string mods_folder_notice(std::string_view reason);
std::string too_many_mods_notice();
std::string mod_providers_notice(std::string_view mod, std::string_view reason);
std::string mod_provider_notice(std::string_view mod, std::string_view provider, std::string_view reason);

}  // namespace zelk::extensions

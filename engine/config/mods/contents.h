#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/files/folder.h"

namespace zelk::config::mods {

// What a mod brings besides what its mod.json declares.
struct Contents {
    template <typename Item>
    struct Named {
        std::vector<Item> listed;  // sorted
        size_t more{};             // beyond the 256 that are listed
    };
    struct Profile {
        std::string name;
        bool sets_permission_mode{};  // in vain
        auto operator<=>(const Profile&) const = default;
    };
    Named<std::string> skills, themes;
    Named<Profile> profiles;
};
Contents scan_contents(const Folder& mod);

inline constexpr std::string_view kSkills = "skills", kProfiles = "agents", kThemes = "themes";

// Each may have the name of a file in a mod or in the user's own folders.
bool is_profile_name(std::string_view name);  // a to z, digits, "-" and "_"
bool is_theme_name(std::string_view name);

}  // namespace zelk::config::mods

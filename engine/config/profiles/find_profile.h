#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/config/mods/installed.h"
#include "engine/config/profiles/profile.h"

namespace zelk::config {

// Where an agent's profile may come from. The person's own win over the mods', those over the project's.
struct ProfilePlaces {
    std::string home;  // the folder with the person's own; empty: none
    std::shared_ptr<const mods::ModSet> mods;
    std::string workspace;  // theirs lie in .zelk/agents

    static ProfilePlaces of(const std::string& workspace);
};

// "main" is always the built-in one. InvalidProfile, with a sentence for people: the name, the file, two mods
// that have it, or the names that there are.
Result<AgentProfile> find_profile(const ProfilePlaces& places, const std::string& name);

// All that can be chosen, by name; what can't be read isn't among them. The built-in "main" and "agent" are.
struct ProfileList {
    std::vector<AgentProfile> profiles;
    bool limited{};  // a folder holds too many to look at
};
ProfileList list_profiles(const ProfilePlaces& places);

}  // namespace zelk::config

#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"

// The skills that a person keeps in the state folder, for agents everywhere.
namespace zelk::app {

struct OwnSkill {
    std::string name, description;
    std::string folder;  // its path; may be a link to where the skill really is
};
std::vector<OwnSkill> own_skills();  // by name

// The errors' texts are sentences for people.
Result<void> add_own_skill(const std::string& folder, const Cancel& cancel);  // a copy of it
Result<void> move_to_trash(const std::string& path);
std::string make_skill_folder();  // the one that they lie in

}  // namespace zelk::app

#pragma once
#include <string>
#include <string_view>

#include "engine/extensions/skills/skill.h"

namespace zelk::extensions {

// A skill as somebody names it: by its name, its location, or both. As a location its folder's path does,
// too.
struct SkillName {
    std::string name, location;
};
struct FoundSkill {
    const Skill* skill{};  // null: none, or it isn't clear which
    enum class Trouble { none, not_found, ambiguous, other_name } trouble{};
};
FoundSkill find_skill(const Skills& skills, const SkillName& wanted);

// What a model is told when there is trouble, in at most `most` bytes where it can be that short.
std::string words_for_trouble(const Skills& skills, const SkillName& wanted, FoundSkill::Trouble trouble,
                              uint64_t most);

}  // namespace zelk::extensions

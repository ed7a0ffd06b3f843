#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/extensions/skills/skill_load.h"

namespace zelk::extensions {

// Whether a prompt may ask for a skill, whatever skills there are.
bool may_call_skills(std::string_view prompt);

// The skills that a prompt asks for by name: "/deploy to staging", "please use the deploy skill", "after that
// $deploy". Where several have the name only that is there, else the location, too.
std::vector<SkillName> called_skills(const Skills& skills, std::string_view prompt);

// Those skills as a model reads them with the prompt, and what the person should know.
struct CalledSkills {
    std::string text;     // empty: none was asked for
    std::string summary;  // "2 requested skills loaded", with a line for each
    std::string details;  // why some weren't
    std::vector<std::string> notices;
    bool failed{};  // of some
};
inline constexpr std::string_view kCalledSkillsOpening = "Explicitly invoked skill content for this query:\n";
// `chosen`: locations of those that were picked from a list. SkillContextTooLarge and the errors of
// load_skill.
Result<CalledSkills> load_called_skills(const Skills& skills, const std::vector<std::string>& chosen,
                                        std::string_view prompt, const SkillReach& reach,
                                        const config::ContextLimits& limits, const Cancel& cancel);

}  // namespace zelk::extensions

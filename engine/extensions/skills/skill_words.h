#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "engine/extensions/skills/skill.h"

namespace zelk::extensions {

// What a person is told of skills that can't be read, and what helps; empty without any.
std::string words_for_problems(const std::vector<SkillProblem>& problems);
// The same for a model: a line that says how complete its list of skills is.
std::string tag_for_problems(const std::vector<SkillProblem>& problems);
void trace_problems(const std::vector<SkillProblem>& problems);

// Where a skill comes from, in a list: "zelk · Global", or the name of its mod.
std::string_view shown_source(const Skill& skill);

// As much of an escaped text as there is room for: no entity is cut in two.
std::string_view escaped_prefix(std::string_view escaped, size_t bytes);

}  // namespace zelk::extensions

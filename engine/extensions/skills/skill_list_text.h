#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/extensions/skills/skill.h"

namespace zelk::extensions {

// A folder's skills as a model reads them that can't look into a toolbox.
struct SkillListText {
    std::string text;                        // empty where there are none, or not even one fits
    size_t clipped{};                        // descriptions, by the limit for each
    size_t shortened{};                      // others, to fit the whole
    std::vector<std::string_view> left_out;  // names, of the skills that it was made from
};
struct SkillListLimits {
    uint64_t all{};
    bool in_characters{};                   // else in bytes
    std::optional<uint64_t> description{};  // in bytes; none: as much as says what it is for
};
SkillListText skill_list_text(const Skills& skills, std::string_view workspace,
                              const SkillListLimits& limits);

}  // namespace zelk::extensions

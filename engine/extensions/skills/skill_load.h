#pragma once
#include <optional>
#include <string>

#include "base/sync/cancel.h"
#include "engine/config/context_limits.h"
#include "engine/extensions/skills/skill_lookup.h"

namespace zelk::extensions {

struct SkillToLoad {
    SkillName skill;
    std::string resource;            // one of its files; empty: its instructions
    std::optional<uint64_t> offset;  // a piece from there on; none: all of it or nothing
};
struct LoadedSkill {
    std::string text;               // for the model: the skill, or why it isn't there
    std::string notice;             // for the person, where something was cut or left out
    bool failed{};                  // the text isn't the skill's
    FoundSkill::Trouble trouble{};  // why there was nothing to load
};
struct SkillLimits {
    config::ContextLimits context;
    uint64_t output = UINT64_MAX;  // of the whole text
};
// Reads a skill anew: what the catalogue knows of it may be old. Cancelled, FileNotFound, IsDir, SymLinkLoop,
// InvalidSkillResourcePath, InvalidSkillResource, BinarySkillResource, SkillResourceChanged and what else the
// system says.
Result<LoadedSkill> load_skill(const Skills& skills, const SkillToLoad& wanted, const SkillReach& reach,
                               const SkillLimits& limits, const Cancel& cancel);

}  // namespace zelk::extensions

#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/files/folder.h"
#include "engine/extensions/skills/skill.h"

namespace zelk::extensions {

inline constexpr std::string_view kSkillFile = "SKILL.md";

// A skill's folder, or that of a root, wherever its path leads within the reach: links elsewhere are
// PathOutsideReadAuthority. Without a reach the path may hold no link at all.
Result<Folder> open_skill_folder(const std::string& path, const std::string& reach, const SkillReach& more);

// Its SKILL.md, with the same rules for a link there. Nothing: it has none. SkillFileRefused: one that can't
// be used.
Result<std::optional<Fd>> open_skill_file(const Folder& skill, const std::string& reach,
                                          const SkillReach& more);

}  // namespace zelk::extensions

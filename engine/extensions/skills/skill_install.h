#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/config/service.h"

namespace zelk::extensions {

// Whether a command line is that of the tool which others install skills with: "npx skills add owner/name".
bool is_skills_add_line(std::string_view line);

struct SkillToInstall {
    // A folder, a git address, "owner/name", "owner/name@skill", a link into the catalogue, or such a line.
    std::string source;
    std::optional<std::string> skill{};  // the one of several there
    std::string folder{};                // that relative paths are taken from
    bool spares_installed = false;       // else a skill of the same name is replaced
};
// The names of what was installed; none: nothing there fits. There is the old one or the new one at every
// moment, whoever else installs and whatever ends this process. SkillExists: all of them were spared; its
// text is the name where it was one. InvalidSkillInstallSource, ConflictingSkillInstallFilter,
// SkillInstallFailed (with git's words), InvalidSkillName, SkillInstallLockBusy, InvalidSkillsDirectory,
// Cancelled and what the disk says.
Result<std::vector<std::string>> install_skills(const std::string& root, const SkillToInstall& wanted,
                                                const Cancel& cancel,
                                                std::string_view repositories = config::kSkillRepositories);

// A new skill to be written, as a file with a beginning: its path. InvalidSkillName, SkillExists.
Result<std::string> create_skill(const std::string& root, const std::string& name);
Result<void> remove_skill(const std::string& folder);

}  // namespace zelk::extensions

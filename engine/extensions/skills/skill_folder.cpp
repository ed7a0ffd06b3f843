/*
 * Opens a skill's folder and its SKILL.md so that a link is followed only by resolving it first,
 * asking SkillReach about the real path, and then opening that real path without links. An empty
 * reach turns this off, and links are then refused.
 */
#include "engine/extensions/skills/skill_folder.h"

#include <fcntl.h>

#include "base/files/path.h"
#include "base/files/resolve_path.h"

namespace zelk::extensions {

Result<Folder> open_skill_folder(const std::string& path, const std::string& reach, const SkillReach& more) {
    if (reach.empty()) return Folder::open_without_links(path);
    const std::string real = TRY(real_path(path));
    if (!more.allows(reach, real)) return fail("PathOutsideReadAuthority");
    return Folder::open_without_links(real);  // whatever has become a link since then
}

Result<std::optional<Fd>> open_skill_file(const Folder& skill, const std::string& reach,
                                          const SkillReach& more) {
    auto opened = skill.file(kSkillFile, O_RDONLY);
    if (opened) return std::move(*opened);
    if (opened.error() == "FileNotFound") return std::nullopt;
    // Only a link is worth a second try, and only with a reach. Whatever goes wrong in that try,
    // PathOutsideReadAuthority included, reaches the caller as SkillFileRefused.
    if (opened.error() != "SymLinkLoop" || reach.empty()) return fail("SkillFileRefused");
    auto linked = [&]() -> Result<Fd> {
        const std::string folder = TRY(skill.path());
        const std::string real = TRY(real_path(join_path(folder, kSkillFile)));
        if (!more.allows(reach, real)) return fail("PathOutsideReadAuthority");
        const Folder parent = TRY(Folder::open_without_links(parent_path(real)));
        return parent.file(file_name(real), O_RDONLY);
    }();
    if (!linked) return fail("SkillFileRefused");
    return std::move(*linked);
}

}  // namespace zelk::extensions

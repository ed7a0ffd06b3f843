/*
 * Lists, adds and discards the skills that a person keeps as folders, each with a SKILL.md, under
 * one root. The listing reads the folders afresh on each call and takes names and descriptions
 * from the headers. Adding goes through the engine's installer after checks that give clearer
 * errors. Discarding renames the folder into "trash" in the state folder, so nothing is deleted
 * here.
 */
#include "app/config/own_skills.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>

#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/file_kind.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/sync/deadline.h"
#include "base/text/interface_language.h"
#include "engine/extensions/skills/skill.h"
#include "engine/extensions/skills/skill_header.h"
#include "engine/extensions/skills/skill_install.h"

namespace zelk::app {
namespace {

constexpr std::string_view kSkillFile = "SKILL.md", kCarried = ".zelk-bundled";

}  // namespace

std::vector<OwnSkill> own_skills() {
    std::vector<OwnSkill> skills;
    const std::string root = extensions::own_skill_folder();
    auto folder = Folder::open(root);
    auto names = folder ? folder->names() : fail("NoFolder");
    if (!names) return skills;
    for (const std::string& name : *names) {
        const std::string path = join_path(root, name), file = join_path(path, kSkillFile);
        // Skipped are hidden names, folders without a SKILL.md, and those with the marker file,
        // which are not the person's own.
        if (name.starts_with('.') || !is_file(file) || is_there(join_path(path, kCarried))) continue;
        // O_NONBLOCK keeps the open from hanging if the path has become a pipe since is_file
        // looked at it.
        const Fd opened(::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
        struct stat status{};
        auto text = opened && ::fstat(opened.get(), &status) == 0
                        ? extensions::read_header_text(opened.get(), static_cast<uint64_t>(status.st_size))
                        : Result<std::string>(fail("Unreadable"));
        // A skill whose header can't be read is still listed, under its folder's name and without
        // a description, so that it can be seen and removed.
        auto header = extensions::read_skill_header(text.value_or(""), name);
        OwnSkill skill{.name = name, .description = {}, .folder = path};
        if (header) skill.name = header->name, skill.description = header->description;
        skills.push_back(std::move(skill));
    }
    std::ranges::sort(skills, {}, &OwnSkill::name);
    return skills;
}

Result<void> add_own_skill(const std::string& folder, const Cancel& cancel) {
    // Links are resolved first, so the name comes from the real folder: a link "a" to "/x/b" is
    // checked as "b".
    auto source = real_path(folder);
    if (!source || !is_file(join_path(*source, kSkillFile)))
        return fail("NoSkill", "That folder has no SKILL.md"_t);
    const std::string root = make_skill_folder(), name(file_name(*source));
    if (is_there(join_path(root, name)))
        return fail("SkillExists", translate("A skill named {name} is already installed", {{"name", name}}));
    // The installer's own sentence is passed on where it has one; otherwise one is made from the
    // error's name.
    auto installed = extensions::install_skills(root, {.source = *source}, cancel);
    if (!installed)
        return fail(installed.error().name,
                    installed.error().text.empty()
                        ? "The skill could not be added: " + error_notice(installed.error().name)
                        : installed.error().text);
    // The installer can succeed and yet install nothing, which would otherwise look like a skill
    // added.
    if (installed->empty()) return fail("NoSkill", "The SKILL.md of that folder can't be read"_t);
    return {};
}

Result<void> move_to_trash(const std::string& path) {
    auto state = open_state_folder(StateUse::write);
    auto trash = state ? state->folder("trash", Folder::Mode::any, true)
                       : Result<Folder>(std::unexpected(state.error()));
    auto from = Folder::open(std::string(parent_path(path)));
    const std::string name(file_name(path));
    // The time in the new name keeps two discarded things of one name apart: "notes" becomes
    // "notes." and the clock's number. If both folders fail to open, the trash's error is the one
    // reported.
    auto moved = !trash  ? Result<void>(std::unexpected(trash.error()))
                 : !from ? Result<void>(std::unexpected(from.error()))
                         : from->rename(name, *trash, name + "." + std::to_string(wall_ms()));
    if (moved) return {};
    return fail(moved.error().name, "It could not be moved: " + error_notice(moved.error().name));
}

std::string make_skill_folder() {
    std::string root = extensions::own_skill_folder();
    (void)Folder::open(root, Folder::Mode::any, true);
    return root;
}

}  // namespace zelk::app

#include <fmt/format.h>

#include <algorithm>

#include "base/error_words.h"
#include "base/files/home.h"
#include "engine/cli/doctor/findings.h"
#include "engine/extensions/skills/skill_scan.h"
#include "engine/tui/render/theme.h"

namespace zelk::cli {
namespace {

using extensions::SkillProblem;

struct Words {
    std::string_view what, fix;
};
Words words_for(const SkillProblem& problem) {
    if (problem.whole_root)
        return {"could not be read, so some skills may be missing", "fix access to that folder"};
    switch (problem.kind) {
        case SkillProblem::Kind::invalid_metadata:
            return {"was skipped: its SKILL.md frontmatter is invalid",
                    "use one safe name and a short description in its frontmatter"};
        case SkillProblem::Kind::linked_candidate_unavailable:
            return {"was skipped: its link does not lead to a readable folder", "repair or remove the link"};
        case SkillProblem::Kind::oversized:
            return {"was skipped: its frontmatter is too large", "shorten its name and description"};
        case SkillProblem::Kind::unreadable: break;
    }
    return {"was skipped: SKILL.md cannot be read", "fix the file type or permissions of SKILL.md"};
}

// A mod's files lie in a folder whose name nobody knows: mods/.store/NAME-0123456789abcdef.
std::string label_of(const SkillProblem& problem) {
    constexpr std::string_view kStore = "/.store/";
    constexpr size_t kVersion = 17;
    const size_t at =
        problem.source == extensions::SkillSource::mod ? problem.path.find(kStore) : std::string::npos;
    if (at == std::string::npos) return problem.path;
    std::string_view entry = std::string_view(problem.path).substr(at + kStore.size());
    entry = entry.substr(0, entry.find('/'));
    if (entry.size() <= kVersion || entry[entry.size() - kVersion] != '-') return problem.path;
    return fmt::format("mod {}: {}", entry.substr(0, entry.size() - kVersion), problem.path);
}

}  // namespace

void check_skills(const DoctorRun& run, DoctorFindings& findings) {
    const extensions::SkillReach reach(run.settings_or_default().skill_symlink_authorities);
    const auto skills = extensions::SkillScan(run.workspace).look(reach, run.cancel);
    if (!skills)
        return findings.warn("skills",
                             "the skill folders were not read: " + error_reason(skills.error().name),
                             "run zelk doctor skills again");
    for (const SkillProblem& problem : skills->problems) {
        const Words words = words_for(problem);
        findings.warn("skills", fmt::format("{} {}", label_of(problem), words.what), std::string(words.fix));
    }
    if (skills->problems.empty()) findings.ok("skills", "every skill file loads");
}

void check_themes(const DoctorRun& run, DoctorFindings& findings) {
    if (state_folder().empty())
        return findings.warn("themes", "not checked: HOME is not set to an absolute path",
                             "set HOME, then run zelk doctor themes again");
    // Files with colours are not read yet.
    const auto folder = Folder::open(state_path("themes"));
    const auto files = folder ? folder->names() : std::unexpected(folder.error());
    const auto unread =
        files ? std::ranges::count_if(*files, [](const std::string& name) { return name.ends_with(".json"); })
              : 0;
    if (unread)
        findings.warn("themes",
                      fmt::format("{} theme file(s) in {}/themes are not used: this zelk has only its "
                                  "built-in themes",
                                  unread, state_folder_label()),
                      "choose one that /theme lists");
    const std::string& theme = run.settings_or_default().theme;
    const bool known = theme.empty() || theme == "off" || theme == "dark" || theme == "light" ||
                       theme == "auto" ||
                       std::ranges::any_of(tui::built_in_theme_names(),
                                           [&](const tui::ThemeName& one) { return one.name == theme; });
    if (known && !unread) findings.ok("themes", "every theme file loads");
    if (known) return;
    findings.warn("themes", fmt::format("zelk has no theme named {}, so it uses its own colors", theme),
                  "choose one that /theme lists");
}

}  // namespace zelk::cli

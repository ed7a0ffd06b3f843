/*
 * Runs the doctor's checks of skills and of themes, turning what other code found on disk into
 * lines for the user. Each check adds one warning per problem, with a remedy beside it, and adds
 * an ok line only if it had nothing to warn about. If the scan of the skills fails or there is no
 * state folder, the check warns once and returns early, so no ok line can follow. Both write to
 * the findings list they are given, which may already hold entries.
 */
#include <fmt/format.h>

#include <algorithm>

#include "base/error_words.h"
#include "base/files/home.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "engine/cli/doctor/findings.h"
#include "engine/config/themes/find_theme.h"
#include "engine/extensions/skills/skill_scan.h"

namespace zelk::cli {
namespace {

using extensions::SkillProblem;

// Both views point at string literals in words_for, so a Words can be returned and kept freely.
// Text built at run time would dangle here.
struct Words {
    std::string_view what, fix;
};
Words words_for(const SkillProblem& problem) {
    // This comes before the switch because it concerns a whole folder of skills; the kind is not
    // looked at then.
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
        // Leaves the switch for the return below, which also answers for a kind that has no case.
        case SkillProblem::Kind::unreadable: break;
    }
    return {"was skipped: SKILL.md cannot be read", "fix the file type or permissions of SKILL.md"};
}

// A mod's files lie in a folder whose name nobody knows: mods/.store/NAME-0123456789abcdef.
std::string label_of(const SkillProblem& problem) {
    constexpr std::string_view kStore = "/.store/";
    // The dash and the 16 characters after it.
    constexpr size_t kVersion = 17;
    const size_t at =
        problem.source == extensions::SkillSource::mod ? problem.path.find(kStore) : std::string::npos;
    if (at == std::string::npos) return problem.path;
    std::string_view entry = std::string_view(problem.path).substr(at + kStore.size());
    // Without a further slash, find gives npos and the whole rest is kept.
    entry = entry.substr(0, entry.find('/'));
    // The size test keeps the subtraction from wrapping and makes sure that a name is left. Only
    // the place of the dash is checked, not the characters after it. For "lint-0123456789abcdef"
    // the size is 21, the dash is at 21 - 17 = 4, and the label begins with "mod lint: ".
    if (entry.size() <= kVersion || entry[entry.size() - kVersion] != '-') return problem.path;
    return fmt::format("mod {}: {}", entry.substr(0, entry.size() - kVersion), problem.path);
}

}  // namespace

void check_skills(const DoctorRun& run, DoctorFindings& findings) {
    const extensions::SkillReach reach(run.settings_or_default().skill_symlink_authorities);
    const auto skills = extensions::SkillScan(run.workspace).look(reach, run.cancel);
    // A failed scan has no list of problems to walk, so it ends the check with this one warning.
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
    using Kind = config::themes::Problem::Kind;
    // The list may hold findings from before this call, so its growth is what counts: with 4
    // entries here and 4 at the end, the ok line is added; with 5 it is not.
    const size_t before = findings.all.size();
    const config::themes::Catalogue catalogue = config::themes::list_themes();
    for (const auto& clash : catalogue.clashes)
        findings.warn("themes",
                      fmt::format("theme '{}' is defined by multiple mods ({}), so neither loads", clash.name,
                                  join(clash.mods, ", ")),
                      fmt::format("disable or remove one of those mods, or place the theme in {}/themes",
                                  state_folder_label()));
    for (const config::themes::Listed& theme : catalogue.themes) {
        // A theme that two mods define was already reported by the loop over clashes, and would
        // otherwise be warned about twice.
        if (theme.problem && theme.problem->kind != Kind::in_two_mods)
            findings.warn(
                "themes", config::themes::problem_text(*theme.problem) + ", so /theme can't use it",
                fmt::format("zelk theme check {} says where; fix the file, or remove it", theme.name));
        // Only for themes that come from a file, since the warning names a path in the state
        // folder.
        if (!theme.problem && theme.ignored && theme.origin == config::themes::Listed::Origin::file)
            findings.warn("themes",
                          fmt::format("{}/themes/{}.json has {} zelk ignores", state_folder_label(),
                                      theme.name, counted(theme.ignored, "key")),
                          fmt::format("zelk theme check {} names them", theme.name));
    }
    const std::string& chosen = run.settings_or_default().theme;
    // An empty choice and a reserved word are not names of themes to look up, so they can't be
    // missing.
    if (!chosen.empty() && config::themes::reserved_word(chosen).empty())
        if (const auto theme = config::themes::find_theme(chosen, false);
            theme.outcome == config::themes::NamedTheme::Outcome::missing)
            findings.warn("themes",
                          fmt::format("zelk has no theme named {}, so it uses its own colors", chosen),
                          "choose one that /theme lists");
    if (findings.all.size() == before) findings.ok("themes", "every theme file loads");
}

}  // namespace zelk::cli

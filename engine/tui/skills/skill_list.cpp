/*
 * Makes the rows for the skills of one catalog snapshot, used by the /skills menu and by the one
 * that opens at a $. The items hold the location as their value, by which both find the skill
 * again, since names can repeat.
 */
#include "engine/tui/skills/skill_list.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/home.h"
#include "base/text/display.h"
#include "engine/extensions/skills/skill_words.h"

namespace zelk::tui {

ListView skill_list(const extensions::Skills& skills) {
    constexpr int kWidest = 100;
    std::vector<const extensions::Skill*> all;
    for (const extensions::Skill& skill : skills.all) all.push_back(&skill);
    // Stable, so skills of one source keep the catalog's order.
    std::ranges::stable_sort(all, {}, [](const auto* skill) { return words_of(skill->source).order; });
    std::vector<ListView::Item> items;
    items.reserve(all.size());
    // The cell gets the description on one line, at most kWidest wide, while the details keep all
    // of it.
    for (const extensions::Skill* skill : all)
        items.push_back(
            {.name = printable(skill->name),
             .cells = {{.text = one_line(skill->description, kWidest)},
                       {.text = printable(shown_source(*skill)), .whole = true}},
             .value = skill->location,
             .details = {skill->description,
                         fmt::format("{} {}", words_of(skill->source).label, skill->label), skill->folder},
             .group = std::string(words_of(skill->source).group)});
    return {std::move(items),
            {.none = "no skills. add one to " + std::string(state_folder_label()) + "/skills.",
             .not_found = "no matching skills.",
             .groups = {"zelk", "Workspace", "Claude", "Codex", "Agents", "OpenCode", "Claw"}},
            {.best_first = true}};
}

}  // namespace zelk::tui

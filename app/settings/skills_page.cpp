/*
 * Draws the settings page for skills and handles adding, removing and listing them. The page draws
 * only from the list kept in the window's SkillsMemory, so drawing doesn't read the skills again.
 * Adding goes from the button to the folder dialog, then to a background run, and comes back to
 * the window with a result. Adding and removing both end by showing the outcome, reading the list
 * again and asking for a new drawing.
 */
#include "app/config/letters.h"
#include "app/config/own_skills.h"
#include "app/settings/blocks.h"
#include "app/settings/outcome.h"
#include "app/settings/pages.h"
#include "app/window/main_window.h"
#include "base/process/opener.h"
#include "base/text/interface_language.h"
#include "ui/application.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr size_t kMostCharacters = 110;

struct SkillsMemory {
    std::vector<OwnSkill> skills;  // as last read
    ui::Task adding;
};

// The cut is noticed by comparing sizes: 110 characters come back whole, while 111 become the
// first 110 and an ellipsis.
std::string short_text(const std::string& text) {
    const std::string_view first = first_characters(text, kMostCharacters);
    return first.size() == text.size() ? text : std::string(first) + "…";
}

// The folder is captured by value because the work outlives this call. The list is read again
// after a failure too, so the page shows what is really there.
void add_skill(MainWindow& window, Cx& cx, const std::string& folder) {
    window.memory.of<SkillsMemory>().adding =
        cx.run([folder](const Cancel& stop) { return add_own_skill(folder, stop); },
               [](MainWindow& in, Cx& now, Result<void> done) {
                   show_outcome(in, done, "Skill added");
                   read_skills(in);
                   now.notify();
               });
}

// The answer arrives later, so the dialog holds a weak handle and not the window itself. An empty
// answer changes nothing, and only the first folder is used.
void ask_for_skill(MainWindow&, Cx& cx) {
    ui::Application::current().ask_for_files(
        {.kind = ui::FileQuestion::open_folder,
         .title = translate("Add skill"),
         .button = translate("Add skill")},
        [self = cx.weak()](std::vector<std::string> chosen) {
            if (chosen.empty()) return;
            self.update([&](MainWindow& window, Cx& now) { add_skill(window, now, chosen[0]); });
        });
}

// The index only keeps the button ids apart. The click holds a copy of the folder, so it still
// means this skill after the list was read again and the indexes moved.
Element skill_row(Cx& cx, const OwnSkill& skill, size_t i) {
    const Theme& theme = cx.theme();
    return settings_row(skill.name, short_text(skill.description),
                        ui::icon_button("rm-skill-" + std::to_string(i), "trash", 15, theme)
                            .tooltip(translate("Move to the trash"))
                            .on_click(cx.listen([folder = skill.folder](MainWindow& in, Cx& now) {
                                show_outcome(in, move_to_trash(folder), "Skill moved to ~/.zelk/trash");
                                read_skills(in);
                                now.notify();
                            })),
                        theme);
}

}  // namespace

// Call this whenever the skills on disk may have changed, as skills_page shows the last list read.
void read_skills(MainWindow& window) { window.memory.of<SkillsMemory>().skills = own_skills(); }

Element skills_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const std::vector<OwnSkill>& skills = window.memory.of<SkillsMemory>().skills;
    std::vector<Element> rows;
    for (size_t i = 0; i < skills.size(); ++i) rows.push_back(skill_row(cx, skills[i], i));
    if (rows.empty()) rows.push_back(settings_hint(translate("No skills installed yet"), theme));
    return ui::column()
        .child(settings_header("Skills", "Instructions the agent loads when a task needs them.", theme))
        .child(settings_section("Installed", std::move(rows), theme))
        .child(ui::row()
                   .gap(8)
                   .child(ui::text_button("add-skill", translate("Add skill folder"), false, theme)
                              .on_click(cx.listen(ask_for_skill)))
                   .child(ui::text_button("open-skills", translate("Open skills folder"), false, theme)
                              .on_click([](ui::PointerEvent&) { open_with_system(make_skill_folder()); })));
}

}  // namespace zelk::app

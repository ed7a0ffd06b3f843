/*
 * Shows the user's skills and lets them be added from a folder, installed from a git source,
 * written from a catalogue item or moved to the trash. Each of these ends in read_skills, which
 * replaces the list that skills_page draws and has_skill searches. Adding a folder and importing
 * run as tasks and report back to the window; the other changes are made at once. An import starts
 * only while busy in ExtensionsMemory, which the server rows read too, is empty.
 */
#include <fmt/format.h>

#include <algorithm>

#include "app/config/own_skills.h"
#include "app/extensions/extensions.h"
#include "app/extensions/market_view.h"
#include "app/parts/blocks.h"
#include "app/parts/main_window.h"
#include "app/parts/outcome.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/process/opener.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "engine/extensions/skills/skill_install.h"
#include "ui/application.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr size_t kMostCharacters = 110;

struct SkillsMemory {
    std::vector<OwnSkill> skills;  // as last read
    // Belongs to add_skill: a newly chosen folder replaces the task held here. The import detaches
    // its task instead.
    ui::Task adding;
};

std::string short_text(const std::string& text) {
    // Counts characters, so none is cut in half. As this is the start of the same text, equal
    // sizes mean that nothing was left out: 110 characters stay whole, while of 111 the last gives
    // way to the ellipsis.
    const std::string_view first = first_characters(text, kMostCharacters);
    return first.size() == text.size() ? text : std::string(first) + "…";
}

// The folder is copied into the task, which goes on after this call. The list is read again even
// after a failure, so it shows what is really there.
void add_skill(MainWindow& window, Cx& cx, const std::string& folder) {
    window.memory.of<SkillsMemory>().adding =
        cx.run([folder](const Cancel& stop) { return add_own_skill(folder, stop); },
               [](MainWindow& in, Cx& now, Result<void> done) {
                   show_outcome(in, done, "Skill added"_t);
                   read_skills(in);
                   now.notify();
               });
}

// The answer may come after the window has closed, so it goes through a weak handle. Choosing
// nothing changes nothing, and only the first folder chosen is used.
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

// What to say where nothing was installed, or what went wrong.
Result<std::string> import_skills(const std::string& source, const Cancel& stop) {
    if (lower_letters(source).starts_with("http://"))
        return fail("InvalidSkillInstallSource", "Use an https or git address"_t);
    extensions::SkillToInstall wanted{.source = source};
    wanted.spares_installed = true;
    auto names = extensions::install_skills(make_skill_folder(), wanted, stop);
    // The text of this error is no sentence but a skill's name, or empty where the whole
    // repository is installed already. It has to be handled before the general case, which would
    // show the bare name as the message.
    if (!names && names.error() == "SkillExists")
        return fail("SkillExists", names.error().text.empty()
                                       ? translate("All skills in that repository are already installed")
                                       : translate("A skill named {name} is already installed",
                                                   {{"name", names.error().text}}));
    // An error that brings its own text is passed on as it is; one without gets a sentence chosen
    // by its name.
    if (!names)
        return !names.error().text.empty() ? std::unexpected(names.error())
               : names.error() == "InvalidSkillInstallSource"
                   ? fail(names.error().name, "Use an https or git address"_t)
                   : fail(names.error().name, "Could not download the skill"_t);
    // Success without names means there was nothing to install. As an error it keeps the page from
    // reporting an added skill with an empty name.
    if (names->empty()) return fail("NoSkill", "That repository has no SKILL.md"_t);
    return join(*names, ", ");
}

void install_written_skill(MainWindow& window, Cx& cx) {
    // Trimming makes a field of blanks empty, and install_skill ignores an empty source.
    install_skill(window, cx,
                  std::string(trim_white_space(window.memory.of<ExtensionsMemory>().skill_source->text())));
}

Element skill_row(Cx& cx, const OwnSkill& skill, size_t i) {
    const Theme& theme = cx.theme();
    Element actions = ui::row().rigid().gap(2).align(ui::Align::center);
    // Both handlers keep copies of their paths, because read_skills may replace the list that
    // holds this skill before a click comes.
    actions.add(text_action("sk-open/" + std::to_string(i), translate("Open"), theme)
                    .on_click([path = join_path(skill.folder, "SKILL.md")](ui::PointerEvent&) {
                        open_with_system(path);
                    }));
    actions.add(ui::icon_button("rm-skill-" + std::to_string(i), "trash", 15, theme)
                    .tooltip(translate("Move to the trash"))
                    .once()
                    .on_click(cx.listen([folder = skill.folder](MainWindow& in, Cx& now) {
                        // The move is done before the list is read again, so the row of a moved
                        // skill goes away, and that of one that couldn't be moved stays.
                        show_outcome(in, move_to_trash(folder), "Skill moved to ~/.zelk/trash"_t);
                        read_skills(in);
                        now.notify();
                    })));
    return settings_row(skill.name, short_text(skill.description), std::move(actions), theme);
}

}  // namespace

// A skill answers to its own name and to that of its folder: one called "Notes" in "my-notes" is
// found by either. Letter case counts. The search is in the list last read, not on the disk, so it
// is as fresh as the last read_skills.
bool has_skill(const MainWindow& window, std::string_view name) {
    return std::ranges::any_of(window.memory.of<SkillsMemory>().skills, [&](const OwnSkill& skill) {
        return skill.name == name || file_name(skill.folder) == name;
    });
}

void install_skill(MainWindow& window, Cx& cx, const std::string& source) {
    // Serves as a lock: it is set before the work starts and cleared when it ends, after a failure
    // too, or no further import could begin. The text put in it is also what makes the page's
    // button say "Importing".
    auto& busy = window.memory.of<ExtensionsMemory>().busy;
    if (!busy.empty() || source.empty()) return;
    busy = "import-skill";
    clear_outcome(window);
    cx.run([source](const Cancel& stop) { return import_skills(source, stop); },
           [source](MainWindow& in, Cx& now, const Result<std::string>& names) {
               in.memory.of<ExtensionsMemory>().busy.clear();
               // The fields are emptied only after a success, so that a source that failed can be
               // corrected and tried again.
               if (names) {
                   in.memory.of<ExtensionsMemory>().skill_source.cell().value.clear();
                   const auto& quick = in.memory.of<MarketMemory>().quick;
                   // The text here may have changed while the import ran, or may never have been
                   // this source, so it goes only if it still matches.
                   if (trim_white_space(quick->text()) == source) quick.cell().value.clear();
                   say_on_page(in, translate("Skill {name} added", {{"name", *names}}));
               } else {
                   show_outcome(in, std::unexpected(names.error()));
               }
               read_skills(in);
               now.notify();
           })
        .detach();
    // Shows the work in progress at once; the end of the task asks for a redraw of its own.
    cx.notify();
}

void write_starter_skill(MainWindow& window, Cx& cx, const MarketItem& item) {
    // An item with the id "notes" is written to "notes/SKILL.md" in the skill folder. The id is
    // also the name inside the file, so has_skill can find it either way once the list has been
    // read.
    const std::string folder = join_path(make_skill_folder(), item.id), path = join_path(folder, "SKILL.md");
    // Makes the skill's own folder, without which the file could not be written. The user's umask
    // takes its bits from 0777, commonly leaving 0755.
    make_folders_above(path, 0777);
    // The description serves twice: in the header, and below it as the instructions themselves.
    show_outcome(window,
                 replace_user_file(path, fmt::format("---\nname: {}\ndescription: {}\n---\n\n{}\n", item.id,
                                                     item.description, item.description)),
                 "Skill installed"_t);
    read_skills(window);
    cx.notify();
}

// Replaces the whole list, so references to its skills must not be used afterwards. It asks for no
// redraw; the callers here do that once they have set the outcome too.
void read_skills(MainWindow& window) { window.memory.of<SkillsMemory>().skills = own_skills(); }

Element skills_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const std::vector<OwnSkill>& skills = window.memory.of<SkillsMemory>().skills;
    const auto& memory = window.memory.of<ExtensionsMemory>();
    // The skills' catalogue is lists[1]. It is fetched from here only while no page of it has been
    // read.
    if (comes_into_sight(cx, "ext-skills") && window.memory.of<MarketMemory>().lists[1].pages == 0)
        load_market(window, cx, MarketKind::skills);
    if (shows_market(window, MarketKind::skills))
        return ui::column()
            .id("ext-skills")
            .child(
                settings_header("Skills"_t, "Instructions the agent loads when a task needs them."_t, theme))
            .child(market_header(window, cx, MarketKind::skills, skills.size()))
            .child(market_view(window, cx, MarketKind::skills));
    std::vector<Element> rows;
    for (size_t i = 0; i < skills.size(); ++i) rows.push_back(skill_row(cx, skills[i], i));
    // The hint goes in as a row, so the section has something in it even without skills.
    if (rows.empty()) rows.push_back(settings_hint(translate("No skills installed yet"), theme));
    return ui::column()
        .id("ext-skills")
        .child(settings_header("Skills"_t, "Instructions the agent loads when a task needs them."_t, theme))
        .child(market_header(window, cx, MarketKind::skills, skills.size()))
        .child(settings_section("Installed"_t, std::move(rows), theme))
        .child(
            ui::row()
                .gap(8)
                .align(ui::Align::center)
                .padding(ui::Edges{0, 0, 0, 14})
                .child(settings_field(memory.skill_source, cx, install_written_skill).fill_rest())
                .child(ui::text_button("import-skill",
                                       translate(memory.busy == "import-skill" ? "Importing"_t : "Import"_t),
                                       true, theme)
                           .on_click(cx.listen(install_written_skill))))
        .child(ui::row()
                   .gap(8)
                   .child(ui::text_button("add-skill", translate("Add skill folder"), false, theme)
                              .on_click(cx.listen(ask_for_skill)))
                   .child(ui::text_button("open-skills", translate("Open skills folder"), false, theme)
                              .on_click([](ui::PointerEvent&) { open_with_system(make_skill_folder()); })));
}

}  // namespace zelk::app

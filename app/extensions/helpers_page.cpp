/*
 * Shows the subagents and the rule files, and creates new ones as small templates that open in the
 * system's editor. The folders on disk are the one source: helpers_page reads them again each time
 * it is built, so a handler changes files and then asks for a redraw instead of keeping a list.
 * create_helper serves both the name field and the button. file_row is shared with the hooks page,
 * which is why its template depends on the file's ending.
 */
#include <sys/stat.h>

#include <algorithm>

#include "app/extensions/extensions.h"
#include "app/parts/blocks.h"
#include "app/parts/outcome.h"
#include "app/state/composer.h"
#include "base/files/file.h"
#include "base/files/file_kind.h"
#include "base/files/folder.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/json/json.h"
#include "base/process/opener.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

// Subagents with a profile of their own, and the rules for all agents.
namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

std::string helpers_folder() { return state_path("agents"); }

struct Helper {
    std::string name, description;
};
std::vector<Helper> helpers() {
    std::vector<Helper> found;
    const auto folder = Folder::open(helpers_folder());
    const auto names = folder ? folder->names() : fail("NoFolder");
    if (!names) return found;
    for (const std::string& name : *names) {
        // A missing or unreadable profile does not drop the entry: it still gets a row, with an
        // empty description.
        const auto text = read_file(join_path(join_path(helpers_folder(), name), "profile.json"), 1 << 16);
        const auto profile = text ? json::Document::parse(*text) : fail("NoFile");
        found.push_back({name, profile ? std::string((*profile)["description"].text()) : std::string()});
    }
    // The rows' ids count up from this order, so it has to be the same at each build while the
    // folder is unchanged.
    std::ranges::sort(found, {}, &Helper::name);
    return found;
}

void create_helper(MainWindow& window, Cx& cx) {
    const ui::Entity<ui::TextInput>& input = window.memory.of<ExtensionsMemory>().agent_name;
    const std::string name = normalized_name(input->text());
    if (name.empty()) {
        show_outcome(window, fail("BadName",
                                  "Begin the name with a letter, then letters, numbers, dash or "
                                  "underscore"_t));
        // Puts the cursor back into the field, with the refused text still there to be corrected.
        if (const auto screen = cx.window()) screen->focus(input->focus);
        return cx.notify();
    }
    const std::string folder = join_path(helpers_folder(), name), prompt = join_path(folder, "prompt.md");
    struct stat status{};
    // lstat does not follow links, so even a link that leads nowhere counts as a taken name and
    // nothing is written through it.
    if (::lstat(folder.c_str(), &status) == 0) {
        show_outcome(window, fail("Taken", "Name already in use"_t));
        return cx.notify();
    }
    // Both files lie in the same folder, so making the folders above one of them is enough. A
    // failure here shows up in the writes that follow.
    make_folders_above(prompt, 0777);
    // Wrapped in a lambda so that TRY can leave early: if the profile cannot be written, the
    // prompt is not tried and the error lands in `written`.
    const auto written = [&]() -> Result<void> {
        TRY(replace_user_file(join_path(folder, "profile.json"),
                              "{\n  \"description\": \"Describe what this agent is for\"\n}\n"));
        return replace_user_file(prompt, "You are a focused assistant.\n");
    }();
    if (written) {
        // Emptied on success alone; after a failure the name stays for another try.
        input.cell().value.clear();
        open_with_system(prompt);
        show_outcome(window, {}, "Subagent created"_t);
    } else {
        show_outcome(window, fail(written.error().name, "Could not complete that"_t));
    }
    cx.notify();
}

void open_or_create(const std::string& path) {
    // A file that exists is never written here. A missing one gets an empty hooks object if its
    // path ends in .json, else a heading with an empty list item.
    if (!is_file(path)) {
        make_folders_above(path, 0777);
        (void)replace_user_file(path,
                                path.ends_with(".json") ? "{\n  \"hooks\": {}\n}\n" : "# Rules\n\n- \n");
    }
    open_with_system(path);
}

}  // namespace

Element file_row(std::string id, Phrase title, const std::string& path, const Theme& theme) {
    std::string shown = path;
    // With a home of /home/ann, the path /home/ann/.zelk/AGENTS.md is shown as ~/.zelk/AGENTS.md.
    // An empty home has to be ruled out, as each path starts with the empty string and would get a
    // ~ put before it. This changes what is shown, while the click below uses the full path.
    if (const std::string home = home_folder(); !home.empty() && shown.starts_with(home))
        shown.replace(0, home.size(), "~");
    return settings_row(
        translate(title), std::move(shown),
        ui::text_button(std::move(id), translate(is_file(path) ? "Open"_t : "Create"_t), false, theme)
            .on_click([path](ui::PointerEvent&) {
                open_or_create(path);
                // The button's word was chosen when the row was built; the redraw turns Create
                // into Open once the file is there.
                ui::redraw();
            }),
        theme);
}

Element helpers_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    std::vector<Element> rows;
    const std::vector<Helper> known = helpers();
    for (size_t i = 0; i < known.size(); ++i)
        rows.push_back(settings_row(
            known[i].name, known[i].description,
            ui::text_button("ag-open/" + std::to_string(i), translate("Open"), false, theme)
                .on_click([path = join_path(join_path(helpers_folder(), known[i].name), "profile.json")](
                              ui::PointerEvent&) { open_with_system(path); }),
            theme));
    if (rows.empty()) rows.push_back(settings_hint(translate("No subagents yet"), theme));
    std::vector<Element> rules;
    rules.push_back(file_row("rule-global", "Global rules"_t, state_path("AGENTS.md"), theme));
    rules.push_back(file_row("rule-project", "Project rules"_t,
                             join_path(current_folder(window.app), "AGENTS.md"), theme));
    return ui::column()
        .child(settings_header("Subagents and rules"_t,
                               "Helpers with a task of their own, and what all agents keep to."_t, theme))
        .child(settings_section("Subagents"_t, std::move(rows), theme))
        .child(ui::row()
                   .gap(8)
                   .align(ui::Align::center)
                   .padding(ui::Edges{0, 0, 0, 24})
                   .child(settings_field(window.memory.of<ExtensionsMemory>().agent_name, cx, create_helper)
                              .width(240)
                              .rigid())
                   .child(ui::text_button("ag-new", translate("New subagent"), false, theme)
                              .on_click(cx.listen(create_helper))))
        .child(settings_section("Rules"_t, std::move(rules), theme));
}

}  // namespace zelk::app

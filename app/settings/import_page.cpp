/*
 * Draws the settings page that counts the chat histories of other tools and imports them into the
 * window's store. When the page comes into sight, a background task counts sessions and projects;
 * its callback stores the counts and asks for a redraw. The buttons start a second kind of task,
 * which imports from one source or from all of them and then reports the outcome. Both kinds share
 * one ImportMemory in the window, whose running flag lets one task go at a time and puts a
 * progress indicator in place of the rows.
 */
#include "app/settings/import_page.h"

#include <fmt/format.h>

#include "app/extensions/extensions.h"
#include "app/parts/blocks.h"
#include "app/parts/outcome.h"
#include "app/state/project_list.h"
#include "background/import/import.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using background::HistoryCounts, background::HistorySource, background::kHistorySources;
using ui::Element, ui::Theme;

// State kept in the window between draws. The entries of found are matched by position with
// kHistorySources, and work holds the task last started.
struct ImportMemory {
    bool running = false;
    std::vector<HistoryCounts> found;
    ui::Task work;
};

void look_for_histories(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<ImportMemory>();
    // Sets the flag and tests its former value in one step, so a second call during a count or an
    // import leaves the running task alone.
    if (std::exchange(memory.running, true)) return;
    memory.work = cx.run([store = window.store](const Cancel& stop) { return count_histories(*store, stop); },
                         [](MainWindow& in, Cx& now, std::vector<HistoryCounts> found) {
                             in.memory.of<ImportMemory>().running = false;
                             in.memory.of<ImportMemory>().found = std::move(found);
                             now.notify();
                         });
}

// Imports from one source, or from all when source is null. The task keeps the bare pointer, so it
// must point to something that outlives the task, as the entries of kHistorySources do.
void start_import(MainWindow& window, Cx& cx, const HistorySource* source) {
    auto& memory = window.memory.of<ImportMemory>();
    if (std::exchange(memory.running, true)) return;
    memory.work = cx.run(
        [store = window.store, source](const Cancel& stop) { return import_histories(source, *store, stop); },
        [](MainWindow& in, Cx& now, const Result<background::ImportCounts>& done) {
            in.memory.of<ImportMemory>().running = false;
            // The project list is reloaded whether the import succeeded or failed, before either
            // message is shown.
            reload_projects(in.app);
            if (done)
                say_on_page(in, translate("Imported {n} sessions and {m} projects.",
                                          {{"n", std::to_string(done->imported)},
                                           {"m", std::to_string(done->projects)}}));
            else
                show_outcome(in, std::unexpected(done.error()));
            now.notify();
        });
    // Running has just become true, and this redraw swaps the rows for the progress indicator.
    cx.notify();
}

Element import_button(Cx& cx, std::string id, Phrase label, bool primary, const HistorySource* source) {
    return ui::text_button(std::move(id), translate(label), primary, cx.theme())
        .on_click(cx.listen([source](MainWindow& in, Cx& now) { start_import(in, now, source); }));
}

}  // namespace

Element import_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<ImportMemory>();
    // This comes before the test of running below: a count started here sets the flag through the
    // same memory, so this very draw already shows the indicator.
    if (comes_into_sight(cx, "set-import-page")) look_for_histories(window, cx);
    Element page = ui::column().id("set-import-page");
    page.add(settings_header(
        "Import"_t,
        "Bring your existing projects, chats, and session history from Claude Code, Codex, "
        "OpenCode, Antigravity, Gemini CLI, Cursor, Aider, and Continue right into Zelk so you "
        "can keep going."_t,
        theme));
    if (memory.running)
        return std::move(page).child(
            ui::working_indicator("import-progress", translate("Reading chat history"), theme));
    HistoryCounts all;
    for (const HistoryCounts& found : memory.found)
        all.sessions += found.sessions, all.projects += found.projects;
    // One kind is enough: 0 sessions and 2 projects still make the import button primary and show
    // the found counts.
    const bool some = all.sessions + all.projects > 0;
    std::vector<Element> first, rows;
    first.push_back(settings_row(translate("Import everything"),
                                 some ? fmt::format("Found {} session(s) and {} project(s) ready to import.",
                                                    all.sessions, all.projects)
                                      : translate("No external sessions detected on this machine yet."),
                                 import_button(cx, "imp-all", "Import all"_t, some, nullptr), theme));
    page.add(settings_section("Import all"_t, std::move(first), theme));
    // Row i takes its counts from found[i] and its name and source from kHistorySources[i], so the
    // count must return its entries in the order of that table and no more than it has.
    for (size_t i = 0; i < memory.found.size(); ++i) {
        const HistoryCounts& found = memory.found[i];
        rows.push_back(settings_row(
            std::string(kHistorySources[i].name),
            found.sessions + found.projects > 0
                ? fmt::format("{} session(s) · {} project(s)", found.sessions, found.projects)
                : translate("Not detected"),
            import_button(cx, "imp-" + std::to_string(i), "Import"_t, false, &kHistorySources[i]), theme));
    }
    return std::move(page).child(settings_section("Supported apps & CLIs"_t, std::move(rows), theme));
}

}  // namespace zelk::app

/*
 * Shows the offered commands as a menu and acts on the one picked. run_help builds the items and
 * opens the menu, whose callback hands the picked item's name to choose, and that finds the
 * command again.
 */
#include "engine/tui/commands/help.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/text/display.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/commands/command_table.h"
#include "engine/tui/menus/menu.h"

namespace zelk::tui {
namespace {

// The usage must start with a command's name, or entry is null here.
void choose(Face& face, std::string_view usage) {
    const CommandEntry* entry = find_command(usage.substr(0, usage.find(' ')));
    AgentTab& tab = face.agents.shown();
    // Both ways below could disturb a draft, so neither is taken while there is one.
    if (!tab.prompt().composer().empty())
        return say(tab, Notice::Tone::info, "help",
                   "nothing ran: help keeps your draft; run a command from help with an empty composer");
    if (entry->argument == CommandEntry::Argument::none) return run_command(face, {entry, {}});
    // The command can take an argument, so the person finishes the line: /copy leaves "/copy " in
    // the composer.
    tab.prompt().set_text(std::string(entry->name) + " ");
}

}  // namespace

// The names get a third of the width within limits: 120 columns give 40, 200 give 48.
void run_help(Face& face, std::string_view) {
    // A few are much longer: the words about the others would stand far away, or have no room.
    const int widest = std::clamp(face.agents.shown().transcript().columns() / 3, 20, 48);
    std::vector<ListView::Item> items;
    for (std::string_view section : command_sections)
        for (const CommandEntry& entry : commands())
            if (entry.section == section && is_offered(entry, face))
                items.push_back({.name = one_line(entry.usage, widest),
                                 .cells = {{.text = std::string(entry.description), .searched = true}},
                                 .aliases = {std::string(entry.alias)},
                                 .details = {std::string(entry.section)},
                                 .group = std::string(section)});
    face.layers.open(std::make_unique<Menu>(
        "Commands",
        ListView(std::move(items), {.none = "No commands found."}, {.best_first = true, .whole_row = true}),
        [&face](const ListView::Item& item) { choose(face, item.name); }));
}

}  // namespace zelk::tui

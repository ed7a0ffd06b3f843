#include "engine/tui/commands/appearance.h"

#include <algorithm>
#include <cstdlib>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/config/active_settings.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/setting_changes.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;

bool without_colours() {
    const char* no_colour = std::getenv("NO_COLOR");
    return no_colour && *no_colour;
}

std::vector<PaletteWord> themes_with(std::string_view current) {
    std::vector<PaletteWord> words = {{.name = "zelk", .detail = "follows the terminal"},
                                      {.name = "light", .detail = {}},
                                      {.name = "dark", .detail = {}},
                                      {.name = "off", .detail = "the terminal's own colors"}};
    for (const ThemeName& theme : built_in_theme_names())
        words.push_back({.name = std::string(theme.name), .detail = std::string(theme.description)});
    for (PaletteWord& word : words) word.current = word.name == (current.empty() ? "zelk" : current);
    return words;
}

void choose_segment(Face& face) {
    const auto line = face.settings->now()->settings.status_line;
    auto item = [](std::string name, bool on) {
        return ListView::Item{.name = std::move(name),
                              .cells = {{.text = on ? "on" : "off", .searched = true}}};
    };
    face.layers.open(std::make_unique<Menu>(
        "Status line",
        ListView(
            {item("context", line.context), item("session", line.session), item("workspace", line.workspace)},
            {.none = "no matching settings"}, {}),
        [&face](const ListView::Item& chosen) { run_statusline(face, chosen.name); }));
}

void change_setting(Face& face, std::string_view about, config::UserChange values, std::string said) {
    face.changes.request(
        {.agent = face.agents.shown_id(),
         .about = std::string(about),
         .values = std::move(values),
         .made = [about, said = std::move(said)](AgentTab& tab) { say(tab, Tone::info, about, said); }});
}

}  // namespace

std::vector<PaletteWord> theme_words(Face& face) { return themes_with(face.settings->now()->settings.theme); }

void run_theme(Face& face, std::string_view name) {
    AgentTab& tab = face.agents.shown();
    const std::string now = face.settings->now()->settings.theme;
    const std::vector<PaletteWord> themes = themes_with(now);
    std::string choices;
    for (const PaletteWord& theme : themes)
        choices += (choices.empty() ? "" : &theme == &themes.back() ? ", or " : ", ") + theme.name;
    if (name.empty()) {
        const std::string shown = now.empty() ? "zelk" : printable(now);
        return say(tab, Tone::info, "theme",
                   shown + (shown == "zelk" ? " (follows the terminal)" : "") + " · choose " + choices +
                       (without_colours() ? " · NO_COLOR is set, so zelk shows no colors" : ""));
    }
    auto theme = std::ranges::find_if(
        themes, [&](const PaletteWord& word) { return equal_ignoring_case(word.name, name); });
    if (theme == themes.end())
        return say(tab, Tone::error, {}, "no theme named " + printable(name) + "; choose " + choices);
    change_setting(face, "theme", config::UserChange().set("theme", theme->name), theme->name);
    if (without_colours())
        say(tab, Tone::warning, "theme", "NO_COLOR is set, so zelk shows no colors until it is unset");
}

void run_statusline(Face& face, std::string_view segment) {
    if (segment.empty()) return choose_segment(face);
    AgentTab& tab = face.agents.shown();
    const auto line = face.settings->now()->settings.status_line;
    const bool* shown = segment == "context"     ? &line.context
                        : segment == "session"   ? &line.session
                        : segment == "workspace" ? &line.workspace
                                                 : nullptr;
    if (!shown) return say(tab, Tone::error, {}, "usage: /statusline [context|session|workspace]");
    change_setting(face, "statusline",
                   config::UserChange().set("status_line." + std::string(segment), !*shown),
                   std::string(segment) + ": " + (*shown ? "off" : "on"));
}

}  // namespace zelk::tui

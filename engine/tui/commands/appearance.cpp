#include "engine/tui/commands/appearance.h"

#include <algorithm>
#include <cstdlib>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/commands/save_setting.h"
#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;

bool without_colours() {
    const char* no_colour = std::getenv("NO_COLOR");
    return no_colour && *no_colour;
}

}  // namespace

std::vector<PaletteWord> theme_words(std::string_view current) {
    std::vector<PaletteWord> words = {{.name = "zelk", .detail = "follows the terminal"},
                                      {.name = "light", .detail = {}},
                                      {.name = "dark", .detail = {}},
                                      {.name = "off", .detail = "the terminal's own colors"}};
    for (const ThemeName& theme : built_in_theme_names())
        words.push_back({.name = std::string(theme.name), .detail = std::string(theme.description)});
    for (PaletteWord& word : words) word.current = word.name == (current.empty() ? "zelk" : current);
    return words;
}

void run_theme(std::string_view name, config::ActiveSettings& settings, SettingSaver& saver, AgentTab& tab) {
    const std::string now = settings.now()->settings.theme;
    const std::vector<PaletteWord> themes = theme_words(now);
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
    config::UserChange change = config::UserChange().set("theme", theme->name);
    (void)settings.change(change.values);
    saver.save(tab, "theme", std::move(change));
    if (without_colours())
        say(tab, Tone::warning, "theme", "NO_COLOR is set, so zelk shows no colors until it is unset");
    say(tab, Tone::info, "theme", theme->name);
}

void run_statusline(std::string_view segment, config::ActiveSettings& settings, SettingSaver& saver,
                    AgentTab& tab) {
    const auto line = settings.now()->settings.status_line;
    const bool* shown = segment == "context"     ? &line.context
                        : segment == "session"   ? &line.session
                        : segment == "workspace" ? &line.workspace
                                                 : nullptr;
    if (!shown) return say(tab, Tone::error, {}, "usage: /statusline [context|session|workspace]");
    config::UserChange change = config::UserChange().set("status_line." + std::string(segment), !*shown);
    (void)settings.change(change.values);
    saver.save(tab, "statusline", std::move(change));
    say(tab, Tone::info, "statusline", std::string(segment) + ": " + (*shown ? "off" : "on"));
}

}  // namespace zelk::tui

/*
 * Carries out /theme and /statusline. Both end in a config::UserChange that goes to face.changes
 * under the id of the shown agent; no settings are written here directly. /theme checks the name
 * against Themes before it asks for the change, and then warns about environment variables that
 * override the result. /statusline flips one segment at once, or opens a SegmentMenu whose rows
 * are built again from the present settings for each view, so that its marks follow every change.
 */
#include "engine/tui/commands/appearance.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/config/active_settings.h"
#include "engine/config/themes/find_theme.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/setting_changes.h"
#include "engine/tui/app/themes.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;

// An empty NO_COLOR counts as unset, so "NO_COLOR=" keeps the colors.
bool without_colours() {
    const char* no_colour = std::getenv("NO_COLOR");
    return no_colour && *no_colour;
}

// The result points into the settings passed in, so the caller has to keep that snapshot alive
// while reading it. Names match exactly and in lower case: "context" is found, "Context" gives
// null.
const bool* segment_of(const config::Settings& settings, std::string_view name) {
    const auto& line = settings.status_line;
    return name == "context"     ? &line.context
           : name == "session"   ? &line.session
           : name == "workspace" ? &line.workspace
                                 : nullptr;
}

ListView list_of_segments(const Face& face) {
    std::vector<ListView::Item> items;
    for (std::string name : {"Context", "Session", "Workspace"}) {
        const std::string key = lower_ascii(name);
        const bool on = *segment_of(face.settings->now()->settings, key);
        ListView::Cell choices{.text = "off  on", .searched = true, .whole = true};
        // The mark is a start and a length within "off  on": "on" begins at 5 and is 2 long, "off"
        // begins at 0 and is 3 long. Another text needs other numbers.
        choices.marked_at = on ? 5 : 0;
        choices.marked = on ? 2 : 3;
        items.push_back({.name = std::move(name), .cells = {std::move(choices)}, .value = key});
    }
    return {std::move(items), {.none = "no matching settings"}, {}};
}

// Stays open: who changes one of them looks at the others as well. The last row shows what came of it.
class SegmentMenu : public Menu {
public:
    explicit SegmentMenu(Face& face)
        : Menu("Status line", list_of_segments(face),
               [&face](const ListView::Item& chosen) {
                   // Reads the settings at the moment of choosing, so each press flips what holds
                   // then. The value is a lower-case key from list_of_segments, which is why
                   // segment_of cannot give null here.
                   const auto now = face.settings->now();
                   const std::string& name = std::get<std::string>(chosen.value);
                   const bool shown = *segment_of(now->settings, name);
                   face.changes.request({.agent = face.agents.shown_id(),
                                         .about = "statusline",
                                         .values = config::UserChange().set("status_line." + name, !shown)});
               }),
          face_(face) {
        name_keys(kHints);
    }

    bool key(const Key& key) override {
        using Kind = Key::Kind;
        if (key.kind != Kind::left && key.kind != Kind::right && key.kind != Kind::enter)
            return Menu::key(key);
        // Left, right and enter all flip the row, since it has just two states. Each is passed on
        // as enter to run the callback above, and clearing closed afterwards keeps the menu up.
        Menu::key({Kind::enter});
        closed = false;
        return true;
    }
    View view(const Room& room, const Theme& theme) override {
        renew(list_of_segments(face_));
        return Menu::view(room, theme);
    }

private:
    static constexpr std::string_view kHints[] = {"↑↓ navigate     ←→ change     esc close",
                                                  "↑↓ move  ←→ change  esc", "←→ esc"};
    Face& face_;
};

// The words to say travel with the request as .made instead of being said here. The lambda holds
// about as a view, not a copy, so it must outlive the request; the callers pass literals.
void change_setting(Face& face, std::string_view about, config::UserChange values, std::string said,
                    Tone tone = Tone::info) {
    face.changes.request(
        {.agent = face.agents.shown_id(),
         .about = std::string(about),
         .values = std::move(values),
         .made = [about, tone, said = std::move(said)](AgentTab& tab) { say(tab, tone, about, said); }});
}

}  // namespace

std::vector<PaletteWord> theme_words(Face& face) {
    face.kept<Themes>().look();
    return face.kept<Themes>().words();
}

void run_theme(Face& face, std::string_view name) {
    AgentTab& tab = face.agents.shown();
    Themes& themes = face.kept<Themes>();
    if (name.empty()) {
        const std::string now = face.settings->now()->settings.theme;
        // An unset theme is shown under the name "zelk".
        const std::string shown = now.empty() ? "zelk" : printable(now);
        return say(tab, Tone::info, "theme",
                   shown +
                       (shown == "zelk"        ? " (follows the terminal)"
                        : themes.is_unusable() ? " does not load, so zelk uses its own colors"
                                               : "") +
                       " · choose " +
                       config::themes::choices(config::themes::list_themes(themes.catalogue())) +
                       (without_colours() ? " · NO_COLOR is set, so zelk shows no colors" : ""));
    }
    const std::string_view word = config::themes::reserved_word(name);
    const std::string chosen(word.empty() ? name : word);
    if (const std::string why = themes.refusal(chosen); !why.empty()) return say(tab, Tone::error, {}, why);
    const bool light = !face.screen.dark();
    // A theme for the other mode is still saved, but with a warning. In a dark terminal, a theme
    // that exists just for light ones is reported as "not a dark theme". Reserved words skip this
    // check.
    const bool other_mode = word.empty() && config::themes::find_theme(chosen, light).outcome ==
                                                config::themes::NamedTheme::Outcome::other_mode;
    change_setting(
        face, "theme", config::UserChange().set("theme", chosen),
        other_mode ? fmt::format("{0} · not a {1} theme, so zelk shows its own colors in this {1} terminal",
                                 chosen, light ? "light" : "dark")
                   : chosen,
        other_mode ? Tone::warning : Tone::info);
    if (without_colours())
        say(tab, Tone::warning, "theme", "NO_COLOR is set, so zelk shows no colors until it is unset");
    if (const std::string_view pinned = trim(environment_variable("ZELK_THEME")); !pinned.empty())
        say(tab, Tone::warning, "theme",
            fmt::format("ZELK_THEME={} is set, so zelk starts with it instead of this setting",
                        printable(pinned)));
}

void run_statusline(Face& face, std::string_view segment) {
    if (segment.empty()) return face.layers.open(std::make_unique<SegmentMenu>(face));
    AgentTab& tab = face.agents.shown();
    const auto now = face.settings->now();
    // Points into now, which therefore has to stay in scope until the last use of shown. If the
    // segment is on, false is saved and the message ends in "off".
    const bool* shown = segment_of(now->settings, segment);
    if (!shown) return say(tab, Tone::error, {}, "usage: /statusline [context|session|workspace]");
    change_setting(face, "statusline",
                   config::UserChange().set("status_line." + std::string(segment), !*shown),
                   std::string(segment) + ": " + (*shown ? "off" : "on"));
}

}  // namespace zelk::tui

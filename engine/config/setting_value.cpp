/*
 * Finds the value of a dotted key by trying three kinds in turn: a row of the key table that can
 * be shown, the place of a tool, and a shortcut's chord. A key that fits none of them gives
 * nothing.
 */
#include "engine/config/setting_value.h"

#include "base/json/json.h"
#include "base/json/writer.h"
#include "engine/config/key_table.h"
#include "engine/config/shortcuts.h"
#include "engine/config/words.h"

namespace zelk::config {

namespace {

// Compares chords by meaning through same_shortcut, so another spelling of a bound chord counts as
// bound too. Text that can't be parsed binds nothing.
bool is_bound(const Settings& settings, std::string_view chord) {
    auto shortcuts = json::Document::parse(settings.shortcuts.empty() ? "{}" : settings.shortcuts);
    if (!shortcuts) return false;
    for (auto [bound, action] : shortcuts->root().members())
        if (same_shortcut(bound, chord)) return true;
    return false;
}

}  // namespace

std::optional<std::string> setting_value(const Settings& settings, std::string_view key) {
    if (const Setting* setting = find_setting(key); setting && setting->member->show)
        return setting->member->show(settings);
    if (auto tool = placed_tool(key))
        return json::quoted(is_on_demand(settings, *tool) ? "on_demand" : "always");
    // A free chord answers with an empty text; a bound one falls through to nothing.
    if (auto chord = shortcut_chord(key); chord && !is_bound(settings, *chord)) return std::string();
    return std::nullopt;
}

}  // namespace zelk::config

/*
 * Checks a value typed for a dotted key and turns it into JSON, and lays such JSON over loaded
 * settings. parse_typed_value goes from the special keys to the general ones and answers with a
 * normal form, or with an error whose text tells what to do. apply_setting wraps the JSON in the
 * object that a settings file would hold and has read_layer read it as the user's layer.
 */
#include "engine/config/typed_value.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/home.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "engine/config/key_table.h"
#include "engine/config/layers.h"
#include "engine/config/words.h"

namespace zelk::config {
namespace {

// An @ in the text marks where the label of the user's settings file goes. A key that is no
// setting itself is looked up by its part before the first dot, and without a row or a text of its
// own the answer is "edit" and that label.
std::string refusal(std::string_view key) {
    std::string_view first = key.substr(0, key.find('.'));
    const SettingsKey* row = find_settings_key(find_setting(key) ? key : first);  // a switch, or its group
    const std::string_view text = row && !row->instead.empty() ? row->instead : "edit @";
    if (first == "tool_placement") return fmt::format("{}, for one of {}", text, join(movable_tools(), ", "));
    size_t file = text.find('@');
    if (file == text.npos) return std::string(text);
    return std::string(text.substr(0, file)) + user_settings_label() + std::string(text.substr(file + 1));
}

// The bounds come from the member, capped at UINT32_MAX, and the casts need them not to be
// negative. Writing the number anew drops underscores: 1_024 becomes 1024.
Result<std::string> number(std::string_view text, const Member& member, std::string_view expected) {
    auto value = parse_count(text);
    const auto most = static_cast<uint64_t>(std::min<int64_t>(member.most, UINT32_MAX));
    if (!value || *value < static_cast<uint64_t>(member.least) || *value > most)
        return fail("InvalidConfigValue", std::string(expected));
    return std::to_string(*value);
}

}  // namespace

Result<std::string> parse_typed_value(std::string_view key, std::string_view text) {
    auto invalid = [](std::string_view expected) {
        return fail("InvalidConfigValue", std::string(expected));
    };
    std::string lower = lower_ascii(text);
    if (placed_tool(key)) {
        auto placement = parse_tool_placement(text);
        if (!placement) return invalid("always or on_demand");
        return json::quoted(placement->on_demand ? "on_demand" : "always");
    }
    const Setting* setting = find_setting(key);
    if (key != "experimental.mods" && (!setting || !setting->is(kPreference)))
        return fail("RefusedConfigSetting", refusal(key));
    // Only experimental.mods gets here without a setting, and it is answered as a switch, so below
    // this block setting is not null. Capitals, yes and 1 are refused.
    if (!setting || setting->is_switch()) {
        if (text == "true" || text == "on") return "true";
        if (text == "false" || text == "off") return "false";
        return invalid("true or false");
    }
    if (key == "theme") {
        bool known = lower == "off" || lower == "zelk" || lower == "light" || lower == "dark";
        // The four fixed words are stored in small letters, but another name keeps its capitals,
        // since they count when a theme is looked up. Only the form of the name is checked, not
        // whether the theme exists.
        if (known || is_theme_name(text)) return json::quoted(known ? lower : text);
        return invalid(
            "off for the terminal's own colors, zelk for zelk's own (the default), light, dark, a theme "
            "zelk ships (see /theme), or the name of a theme file in " +
            std::string(state_folder_label()) + "/themes or an enabled mod");
    }
    if (key == "effort") {
        auto effort = parse_effort(text);
        if (!effort) return invalid("auto or an effort name such as high");
        return json::quoted(*effort);
    }
    // The range in these texts is written by hand while the test uses the member's bounds, so a
    // change to one needs the other.
    if (key == "auto_compact_percent") return number(text, *setting->member, "a whole number from 10 to 80");
    if (key == "max_agent_steps")
        return number(text, *setting->member, "a whole number of steps; 0 means no limit");
    if (key == "max_tool_result_bytes")
        return number(text, *setting->member, "a whole number of bytes, at least 1024");
    if (key == "update_channel") {
        if (!parse_update_channel(lower)) return invalid("stable or dev");
        return json::quoted(lower);
    }
    if (key == "sandbox_team" || key == "sandbox_project") {
        if (is_sandbox_name(text)) return json::quoted(text);
        return invalid("1 to 100 letters, digits, -, _, or .; the names . and .. are not allowed");
    }
    // A preference that is no switch and has no branch above is refused too, so a new one needs
    // its own branch.
    return fail("RefusedConfigSetting", refusal(key));
}

// Puts json in as it stands, so it must already be JSON, as parse_typed_value returns it.
// fast_mode with true gives {"fast_mode":true}, and a.b gives {"a":{"b":true}}. Only the first dot
// splits, so a later one stays in the inner key.
Result<void> apply_setting(std::string_view key, std::string_view json, LoadedSettings& loaded) {
    size_t dot = key.find('.');
    std::string object;
    json::Writer out(object);
    out.begin_object().key(key.substr(0, dot));
    if (dot == key.npos)
        out.raw(json);
    else
        out.begin_object().key(key.substr(dot + 1)).raw(json).end_object();
    out.end_object();
    auto layer = TRY(json::Document::parse(object));
    return read_layer(layer.root(), Layer::user, loaded);
}

}  // namespace zelk::config

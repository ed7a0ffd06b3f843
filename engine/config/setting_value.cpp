#include "engine/config/setting_value.h"

#include "base/json/json.h"
#include "base/json/writer.h"
#include "engine/config/key_table.h"
#include "engine/config/shortcuts.h"
#include "engine/config/words.h"

namespace zelk::config {

namespace {

const bool* switch_of(const Settings& settings, std::string_view key) {
    const std::pair<std::string_view, const bool&> switches[]{
        {"auto_upgrade", settings.auto_upgrade},
        {"cache_warming", settings.cache_warming},
        {"collapse_tool_calls", settings.collapse_tool_calls},
        {"context", settings.project_instructions},
        {"experimental.hooks", settings.hooks},
        {"experimental.monitor", settings.monitor},
        {"experimental.sandbox_execution", settings.sandbox_execution},
        {"experimental.workspace_capture", settings.workspace_capture},
        {"fast_mode", settings.fast_mode},
        {"korv_resume_rule", settings.korv_resume_rule},
        {"korv_session_rename", settings.korv_session_rename},
        {"message_background", settings.message_background},
        {"prompt_history.enabled", settings.prompt_history},
        {"provider_strict", settings.provider_strict},
        {"session_titles", settings.session_titles},
        {"slash_menu_categories", settings.slash_menu_categories},
        {"sound.attention_required", settings.sound.attention_required},
        {"sound.max", settings.sound.max},
        {"sound.turn_end", settings.sound.turn_end},
        {"status_line.context", settings.status_line.context},
        {"status_line.session", settings.status_line.session},
        {"status_line.workspace", settings.status_line.workspace},
        {"ultrafast_mode", settings.ultrafast_mode}};
    for (const auto& [name, on] : switches)
        if (name == key) return &on;
    return nullptr;
}

bool is_bound(const Settings& settings, std::string_view chord) {
    auto shortcuts = json::Document::parse(settings.shortcuts.empty() ? "{}" : settings.shortcuts);
    if (!shortcuts) return false;
    for (auto [bound, action] : shortcuts->root().members())
        if (same_shortcut(bound, chord)) return true;
    return false;
}

}  // namespace

std::optional<std::string> setting_value(const Settings& settings, std::string_view key) {
    auto word = [](std::string_view text) { return text.empty() ? std::string() : json::quoted(text); };
    if (const bool* on = switch_of(settings, key)) return *on ? "true" : "false";
    if (key == "auto_compact_percent") return std::to_string(settings.auto_compact_percent);
    if (key == "max_agent_steps") return std::to_string(settings.max_agent_steps);
    if (key == "max_tool_result_bytes") return std::to_string(settings.max_tool_result_bytes);
    if (key == "effort") return word(settings.effort);
    if (key == "first_call_tool_choice")
        return word(settings.first_call_tool_choice == Settings::FirstToolChoice::none ? "none" : "auto");
    if (key == "permission_mode") return word(permission_mode_word(settings.permission_mode));
    if (key == "provider") return word(provider_word(settings.provider.value_or(ProviderRef{})));
    if (key == "review_model") return word(settings.review_model);
    if (key == "sandbox_project") return word(settings.sandbox_project);
    if (key == "sandbox_team") return word(settings.sandbox_team);
    if (key == "theme") return word(settings.theme);
    if (key == "update_channel") return word(kChannelWords[settings.update_channel]);
    if (key == "provider_order") {
        std::string list;
        if (settings.provider_order.empty()) return list;
        json::Writer writer(list);
        writer.begin_array();
        for (const std::string& slug : settings.provider_order) writer.value(slug);
        writer.end_array();
        return list;
    }
    if (auto tool = placed_tool(key)) return word(is_on_demand(settings, *tool) ? "on_demand" : "always");
    if (auto chord = shortcut_chord(key); chord && !is_bound(settings, *chord)) return std::string();
    return std::nullopt;
}

bool same_setting_key(std::string_view a, std::string_view b) {
    if (a == b) return true;
    auto one = shortcut_chord(a), other = shortcut_chord(b);
    if (!one || !other) return false;
    // What follows the chord is a member of what it is bound to: shortcuts.ctrl+1.model.
    auto chord_of = [](std::string_view text) {
        while (!parse_chord(text) && text.find('.') != text.npos) text = text.substr(0, text.rfind('.'));
        return text;
    };
    return same_shortcut(chord_of(*one), chord_of(*other));
}

}  // namespace zelk::config

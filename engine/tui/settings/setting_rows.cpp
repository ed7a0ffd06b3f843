/*
 * Holds the table of settings that can be changed while the program runs, and the code that reads
 * and changes them. A row with a key is an on/off switch: its value comes from the current
 * settings and a change goes out as a request through face.changes. A row without a key brings its
 * own functions, which mostly act on the agent tab that is shown. choices(), now() and choose()
 * hide this difference from callers, who deal only in the words that are displayed.
 */
#include "engine/tui/settings/setting_rows.h"

#include "base/text/cut.h"
#include "engine/config/active_settings.h"
#include "engine/config/setting_value.h"
#include "engine/config/words.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/setting_changes.h"
#include "engine/tui/commands/model_commands.h"
#include "engine/tui/commands/permission_commands.h"
#include "engine/tui/settings/sounds.h"

namespace zelk::tui {
namespace {

using Choices = std::vector<std::string>;
using std::string, std::string_view;

constexpr string_view kInterface = "Interface", kAgent = "Agent", kNotifications = "Notifications",
                      kAdvanced = "Advanced";

// An empty effort and "auto" both read as "default"; the row's other_choose turns "default" back
// into "auto".
string effort_of(const AgentTab& tab) {
    const Effort& effort = tab.model().effort;
    return effort.empty() || effort == "auto" ? "default" : effort;
}

// A model without levels gives no choices, which makes the row read-only. If an effort is still
// set, say "high" from an earlier model, the list is just "default", so that there is a way back.
Choices efforts(Face& face) {
    const AgentTab& tab = face.agents.shown();
    Choices levels{"default"};
    for (const Effort& level : tab.models().info(tab.model().model).efforts) levels.push_back(level);
    return levels.size() == 1 && effort_of(tab) == "default" ? Choices() : levels;
}

// kUltra is a template parameter because the row stores plain function pointers, and a lambda that
// captured it couldn't become one.
template <bool kUltra>
constexpr SettingRow speed_row(string_view name, string_view about) {
    return {
        .name = name,
        .about = about,
        .group = kAgent,
        .other_choices =
            [](Face& face) {
                const AgentTab& tab = face.agents.shown();
                const auto info = tab.models().info(tab.model().model);
                const bool on = kUltra ? tab.model().ultrafast_mode : tab.model().fast_mode;
                // A mode that is on can be turned off even where the model doesn't support it.
                // Support that isn't known counts as none.
                return on || (kUltra ? info.ultrafast : info.fast).value_or(false) ? Choices{"off", "on"}
                                                                                   : Choices();
            },
        .other_now = [](Face& face) -> string {
            const ModelChoice& model = face.agents.shown().model();
            return (kUltra ? model.ultrafast_mode : model.fast_mode) ? "on" : "off";
        },
        .other_choose = [](Face& face, const string& choice) { set_speed(face, kUltra, choice == "on"); }};
}

// Shared by the row and is_model(), which recognises the row by this text.
constexpr string_view kModelName = "Model";

// The short form fills name, about, group, key and hook_name in that order. A row with a key needs
// no functions; one without must have other_choices and other_now, since these are called without
// a check for null. The model row has no other_choose, so callers must ask is_model() or find its
// choices empty before they call choose(). Names must be unique, because the settings panel finds
// a row by its name.
constexpr SettingRow kRows[] = {
    {"Status line context", "Show context usage in the status line", kInterface, "status_line.context",
     "statusline_context"},
    {"Status line session", "Show the session title in the status line", kInterface, "status_line.session",
     "statusline_session"},
    {"Status line workspace", "Show the workspace path and Git branch in the status line", kInterface,
     "status_line.workspace", "statusline_workspace"},
    {"Slash menu categories", "Show categories and skill sources in slash-command results", kInterface,
     "slash_menu_categories"},
    {"Collapse tool calls", "Show only a summary for each group of tool calls", kInterface,
     "collapse_tool_calls"},
    {"Message background", "Fill the background behind your sent messages", kInterface, "message_background"},
    {.name = kModelName,
     .about = "Choose the model used for new turns",
     .group = kAgent,
     .other_choices = [](Face&) { return Choices(); },
     .other_now = [](Face& face) { return face.agents.shown().model().model; }},
    {.name = "Reasoning effort",
     .about = "Control how much reasoning the model applies",
     .group = kAgent,
     .other_choices = efforts,
     .other_now = [](Face& face) { return effort_of(face.agents.shown()); },
     .other_choose = [](Face& face,
                        const string& choice) { set_effort(face, choice == "default" ? "auto" : choice); }},
    speed_row<false>("Fast mode", "Use faster inference when the model supports it"),
    speed_row<true>("Ultrafast mode", "Request the highest-speed mode when the model supports it"),
    {.name = "Permission mode",
     .about = "Choose when zelk asks before taking actions",
     .group = kAgent,
     .other_choices = [](Face&) { return Choices{"ask", "auto", "full access"}; },
     .other_now =
         [](Face& face) {
             const AgentTab& tab = face.agents.shown();
             // A tab that isn't open has no access to ask, so the value is empty and matches none
             // of the choices.
             return tab.is_open() ? string(config::permission_mode_label(tab.access()->now()->mode))
                                  : string();
         },
     .other_choose =
         [](Face& face, const string& choice) {
             if (!face.agents.shown().is_open()) return;
             // What is neither "ask" nor "auto" becomes full access, so callers must pass a word
             // from choices().
             set_mode(face, choice == "ask"    ? PermissionMode::ask
                            : choice == "auto" ? PermissionMode::auto_
                                               : PermissionMode::full_access);
         }},
    {"Session titles", "Generate a short session title from the first prompt", kAgent, "session_titles"},
    {.name = "Sound level",
     .about = "Choose off, on, or max sounds and terminal bells",
     .group = kNotifications,
     .other_choices = [](Face&) { return Choices{"off", "on", "max"}; },
     .other_now = [](Face& face) { return string(sound_level(face)); },
     .other_choose = [](Face& face, const string& choice) { set_sound_level(face, choice); }},
    {"Prompt history", "Save accepted prompts and slash commands for composer history", kAdvanced,
     "prompt_history.enabled", "prompt_history"},
    {"Korv session names",
     "In a Korv tab, name the Korv session after the chat title when Korv lets agents rename sessions",
     kAdvanced, "korv_session_rename"},
};

}  // namespace

// An empty key is what marks a row that works through its own functions; now() and choose() go by
// the same test.
Choices SettingRow::choices(Face& face) const {
    return key.empty() ? other_choices(face) : Choices{"off", "on"};
}

// Only the text "true" counts as on; whatever else the setting yields is shown as off.
string SettingRow::now(Face& face) const {
    if (key.empty()) return other_now(face);
    return config::setting_value(face.settings->now()->settings, key) == "true" ? "on" : "off";
}

// The request names the shown agent and the row in lower case, such as "message background". Only
// turning the prompt history on sets `waits`; turning it off doesn't.
void SettingRow::choose(Face& face, const string& choice) const {
    if (key.empty()) return other_choose(face, choice);
    face.changes.request({.agent = face.agents.shown_id(),
                          .about = lower_ascii(name),
                          .values = config::UserChange().set(string(key), choice == "on"),
                          // Nothing is written down by surprise: it would be off again the next time.
                          .waits = key == "prompt_history.enabled" && choice == "on"});
}

bool SettingRow::is_model() const { return name == kModelName; }

// The span points at a constant table, so pointers to its rows stay valid for as long as the
// program runs.
std::span<const SettingRow> setting_rows() { return kRows; }

}  // namespace zelk::tui

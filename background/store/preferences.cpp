#include "background/store/preferences.h"

#include <algorithm>

namespace zelk::background {
namespace {

using enum Preference::Counts;

// Sorted by key, so that lines added on different branches merge.
constexpr Preference kPreferences[] = {
    {"accent", ""},
    {"agent_team", "true", "Currents", "", next_task},
    {"archived_threads", "[]"},
    {"audio_model", ""},
    {"auto_update", "true", "Check for updates when Zelk opens"},
    {"beta_crew", "true", "Crew", "Dedicated AI teammates with custom roles, looks, and memory"},
    {"beta_glide", "true", "Glide", "Talk with Zelk while sharing your screen"},
    {"bg_image", ""},
    {"blur", "false", "See-through sidebar"},
    {"cache_warming", "false", "Keep Anthropic cache warm", "", next_task},
    {"collapsed_projects", "[]"},
    {"compact_composer", "true", "Compact composer"},
    {"companion_glasses", "false", "Round glasses"},
    {"computer_use", "true", "Computer use", "", next_task},
    {"crash_seen", "0"},
    {"crew_pets", "true", "Crew pets"},
    {"custom_theme", ""},
    {"dither_backdrop", "true"},
    {"email_from", ""},
    {"email_to", ""},
    {"hidden_projects", "[]"},
    {"idle_pixel", "true", "Horizon motion"},
    {"image_model", ""},
    {"keep_awake", "true", "Keep computer awake while a task runs",
     "Prevents idle sleep during active tasks"},
    {"known_projects", "[]"},
    {"language", ""},
    {"last_cwd", ""},
    {"last_model", ""},
    {"max_concurrent_agents", "8", "Max parallel agents", "", next_task},
    {"memory_enabled", "true", "Enable persistent memory"},
    {"memory_md_migrated", "false"},
    {"notifications", "true", "Notify when a task finishes", "Only while Zelk is in the background"},
    {"onboarded", "false"},
    {"persistent_mode", "false", "Persistent mode", "", next_task},
    {"pets", ""},
    {"pinned_threads", "[]"},
    {"profile_role", ""},
    {"project_names", "{}"},
    {"prompt_caching", "true", "Prompt caching", "", next_task},
    {"reduced_motion", "false", "Reduced motion", "Pause automatic character motion and reduce transitions"},
    {"remote_control", "false", "Desktop remote control",
     "Allow paired mobile or web clients to remote-control this desktop instance."},
    {"remote_server_port", "7331"},
    {"reply_font", ""},
    {"rounded_canvas", "true", "Rounded canvas"},
    {"route", "[]"},
    {"route_on", "false", "Switch models when one fails"},
    {"run_budget", "\"standard\"", "", "", next_task},
    {"saved_prompts", "[]"},
    {"show_task_title", "true", "Show new task title"},
    {"sound", "true", "Play a sound when a task finishes", "Plays the Zelk chime when a task completes"},
    {"telegram_models", ""},
    {"telegram_owner", ""},
    {"theme", "\"dark\""},
    {"trivial_fast_path", "true", "Compact greeting context", "", next_task},
    {"use_account_name", "false", "Use my name"},
    {"video_model", ""},
    {"worktrees", "[]"},
};
static_assert(std::ranges::is_sorted(kPreferences, {}, &Preference::key));

constexpr Preference kExtra{"extra_", "true"};  // one for each small extra

}  // namespace

std::span<const Preference> preferences() { return kPreferences; }

const Preference* preference(std::string_view key) {
    auto found = std::ranges::lower_bound(kPreferences, key, {}, &Preference::key);
    if (found != std::end(kPreferences) && found->key == key) return found;
    return key.starts_with(kExtra.key) ? &kExtra : nullptr;
}

}  // namespace zelk::background

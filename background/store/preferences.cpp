#include "background/store/preferences.h"

#include <algorithm>

namespace zelk::background {
namespace {

using enum Preference::Counts;

// Sorted by key, so that lines added on different branches merge.
constexpr Preference kPreferences[] = {
    {"accent", ""},
    {"agent_team", "true", "runtime", "Currents",
     "Consult multiple models in parallel and synthesize the strongest answer", next_task},
    {"archived_threads", "[]"},
    {"audio_model", "", "runtime", "Audio & voice", "Local Kokoro/Whisper or cloud speech synthesis"},
    {"auto_update", "true", "about", "Check for updates when Zelk opens"},
    {"beta_crew", "true", "general", "Crew", "Dedicated AI teammates with custom roles, looks, and memory"},
    {"beta_glide", "true", "general", "Glide", "Talk with Zelk while sharing your screen"},
    {"bg_image", "", "appearance", "Picture behind your chats"},
    {"blur", "false", "appearance", "See-through sidebar", "Let the desktop show through the sidebar"},
    {"cache_warming", "false", "runtime", "Keep Anthropic cache warm",
     "Gently refreshes Claude's 5-minute prompt cache during short pauses in active coding sessions so "
     "follow-up turns avoid full cache writes",
     next_task},
    {"collapsed_projects", "[]"},
    {"compact_composer", "true", "general", "Compact composer",
     "Use a single row in new tasks and chats. Shift+Enter expands it."},
    {"companion_glasses", "false", "appearance", "Round glasses"},
    {"computer_use", "true", "runtime", "Computer use",
     "Allow Zelk and Glide to inspect open apps, capture the screen, and automate desktop actions across "
     "macOS, Linux, and Windows",
     next_task},
    {"crash_seen", "0"},
    {"crew_pets", "true", "appearance", "Crew pets", "Give each teammate a character"},
    {"custom_theme", ""},
    {"dither_backdrop", "true", "appearance", "ASCII horizon",
     "Move the pointer over the letters or click for a ripple"},
    {"email_from", ""},
    {"email_to", ""},
    {"extra_export", "true", "extras", "Export to Markdown",
     "Save a task as a file you can share. Command output is left out"},
    {"extra_find", "true", "extras", "Find in conversation",
     "Search the open task and step through the matches"},
    {"extra_palette", "true", "extras", "Command palette",
     "Jump to any task, action or setting by typing its name"},
    {"extra_prompts", "true", "extras", "Saved prompts",
     "Keep messages you send often and insert them again"},
    {"extra_retry", "true", "extras", "Try again with another model",
     "Send your last message to a different model, in the same task"},
    {"hidden_projects", "[]"},
    {"idle_pixel", "true", "appearance", "Horizon motion",
     "Let the characters shimmer and react to your pointer"},
    {"image_model", "", "runtime", "Image generation", "Provider used when generating or editing images"},
    {"keep_awake", "true", "general", "Keep computer awake while a task runs",
     "Prevents idle sleep during active tasks"},
    {"known_projects", "[]"},
    {"language", "", "general", "Language", "Menus, messages and the agent"},
    {"last_cwd", ""},
    {"last_model", ""},
    {"max_concurrent_agents", "8", "runtime", "Max parallel agents",
     "Maximum concurrent Crew agents and parallel delegations"},
    {"memory_enabled", "true", "memory", "Enable persistent memory",
     "Retrieve relevant preferences and project decisions across sessions without bloating every prompt"},
    {"memory_md_migrated", "false"},
    {"notifications", "true", "general", "Notify when a task finishes",
     "Only while Zelk is in the background"},
    {"onboarded", "false"},
    {"persistent_mode", "false", "runtime", "Persistent mode",
     "Keep working autonomously, self-heal errors, and verify before finishing", next_task},
    {"pets", ""},
    {"pinned_threads", "[]"},
    {"profile_role", ""},
    {"project_names", "{}"},
    {"prompt_caching", "true", "runtime", "Prompt caching",
     "Reuse system prompt, skills, and conversation prefixes across turns to cut latency and input token "
     "cost",
     next_task},
    {"reduced_motion", "false", "general", "Reduced motion",
     "Pause automatic character motion and reduce transitions"},
    {"remote_control", "false", "general", "Desktop remote control",
     "Allow paired mobile or web clients to remote-control this desktop instance."},
    {"remote_server_port", "7331"},
    {"reply_font", "", "general", "Reply font"},
    {"rounded_canvas", "true", "appearance", "Rounded canvas", "Frame pages inside a soft rounded canvas"},
    {"route", "[]"},
    {"route_on", "false", "general", "Switch models when one fails",
     "When a model is rate limited, out of room or down, Route moves the same chat, with its history, to "
     "your next model and tries again."},
    {"run_budget", "\"standard\"", "runtime", "Agent limits", "", next_task},
    {"saved_prompts", "[]"},
    {"show_task_title", "true", "appearance", "Show new task title", "What shall we work on?"},
    {"sound", "true", "general", "Play a sound when a task finishes",
     "Plays the Zelk chime when a task completes"},
    {"telegram_models", ""},
    {"telegram_owner", ""},
    {"theme", "\"dark\"", "appearance", "Theme"},
    {"trivial_fast_path", "true", "runtime", "Compact greeting context",
     "Trim heavy workspace dumps on simple greetings like 'hi' while keeping full skills, thinking, and "
     "tools active for real tasks",
     next_task},
    {"use_account_name", "false", "appearance", "Use my name",
     "Occasionally greet me by my local account name when memory is on"},
    {"video_model", "", "runtime", "Video generation", "Honest routing to configured video provider"},
    {"worktrees", "[]"},
};
static_assert(std::ranges::is_sorted(kPreferences, {}, &Preference::key));

}  // namespace

std::span<const Preference> preferences() { return kPreferences; }

const Preference* preference(std::string_view key) {
    auto found = std::ranges::lower_bound(kPreferences, key, {}, &Preference::key);
    return found != std::end(kPreferences) && found->key == key ? found : nullptr;
}

}  // namespace zelk::background

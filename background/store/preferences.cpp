/*
 * Holds one fixed table with the window's preferences: the default of each, and for those shown in
 * the settings the page, the wording and when a change takes effect. `preferences` hands out the
 * whole table and `preference` finds one row by its key. Nothing here reads or writes what people
 * have chosen; that is the store's part, and these rows only say what counts where it has nothing
 * usable. Defaults are JSON texts, so a word needs quotes of its own, as in "\"dark\"", while 8,
 * true and [] stand bare. A row that names no moment takes effect at once.
 */
#include "background/store/preferences.h"

#include <algorithm>

#include "base/text/interface_language.h"

namespace zelk::background {
namespace {

using enum Preference::Counts;

// Sorted by key, so that lines added on different branches merge.
constexpr Preference kPreferences[] = {
    {"accent", ""},
    {"agent_team", "true", "runtime", "Currents"_t,
     "Consult multiple models in parallel and synthesize the strongest answer"_t, next_task},
    {"archived_threads", "[]"},
    {"audio_model", "", "runtime", "Audio & voice"_t, "Local Kokoro/Whisper or cloud speech synthesis"_t},
    {"auto_update", "true", "about", "Check for updates when Zelk opens"_t},
    {"beta_crew", "true", "general", "Crew"_t,
     "Dedicated AI teammates with custom roles, looks, and memory"_t},
    {"beta_glide", "true", "general", Phrase("Glide"), "Talk with Zelk while sharing your screen"_t},
    {"bg_image", "", "appearance", "Picture behind your chats"_t},
    {"blur", "false", "appearance", "See-through sidebar"_t, "Let the desktop show through the sidebar"_t},
    {"cache_warming", "false", "runtime", "Keep Anthropic cache warm"_t,
     "Gently refreshes Claude's 5-minute prompt cache during short pauses in active coding sessions so "
     "follow-up turns avoid full cache writes"_t,
     next_task},
    {"collapsed_projects", "[]"},
    {"compact_composer", "true", "general", "Compact composer"_t,
     "Use a single row in new tasks and chats. Shift+Enter expands it."_t},
    {"companion_glasses", "false", "appearance", "Round glasses"_t},
    {"computer_use", "true", "runtime", "Computer use"_t,
     "Allow tasks to inspect open apps, capture the screen, and automate desktop actions. Glide may do so "
     "once you allow it on its page."_t,
     next_task},
    {"crash_seen", "0"},
    {"crew_pets", "true", "appearance", "Crew pets"_t, "Give each teammate a character"_t},
    {"custom_theme", ""},
    {"dither_backdrop", "true", "appearance", "ASCII horizon"_t,
     "Move the pointer over the letters or click for a ripple"_t},
    {"email_to", ""},
    {"extra_export", "true", "extras", "Export to Markdown"_t,
     "Save a task as a file you can share. Command output is left out"_t},
    {"extra_find", "true", "extras", "Find in conversation"_t,
     "Search the open task and step through the matches"_t},
    {"extra_palette", "true", "extras", "Command palette"_t,
     "Jump to any task, action or setting by typing its name"_t},
    {"extra_prompts", "true", "extras", "Saved prompts"_t,
     "Keep messages you send often and insert them again"_t},
    {"extra_retry", "true", "extras", "Try again with another model"_t,
     "Send your last message to a different model, in the same task"_t},
    {"hidden_projects", "[]"},
    {"idle_pixel", "true", "appearance", "Horizon motion"_t,
     "Let the characters shimmer and react to your pointer"_t},
    {"image_model", "", "runtime", "Image generation"_t, "Provider used when generating or editing images"_t},
    {"keep_awake", "true", "general", "Keep computer awake while a task runs"_t,
     "Prevents idle sleep during active tasks"_t},
    {"known_projects", "[]"},
    {"language", "", "general", "Language"_t, "Menus, messages and the agent"_t},
    {"last_cwd", ""},
    {"last_model", ""},
    {"max_concurrent_agents", "8", "runtime", "Max parallel agents"_t,
     "Maximum concurrent Crew agents and parallel delegations"_t},
    {"memory_enabled", "true", "memory", "Enable persistent memory"_t,
     "Retrieve relevant preferences and project decisions across sessions without bloating every prompt"_t},
    {"memory_md_migrated", "false"},
    {"notifications", "true", "general", "Notify when a task finishes"_t,
     "Only while Zelk is in the background"_t},
    {"onboarded", "false"},
    {"persistent_mode", "false", "runtime", "Persistent mode"_t,
     "Keep working autonomously, self-heal errors, and verify before finishing"_t, next_task},
    {"pets", ""},
    {"pinned_threads", "[]"},
    {"profile_role", ""},
    {"project_names", "{}"},
    {"prompt_caching", "true", "runtime", "Prompt caching"_t,
     "Reuse system prompt, skills, and conversation prefixes across turns to cut latency and input token "
     "cost"_t,
     next_task},
    {"reduced_motion", "false", "general", "Reduced motion"_t,
     "Pause automatic character motion and reduce transitions"_t},
    {"remote_control", "false", "general", "Desktop remote control"_t,
     "Allow paired mobile or web clients to remote-control this desktop instance."_t},
    {"remote_server_port", "7331"},
    {"reply_font", "", "general", "Reply font"_t},
    {"rounded_canvas", "true", "appearance", "Rounded canvas"_t,
     "Frame pages inside a soft rounded canvas"_t},
    {"route", "[]"},
    {"route_on", "false", "general", "Switch models when one fails"_t,
     "When a model is rate limited, out of room or down, Route moves the same chat, with its history, to "
     "your next model and tries again."_t},
    {"run_budget", "\"standard\"", "runtime", "Agent limits"_t, {}, next_task},
    {"saved_prompts", "[]"},
    {"show_task_title", "true", "appearance", "Show new task title"_t, "What shall we work on?"_t},
    {"sound", "true", "general", "Play a sound when a task finishes"_t,
     "Plays the Zelk chime when a task completes"_t},
    {"telegram_models", ""},
    {"telegram_owner", ""},
    {"theme", "\"dark\"", "appearance", "Theme"_t},
    {"trivial_fast_path", "true", "runtime", "Compact greeting context"_t,
     "Trim heavy workspace dumps on simple greetings like 'hi' while keeping full skills, thinking, and "
     "tools active for real tasks"_t,
     next_task},
    {"use_account_name", "false", "appearance", "Use my name"_t,
     "Occasionally greet me by my local account name when memory is on"_t},
    {"video_model", "", "runtime", "Video generation"_t, "Honest routing to configured video provider"_t},
    {"worktrees", "[]"},
};
// `preference` searches by halves, so a row in the wrong place could be missed although it is
// there; this stops the build instead. The order is by character, not by page or meaning:
// "language" comes before "last_cwd" because n comes before s. Equal neighbours count as sorted,
// so a key entered twice would pass here, and the search would give the first of the two.
static_assert(std::ranges::is_sorted(kPreferences, {}, &Preference::key));

}  // namespace

// The table is fixed when the program is built and lasts as long as it runs, so the span and the
// pointers into it may be kept, from any thread. Rows come in the order of their keys, and those
// without a page are among them: whoever fills a page has to choose by `page` and arrange the
// rows.
std::span<const Preference> preferences() { return kPreferences; }

// Null for a key that has no row, so callers must check. That is no error: the store also takes
// keys that aren't listed here, such as the "count" of its test, and those simply have no default.
// Keys must match exactly, capitals included.
const Preference* preference(std::string_view key) {
    auto found = std::ranges::lower_bound(kPreferences, key, {}, &Preference::key);
    // The search gives the first key that isn't smaller than the one asked for, which may be
    // another: "sounds" lands on "telegram_models", and "zoom" on the end. So the end is ruled out
    // first, as nothing may be read there, and then the key is compared.
    return found != std::end(kPreferences) && found->key == key ? found : nullptr;
}

}  // namespace zelk::background

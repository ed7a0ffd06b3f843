/*
 * Lists the pages of the settings in one constant table that settings_pages() lends out as a span.
 * An entry joins a page's id, name, icon and group to the function that draws it and, for some, to
 * one that goes with entering it, further phrases and a badge.
 */
#include "app/extensions/extensions.h"
#include "app/memory/memory_page.h"
#include "app/pets/pet_page.h"
#include "app/settings/import_page.h"
#include "app/settings/pages.h"
#include "app/settings/providers_page.h"
#include "app/state/page.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

// The pages of a group share one constant, so its name can't differ between them.
constexpr Phrase kPreferences = "Preferences"_t, kIntelligence = "Intelligence"_t,
                 kExtensions = "Extensions"_t;

// Filled by position: nullptr holds the place of the enter function where phrases or a badge
// follow, as for "runtime". The pages of a group stand side by side, and "about" has no group. The
// third word is also what the window tests click by, as in "nav-s-providers".
constexpr SettingsPage kSettingsPages[] = {
    {"general",
     "General"_t,
     "s-general",
     kPreferences,
     general_page,
     enter_general,
     {"Remote server & mobile"_t, "Proxy"_t, "Local cache"_t}},
    {"appearance", "Appearance"_t, "s-appearance", kPreferences, appearance_page, nullptr, {"Color mode"_t}},
    {"memory", "Memory"_t, "mem-leaf", kPreferences, memory_page},
    {"extras", "Extras"_t, "puzzle", kPreferences, extras_page},
    {"pets", "Pet"_t, "cat", kPreferences, pets_page},
    {"import", "Import"_t, "download", kPreferences, import_page},
    {"shortcuts", "Shortcuts"_t, "s-shortcuts", kPreferences, shortcuts_page},
    {kProvidersPage,
     "Providers"_t,
     "s-providers",
     kIntelligence,
     providers_page,
     enter_providers,
     {"API keys"_t}},
    {"runtime",
     "Agent & Runtime"_t,
     "s-runtime",
     kIntelligence,
     runtime_page,
     nullptr,
     {"Auto-compaction threshold"_t, "Reasoning effort"_t},
     "Beta"},
    {"usage", "Usage"_t, "s-usage", kIntelligence, usage_page, enter_usage_page},
    {"connectors", "Connectors"_t, "plug", kExtensions, connectors_page, nullptr, {"Telegram Bot"_t}},
    {"servers", "MCP servers"_t, "s-mcp", kExtensions, servers_page},
    {"skills", "Skills"_t, "s-skills", kExtensions, skills_page, read_skills},
    {"subagents", "Subagents and rules"_t, "agent", kExtensions, helpers_page},
    {"plugins", "Plugins"_t, "s-hooks", kExtensions, hooks_page},
    {"about", "About"_t, "s-about", {}, about_page, nullptr, {"Crash reports"_t}}};

}  // namespace

// The table is a constant of static storage, so the span stays valid while the program runs.
std::span<const SettingsPage> settings_pages() { return kSettingsPages; }

}  // namespace zelk::app

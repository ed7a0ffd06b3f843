#include "app/extensions/extensions.h"
#include "app/memory/memory_page.h"
#include "app/pets/pet_page.h"
#include "app/settings/import_page.h"
#include "app/settings/pages.h"
#include "app/settings/providers_page.h"
#include "app/state/page.h"

namespace zelk::app {
namespace {

constexpr std::string_view kPreferences = "Preferences", kIntelligence = "Intelligence",
                           kExtensions = "Extensions";

constexpr SettingsPage kSettingsPages[] = {
    {"general", "General", "s-general", kPreferences, general_page, enter_general},
    {"appearance", "Appearance", "s-appearance", kPreferences, appearance_page},
    {"memory", "Memory", "mem-leaf", kPreferences, memory_page},
    {"extras", "Extras", "puzzle", kPreferences, extras_page},
    {"pets", "Pet", "cat", kPreferences, pets_page},
    {"import", "Import", "download", kPreferences, import_page},
    {"shortcuts", "Shortcuts", "s-shortcuts", kPreferences, shortcuts_page},
    {kProvidersPage, "Providers", "s-providers", kIntelligence, providers_page, enter_providers},
    {"runtime", "Agent & Runtime", "s-runtime", kIntelligence, runtime_page, nullptr, "Beta"},
    {"usage", "Usage", "s-usage", kIntelligence, usage_page, enter_usage_page},
    {"connectors", "Connectors", "plug", kExtensions, connectors_page},
    {"servers", "MCP servers", "s-mcp", kExtensions, servers_page},
    {"skills", "Skills", "s-skills", kExtensions, skills_page, read_skills},
    {"subagents", "Subagents and rules", "agent", kExtensions, helpers_page},
    {"plugins", "Plugins", "s-hooks", kExtensions, hooks_page},
    {"about", "About", "s-about", "", about_page}};

}  // namespace

std::span<const SettingsPage> settings_pages() { return kSettingsPages; }

}  // namespace zelk::app

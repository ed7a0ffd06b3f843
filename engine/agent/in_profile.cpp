/*
 * Applies an agent profile to a session: its permission mode, its MCP servers and its tools.
 * load_profile finds a profile by name, and the functions after it each narrow or choose one thing
 * by it. snapshot_of keeps what a session began with, and restore_profile builds the profile again
 * from that. Limits then come from the snapshot, and only the prompt is read anew from where the
 * profile lives.
 */
#include "engine/agent/in_profile.h"

#include <algorithm>

#include "base/contains.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/config/profiles/find_profile.h"
#include "engine/config/words.h"
#include "engine/tools/mcp/folder_servers.h"

namespace zelk::agent {
namespace {

using config::AgentProfile;
using config::ProfileSource;
using From = sessions::ProfileSnapshot::From;

void trace_profile(const AgentProfile& profile) {
    for (const AgentProfile::IgnoredKey& ignored : profile.ignored)
        trace("profile", "{}: {} is ignored: {}", profile.name, ignored.key, ignored.reason);
    // Tools show as "*" when the profile has no list; an empty list shows as nothing, which is a
    // different case.
    trace("profile", "profile_resolved {} source={} prompt={} tools={}", profile.name,
          config::profile_source_word(profile.source),
          profile.prompt.empty()    ? "zelk"
          : profile.replaces_prompt ? "replace"
                                    : "append",
          profile.tools ? join(*profile.tools, ",") : "*");
}

}  // namespace

// Null is a success: no name, or "main", means no profile. A profile that can't be found or read
// is an error instead, so callers must tell the two apart.
Result<ProfileRef> load_profile(const std::string& workspace, const std::string& name) {
    if (name.empty() || name == "main") return nullptr;
    auto profile = config::find_profile(config::ProfilePlaces::of(workspace), name);
    if (!profile) {
        trace("profile", "profile_failed {}: {}", name, profile.error().text);
        return std::unexpected(std::move(profile).error());
    }
    trace_profile(*profile);
    return std::make_shared<const AgentProfile>(*std::move(profile));
}

// The launch's mode beats the profile's, and the profile's beats `otherwise`. With A as the base,
// B in the profile and C at launch, the result is C; without C it is B, and without B it is A.
PermissionMode mode_in_profile(const AgentProfile& profile, PermissionMode otherwise,
                               const std::optional<PermissionMode>& of_launch) {
    const PermissionMode mode = profile.permission_mode.value_or(otherwise);
    trace("profile", "profile_mode {} base={} effective={}", profile.name,
          config::permission_mode_word(otherwise), config::permission_mode_word(mode));
    if (!of_launch || *of_launch == mode) return mode;
    trace("profile", "profile_mode_launch_wins effective={} launch={}", config::permission_mode_word(mode),
          config::permission_mode_word(*of_launch));
    return *of_launch;
}

// No list in the profile leaves the servers alone, while an empty one still narrows them. The
// workshop gets another pointer, so whoever copied the old one keeps the wider set.
void narrow_servers(tools::Workshop& workshop, const AgentProfile& profile) {
    if (workshop.servers && profile.mcp_servers)
        workshop.servers = workshop.servers->narrowed(*profile.mcp_servers);
}

tools::ToolSet tools_in_profile(tools::ToolSet all, const AgentProfile& profile,
                                const config::Settings& settings) {
    // No list means all tools. An empty list still goes through the filter below.
    if (!profile.tools) return all;
    // What waits in the toolbox, and the servers' tools, are reached only through it.
    const bool needs_toolbox = !contains(*profile.tools, "!toolbox") &&
                               ((profile.mcp_servers && !profile.mcp_servers->empty()) ||
                                std::ranges::any_of(settings.tools_on_demand, [&](const std::string& tool) {
                                    return config::is_listed(profile.tools, tool);
                                }));
    // `all` is shared and stays untouched; the chosen tools are copied in their order. If a
    // profile lists a tool that the settings keep on demand, the toolbox comes along unlisted,
    // unless "!toolbox" is in the list.
    auto some = std::make_shared<std::vector<tools::Tool>>();
    for (const tools::Tool& tool : *all) {
        const std::string& name = tool.definition.name;
        if (config::is_listed(profile.tools, name) || (name == "toolbox" && needs_toolbox))
            some->push_back(tool);
    }
    return some;
}

// The prompt is left out, so restore_profile has to look for it again. The cast, and the one back
// there, need both enums to keep the same numbers.
sessions::ProfileSnapshot snapshot_of(const AgentProfile& profile) {
    return {.from = static_cast<From>(profile.source),
            .mod = profile.mod,
            .permission_mode = profile.permission_mode,
            .tools = profile.tools,
            .mcp_servers = profile.mcp_servers};
}

ProfileRef restore_profile(const std::string& workspace, const std::string& name,
                           const sessions::ProfileSnapshot& began) {
    AgentProfile profile{.source = static_cast<ProfileSource>(began.from),
                         .name = name,
                         .mod = began.mod,
                         .permission_mode = began.permission_mode,
                         .tools = began.tools,
                         .mcp_servers = began.mcp_servers};
    config::ProfilePlaces places = config::ProfilePlaces::of(workspace);
    // The search is held to where the profile came from, so that one of the same name elsewhere
    // can't lend its prompt. For a home profile the workspace is taken out; mods are still
    // searched, and the source check below catches those.
    if (began.from == From::home) places.workspace.clear();
    if (began.from == From::project) places = {.home = {}, .mods = {}, .workspace = workspace};
    if (began.from == From::mod) {
        auto of_mod = std::make_shared<config::mods::ModSet>();
        // Only mods with the recorded name stay. If it is gone, the set is empty and the outcome
        // is "not_loaded".
        for (const config::mods::ModRef& mod : places.mods->mods)
            if (mod->name == began.mod) of_mod->mods.push_back(mod);
        places = {.home = {}, .mods = std::move(of_mod), .workspace = {}};
    }
    auto now = config::find_profile(places, name);
    const std::string_view outcome = !now                            ? "not_loaded"
                                     : now->source != profile.source ? "not_in_source"
                                                                     : "read";
    // In the other two cases the prompt stays empty, but the snapshot's mode, tools and servers
    // still hold. So this never fails and never returns null, unlike load_profile.
    if (outcome == "read") {
        profile.prompt = std::move(now->prompt);
        profile.replaces_prompt = now->replaces_prompt;
    }
    trace("profile", "profile_restored {} source={} outcome={}", name,
          config::profile_source_word(profile.source), outcome);
    return std::make_shared<const AgentProfile>(std::move(profile));
}

}  // namespace zelk::agent

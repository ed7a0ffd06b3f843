/*
 * Looks up an agent profile by name and lists the profiles there are, from the home folder, the
 * enabled mods, the workspace and the built-in ones, in falling order of precedence. "main" is the
 * exception and is always built in. A name that several mods define belongs to none of them:
 * find_profile fails on it unless home has it, and list_profiles leaves it out. The two functions
 * each spell out this order, so a change to one needs the same change in the other.
 */
#include "engine/config/profiles/find_profile.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <map>

#include "base/contains.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/config/mods/contents.h"

namespace zelk::config {
namespace {

constexpr size_t kMostInFolder = 128;  // of a list: a repository may have any number

AgentProfile built_in(std::string_view name) {
    return {.source = ProfileSource::built_in,
            .name = std::string(name),
            .description =
                name == "main" ? "zelk itself, with every tool" : "A copy of the agent that starts it"};
}

std::string agents_of(const mods::Mod& mod) { return join_path(mod.folder, mods::kProfiles); }
std::string agents_of_workspace(const std::string& workspace) { return join_path(workspace, ".zelk/agents"); }

// Asks only whether the file is there. One that cannot be read or parsed still counts, and its
// fault comes up when the profile is read.
bool has_profile(const std::string& agents, const std::string& name) {
    return ::access(join_path(join_path(agents, name), "profile.json").c_str(), F_OK) == 0;
}

Result<std::optional<AgentProfile>> read_of_mod(const mods::Mod& mod, const std::string& name,
                                                ProfileParts parts = ProfileParts::all) {
    auto profile = TRY(read_profile(agents_of(mod), name, ProfileSource::mod, mod.folder, parts));
    if (profile) profile->mod = mod.name;
    return profile;
}

// Goes through all mods before it reads a profile, so a clash is found without opening either
// file, and the error can name every mod involved.
Result<std::optional<AgentProfile>> find_in_mods(const mods::ModSet& set, const std::string& name) {
    std::vector<mods::ModRef> found;
    std::vector<std::string> names;
    for (const mods::ModRef& mod : set.mods) {
        if (!has_profile(agents_of(*mod), name)) continue;
        found.push_back(mod);
        names.push_back(mod->name);
    }
    if (found.empty()) return std::nullopt;
    if (found.size() == 1) return read_of_mod(*found[0], name);
    return fail("InvalidProfile",
                fmt::format("profile '{}' is defined by multiple mods ({}); remove or disable one", name,
                            join(names, ", ")));
}

// Names of folders that may be profiles.
std::vector<std::string> names_in_agents(const std::string& agents, bool& limited) {
    // The error of any step is carried to the check of names, so a folder that is missing or
    // cannot be opened gives an empty list and not a failure.
    auto real = real_path(agents);  // people keep their own in a repository, too
    auto folder = real ? Folder::open(*real) : std::unexpected(real.error());
    auto names = folder ? folder->names() : std::unexpected(folder.error());
    if (!names) return {};
    std::erase_if(*names,
                  [](const std::string& name) { return !mods::is_profile_name(name) || name == "main"; });
    // Sorting before the cut keeps the first 128 by name, whatever order the file system gives.
    // The cut in turn comes before has_profile, which asks the disk once for each name, so those
    // questions are limited too.
    std::ranges::sort(*names);
    if (names->size() > kMostInFolder) {
        names->resize(kMostInFolder);
        // Only ever set, never cleared, so one flag can gather the answer over several folders.
        limited = true;
    }
    std::erase_if(*names, [&](const std::string& name) { return !has_profile(agents, name); });
    return *std::move(names);
}

}  // namespace

ProfilePlaces ProfilePlaces::of(const std::string& workspace) {
    return {.home = state_path("agents"), .mods = mods::enabled_mods(), .workspace = workspace};
}

// The first place that has the name wins, and an empty path or a null set skips its place. TRY
// also ends the search on a profile that is there but faulty, so a broken one in home is reported
// and not quietly replaced by a mod's.
Result<AgentProfile> find_profile(const ProfilePlaces& places, const std::string& name) {
    TRY(check_profile_name(name));
    if (name == "main") return built_in(name);
    if (!places.home.empty()) {
        auto own = TRY(read_profile(places.home, name, ProfileSource::home));
        if (own) return *std::move(own);
    }
    if (places.mods) {
        auto theirs = TRY(find_in_mods(*places.mods, name));
        if (theirs) return *std::move(theirs);
    }
    if (!places.workspace.empty()) {
        auto project = TRY(read_profile(agents_of_workspace(places.workspace), name, ProfileSource::project,
                                        places.workspace));
        if (project) return *std::move(project);
    }
    // Comes after the folders, so that a person, a mod or a project can put their own "agent" in
    // its place, which they cannot do with "main".
    if (name == "agent") return built_in(name);
    std::vector<std::string> names;
    for (const AgentProfile& profile : list_profiles(places).profiles) names.push_back(profile.name);
    return fail("InvalidProfile",
                fmt::format("no profile named '{}'. Profiles: {}", name, join(names, ", ")));
}

ProfileList list_profiles(const ProfilePlaces& places) {
    ProfileList all;
    constexpr auto kForList = ProfileParts::without_prompt;
    std::map<std::string, AgentProfile> found;
    // A faulty profile is traced and passed over, so that it does not spoil the list. emplace
    // keeps an entry that is already there, so the places must be taken in order of precedence.
    auto take = [&](Result<std::optional<AgentProfile>> profile) {
        if (profile && *profile)
            found.emplace((*profile)->name, std::move(**profile));
        else if (!profile)
            trace("profile", "not listed: {}", profile.error().text);
    };
    if (!places.home.empty())
        for (const std::string& name : names_in_agents(places.home, all.limited))
            take(read_profile(places.home, name, ProfileSource::home, {}, kForList));
    // Gathers who claims each name before anything is read. If mods a and b both have "x", its
    // list has two entries and neither is taken; the workspace step below needs these claims as
    // well.
    std::map<std::string, std::vector<mods::ModRef>> of_mods;
    if (places.mods)
        for (const mods::ModRef& mod : places.mods->mods)
            for (const std::string& name : names_in_agents(agents_of(*mod), all.limited))
                of_mods[name].push_back(mod);
    for (const auto& [name, mods] : of_mods)
        if (mods.size() == 1 && !found.contains(name)) take(read_of_mod(*mods[0], name, kForList));
    if (!places.workspace.empty()) {
        const std::string agents = agents_of_workspace(places.workspace);
        for (const std::string& name : names_in_agents(agents, all.limited))
            if (!found.contains(name) && !of_mods.contains(name))  // nobody's where two mods claim it
                take(read_profile(agents, name, ProfileSource::project, places.workspace, kForList));
    }
    // emplace leaves an "agent" found above alone. "main" cannot have been found, since
    // names_in_agents drops it.
    for (std::string_view name : {"main", "agent"}) found.emplace(name, built_in(name));
    // The map is ordered by name, so the list comes out sorted, with the built-in profiles among
    // the others.
    for (auto& [name, profile] : found) all.profiles.push_back(std::move(profile));
    return all;
}

}  // namespace zelk::config

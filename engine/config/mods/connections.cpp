/*
 * Merges the connections that mods declare into those of the settings and puts every reason for
 * leaving one out into a list of problems. add_connections first tells the faults of the set, then
 * gathers the connections of all readable mods through connections_of, and only then decides on
 * each of them. Gathering comes first because a clash between two mods shows only when all claims
 * are known.
 */
#include "engine/config/mods/connections.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/config/connection_checks.h"

namespace zelk::config::mods {
namespace {

constexpr size_t kMostConnections = 32;  // of settings and mods together

// The mod must have a fault, as it's read unchecked. The more exact manifest text goes before the
// general one of fault_text.
std::string settings_words(const InstalledMod& mod) {
    if (*mod.fault == "BothLinks") return "has both enabled and disabled links; skipped.";
    const std::string_view text = manifest_error_text(mod.fault->name);
    return std::string(text.empty() ? fault_text(mod.fault->name) : text);
}

}  // namespace

Result<std::vector<Connection>> connections_of(const ModRef& mod) {
    std::vector<Connection> found;
    for (auto [id, entry] : mod->manifest.connections().members()) {
        Connection connection = TRY(parse_connection(id, entry, mod));
        found.push_back(std::move(connection));
    }
    return found;
}

void add_connections(const ModSet& set, std::vector<Connection>& connections,
                     std::vector<SettingsProblem>& problems) {
    auto tell = [&](std::string text) {
        problems.push_back({SettingsProblem::Code::mod_connection_problem, false, std::move(text)});
    };
    if (!set.unreadable.empty())
        tell(fmt::format("mods folder could not be read: {}.", error_reason(set.unreadable)));
    for (const InstalledMod& mod : set.faults)
        tell(fmt::format("mod {}: {}", printable(mod.name), settings_words(mod)));
    std::vector<Connection> theirs;
    for (const ModRef& mod : set.mods) {
        auto found = connections_of(mod);
        // One bad entry drops all connections of its mod. Such a mod claims no names either, so
        // another mod may still bring them.
        if (!found) {
            tell(fmt::format("mod {}: providers.{}.", mod->name, found.error().text));
            continue;
        }
        std::ranges::move(*found, std::back_inserter(theirs));
    }
    if (set.over_limit) tell(over_limit_notice());

    // A copy from before the loop, since connections grows inside it and only names from the
    // settings may count as already taken there.
    const std::vector<Connection> own = connections;
    for (size_t i = 0; i < theirs.size(); ++i) {
        const std::string &id = theirs[i].id, &mod = theirs[i].mod->name;
        if (find_connection(own, id)) {
            tell(fmt::format("mod {}: provider {} is already in {}; using settings.", mod, id,
                             user_settings_label()));
            continue;
        }
        std::vector<std::string> claimed_by;
        for (const Connection& other : theirs)
            if (other.id == id && !contains(claimed_by, other.mod->name))
                claimed_by.push_back(other.mod->name);
        // Mods a and b that both claim x come by here twice, each time with a, b in claimed_by.
        // The turn of a tells it and the turn of b is skipped.
        if (claimed_by.size() > 1) {
            if (claimed_by[0] != mod) continue;  // told before
            tell(claimed_by.size() == 2
                     ? fmt::format("provider {} is defined by both mod {} and mod {}; neither loaded.", id,
                                   claimed_by[0], claimed_by[1])
                     : fmt::format("provider {} is defined by mods {}; none loaded.", id,
                                   join(claimed_by, ", ")));
        } else if (connections.size() >= kMostConnections) {
            // With 30 connections in the settings and 3 from mods, the first two are added and the
            // third ends here.
            tell(fmt::format("mod {}: provider {} skipped; zelk supports at most {} custom connections.", mod,
                             id, kMostConnections));
        } else {
            connections.push_back(theirs[i]);
        }
    }
}

}  // namespace zelk::config::mods

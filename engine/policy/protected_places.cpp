/*
 * Compares the components of a path with a short table of places, by text alone: the disk isn't
 * asked and links aren't followed.
 */
#include "engine/policy/protected_places.h"

#include <algorithm>
#include <span>
#include <vector>

#include "base/text/cut.h"

namespace zelk::policy {
namespace {

// Components that stand one after the other, anywhere in a path.
constexpr std::string_view kPlaces[][3]{{".git", "hooks"},
                                        {".git", "config"},
                                        {".git", "config.worktree"},
                                        {".zelk", "hooks.json"},  // which may watch over the agent itself
                                        {".claude", "settings.json"},
                                        {".claude", "settings.local.json"},
                                        {".ssh", "authorized_keys"},
                                        {".ssh", "config"},
                                        {"Library", "LaunchAgents"},
                                        {"Library", "LaunchDaemons"},
                                        {".config", "autostart"},
                                        {".config", "fish", "config.fish"},
                                        {".zshrc"},
                                        {".bashrc"},
                                        {".bash_profile"},
                                        {".profile"}};

}  // namespace

// What lies below a place counts as well: `/w/.git/hooks/pre-commit` matches {".git", "hooks"},
// while `/w/.git/x/hooks` doesn't, as the two have to be neighbours.
bool is_protected_place(std::string_view path) {
    std::vector<std::string_view> components = split(path, '/');
    // The leading slash and doubled slashes leave empty components, which would part neighbours:
    // `.git//hooks` has to match too.
    std::erase(components, "");
    return std::ranges::any_of(kPlaces, [&](auto& place) {
        // Shorter places are filled up with empty strings, which no component equals by now.
        // {".zshrc"} has two, so 3 - 2 = 1 component is searched for.
        const auto size = 3 - std::ranges::count(place, "");
        return !std::ranges::search(components, std::span(place, size)).empty();
    });
}

}  // namespace zelk::policy

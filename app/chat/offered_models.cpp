/*
 * Merges the engine's model choices with the live lists of the providers, in the order of the
 * engine's choices. The provider is the part of a value before its first slash. Where a provider
 * has a live list, that list replaces its engine choices at the place of the first of them. Live
 * providers that the engine doesn't name come last.
 */
#include "app/chat/offered_models.h"

#include <algorithm>
#include <set>

#include "base/contains.h"

namespace zelk::app {

std::vector<ConfigChoice> offered_models(const ConfigOption& option, const background::LiveModels& live) {
    std::vector<ConfigChoice> models;
    std::set<std::string> shown;  // providers whose own list stands there already
    auto add_live = [&](const std::string& provider, std::vector<std::string> ids, const std::string& group) {
        const std::string &now = option.current_value, start = provider + "/";
        // A chosen model stays in the picker though its provider no longer lists it.
        if (now.starts_with(start) && !contains(ids, now.substr(start.size())))
            ids.insert(ids.begin(), now.substr(start.size()));
        for (const std::string& id : ids) {
            // The engine may know more about it.
            const auto known = std::ranges::find(option.choices, start + id, &ConfigChoice::value);
            models.push_back(
                known != option.choices.end()
                    ? *known
                    : ConfigChoice{.value = start + id, .name = id, .group = group, .efforts = {}});
        }
    };
    std::set<std::string> named;
    for (const ConfigChoice& choice : option.choices) {
        const size_t slash = choice.value.find('/');
        const std::string provider = slash == choice.value.npos ? "" : choice.value.substr(0, slash);
        named.insert(provider);
        // The models of a silent provider go, but not the one in use.
        if (contains(live.silent, provider) && choice.value != option.current_value) continue;
        const auto served = live.by_provider.find(provider);
        if (served == live.by_provider.end())
            models.push_back(choice);
        else if (shown.insert(provider).second)
            add_live(provider, served->second, choice.group);
    }
    for (const auto& [provider, ids] : live.by_provider)
        if (!named.contains(provider)) add_live(provider, ids, provider);
    return models;
}

}  // namespace zelk::app

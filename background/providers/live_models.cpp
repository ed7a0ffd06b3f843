#include "background/providers/live_models.h"

#include <algorithm>

#include "background/engine/engine_files.h"
#include "background/providers/model_list.h"
#include "base/process/environment.h"
#include "base/sync/at_once.h"
#include "base/text/cut.h"

namespace zelk::background {
namespace {

// A key that was given counts, also when it is blank: then there is none.
std::string key_of(std::string_view provider, json::Value connection, json::Value keys) {
    if (auto saved = keys[provider].string()) return trim(*saved).empty() ? "" : std::string(*saved);
    const std::string variable(connection["auth"]["env"].text());
    if (variable.empty()) return {};
    const std::string_view value = environment_variable(variable.c_str());
    return trim(value).empty() ? "" : std::string(value);
}

std::vector<ModelQuery> queries() {
    std::vector<ModelQuery> found;
    const json::Document settings = read_engine_settings(), keys = read_provider_keys();
    for (auto [id, connection] : settings["providers"].members()) {
        if (id == "apple" || !connection["base_url"].string()) continue;
        ModelQuery query{.provider = std::string(id),
                         .protocol = std::string(connection["protocol"].text()),
                         .base_url = std::string(connection["base_url"].text()),
                         .key = key_of(id, connection, keys.root())};
        while (query.base_url.ends_with('/')) query.base_url.pop_back();
        if (connection["auth"]["type"].text() == "bearer" && query.key.empty()) continue;
        found.push_back(std::move(query));
    }
    return found;
}

}  // namespace

LiveModels find_live_models(const Cancel& cancel) {
    const std::vector<ModelQuery> asked = queries();
    std::vector<ListedModels> answers(asked.size());
    at_once(asked.size(), "live-models", [&](size_t i) { answers[i] = list_models(asked[i], cancel); });
    LiveModels live;
    for (size_t i = 0; i < asked.size(); ++i) {
        std::vector<std::string>& ids = answers[i].ids;
        std::ranges::sort(ids);
        if (!ids.empty())
            live.by_provider[asked[i].provider] = std::move(ids);
        else if (answers[i].is_local)
            live.silent.push_back(asked[i].provider);
    }
    return live;
}

}  // namespace zelk::background

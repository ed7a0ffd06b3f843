/*
 * Keeps an ordered list of models in the store under one key and picks from it the next one to
 * try. The two functions that alter the list go through `change`, which reads it, lets them edit
 * it and writes it back. next_route_model doesn't touch the store: the caller gives it the list,
 * what is offered and what was tried.
 */
#include "app/state/model_route.h"

#include <algorithm>
#include <functional>

#include "base/contains.h"
#include "base/json/members.h"
#include "base/text/characters.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

constexpr std::string_view kRoute = "route";
constexpr size_t kLongestSummary = 120;

// Reading and writing happen inside one edit of the store, so `act` works on the list as that edit
// sees it and not on an older copy.
Result<void> change(background::AppStore& store, const std::function<void(std::vector<std::string>&)>& act) {
    return store.change([&](background::StoreEdit& edit) {
        std::vector<std::string> models = json::read_texts(edit.pref(kRoute));
        act(models);
        edit.set_list(kRoute, models);
    });
}

}  // namespace

std::vector<std::string> model_route(const background::AppStore& store) {
    return json::read_texts(store.pref(kRoute));
}

Result<void> toggle_route_model(background::AppStore& store, std::string_view model) {
    return change(store, [&](std::vector<std::string>& models) {
        if (auto found = std::ranges::find(models, model); found != models.end())
            models.erase(found);
        else
            models.emplace_back(model);
    });
}

Result<void> raise_route_model(background::AppStore& store, std::string_view model) {
    return change(store, [&](std::vector<std::string>& models) {
        // "c" in a, b, c gives a, c, b. The first one, or one that isn't in the list, leaves the
        // order as it is.
        auto found = std::ranges::find(models, model);
        if (found != models.end() && found != models.begin()) std::iter_swap(found, found - 1);
    });
}

std::string next_route_model(const std::vector<std::string>& route, const std::vector<std::string>& offered,
                             const std::vector<std::string>& tried) {
    // The order of the route decides, not that of `offered`.
    for (const std::string& model : route)
        if (contains(offered, model) && !contains(tried, model)) return model;
    return {};
}

std::string error_summary(std::string_view text) {
    const std::string_view line = trim(text.substr(0, text.find('\n')));
    // Counts characters and not bytes, so no letter is cut in two. A line of 120 stays whole; one
    // of 121 keeps 120 and gets the "…".
    if (count_characters(line) <= kLongestSummary) return std::string(line);
    return std::string(first_characters(line, kLongestSummary)) + "…";
}

}  // namespace zelk::app

#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/providers/provider.h"

namespace zelk::providers {

using FetchModels = std::function<Result<std::vector<ModelInfo>>()>;

// What the server at that address lists for that login: one list for the whole process. `fetch` gets it on a
// thread of its own, and anew when it is older than five minutes; until then, and after a failure, the last
// list serves. Timeout: it comes later, for who asks then. Cancelled, and what `fetch` says.
Result<std::vector<ModelInfo>> listed_models(const std::string& address, const ResolvedCredential& login,
                                             FetchModels fetch, const Cancel& cancel, Deadline deadline);

// How the last load for that login went wrong; without a name: it didn't. Newer lists come by themselves.
Error last_list_error(const ResolvedCredential& login);

// For who opens a list: lists that are older than a few seconds are due now.
void hurry_lists();
// Waits for those that are on their way. False: there was none.
bool await_lists(const Cancel& cancel);

// How the list that was asked for last stands, for reports about faults.
struct CatalogueState {
    std::string_view state = "idle";  // "ready", "failed", "loading"
    size_t entries{};
    int64_t asked_at_ms{};  // 0: never
    std::optional<Error> failure{};
};
CatalogueState catalogue_state();

}  // namespace zelk::providers

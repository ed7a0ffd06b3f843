#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "base/sync/cancel.h"
#include "engine/config/key_files.h"

// Which models a provider has, by its own list.
namespace zelk::background {

struct ModelQuery {
    std::string provider;  // its id
    std::string protocol, base_url;
    std::string key;  // empty: none
};
struct ListedModels {
    bool is_local = false;  // served on this computer
    std::vector<std::string> ids;
};
// Takes up to eight seconds; on a worker. A server that can't be reached, or answers something else, has
// none.
ListedModels list_models(const ModelQuery& query, const Cancel& cancel);

// The chat models of such a list, in its order.
std::vector<std::string> model_ids(json::Value list);

// What a connected provider says of a key. On a worker, for up to twelve seconds.
config::KeyCheck try_key(std::string_view provider, std::string_view key, const Cancel& cancel);

// For a connection that has been made without a model: new tasks begin with the first that it lists. On a
// worker.
enum class FirstModel { had_one, chosen, none_listed };
FirstModel choose_first_model(std::string_view provider, const Cancel& cancel);

}  // namespace zelk::background

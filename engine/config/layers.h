#pragma once
#include <string_view>

#include "base/error.h"
#include "base/json/json.h"
#include "engine/config/settings.h"

// Settings come in layers, each a JSON object with the same keys: .zelk.json in the workspace, settings.json,
// and there the entry of the workspace. A later one changes only what it sets.
namespace zelk::config {

enum class Layer { project, user, workspace };

void set_source(LoadedSettings& loaded, std::string_view key, Source source);

// Lays the object over the settings. The first value that can't be used is the error,
// and then nothing changes.
Result<void> read_layer(const json::Value& object, Layer layer, LoadedSettings& loaded);

// The same, but a layer that can't be used becomes a problem. Which provider the user chose still counts, as
// no other should get the prompt: where that can't be read either, it is an error.
Result<void> apply_layer(const json::Value& object, Layer layer, LoadedSettings& loaded);

Result<std::vector<PermissionRule>> parse_permission_rules(const json::Value& value);
Result<ContextLimits> parse_context_limits(const json::Value& value, const ContextLimits& before = {},
                                           ContextLimit::From from = ContextLimit::From::user);
Result<std::vector<std::string>> parse_symlink_authorities(const json::Value& value);
Result<std::vector<std::string>> read_provider_order(const json::Value& value);
GatewayEndpoint parse_gateway_endpoint(const json::Value& value);
// What is wrong with the object of key shortcuts ("shortcuts.ctrl+c: …"); empty when nothing is.
std::string shortcuts_problem(const json::Value& value);

}  // namespace zelk::config

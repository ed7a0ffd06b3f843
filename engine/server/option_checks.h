#pragma once
#include <expected>
#include <string>

#include "engine/config/run_overrides.h"
#include "engine/providers/provider.h"
#include "engine/server/errors.h"

namespace zelk::server {

// What a model can't do is said with its name, for people and for programs.
rpc::ErrorBody not_offered(std::string_view what, std::string_view capability, const std::string& model);

// Whether the model can do what the command line asks of it; looks into the provider's list only then. A list
// that can't be had refuses nothing but Ultrafast mode.
std::expected<void, rpc::ErrorBody> check_launch_options(
    const config::RunOverrides& overrides, const std::shared_ptr<config::ActiveSettings>& settings,
    const providers::ResolvedCredential& credential, const Cancel& cancel);

}  // namespace zelk::server

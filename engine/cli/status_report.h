#pragma once
#include "base/json/writer.h"
#include "engine/cli/command_table.h"
#include "engine/config/settings.h"
#include "engine/providers/auth/probe.h"

namespace zelk::cli {

// Those of the folder. What of them is ignored stands on standard error.
Result<config::LoadedSettings> load_reported_settings(const std::string& workspace);

// Of settings that name a gateway which can't be used: no other one is asked. Empty: nothing is wrong.
std::string gateway_trouble(const config::Settings& settings);

// Where models come from: "gateway", "Codex subscription", or the connection's name.
std::string source_name(const ProviderRef& provider);

// What `status` and `doctor` tell programs alike: the version, the model, who is signed in…
void write_run_members(json::Writer& out, const std::string& workspace, const config::Settings& settings,
                       const providers::CredentialState& credential);

// `zelk status` and `zelk permissions`: what a run in this folder would go by, without starting one.
Result<int> run_status(const Invocation& invocation);
Result<int> run_permissions(const Invocation& invocation);

}  // namespace zelk::cli

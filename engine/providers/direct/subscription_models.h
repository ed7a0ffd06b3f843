#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "engine/providers/provider.h"

// Which models the subscriptions serve to an account.
namespace zelk::providers {

inline constexpr std::string_view kCodexTitleModel = "gpt-5.6-luna", kGrokTitleModel = "grok-4.5";
inline constexpr std::string_view kGrokClientVersion = "1.0.106";

// HttpStatus with the status, ModelListMalformed, and what the network says.
Result<std::vector<ModelInfo>> fetch_codex_models(const Secret& token, const std::string& account,
                                                  const Cancel& cancel);
Result<std::vector<ModelInfo>> fetch_grok_models(const Secret& token, const std::string& account,
                                                 const Cancel& cancel);

Result<std::vector<ModelInfo>> parse_codex_models(std::string list);
// `modalities`: the list that tells who sees images; without a good one nobody does.
Result<std::vector<ModelInfo>> parse_grok_models(std::string list, std::string modalities);

}  // namespace zelk::providers

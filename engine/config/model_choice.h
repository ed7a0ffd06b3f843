#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "engine/config/settings.h"

namespace zelk::config {

inline constexpr std::string_view kGatewayModel = "google/gemini-4-neon";
inline constexpr std::string_view kPlanModel = "deepseek/deepseek-v4.1-flash";  // for who has Quillet
inline constexpr std::string_view kGoogleModel = "gemini-4-hydrogen";

// The model for a provider when nothing was asked for in this run: the saved one, else the built-in one.
// CodexModelNotSelected, GrokModelNotSelected, ConfiguredModelNotSelected.
Result<std::string> default_model(const Settings& settings, const ProviderRef& provider,
                                  std::string_view gateway_model = kGatewayModel);

// What whoever gets one of these errors is told; empty for others.
std::string missing_model_text(std::string_view error);

// The model of this run: the one asked for, else ZELK_MODEL, else the default.
Result<std::string> choose_model(const Settings& settings, std::string_view asked_for);

// A session keeps a model and provider that were chosen together; what it doesn't keep is told to the user.
enum class ChoiceSource { flag, environment, profile, other };
struct LaunchRequest {
    std::string model;  // empty: none asked for
    ChoiceSource model_source{};
    std::optional<ProviderRef> provider;
    ChoiceSource provider_source{};
    std::string provider_model;  // the one that is set for the provider; empty: none
};
struct LaunchChoice {
    struct Kept {
        std::string model;
        ProviderRef provider;
    };
    std::optional<Kept> kept;
    struct ModelNotKept {
        std::string model;
        std::optional<ProviderRef> provider;
        enum class Reason { provider_from_environment, no_provider } reason{};
    };
    std::optional<ModelNotKept> model_not_kept;
    struct ProviderNotKept {
        ProviderRef provider;
        std::optional<ChoiceSource> model_source;
    };
    std::optional<ProviderNotKept> provider_not_kept;
};
LaunchChoice resolve_launch_choice(const LaunchRequest& request);

// "--model m is not kept for this session: …"; empty when all that was asked for is kept.
std::string not_kept_text(const LaunchChoice& choice);

}  // namespace zelk::config

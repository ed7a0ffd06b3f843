#include "engine/server/option_checks.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/agent/turn/effort.h"
#include "engine/config/active_settings.h"
#include "engine/config/model_choice.h"
#include "engine/server/options.h"

namespace zelk::server {

rpc::ErrorBody not_offered(std::string_view what, std::string_view capability, const std::string& model) {
    std::string code = "LIBZELK_MODEL_UNSUPPORTED_";
    for (const char c : capability) code += static_cast<char>(c - 'a' + 'A');
    return {rpc::kInvalidParams, fmt::format("{} is not available for model \"{}\"", what, printable(model)),
            ErrorData{.code = std::move(code), .model = model, .capability = std::string(capability)}.json()};
}

std::expected<void, rpc::ErrorBody> check_launch_options(
    const config::RunOverrides& overrides, const std::shared_ptr<config::ActiveSettings>& settings,
    const providers::ResolvedCredential& credential, const Cancel& cancel) {
    const bool effort = overrides.effort && *overrides.effort != "auto",
               fast = overrides.fast_mode.value_or(false), ultra = overrides.ultrafast_mode.value_or(false);
    if (!effort && !fast && !ultra) return {};
    const auto now = settings->now();
    const ProviderRef ref = now->settings.provider.value_or(ProviderRef{});
    const std::string model =
        config::choose_model(now->settings, overrides.model.value_or("")).value_or(std::string());
    auto refuse = [&](std::string_view sentence) {
        rpc::ErrorBody error = not_offered("", "ultrafast", model);
        error.message = sentence;
        return std::unexpected(std::move(error));
    };
    const auto provider = providers::select_provider(ref, settings);
    if (ultra && (!provider || ref.kind != ProviderKind::gateway))
        return refuse("Ultrafast mode is unavailable for the selected provider");
    if (!provider) return {};
    const auto list = provider->load_models(credential, cancel);
    if (cancel.requested()) return std::unexpected<rpc::ErrorBody>(errors::request_cancelled);
    const bool verified = list && !list->empty();
    if (ultra && !verified) return refuse("Ultrafast mode requires a verified Sorvane model catalog");
    if (!verified) return {};
    const auto listed = std::ranges::find(*list, model, &providers::ModelInfo::id);
    const providers::ModelInfo info = listed != list->end() ? *listed : provider->model_info(model);
    const ModelChoice choice{.provider = ref, .model = model};
    if (effort && !contains(info.efforts, *overrides.effort)) {
        rpc::ErrorBody error = not_offered("", "effort", model);
        error.message = agent::missing_effort_text(info.efforts, *overrides.effort, model);
        return std::unexpected(std::move(error));
    }
    if (fast && !info.fast.value_or(true)) return std::unexpected(not_offered("Fast mode", "fast", model));
    if (ultra && !offers_ultrafast(choice, info))
        return std::unexpected(not_offered("Ultrafast mode", "ultrafast", model));
    return {};
}

}  // namespace zelk::server

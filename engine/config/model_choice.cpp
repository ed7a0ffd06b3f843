#include "engine/config/model_choice.h"

#include <algorithm>

#include "base/text/display.h"
#include "engine/config/words.h"

namespace zelk::config {

Result<std::string> default_model(const Settings& settings, const ProviderRef& provider,
                                  std::string_view gateway_model) {
    auto saved = std::ranges::find(settings.models, provider_word(provider), &SavedModel::provider);
    if (saved != settings.models.end() && !saved->model.empty()) return saved->model;
    switch (provider.kind) {
        case ProviderKind::gateway: return std::string(gateway_model);
        case ProviderKind::google: return std::string(kGoogleModel);
        case ProviderKind::codex: return fail("CodexModelNotSelected");
        case ProviderKind::grok: return fail("GrokModelNotSelected");
        case ProviderKind::connection: break;
    }
    return fail("ConfiguredModelNotSelected");
}

std::string missing_model_text(std::string_view error) {
    std::string text;
    if (error == "CodexModelNotSelected")
        text = "no Codex model is selected; run `zelk provider codex` to choose one";
    else if (error == "GrokModelNotSelected")
        text = "no Grok model is selected; run `zelk provider grok` to choose one";
    else if (error == "ConfiguredModelNotSelected")
        text =
            "no model is selected for this connection; save one under \"models\" in " + user_settings_label();
    return text.empty() ? text : text + ", or set a model for this run with --model or ZELK_MODEL";
}

Result<std::string> choose_model(const Settings& settings, std::string_view asked_for) {
    if (!asked_for.empty()) return std::string(asked_for);
    if (!settings.environment_model.empty()) return settings.environment_model;
    return default_model(settings, settings.provider.value_or(ProviderRef{}));
}

LaunchChoice resolve_launch_choice(const LaunchRequest& request) {
    using Reason = LaunchChoice::ModelNotKept::Reason;
    LaunchChoice choice;
    bool has_model = !request.model.empty();
    if (has_model && request.model_source == ChoiceSource::flag) {
        if (!request.provider)
            choice.model_not_kept = {request.model, {}, Reason::no_provider};
        else if (request.provider_source == ChoiceSource::environment)
            choice.model_not_kept = {request.model, request.provider, Reason::provider_from_environment};
        else
            choice.kept = {request.model, *request.provider};
    } else if (request.provider && request.provider_source == ChoiceSource::flag) {
        if (!request.provider_model.empty())
            choice.kept = {request.provider_model, *request.provider};
        else
            choice.provider_not_kept = {*request.provider,
                                        has_model ? std::optional(request.model_source) : std::nullopt};
    }
    return choice;
}

std::string not_kept_text(const LaunchChoice& choice) {
    if (const auto& model = choice.model_not_kept) {
        using Reason = LaunchChoice::ModelNotKept::Reason;
        std::string text = "--model " + printable(model->model) + " is not kept for this session";
        if (model->reason == Reason::no_provider) return text;
        return text + ": it ran on " + printable(provider_word(model->provider.value_or(ProviderRef{}))) +
               " from ZELK_PROVIDER, which applies to this run only";
    }
    if (const auto& provider = choice.provider_not_kept) {
        std::string name = printable(provider_word(provider->provider));
        std::string_view place = provider->model_source == ChoiceSource::environment ? "outside ZELK_MODEL"
                                 : provider->model_source == ChoiceSource::profile
                                     ? "outside the launch profile"
                                     : "in the settings";
        return "--provider " + name + " is not kept for this session: no " + name + " model is set " +
               std::string(place);
    }
    return {};
}

}  // namespace zelk::config

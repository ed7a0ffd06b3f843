#include "engine/cli/accounts/provider_switch.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/resolve_path.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/trace/trace.h"
#include "engine/cli/console.h"
#include "engine/config/active_settings.h"
#include "engine/config/model_choice.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/errors.h"
#include "engine/providers/provider.h"

namespace zelk::cli {
namespace {

using providers::ModelInfo;

std::string product_name(const ProviderRef& provider) {
    if (provider.kind == ProviderKind::connection) return provider.connection;
    return std::string(provider.kind == ProviderKind::gateway ? "Brantel Sorvane" : provider_label(provider));
}

// Why the models couldn't be listed, where it isn't the list's own fault.
std::string catalogue_failure(const ProviderRef& target, const Error& error) {
    if (std::string text = providers::credential_error_text(error.name); !text.empty()) return text;
    if (error == "HttpStatus" && (error.text == "401" || error.text == "403"))
        return "target credential did not produce an authenticated model catalog";
    if (providers::transport_failure(error.name) == providers::ModelFailure::Transport::unreachable)
        return fmt::format(
            "couldn't connect to {} to load the target model catalog; check your network "
            "connection or firewall",
            target.kind == ProviderKind::gateway ? "Sorvane" : "the model provider");
    return fmt::format("{} model catalog is unavailable", provider_label(target));
}

Result<std::vector<ModelInfo>> load_models(const ProviderRef& target, const config::LoadedSettings& loaded,
                                           std::optional<CredentialSource> signed_in, const Cancel& cancel) {
    const auto provider =
        providers::select_provider(target, std::make_shared<config::ActiveSettings>(loaded, ""));
    if (!provider) return fail("ProviderNotConfigured");
    const auto credential = TRY(providers::resolve_provider_credential(
        target, loaded.settings, signed_in, providers::RefreshPolicy::if_needed, nullptr, cancel));
    if (!credential) return fail("MissingCredentials");
    return provider->load_models(*credential, cancel);
}

}  // namespace

std::string_view provider_label(const ProviderRef& provider) {
    constexpr auto kLabels = enum_words<ProviderKind>({{ProviderKind::gateway, "Gateway"},
                                                       {ProviderKind::codex, "Codex"},
                                                       {ProviderKind::grok, "Grok"},
                                                       {ProviderKind::google, "Google"},
                                                       {ProviderKind::connection, "Configured"}});
    return kLabels[provider.kind];
}

Result<Switched> switch_provider(const ProviderRef& target, std::string_view command,
                                 std::optional<CredentialSource> signed_in, const Cancel& cancel) {
    auto refuse = [&](std::string_view message) -> Result<Switched> {
        TRY(write_err(fmt::format("{}: {}\n", command, message)));
        return Switched{};
    };
    const auto loaded = config::load_settings(TRY(current_folder()));
    if (!loaded) return refuse("could not load settings");
    const config::Settings& settings = loaded->settings;
    const auto models = load_models(target, *loaded, signed_in, cancel);
    if (!models) {
        if (models.error() == "Cancelled") return std::unexpected(models.error());
        trace("provider", "{}: {} {}", config::provider_word(target), models.error().name,
              models.error().text);
        return refuse(models.error() == "MissingCredentials"
                          ? providers::missing_credential_text(target, settings, signed_in, false)
                          : catalogue_failure(target, models.error()));
    }
    if (models->empty()) return refuse("target model catalog is empty");

    const std::string wanted = config::default_model(settings, target).value_or("");
    auto model = std::ranges::find(*models, wanted, &ModelInfo::id);
    if (model == models->end()) model = models->begin();
    config::UserChange change;
    change.set("provider", config::provider_word(target));
    change.model = config::SavedModel{config::provider_word(target), model->id};
    // Another credential that was chosen once would leave the new one unused.
    if (signed_in && settings.credential_source && settings.credential_source != signed_in) {
        if (config::parse_credential_source(config::credential_source_word(*signed_in)) &&
            target.kind == ProviderKind::gateway)
            change.set("credential_source", config::credential_source_word(*signed_in));
        else if (target.kind == ProviderKind::google)
            change.reset.emplace_back("credential_source");
    }
    if (auto written = config::write_settings(change); !written) {
        trace("provider", "not saved: {}", written.error().name);
        return refuse("failed to save provider selection");
    }
    const ProviderRef before = settings.provider.value_or(ProviderRef());
    const bool same = before.kind == target.kind && before.connection == target.connection;
    return Switched{
        true, same ? std::string()
                   : printable(fmt::format("New chats now use {} with {}. To go back, run zelk provider {}.",
                                           product_name(target), model->id, config::provider_word(before)))};
}

}  // namespace zelk::cli

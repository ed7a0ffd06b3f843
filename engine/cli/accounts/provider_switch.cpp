/*
 * Makes another provider the one for new chats, but only after its credential was found and its
 * models were listed. switch_provider loads the settings, has load_target fetch credential and
 * models, picks a model and writes all changes in one go. Refusals are printed and come back as a
 * Switched that isn't saved, while cancellation and failed output come back as errors. The
 * credential that load_target found is used once more at the end, for the plan.
 */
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
#include "engine/providers/account/plan.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/errors.h"
#include "engine/providers/provider.h"

namespace zelk::cli {
namespace {

using providers::ModelInfo;

// A connection goes by its own name, since the label "Configured" would be the same for all of
// them.
std::string product_name(const ProviderRef& provider) {
    if (provider.kind == ProviderKind::connection) return provider.connection;
    return std::string(provider.kind == ProviderKind::gateway ? "Brantel Sorvane" : provider_label(provider));
}

// Why the models couldn't be listed, where it isn't the list's own fault.
std::string catalogue_failure(const ProviderRef& target, const Error& error) {
    // The order matters: a known credential error has the most exact text, then come a refused
    // HTTP status and an unreachable host, and what is left gets the general sentence.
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

// What a switch needs from the target: the models to choose from, and the credential that listed
// them, kept for the plan's line.
struct Target {
    std::vector<ModelInfo> models;
    providers::ResolvedCredential credential;
};

// The gateway is asked for the account's plan meanwhile.
Result<Target> load_target(const ProviderRef& target, const config::LoadedSettings& loaded,
                           std::optional<CredentialSource> signed_in, const Cancel& cancel) {
    const auto provider =
        providers::select_provider(target, std::make_shared<config::ActiveSettings>(loaded, ""));
    if (!provider) return fail("ProviderNotConfigured");
    const auto credential = TRY(providers::resolve_provider_credential(
        target, loaded.settings, signed_in, providers::RefreshPolicy::if_needed, nullptr, cancel));
    // No credential is a case of its own, apart from an error while resolving one: switch_provider
    // looks for this name and answers with missing_credential_text.
    if (!credential) return fail("MissingCredentials");
    // With a deadline of 0 ms and the result dropped, this doesn't hold up the list of models.
    // switch_provider asks again after saving and takes the answer then.
    if (target.kind == ProviderKind::gateway)
        (void)providers::find_out_plan(*credential, loaded.settings, Deadline::in_ms(0), cancel);
    std::vector<ModelInfo> models = TRY(provider->load_models(*credential, cancel));
    return Target{std::move(models), *credential};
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
    // Returns a value, not an error: the caller sees saved == false and knows that the reason has
    // been printed.
    auto refuse = [&](std::string_view message) -> Result<Switched> {
        TRY(write_err(fmt::format("{}: {}\n", command, message)));
        return Switched{};
    };
    const auto loaded = config::load_settings(TRY(current_folder()));
    if (!loaded) return refuse("could not load settings");
    const config::Settings& settings = loaded->settings;
    const auto found = load_target(target, *loaded, signed_in, cancel);
    if (!found) {
        const Error& error = found.error();
        // Breaking off is no fault of the provider, so it goes up without a message of its own.
        if (error == "Cancelled") return std::unexpected(error);
        trace("provider", "{}: {} {}", config::provider_word(target), error.name, error.text);
        return refuse(error == "MissingCredentials"
                          ? providers::missing_credential_text(target, settings, signed_in, false)
                          : catalogue_failure(target, error));
    }
    const std::vector<ModelInfo>& models = found->models;
    if (models.empty()) return refuse("target model catalog is empty");

    // Without a default model this is empty, and the first model of the list is taken unless one
    // has an empty id.
    const std::string wanted = config::default_model(settings, target).value_or("");
    auto model = std::ranges::find(models, wanted, &ModelInfo::id);
    // Safe to dereference later only because an empty list was refused above. With models a and b,
    // a default of b stays b, while a default of x that isn't listed becomes a.
    if (model == models.end()) model = models.begin();
    config::UserChange change;
    change.set("provider", config::provider_word(target));
    change.model = config::SavedModel{config::provider_word(target), model->id};
    // Another credential that was chosen once would leave the new one unused.
    if (signed_in && settings.credential_source && settings.credential_source != signed_in) {
        // At the gateway the new credential replaces the old choice, provided its word can be read
        // back by parse_credential_source. For Google the choice is cleared instead, and for other
        // targets it stays as it was.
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
    Switched switched{.saved = true};
    // Where no provider was saved, a default ProviderRef stands for the one before.
    const ProviderRef before = settings.provider.value_or(ProviderRef());
    // The kind alone isn't enough: going from one connection to another keeps the kind and changes
    // only the name, and that calls for a notice too.
    if (before.kind != target.kind || before.connection != target.connection)
        switched.notice =
            printable(fmt::format("New chats now use {} with {}. To go back, run zelk provider {}.",
                                  product_name(target), model->id, config::provider_word(before)));
    // Comes after the write, so waiting up to 1.5 s for the plan can't delay or prevent the
    // saving.
    if (signed_in && target.kind == ProviderKind::gateway)
        switched.plan = providers::plan_line(
            providers::find_out_plan(found->credential, settings, Deadline::in_ms(1500), cancel));
    return switched;
}

}  // namespace zelk::cli

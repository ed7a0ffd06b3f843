#include "engine/cli/provider_commands.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/cli/console.h"
#include "engine/cli/status_report.h"
#include "engine/cli/usage_error.h"
#include "engine/config/active_settings.h"
#include "engine/config/model_choice.h"
#include "engine/config/run_overrides.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/provider.h"

namespace zelk::cli {
namespace {

using providers::ModelInfo;

std::string_view provider_label(const ProviderRef& provider) {
    constexpr auto kLabels = enum_words<ProviderKind>({{ProviderKind::gateway, "Gateway"},
                                                       {ProviderKind::codex, "Codex"},
                                                       {ProviderKind::grok, "Grok"},
                                                       {ProviderKind::google, "Google"},
                                                       {ProviderKind::connection, "Configured"}});
    return kLabels[provider.kind];
}

Result<std::vector<ModelInfo>> load_catalogue(const ProviderRef& ref, const config::LoadedSettings& loaded,
                                              std::optional<CredentialSource> source) {
    auto provider = providers::select_provider(ref, std::make_shared<config::ActiveSettings>(loaded, ""));
    if (!provider) return fail("ProviderNotConfigured");
    const auto credential = TRY(providers::resolve_provider_credential(
        ref, loaded.settings, source, providers::RefreshPolicy::if_needed, nullptr, Cancel::never()));
    if (!credential) return fail("MissingCredentials");
    return provider->load_models(*credential, Cancel::never());
}

std::string models_json(const std::vector<ModelInfo>& models, const config::Settings& settings) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("kind", "models").member("count", models.size());
    out.member("shown_count", models.size()).member("more_count", 0).member("private_models_hidden", false);
    out.key("ids").begin_array();
    for (const ModelInfo& model : models) out.value(model.id);
    out.end_array().key("models").begin_array();
    for (const ModelInfo& model : models) {
        out.begin_object().member("id", model.id);
        if (!model.name.empty() && model.name != model.id) out.member("name", model.name);
        out.key("efforts").begin_array();
        for (const Effort& effort : model.efforts) out.value(effort);
        out.end_array().member("fast", model.fast.value_or(false));
        out.member("ultrafast", model.ultrafast.value_or(false)).end_object();
    }
    out.end_array();
    if (!settings.connections.empty()) {
        out.key("connections").begin_array();
        for (const config::Connection& connection : settings.connections) {
            out.begin_object().member("name", connection.id).member("source", "settings").key("mod").null();
            out.key("ids").begin_array();
            for (const config::ModelMetadata& model : connection.models) out.value(model.model);
            out.end_array().end_object();
        }
        out.end_array();
    }
    out.end_object();
    return text + "\n";
}

std::string models_text(const std::vector<ModelInfo>& models, const ProviderRef& provider,
                        const config::Settings& settings) {
    const bool own = provider.kind == ProviderKind::connection;
    std::string text = models.empty()
                           ? fmt::format("[models] no models returned by {}",
                                         own ? "configured provider" : config::provider_word(provider))
                           : fmt::format("[models] {} available", models.size());
    for (const ModelInfo& model : models) {
        text += "\n - " + printable(model.id);
        if (provider.kind != ProviderKind::gateway)
            text += " · " + printable(config::provider_word(provider));
    }
    if (own)
        text +=
            "\n[models] Models from settings and, with fetch_models, the server; explicit model IDs need no "
            "catalog.";
    text += "\n";
    for (const config::Connection& connection : settings.connections) {
        text += "[models] " + printable(connection.id) + " (settings): ";
        text += connection.models.empty() ? "no models declared\n"
                                          : fmt::format("{} declared\n", connection.models.size());
        for (const config::ModelMetadata& model : connection.models)
            text += " - " + printable(model.model) + "\n";
    }
    if (!settings.connections.empty()) text += "[models] use one with zelk provider <name>\n";
    return text;
}

Result<int> refuse(std::string_view message, int status = 1) {
    TRY(write_err(fmt::format("zelk provider: {}\n", message)));
    return status;
}

}  // namespace

Result<int> run_models(const Invocation& invocation) {
    std::span<const std::string> words = invocation.words;
    if (!words.empty() && words[0] == "ls") words = words.subspan(1);
    if (std::ranges::any_of(words, [](auto& word) { return word != "--json"; }))
        return report_usage_error(invocation, "InvalidLocalSurfaceArgs");
    const std::string workspace = TRY(current_folder());
    const config::LoadedSettings loaded = TRY(load_reported_settings(workspace));
    const config::Settings& settings = loaded.settings;
    const ProviderRef provider = settings.provider.value_or(ProviderRef());
    auto models = load_catalogue(provider, loaded, settings.credential_source);
    if (!models) {
        const std::string text = fmt::format("{} model catalog is unavailable", provider_label(provider));
        TRY(words.empty() ? write_err("zelk models: " + text + "\n")
                          : write_out(json_error_line("models", text, models.error().name)));
        return 1;
    }
    TRY(write_out(words.empty() ? models_text(*models, provider, settings) : models_json(*models, settings)));
    return 0;
}

Result<int> run_provider(const Invocation& invocation) {
    if (invocation.words.size() != 1) {
        TRY(write_err("usage: zelk provider <name>\n"));
        return 2;
    }
    const auto named = config::parse_provider(invocation.words[0]);
    if (!named) return refuse("expected gateway, google, codex, grok, or a configured name", 2);
    const std::string workspace = TRY(current_folder());
    auto loaded = config::load_settings(workspace, {.ignore_provider = true});
    if (!loaded) return refuse("could not load settings");
    const config::Settings& settings = loaded->settings;
    const auto target = config::bind_provider(*named, settings.connections);
    if (!target) return refuse(config::unknown_provider_text(invocation.words[0]), 2);

    const auto now = config::load_settings(workspace);
    const bool selected = now && now->settings.provider.value_or(ProviderRef()) == *target;
    const std::string_view label =
        target->kind == ProviderKind::connection ? "Configured provider" : provider_label(*target);
    if (selected) {  // said at once: nothing has to be asked of a server
        auto credential = providers::resolve_provider_credential(
            *target, settings, std::nullopt, providers::RefreshPolicy::if_needed, nullptr, Cancel::never());
        if (credential && *credential) {
            TRY(write_out(fmt::format("{} is already selected.\n", label)));
            return 0;
        }
    }
    auto models = load_catalogue(*target, *loaded, std::nullopt);
    if (!models && models.error() == "MissingCredentials")
        return refuse(providers::missing_credential_text(*target, settings, std::nullopt, false));
    if (!models) return refuse(fmt::format("{} model catalog is unavailable", provider_label(*target)));
    if (models->empty()) return refuse("target model catalog is empty");
    const std::string wanted = config::default_model(settings, *target).value_or("");
    auto model = std::ranges::find(*models, wanted, &ModelInfo::id);
    if (model == models->end()) model = models->begin();
    config::UserChange change;
    change.set("provider", config::provider_word(*target));
    change.model = config::SavedModel{config::provider_word(*target), model->id};
    if (!config::write_settings(change)) return refuse("failed to save provider selection");
    TRY(write_out(fmt::format("Provider set to {}.\n", target->kind == ProviderKind::connection
                                                           ? "configured connection"
                                                           : provider_label(*target))));
    return 0;
}

}  // namespace zelk::cli

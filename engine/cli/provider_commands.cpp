#include "engine/cli/provider_commands.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/cli/accounts/kept_sign_outs.h"
#include "engine/cli/accounts/provider_switch.h"
#include "engine/cli/accounts/sign_in_prompt.h"
#include "engine/cli/console.h"
#include "engine/cli/interrupt.h"
#include "engine/cli/status_report.h"
#include "engine/cli/usage_error.h"
#include "engine/config/active_settings.h"
#include "engine/config/mods/installed.h"
#include "engine/config/run_overrides.h"
#include "engine/config/words.h"
#include "engine/providers/auth/account.h"
#include "engine/providers/auth/account_words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/gateway/endpoint.h"
#include "engine/providers/offered_models.h"
#include "engine/providers/provider.h"

namespace zelk::cli {
namespace {

using providers::ModelInfo;

Result<providers::OfferedModels> load_models(const ProviderRef& ref, const config::LoadedSettings& loaded) {
    auto provider = providers::select_provider(ref, std::make_shared<config::ActiveSettings>(loaded, ""));
    if (!provider) return fail("ProviderNotConfigured");
    providers::OfferedModels offered = providers::offered_models(*provider, loaded.settings, Cancel::never());
    if (offered.missing) return std::unexpected(*std::move(offered.missing));
    return offered;
}

std::string models_json(const providers::OfferedModels& offered, const ProviderRef& provider,
                        const config::Settings& settings) {
    const std::vector<ModelInfo>& models = offered.models;
    const bool gateway = provider.kind == ProviderKind::gateway;
    std::string text;
    json::Writer out(text);
    out.begin_object().member("kind", "models").member("count", models.size());
    out.member("shown_count", models.size()).member("more_count", 0);
    out.member("private_models_hidden", offered.open.has_value());
    out.key("ids").begin_array();
    for (const ModelInfo& model : models) out.value(model.id);
    out.end_array();
    if (!models.empty() || !gateway) out.key("models").begin_array();
    for (const ModelInfo& model : models) {
        out.begin_object().member("id", model.id);
        if (!gateway) out.member("source", source_name(provider));
        if (!model.name.empty() && model.name != model.id) out.member("name", model.name);
        out.key("efforts").begin_array();
        for (const Effort& effort : model.efforts) out.value(effort);
        out.end_array().member("fast", model.fast.value_or(false));
        const bool ultrafast = !gateway || model.id.starts_with("openai/");
        out.member("ultrafast", ultrafast && model.ultrafast.value_or(false)).end_object();
    }
    if (!models.empty() || !gateway) out.end_array();
    if (!settings.connections.empty()) {
        out.key("connections").begin_array();
        for (const config::Connection& connection : settings.connections) {
            out.begin_object()
                .member("name", connection.id)
                .member("source", connection.mod ? "mod" : "settings");
            out.key("mod");
            connection.mod ? out.value(connection.mod->name) : out.null();
            out.key("ids").begin_array();
            for (const config::ModelMetadata& model : connection.models) out.value(model.model);
            out.end_array().end_object();
        }
        out.end_array();
    }
    out.end_object();
    return text + "\n";
}

std::string models_text(const providers::OfferedModels& offered, const ProviderRef& provider,
                        const config::Settings& settings) {
    const std::vector<ModelInfo>& models = offered.models;
    const bool own = provider.kind == ProviderKind::connection;
    std::string text = models.empty() ? fmt::format("[models] no models returned by {}",
                                                    own ? "configured provider" : source_name(provider))
                                      : fmt::format("[models] {} available", models.size());
    for (const ModelInfo& model : models) {
        text += "\n - " + printable(model.id);
        if (provider.kind != ProviderKind::gateway) text += " · " + printable(source_name(provider));
    }
    using Open = providers::OfferedModels::Open;
    // Where the list is the account's there is nothing to say here.
    const std::string_view notice = offered.open == Open::no_credential
                                        ? "Using the public model catalog; sign in with Brantel or use a "
                                          "Sorvane API key for team-private models."
                                    : offered.open || own ? providers::offer_notice(offered, provider.kind)
                                                          : "";
    if (!notice.empty()) text += fmt::format("\n[models] {}", notice);
    text += "\n";
    for (const config::Connection& connection : settings.connections) {
        text += fmt::format("[models] {} ({}): ", printable(connection.id),
                            connection.mod ? "mod " + printable(connection.mod->name) : "settings");
        text += connection.models.empty() ? "no models declared\n"
                                          : fmt::format("{} declared\n", connection.models.size());
        for (const config::ModelMetadata& model : connection.models)
            text += " - " + printable(model.model) + "\n";
    }
    if (!settings.connections.empty()) text += "[models] use one with zelk provider <name> or /provider\n";
    return text;
}

Result<int> refuse(std::string_view message, int status = 1) {
    TRY(write_err(fmt::format("zelk provider: {}\n", message)));
    return status;
}

std::string missing_credential(const ProviderRef& target, const config::Settings& settings) {
    switch (target.kind) {
        case ProviderKind::gateway:
            return providers::knows_gateway(settings)
                       ? "configure a Gateway credential first"
                       : providers::credential_error_text("GatewayAddressMissing");
        case ProviderKind::google:
            return fmt::format(
                "configure a Google credential first: {}run zelk login google --api-key or set "
                "GEMINI_API_KEY",
                providers::issuer_of(providers::Account::google)
                    ? "run zelk login google to use your Google AI Ultra plan, or, for a Gemini "
                      "API key, "
                    : "");
        case ProviderKind::connection:
            return fmt::format("configure the connection's auth in {} first",
                               providers::connection_place(
                                   config::find_connection(settings.connections, target.connection)));
        case ProviderKind::codex:
        case ProviderKind::grok: break;
    }
    return fmt::format("{} credential is unavailable", provider_label(target));
}

// The provider of new chats, signed in to on the spot where it is a plan.
Result<int> choose_provider(const ProviderRef& target, const config::Settings& settings, bool selected,
                            const Cancel& cancel) {
    const auto saved = providers::resolve_provider_credential(
        target, settings, std::nullopt, providers::RefreshPolicy::stored, nullptr, cancel);
    if (!saved) {
        const std::string text = providers::credential_error_text(saved.error().name);
        return refuse(text.empty() ? missing_credential(target, settings) : text);
    }
    if (selected && *saved) {  // said at once: nothing has to be asked of a server
        TRY(write_out(fmt::format("{} is already selected.\n", target.kind == ProviderKind::connection
                                                                   ? "Configured provider"
                                                                   : provider_label(target))));
        return 0;
    }
    const bool plan = target.kind == ProviderKind::codex || target.kind == ProviderKind::grok;
    const bool signs_in = !*saved && plan;
    if (!*saved && !plan) return refuse(missing_credential(target, settings));
    const auto account = providers::account_for(target.kind);
    if (signs_in) {
        retry_sign_outs(*account, cancel);
        const auto signed_in = sign_in_here(*account, {}, cancel);
        if (!signed_in) return report_sign_in_failure("zelk provider", *account, signed_in.error());
    }
    const Switched switched = TRY(switch_provider(target, "zelk provider", std::nullopt, cancel));
    if (signs_in) {  // also where its models couldn't be listed: the login is saved
        retry_sign_outs(*account, cancel);
        TRY(write_out(fmt::format("Signed in with {}.\n", provider_label(target))));
    }
    if (!switched.saved) return 1;
    TRY(write_out(fmt::format("Provider set to {}.\n", target.kind == ProviderKind::connection
                                                           ? "configured connection"
                                                           : provider_label(target))));
    return 0;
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
    const std::string trouble = gateway_trouble(settings);
    auto models = trouble.empty() ? load_models(provider, loaded) : fail(settings.gateway_endpoint->error);
    if (!models) {
        const bool nowhere = provider.kind == ProviderKind::gateway && !providers::knows_gateway(settings);
        const std::string text =
            !trouble.empty() ? trouble
            : nowhere        ? providers::missing_credential_text(provider, settings, std::nullopt, false)
                             : fmt::format("{} model catalog is unavailable", provider_label(provider));
        TRY(words.empty() ? write_err("zelk models: " + text + "\n")
                          : write_out(json_error_line("models", text, models.error().name)));
        return 1;
    }
    TRY(write_out(words.empty() ? models_text(*models, provider, settings)
                                : models_json(*models, provider, settings)));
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

    const auto interrupts = TRY(InterruptGuard::install());
    const auto now = config::load_settings(workspace);
    const bool selected = now && now->settings.provider.value_or(ProviderRef()) == *target;
    return interrupts->status_of(choose_provider(*target, settings, selected, interrupts->cancel()));
}

}  // namespace zelk::cli

#include "background/providers/providers.h"

#include <algorithm>

#include "background/engine/engine_files.h"
#include "background/providers/model_abilities.h"
#include "background/sign_ins/sign_in.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/config/connection_checks.h"
#include "engine/config/environment.h"
#include "engine/config/key_files.h"
#include "engine/config/provider_keys.h"
#include "engine/config/service.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"

namespace zelk::background {
namespace {

std::string connection_json(const NewProvider& provider) {
    std::string json;
    json::Writer out(json);
    out.begin_object();
    out.key("protocol").value(provider.messages ? "anthropic-messages" : "openai-chat-completions");
    out.key("base_url").value(trim(provider.base_url));
    out.key("auth").raw(provider.key.empty() ? R"({"type":"none"})" : key_command_auth(provider.id));
    out.key("fetch_models").value(true);
    write_model_abilities(out, provider.id, provider.messages);
    if (!provider.messages) out.key("tool_choice_mode").value("send");
    out.end_object();
    return json;
}

constexpr std::string_view kGateway = "gateway";  // the engine's own: it needs a key and no connection

bool has_variable(const std::string& name) { return config::environment_text(name.c_str()).has_value(); }
bool has_key_in_environment() { return has_variable("SORVANE_API_KEY"); }

Secret gateway_key() {
    auto key = config::read_pasted_key(config::PastedKey::sorvane);
    return key ? std::move(*key).value_or(Secret()) : Secret();
}

std::optional<ProviderRef> chosen_provider(const json::Document& settings) {
    const std::string_view chosen = settings["provider"].text();
    return config::parse_provider(config::environment_text("ZELK_PROVIDER").value_or(chosen));
}

// A connection of its own server may need no key; how one gets it from elsewhere is the engine's business.
bool has_its_key(std::string_view id, json::Value connection) {
    const json::Value auth = connection["auth"];
    if (auth["type"].text() == "bearer") return has_variable(std::string(auth["env"].text()));
    if (auth["command"][1].text() != "provider-key") return bool(connection);
    return !config::stored_provider_key(id).empty();
}

std::string hint(std::string_view key) { return key.empty() ? "" : "…" + std::string(utf8_suffix(key, 4)); }

Result<void> save(const config::SettingsChange& change) {
    auto written = config::write_settings(change);
    if (written) return {};
    const std::string_view name = written.error().name, why = config::connection_error_text(name);
    if (is_damaged_settings(written.error()))
        return fail(name, config::user_settings_label() + " can't be read as settings.");
    return fail(name,
                "The settings could not be saved: " + (why.empty() ? error_notice(name) : std::string(why)));
}

}  // namespace

bool is_damaged_settings(const Error& error) {
    return error == "InvalidSettingsFormat" || error == "SettingsPrimaryTooLarge";
}

std::string own_command_auth(std::initializer_list<std::string_view> words) {
    const std::string program = own_program_to_keep();
    std::string json;
    json::Writer out(json);
    out.begin_object().member("type", "command").key("command").begin_array();
    out.value(program.empty() ? "zelk" : program);
    for (std::string_view word : words) out.value(word);
    out.end_array().end_object();
    return json;
}

std::string key_command_auth(std::string_view connection) {
    return own_command_auth({"provider-key", connection});
}

Result<void> choose_provider(std::string_view id) {
    config::UserChange change;
    change.set("provider", id);
    return save(change);
}

const KnownProvider* known_provider(std::string_view id) {
    auto found = std::ranges::find(known_providers(), id, &KnownProvider::id);
    return found == known_providers().end() ? nullptr : &*found;
}

bool is_offered(const KnownProvider& provider) {
    return provider.id != kGateway || !config::kGatewayOrigin.empty() ||
           has_variable("ZELK_GATEWAY_BASE_URL");
}

std::vector<ConfiguredProvider> configured_providers() {
    std::vector<ConfiguredProvider> found;
    const json::Document settings = read_engine_settings(), keys = read_provider_keys();
    const Secret pasted = gateway_key();
    const std::string_view chosen = settings["provider"].text();
    if (!pasted.empty() || has_key_in_environment())
        found.push_back({.id = std::string(kGateway),
                         .label = std::string(known_provider(kGateway)->label),
                         .base_url = has_key_in_environment() ? "SORVANE_API_KEY" : "",
                         .model = std::string(settings["models"][kGateway].text()),
                         .key_hint = has_key_in_environment() ? "" : hint(pasted.reveal()),
                         .chosen = chosen.empty() || chosen == kGateway,
                         .removable = !has_key_in_environment()});
    for (auto [id, entry] : settings["providers"].members()) {
        ConfiguredProvider provider{.id = std::string(id), .label = std::string(id)};
        if (const KnownProvider* known = known_provider(id)) provider.label = known->label;
        provider.base_url = entry["base_url"].text();
        provider.model = settings["models"][id].text();
        provider.key_hint = hint(keys[id].text());
        provider.chosen = chosen == id;
        found.push_back(std::move(provider));
    }
    return found;
}

bool has_provider() {
    const json::Document settings = read_engine_settings();
    const ProviderRef chosen = chosen_provider(settings).value_or(ProviderRef());
    // Signed in elsewhere: whether that still holds is the engine's to say.
    auto is_there = [](std::string_view file) { return ::access(state_path(file).c_str(), F_OK) == 0; };
    switch (chosen.kind) {
        case ProviderKind::gateway:
            return has_key_in_environment() || has_variable("BRANTEL_OIDC_TOKEN") ||
                   settings["gateway_endpoint"] || is_there("api-key") || is_there("auth.json");
        case ProviderKind::codex: return is_there("chatgpt-auth.json");
        case ProviderKind::grok: return is_there("grok-auth.json");
        case ProviderKind::google:
            return has_variable("GEMINI_API_KEY") || is_there("gemini-api-key") ||
                   is_there("google-auth.json");
        case ProviderKind::connection: break;
    }
    return has_its_key(chosen.connection, settings["providers"][chosen.connection]);
}

Result<void> save_connection(std::string_view id, std::string connection, std::string_view model) {
    return save(config::ConnectionChange{.id = std::string(id),
                                         .connection = std::move(connection),
                                         .model = std::string(model),
                                         .choose = true});
}

Result<void> add_provider(const NewProvider& provider) {
    NewProvider known = provider;
    known.id = trim(provider.id);
    known.key = trim(provider.key);
    if (!known.key.empty() && !config::is_key(known.key))
        return fail("InvalidKey", "This can't be a key: it has spaces or characters that no key has");
    if (known.id == kGateway) {
        if (known.key.empty()) return fail("EmptyKey", "The key is empty");
        if (auto saved = config::save_pasted_key(config::PastedKey::sorvane, Secret(known.key)); !saved)
            return fail(saved.error().name,
                        "The key could not be saved: " + error_notice(saved.error().name));
        return choose_provider(kGateway);
    }
    if (auto named = config::check_connection_name(known.id); !named) {
        const bool taken = named.error() == "ReservedProviderId";
        return fail(named.error().name, taken
                                            ? "That name is taken by a built-in provider"
                                            : "Begin the name with a letter, then letters, numbers, dash or "
                                              "underscore");
    }
    std::string_view url = trim(known.base_url);
    if (!url.starts_with("http://") && !url.starts_with("https://"))
        return fail("InvalidBaseUrl", "The base URL must start with http:// or https://");
    TRY(save_connection(known.id, connection_json(known), trim(known.model)));
    if (known.key.empty()) return {};
    return store_provider_key(known.id, known.key);
}

Result<void> remove_provider(std::string_view id) {
    forget_sign_in(id);
    if (id == kGateway) {
        if (auto removed = config::remove_pasted_key(config::PastedKey::sorvane); !removed)
            return fail(removed.error().name,
                        "The key could not be removed: " + error_reason(removed.error().name));
        return remove_provider_key(id);  // as earlier versions kept it
    }
    const bool was_chosen = read_engine_settings()["provider"].text() == id;
    TRY(save(config::ConnectionChange{.id = std::string(id)}));
    if (was_chosen)
        if (auto left = configured_providers(); !left.empty()) TRY(choose_provider(left.front().id));
    return remove_provider_key(id);
}

}  // namespace zelk::background

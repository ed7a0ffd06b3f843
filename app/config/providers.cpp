/*
 * Lists, adds, chooses and removes the model providers in the engine's settings. Connections live
 * in the settings and keys in a separate store, and the two are joined by the provider's id. The
 * gateway is a special case throughout: it has a key, from the environment or the store, but no
 * connection entry. Changes to the settings go through save(), which turns the engine's errors
 * into sentences; nothing is cached, so each listing reads both stores again.
 */
#include "app/config/providers.h"

#include <algorithm>
#include <cstdlib>

#include "app/config/engine_files.h"
#include "app/config/model_abilities.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/config/connection_checks.h"
#include "engine/config/write_settings.h"

namespace zelk::app {
namespace {

// Builds the connection entry as the engine reads it. The key itself is never put in it: with a
// key, the entry holds a command, such as "zelk provider-key my-id", that the engine runs to get
// it. Without one, the auth type is "none".
std::string connection_json(const NewProvider& provider) {
    std::string json;
    json::Writer out(json);
    out.begin_object();
    out.key("protocol").value(provider.messages ? "anthropic-messages" : "openai-chat-completions");
    out.key("base_url").value(trim(provider.base_url));
    out.key("auth").begin_object();
    if (provider.key.empty()) {
        out.key("type").value("none");
    } else {  // the engine asks this program for the key that it keeps
        out.key("type").value("command");
        out.key("command").begin_array();
        // Falls back to the bare name "zelk", to be found by the system's search path, when no
        // lasting path to this program is known.
        const std::string program = own_program_to_keep();
        out.value(program.empty() ? "zelk" : program);
        out.value("provider-key");
        out.value(provider.id);
        out.end_array();
    }
    out.end_object();
    out.key("fetch_models").value(true);
    write_model_abilities(out, provider.id, provider.messages);
    if (!provider.messages) out.key("tool_choice_mode").value("send");
    out.end_object();
    return json;
}

constexpr std::string_view kGateway = "gateway";  // the engine's own: it needs a key and no connection

// A variable that is set but empty counts as no key.
bool has_key_in_environment() {
    const char* key = std::getenv("SORVANE_API_KEY");
    return key && *key;
}

// Shows just the end of a key, enough to tell two apart: "abcd1234" gives "…1234".
std::string hint(std::string_view key) { return key.empty() ? "" : "…" + std::string(utf8_suffix(key, 4)); }

Result<void> save(const config::SettingsChange& change) {
    auto written = config::write_settings(change);
    if (written) return {};
    // The engine's wording for connection errors is preferred; the general reason fills in where
    // it has none.
    const std::string_view name = written.error().name, why = config::connection_error_text(name);
    return fail(name,
                "The settings could not be saved: " + (why.empty() ? error_reason(name) : std::string(why)));
}

}  // namespace

Result<void> choose_provider(std::string_view id) {
    config::UserChange change;
    change.set("provider", id);
    return save(change);
}

// Null for an id that isn't in the table, as with connections that people named themselves.
const KnownProvider* known_provider(std::string_view id) {
    auto found = std::ranges::find(known_providers(), id, &KnownProvider::id);
    return found == known_providers().end() ? nullptr : &*found;
}

std::vector<ConfiguredProvider> configured_providers() {
    std::vector<ConfiguredProvider> found;
    const json::Document settings = read_engine_settings(), keys = read_provider_keys();
    const std::string_view gateway_key = keys[kGateway].text(), chosen = settings["provider"].text();
    // The environment's key wins over the stored one: the entry then shows the variable's name in
    // place of an address, has no hint, and can't be removed, since remove_provider() drops only a
    // stored key. An empty "provider" setting means the gateway. The table of known providers must
    // list it, as its label is read without a check.
    if (!gateway_key.empty() || has_key_in_environment())
        found.push_back({.id = std::string(kGateway),
                         .label = std::string(known_provider(kGateway)->label),
                         .base_url = has_key_in_environment() ? "SORVANE_API_KEY" : "",
                         .model = std::string(settings["models"][kGateway].text()),
                         .key_hint = has_key_in_environment() ? "" : hint(gateway_key),
                         .chosen = chosen.empty() || chosen == kGateway,
                         .removable = !has_key_in_environment()});
    // The id doubles as the label unless the table has a better one. Model and key are looked up
    // by the same id in their own places.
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
    // Cheap signs come first; a single one is enough.
    if (has_key_in_environment() || !read_provider_keys()[kGateway].text().empty()) return true;
    if (settings["providers"].size() > 0 || settings["gateway_endpoint"]) return true;
    // Signed in elsewhere: whether that still holds is the engine's to say.
    for (const char* file : {"auth.json", "api-key", "gemini-api-key"})
        if (::access(state_path(file).c_str(), F_OK) == 0) return true;
    return false;
}

Result<void> add_provider(const NewProvider& provider) {
    NewProvider known = provider;
    known.id = trim(provider.id);
    known.key = trim(provider.key);
    // The gateway needs no name or address check, and no connection is written for it.
    if (known.id == kGateway) {
        TRY(store_provider_key(kGateway, known.key));
        return choose_provider(kGateway);
    }
    // Of the reasons to refuse a name, a reserved one gets its own sentence; the rest share the
    // spelling rule.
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
    // Saves the connection and makes it the choice in one change. The key follows under the same
    // id, which is what the command in the connection asks for.
    TRY(save(config::ConnectionChange{.id = known.id,
                                      .connection = connection_json(known),
                                      .model = std::string(trim(known.model)),
                                      .choose = true}));
    if (known.key.empty()) return {};
    return store_provider_key(known.id, known.key);
}

Result<void> remove_provider(std::string_view id) {
    if (id == kGateway) return remove_provider_key(id);
    // Has to be read before the connection is removed, while the settings still show what was
    // chosen.
    const bool was_chosen = read_engine_settings()["provider"].text() == id;
    TRY(save(config::ConnectionChange{.id = std::string(id)}));
    // The choice moves to the first provider left, which is the gateway if it has a key. With none
    // left, no new choice is made.
    if (was_chosen)
        if (auto left = configured_providers(); !left.empty()) TRY(choose_provider(left.front().id));
    return remove_provider_key(id);
}

}  // namespace zelk::app

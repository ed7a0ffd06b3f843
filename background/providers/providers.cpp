/*
 * Reads, judges and changes the connections to model providers that settings.json and the key
 * files describe. Nothing is cached: each call reads the files afresh, so a change is seen by the
 * next question. A new connection goes from add_provider() through connection_json() and save()
 * into the settings, and its key is stored afterwards. configured_providers() turns the same files
 * into a list for display, while has_provider() asks only whether the one in use can answer.
 * Adding a connection or saving its key makes it the chosen one only if has_provider() said no
 * beforehand.
 */
#include "background/providers/providers.h"

#include <algorithm>

#include "background/engine/engine_files.h"
#include "background/providers/model_abilities.h"
#include "background/sign_ins/sign_in.h"
#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/json/edit.h"
#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/utf8.h"
#include "engine/config/agent_bridge.h"
#include "engine/config/connection_checks.h"
#include "engine/config/environment.h"
#include "engine/config/key_files.h"
#include "engine/config/provider_keys.h"
#include "engine/config/service.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"

namespace zelk::background {
namespace {

constexpr std::string_view kGateway = "gateway";  // the engine's own: it needs a key and no connection

// Returns a copy, because the trimmed view points into a document that ends with this function. A
// missing key and one of mere spaces both come back empty.
std::string stored_key(std::string_view id) {
    const json::Document keys = read_provider_keys();
    return std::string(trim(keys[id].text()));
}

// "my-llm" asks for MY_LLM_API_KEY.
std::string key_variable(std::string_view id) {
    // Ids that differ only in case, or in dash against underscore, share a variable: "my_llm"
    // gives the same name as "my-llm".
    std::string name;
    for (char c : id)
        name += !is_letter_or_digit(c) ? '_' : is_lower(c) ? static_cast<char>(c - 'a' + 'A') : c;
    return name + "_API_KEY";
}

// Who judges risky calls for a new connection: the model that answers, until somebody names another.
std::string first_reviewer(std::string_view id, std::string_view model) {
    // The copy must be made within this one expression: the settings are a temporary, and a view
    // of their text would dangle in the next statement.
    return std::string(model.empty() ? read_engine_settings()["models"][id].text() : model);
}

std::string connection_json(const NewProvider& provider) {
    const std::string_view protocol = config::protocol_word(provider.protocol);
    // With no model given, the one remembered for this id is taken; if there is none either, the
    // entry gets no reviewer.
    const std::string reviewer = first_reviewer(provider.id, trim(provider.model));
    std::string json;
    json::Writer out(json);
    out.begin_object();
    out.key("protocol").value(protocol);
    out.key("base_url").value(trim(provider.base_url));
    // Three cases. With a key given now or saved before, the engine asks this program for it. If a
    // key is needed but not there yet, the entry names a variable, MY_LLM_API_KEY for "my-llm",
    // until save_key() replaces that by the command. Otherwise no authentication is sent.
    if (!provider.key.empty() || !stored_key(provider.id).empty())
        out.key("auth").raw(key_command_auth(provider.id));
    else if (provider.needs_key)
        out.key("auth")
            .begin_object()
            .member("type", "bearer")
            .member("env", key_variable(provider.id))
            .end_object();
    else
        out.key("auth").begin_object().member("type", "none").end_object();
    out.key("fetch_models").value(true);
    // Writes its members straight into the object that is still open, so they stand beside
    // "protocol" and "base_url".
    write_model_abilities(out, provider.id, protocol, trim(provider.model));
    if (provider.protocol == config::Protocol::chat_completions) out.key("tool_choice_mode").value("send");
    // Agent programs call no tools.
    if (!reviewer.empty() && !config::is_agent_bridge(provider.base_url))
        out.key("reviewer_model").value(reviewer);
    out.end_object();
    return json;
}

bool has_variable(const std::string& name) { return config::environment_text(name.c_str()).has_value(); }
bool has_key_in_environment() { return has_variable("SORVANE_API_KEY"); }

// Where there is none, its keys are of no use.
bool has_gateway(const json::Document& settings) {
    // The lookup is dereferenced without a test, which holds as long as the catalogue has a row
    // with the gateway's id.
    return settings["gateway_endpoint"] || is_offered(*known_provider(kGateway));
}

// A key that can't be read and one that isn't there look the same to callers: an empty Secret.
Secret gateway_key() {
    auto key = config::read_pasted_key(config::PastedKey::sorvane);
    return key ? std::move(*key).value_or(Secret()) : Secret();
}

// The variable goes before the settings. A name that can't be parsed gives nothing, and
// has_provider() then goes on with a default ProviderRef.
std::optional<ProviderRef> chosen_provider(const json::Document& settings) {
    const std::string_view chosen = settings["provider"].text();
    return config::parse_provider(config::environment_text("ZELK_PROVIDER").value_or(chosen));
}

// A connection of its own server may need no key; how one gets it from elsewhere is the engine's business.
bool has_its_key(std::string_view id, json::Value connection) {
    // A bearer entry is judged by its variable, and one that asks this program by the stored key.
    // In the other cases, such as type "none" or another command, it is enough that the entry
    // exists; an id without an entry therefore has no key.
    const json::Value auth = connection["auth"];
    if (auth["type"].text() == "bearer") return has_variable(std::string(auth["env"].text()));
    if (auth["command"][1].text() != "provider-key") return bool(connection);
    return !config::stored_provider_key(id).empty();
}

// ZELK_MODEL counts for every id, so while it is set no connection lacks a model.
bool has_model(std::string_view id, const json::Document& settings) {
    return !trim(settings["models"][id].text()).empty() || has_variable("ZELK_MODEL");
}

// What stands in place of a key for somebody who signed in is no key to show.
std::string hint(std::string_view key) {
    return key.empty() || key == config::kSignedIn ? "" : "…" + std::string(utf8_suffix(key, 4));
}

// Accounts that the engine signs in to, and keeps in files of its own.
struct EngineAccount {
    std::string_view id, label, file;
};
// These ids are reserved: add_provider() refuses a connection with one of them. has_provider()
// names the same files in its switch, so a changed file name has to be changed there too.
constexpr EngineAccount kAccounts[] = {
    {"grok", "Grok Build", "grok-auth.json"},
    {"codex", "ChatGPT", "chatgpt-auth.json"},
    {"google", "Google", "google-auth.json"},
};

// Tests only that the file exists, not that it can be read or that what it holds is still valid.
bool is_in_state_folder(std::string_view file) { return ::access(state_path(file).c_str(), F_OK) == 0; }

// The file's presence alone makes the account ready. has_model keeps its default of true, and
// `chosen` is filled in later by configured_providers().
ConfiguredProvider engine_account(const EngineAccount& account, const json::Document& settings) {
    ConfiguredProvider provider;
    provider.id = account.id;
    provider.label = account.label;
    provider.model = settings["models"][account.id].text();
    provider.engine_account = true;
    provider.ready = is_in_state_folder(account.file);
    provider.removable = false;
    return provider;
}

// Expects that the caller has found a key, pasted or in the variable, and so sets `ready` without
// a test. The variable hides a pasted key: no hint is shown then, and the entry can't be removed,
// since removing a file wouldn't unset a variable.
ConfiguredProvider gateway(const json::Document& settings, const Secret& pasted) {
    ConfiguredProvider provider;
    provider.id = kGateway;
    provider.label = known_provider(kGateway)->label;
    provider.model = settings["models"][kGateway].text();
    provider.needs = ConfiguredProvider::Needs::key;
    provider.key_from_variable = has_key_in_environment();
    provider.key_hint = provider.key_from_variable ? "" : hint(pasted.reveal());
    provider.ready = true;
    provider.removable = !provider.key_from_variable;
    return provider;
}

ConfiguredProvider connection(std::string_view id, json::Value entry, const json::Document& settings,
                              const json::Document& keys) {
    using Needs = ConfiguredProvider::Needs;
    // Null for a connection that somebody named themselves; its id then serves as label.
    const KnownProvider* known = known_provider(id);
    const json::Value auth = entry["auth"];
    ConfiguredProvider provider;
    provider.id = id;
    provider.label = known ? known->label : id == "apple" ? "Apple Intelligence" : id;
    provider.base_url = entry["base_url"].text();
    provider.model = settings["models"][id].text();
    provider.key_hint = hint(keys[id].text());
    const std::string_view type = auth["type"].text();
    // The catalogue's trait goes before the entry: a provider that people sign in to needs an
    // account even if its entry names a bearer variable. For the rest, a missing type counts like
    // "none", and any other type means a key.
    provider.needs = known && known->signs_in()       ? Needs::account
                     : type.empty() || type == "none" ? Needs::nothing
                                                      : Needs::key;
    const bool has_key = !trim(keys[id].text()).empty();
    // A saved key goes before the variable, so this is true only when the variable is all there
    // is.
    provider.key_from_variable =
        !has_key && type == "bearer" && has_variable(std::string(auth["env"].text()));
    // For an account, whatever the key file holds under the id counts as signed in. The others are
    // judged by the same rule that has_provider() uses.
    provider.ready = provider.needs == Needs::account ? has_key : has_its_key(id, entry);
    provider.has_model = has_model(id, settings);
    return provider;
}

// Nothing can be saved before set_settings_aside().
bool is_damaged_settings(const Error& error) {
    return error == "InvalidSettingsFormat" || error == "SettingsPrimaryTooLarge";
}

// The error keeps its name, which callers can compare, and gets a sentence for people as text.
// Damaged settings have a sentence of their own, which names the key at fault in brackets if there
// is one. For other errors the engine's explanation is preferred, and the general notice is used
// when that is empty.
Result<void> save(const config::SettingsChange& change) {
    auto written = config::write_settings(change);
    if (written) return {};
    const std::string_view name = written.error().name, why = config::connection_error_text(name);
    const std::string& key = written.error().text;  // whose value is to blame
    if (is_damaged_settings(written.error()))
        return fail(name, config::user_settings_label() + (key.empty() ? "" : " (" + key + ")") +
                              " can't be read as settings.");
    return fail(name,
                "The settings could not be saved: " + (why.empty() ? error_notice(name) : std::string(why)));
}

// Callers trim the key first, so that a pasted line break at its end doesn't make it invalid. A
// key of mere spaces is thereby reported as empty.
Result<void> check_key(std::string_view key) {
    if (key.empty()) return fail("EmptyKey", "The key is empty"_t);
    if (config::is_key(key)) return {};
    return fail("InvalidKey", "This can't be a key: it has spaces or characters that no key has"_t);
}

}  // namespace

bool are_settings_damaged() {
    // Settings that can be read aren't damaged, and neither are those that don't exist.
    if (read_engine_settings().root() || !is_in_state_folder("settings.json")) return false;
    // Reading gives no reason for its failure, so a write that changes nothing is tried for the
    // sake of its error. Only the two names in is_damaged_settings() count; any other failure to
    // write isn't damage.
    auto tried =
        config::write_settings(config::FileChange{[](json::Editor&) -> Result<bool> { return false; }});
    return !tried && is_damaged_settings(tried.error());
}

// For "provider-key" and "my-llm" this gives
// {"type":"command","command":["zelk","provider-key","my-llm"]}, with the program's own path in
// the place of "zelk" where one is known.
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

// has_its_key() and the repairs recognise our entries by this word in second place, so it has to
// be the same everywhere.
std::string key_command_auth(std::string_view connection) {
    return own_command_auth({"provider-key", connection});
}

// Whether a provider of this id exists isn't checked here.
Result<void> choose_provider(std::string_view id) {
    config::UserChange change;
    change.set("provider", id);
    return save(change);
}

// The pointer leads into the fixed catalogue and stays valid; it is null for an id that isn't in
// there.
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
    for (const EngineAccount& account : kAccounts) found.push_back(engine_account(account, settings));
    // The gateway is listed only when it has both an address and a key, which is what gateway()
    // relies on.
    if (has_gateway(settings) && (!pasted.empty() || has_key_in_environment()))
        found.push_back(gateway(settings, pasted));
    for (auto [id, entry] : settings["providers"].members())
        found.push_back(connection(id, entry, settings, keys));
    // No choice in the settings means the gateway. If that isn't listed, no entry is marked.
    // ZELK_PROVIDER plays no part here, though has_provider() follows it.
    const std::string_view chosen = settings["provider"].text();
    for (ConfiguredProvider& provider : found)
        provider.chosen = provider.id == (chosen.empty() ? kGateway : chosen);
    return found;
}

bool has_provider() {
    const json::Document settings = read_engine_settings();
    const ProviderRef chosen = chosen_provider(settings).value_or(ProviderRef());
    // Signed in elsewhere: whether that still holds is the engine's to say.
    switch (chosen.kind) {
        case ProviderKind::gateway:
            // An endpoint in the settings is enough by itself, without any key. Otherwise the
            // gateway must have an address and at least one of the variables or files that can
            // hold its credentials.
            return settings["gateway_endpoint"] ||
                   (has_gateway(settings) &&
                    (has_key_in_environment() || has_variable("BRANTEL_OIDC_TOKEN") ||
                     is_in_state_folder("api-key") || is_in_state_folder("auth.json")));
        case ProviderKind::codex: return is_in_state_folder("chatgpt-auth.json");
        case ProviderKind::grok: return is_in_state_folder("grok-auth.json");
        case ProviderKind::google:
            return has_variable("GEMINI_API_KEY") || is_in_state_folder("gemini-api-key") ||
                   is_in_state_folder("google-auth.json");
        case ProviderKind::connection: break;
    }
    // A connection needs both. If the chosen one has no entry any more, has_its_key() says no, and
    // the next provider that is added gets chosen.
    return has_its_key(chosen.connection, settings["providers"][chosen.connection]) &&
           has_model(chosen.connection, settings);
}

Result<void> save_connection(std::string_view id, std::string connection, std::string_view model) {
    const json::Document settings = read_engine_settings();
    const json::Value before = settings["providers"][id];
    // An existing entry passes on its reviewer, and if it has none, none is added: the first
    // reviewer is only for new connections. Both texts are copied, since `before` belongs to the
    // old settings.
    const std::string reviewer =
        before ? std::string(before["reviewer_model"].text()) : first_reviewer(id, model);
    auto entry = TRY(json::Editor::open(std::move(connection)));
    // A reviewer found above replaces one that the given JSON may carry. Unlike in add_provider(),
    // the connection is then chosen whatever was in use before.
    if (!reviewer.empty()) (void)TRY(entry.set({"reviewer_model"}, json::quoted(reviewer)));
    return save(config::ConnectionChange{.id = std::string(id),
                                         .connection = std::string(entry.text()),
                                         .model = std::string(model),
                                         .choose = true});
}

Result<void> add_provider(const NewProvider& provider) {
    NewProvider known = provider;
    known.id = trim(provider.id);
    known.key = trim(provider.key);
    // Asked before anything is saved, because afterwards the new connection could itself be the
    // reason for a yes.
    const bool chooses = !has_provider();
    // The gateway gets no entry under "providers", so only its key is saved, if one is given, and
    // the steps for names and addresses are skipped.
    if (known.id == kGateway) {
        if (!known.key.empty()) TRY(save_key(kGateway, known.key));
        return chooses ? choose_provider(kGateway) : Result<void>();
    }
    // Checked before the settings are written, so that an invalid key leaves no half-made
    // connection behind.
    if (!known.key.empty()) TRY(check_key(known.key));
    const bool is_account = contains(kAccounts, known.id, &EngineAccount::id);
    // An account's id may be well formed and is refused all the same; both cases give the same
    // error name.
    if (auto named = config::check_connection_name(known.id); !named || is_account) {
        if (is_account || named.error() == "ReservedProviderId")
            return fail("ReservedProviderId", "That name is taken by a built-in provider"_t);
        return fail(named.error().name,
                    "Begin the name with a letter, then letters, numbers, dash or underscore"_t);
    }
    std::string_view url = trim(known.base_url);
    if (!url.starts_with("http://") && !url.starts_with("https://"))
        return fail("InvalidBaseUrl", "The base URL must start with http:// or https://"_t);
    // The entry is written before the key, and connection_json() already lets it ask for that key.
    // If storing the key then fails, the connection stays and counts as not ready, and save_key()
    // can complete it.
    TRY(save(config::ConnectionChange{.id = known.id,
                                      .connection = connection_json(known),
                                      .model = std::string(trim(known.model)),
                                      .choose = chooses}));
    if (known.key.empty()) return {};
    return store_provider_key(known.id, known.key);
}

Result<void> add_known_provider(std::string_view id) {
    const KnownProvider* known = known_provider(id);
    if (!known) return fail("UnknownProvider", "unknown provider");
    NewProvider provider;
    provider.id = known->id;
    provider.base_url = known->base_url;
    provider.model = known->model;
    provider.protocol = known->protocol();
    // A provider with sign-in is treated like one whose key is still to come, so its entry isn't
    // written as needing nothing. "groq", for example, begins with a bearer entry for
    // GROQ_API_KEY.
    provider.needs_key = known->needs_key() || known->signs_in();
    return add_provider(provider);
}

Result<void> save_key(std::string_view id, std::string_view key) {
    key = trim(key);
    TRY(check_key(key));
    // The gateway's key has a place of its own and no entry to adapt. It isn't chosen here;
    // add_provider() does that itself.
    if (id == kGateway) {
        auto saved = config::save_pasted_key(config::PastedKey::sorvane, Secret(key));
        if (saved) return {};
        return fail(saved.error().name, "The key could not be saved: " + error_notice(saved.error().name));
    }
    // Asked before the key is stored, since the key could make this very provider usable and so
    // hide that there was none.
    const bool had_provider = has_provider();
    TRY(store_provider_key(id, key));
    // Where the settings named a variable for it, the engine asks us from now on.
    TRY(save(config::FileChange{[&](json::Editor& file) -> Result<bool> {
        // Returning false reports that nothing changed. That is so when the id has no connection,
        // and when its entry already runs a command, whichever it is. A bearer or "none" entry
        // gets our command instead, or the saved key would not be asked for.
        const json::Value entry = file.root()["providers"][id];
        if (!entry || entry["auth"]["type"].text() == "command") return false;
        return file.set({"providers", id, "auth"}, key_command_auth(id));
    }}));
    return had_provider ? Result<void>() : choose_provider(id);
}

Result<void> remove_key(std::string_view id) {
    // The connection's entry isn't touched. If it asks this program for the key, has_its_key()
    // finds none from now on, and the provider shows as not ready.
    forget_sign_in(id);
    if (id == kGateway)
        if (auto removed = config::remove_pasted_key(config::PastedKey::sorvane); !removed)
            return fail(removed.error().name,
                        "The key could not be removed: " + error_reason(removed.error().name));
    return remove_provider_key(id);  // earlier versions kept the gateway's there, too
}

Result<void> remove_provider(std::string_view id) {
    if (id != kGateway) {
        // Has to be known before the entry is removed. A change with an id and no connection is
        // what takes the entry out.
        const bool was_chosen = read_engine_settings()["provider"].text() == id;
        TRY(save(config::ConnectionChange{.id = std::string(id)}));
        if (was_chosen) {
            // Read after the removal, so the removed connection can't be picked again. The
            // engine's accounts stand first in the list, so one that is signed in wins over a
            // connection.
            const std::vector<ConfiguredProvider> left = configured_providers();
            // One that can be used, else the first connection that there is.
            auto next = std::ranges::find_if(left, &ConfiguredProvider::can_begin);
            // Removable leaves out the engine's accounts, none of which can begin at this point.
            // If nothing is found, no new choice is written.
            if (next == left.end()) next = std::ranges::find(left, true, &ConfiguredProvider::removable);
            if (next != left.end()) TRY(choose_provider(next->id));
        }
    }
    // The key goes last: if the settings can't be saved, the function has returned by now and the
    // connection still has its key. For the gateway this is the only step, and the choice of
    // provider stays as it was.
    return remove_key(id);
}

}  // namespace zelk::background

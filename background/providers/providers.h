#pragma once
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/config/connections.h"

// The model providers that the engine is connected to, and those that are known well enough to need only a
// key or an account.
namespace zelk::background {

struct KnownProvider {
    enum Trait : uint8_t {
        messages = 1,  // speaks the messages protocol, else chat completions
        no_key = 2,
        account = 4  // people sign in to it: background/sign_ins
    };
    std::string_view id, label, base_url;
    std::string_view model;  // to begin with; empty: the first that it lists
    int traits = 0;
    std::string_view key_page = {};  // where people get a key

    std::string_view name() const { return label.substr(0, label.find(" (")); }  // "Anthropic"
    config::Protocol protocol() const {
        return traits & messages ? config::Protocol::messages : config::Protocol::chat_completions;
    }
    bool needs_key() const { return (traits & no_key) == 0; }
    bool signs_in() const { return (traits & account) != 0; }
    bool is_local() const { return base_url.starts_with("http://"); }
};
std::span<const KnownProvider> known_providers();
const KnownProvider* known_provider(std::string_view id);
bool is_offered(const KnownProvider& provider);  // the gateway only where its address is known

struct ConfiguredProvider {
    std::string id, label, base_url, model;
    std::string key_hint;  // "…" and the last letters of the saved key; empty: none is saved
    enum class Needs : uint8_t { account, key, nothing } needs{};
    bool engine_account = false;  // `zelk login` with its id signs in; always listed
    bool ready = false;           // has what it authenticates with
    bool has_model = true;        // to begin with; the engine's accounts have models of their own
    bool key_from_variable = false;
    bool chosen = false;
    bool removable = true;

    bool lacks_model() const { return ready && !has_model; }  // all that keeps a turn from beginning
    bool can_begin() const { return ready && has_model; }
};
std::vector<ConfiguredProvider> configured_providers();  // the engine's own accounts first

// Whether a turn can be begun: the provider that is used has what it authenticates with, and a model.
bool has_provider();

// `auth` of a connection whose key we keep, as JSON: the engine asks this program for it.
std::string key_command_auth(std::string_view connection);
std::string own_command_auth(std::initializer_list<std::string_view> words);  // by another word of it

struct NewProvider {
    std::string id, base_url;
    std::string model = {};  // to begin with
    std::string key = {};    // may come later, by save_key()
    config::Protocol protocol{};
    bool needs_key = false;  // though none is given yet
};
// Saves connection and key. It becomes the one that is used when the present one can't be. The error's text
// is a sentence for people.
Result<void> add_provider(const NewProvider& provider);
Result<void> add_known_provider(std::string_view id);  // without a key
// The same for a connection that stands already in the form of the settings, and with its key kept elsewhere.
// Without a model, the one that was chosen stays.
Result<void> save_connection(std::string_view id, std::string connection, std::string_view model);
Result<void> save_key(std::string_view id, std::string_view key);
Result<void> remove_key(std::string_view id);  // the connection stays

bool are_settings_damaged();  // they are there, and would answer so
Result<void> remove_provider(std::string_view id);
Result<void> choose_provider(std::string_view id);  // new tasks use it

}  // namespace zelk::background

#pragma once
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

// The model providers that the engine is connected to, and those that are known well enough to need only a
// key.
namespace zelk::background {

struct KnownProvider {
    std::string_view id, label, base_url;
    std::string_view model;  // to begin with; empty: the person names one
    bool messages = false;   // speaks the messages protocol, else chat completions
    bool needs_key = true;
};
std::span<const KnownProvider> known_providers();  // the best known first
const KnownProvider* known_provider(std::string_view id);
bool is_offered(const KnownProvider& provider);  // the gateway only where its address is known

struct ConfiguredProvider {
    std::string id, label, base_url, model;
    std::string key_hint;  // "…" and the last letters of the saved key; empty: none is saved
    bool chosen = false;
    bool removable = true;  // not where the key comes from the environment
};
std::vector<ConfiguredProvider> configured_providers();

// Whether a turn can be begun: the provider that is used has what it authenticates with.
bool has_provider();

// `auth` of a connection whose key we keep, as JSON: the engine asks this program for it.
std::string key_command_auth(std::string_view connection);
std::string own_command_auth(std::initializer_list<std::string_view> words);  // by another word of it

struct NewProvider {
    std::string id, base_url, model;
    std::string key;  // empty: none is needed
    bool messages = false;
};
// Saves connection and key, and makes it the one that is used. The error's text is a sentence for people.
Result<void> add_provider(const NewProvider& provider);
// The same for a connection that stands already in the form of the settings, and with its key kept elsewhere.
// Without a model, the one that was chosen stays.
Result<void> save_connection(std::string_view id, std::string connection, std::string_view model);
bool is_damaged_settings(const Error& error);  // nothing can be saved before set_settings_aside()
Result<void> remove_provider(std::string_view id);
Result<void> choose_provider(std::string_view id);  // new tasks use it

}  // namespace zelk::background

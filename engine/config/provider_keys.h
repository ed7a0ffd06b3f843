#pragma once
#include <string>
#include <string_view>

#include "base/crypto/secret.h"

namespace zelk::config {

struct Connection;

// The key that the person saved for a provider connection; empty where there is none.
Secret stored_provider_key(std::string_view connection);

// Stands in place of a key for a provider that a person signs in to.
constexpr std::string_view kSignedIn = "signed-in";
std::string no_key_text(std::string_view connection);

// Whether the connection gets its key by `zelk provider-key ID`.
bool asks_for_saved_key(const Connection& connection);

}  // namespace zelk::config

#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "base/crypto/secret.h"
#include "base/error.h"

namespace zelk::providers {

// The sign-in to the gateway, as it is kept in the state folder.
struct SavedLogin {
    std::string issuer, client_id, scope, token_type, team_slug, team_id;
    Secret access_token, refresh_token;
    int64_t expires_at_ms{};
};

// Without a lock: either the old record or the new one while another process refreshes it. InsecureAuthFile,
// InvalidAuthSession, CredentialStorageUnavailable.
Result<std::optional<SavedLogin>> read_saved_login();

}  // namespace zelk::providers

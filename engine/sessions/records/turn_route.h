#pragma once
#include <optional>

#include "base/crypto/hash.h"
#include "engine/conversation/choices.h"

namespace zelk::sessions {

// By what a turn asks its model.
struct TurnRoute {
    ModelChoice model;                   // with the speeds that were asked for
    bool fast_mode{}, ultrafast_mode{};  // those in force
    std::optional<CredentialSource> credential;
    std::optional<Digest> account;  // tells one login from another
};

}  // namespace zelk::sessions

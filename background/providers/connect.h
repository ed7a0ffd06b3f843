#pragma once
#include <string_view>

#include "base/crypto/secret.h"
#include "base/error.h"
#include "base/sync/cancel.h"

namespace zelk::background {

// Adds a provider of the catalogue, saves its key (none for a server on this computer), and chooses its first
// model: new tasks use it. On a worker, for up to half a minute. An error leaves nothing behind; its text
// is a sentence for people.
Result<void> connect_known(std::string_view id, const Secret& key, const Cancel& cancel);

}  // namespace zelk::background

#pragma once
#include <string_view>

#include "base/crypto/secret.h"
#include "base/error.h"
#include "base/sync/cancel.h"
#include "base/text/interface_language.h"
#include "engine/config/key_files.h"

namespace zelk::background {

// Keeps a key that somebody typed for a connected provider, unless that one refuses it (KeyRefused): then the
// key before stays. On a worker, for up to twelve seconds.
Result<config::KeyCheck> take_key(std::string_view id, std::string_view key, const Cancel& cancel);

constexpr Phrase kUntriedKey =
    "Key saved on this device. Whether it is right couldn't be tried."_t;  // KeyCheck::unknown

// Adds a provider of the catalogue, saves its key (none for a server on this computer), and chooses its first
// model: new tasks use it. On a worker, for up to half a minute. An error leaves nothing behind; its text
// is a sentence for people.
Result<config::KeyCheck> connect_known(std::string_view id, const Secret& key, const Cancel& cancel);

}  // namespace zelk::background

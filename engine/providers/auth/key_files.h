#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "base/error.h"

// Keys that lie in files of their own in the state folder. A file that others could read is never used: it is
// an error that the user hears of.
namespace zelk::providers {

// The key for the gateway on this machine that the settings name. GatewayEndpointKeyFileMissing, …NotRegular,
// …Linked, …NotOwned, …Insecure, …TooLarge, …Empty, …Malformed, …Unreadable.
Result<Secret> read_gateway_key(const std::string& file_name);

// A key that the user pasted. StoredKeyInsecure, StoredKeyUnreadable.
enum class PastedKey { sorvane, gemini };
Result<std::optional<Secret>> read_pasted_key(PastedKey key);
Result<void> save_pasted_key(PastedKey key, const Secret& secret);  // StoredKeyWriteFailed

}  // namespace zelk::providers

#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "base/error.h"

// Keys that lie in files of their own in the state folder. A file that others could read is never used: it is
// an error that the user hears of.
namespace zelk::config {

// The key for the gateway on this machine that the settings name. GatewayEndpointKeyFileMissing, …NotRegular,
// …Linked, …NotOwned, …Insecure, …TooLarge, …Empty, …Malformed, …Unreadable.
Result<Secret> read_gateway_key(const std::string& file_name);

// A key that the user pasted. HomeNotSet, StoredKeyInsecure, StoredKeyUnreadable.
enum class PastedKey { sorvane, gemini };
Result<std::optional<Secret>> read_pasted_key(PastedKey key);
Result<void> save_pasted_key(PastedKey key, const Secret& secret);  // StoredKeyWriteFailed
Result<void> remove_pasted_key(PastedKey key);                      // one that isn't there is gone already

// What a server says of a key that somebody typed. One that is refused is never kept.
enum class KeyCheck { accepted, refused, unknown };  // unknown: it couldn't be asked, or looks at no key

// Whether the text can stand in a request's header, as every key and token must.
bool is_key(std::string_view text);

}  // namespace zelk::config

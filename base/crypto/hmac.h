#pragma once
#include <string_view>

#include "base/crypto/hash.h"

namespace zelk {

Digest hmac_sha256(std::string_view key, std::string_view bytes);

// In constant time, whatever the text is.
bool is_hmac_sha256(std::string_view hex, std::string_view key, std::string_view bytes);

}  // namespace zelk

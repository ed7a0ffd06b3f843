#pragma once
#include <string_view>

#include "base/crypto/secret.h"

namespace zelk::config {

// The key that the person saved for a provider connection; empty where there is none.
Secret stored_provider_key(std::string_view connection);

}  // namespace zelk::config

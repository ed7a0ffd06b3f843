#pragma once
#include <memory>

#include "engine/providers/provider.h"

namespace zelk::providers {

// The maker's gateway, or the one on this machine that the settings name.
std::shared_ptr<Provider> select_gateway(std::shared_ptr<const config::ActiveSettings> settings);

}  // namespace zelk::providers

#pragma once
#include <memory>

#include "engine/config/settings.h"

namespace zelk::providers {

// What use_settings() was given last; the defaults before that.
std::shared_ptr<const config::Settings> active_settings();

}  // namespace zelk::providers

#pragma once
#include <cstdint>
#include <string>

#include "base/sync/cancel.h"

namespace zelk::app {

// Removes what is kept in the state folder's cache only to save time, but for files that somebody has open.
// How many bytes that were.
uint64_t clear_local_cache(const Cancel& cancel);
std::string cleared_text(uint64_t bytes);  // "Cleared 12.3 MB of cache"

}  // namespace zelk::app

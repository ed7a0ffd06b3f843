#pragma once
#include <cstdlib>

// In fuzz targets, which report what aborts.
inline void require(bool holds) {
    if (!holds) std::abort();
}

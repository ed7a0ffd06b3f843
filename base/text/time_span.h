#pragma once
#include <cstdint>
#include <string>

namespace zelk {

// How long something still takes, in its two largest units: "under a minute", "5 min", "3 h 20 min", "2 d 4
// h".
std::string time_span(uint64_t seconds);

}  // namespace zelk

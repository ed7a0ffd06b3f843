#pragma once
#include <cstdint>
#include <span>
#include <string>

namespace zelk {

// One channel of 16-bit samples as a WAVE file; `rate` is how many there are in a second.
std::string wave_file(uint32_t rate, std::span<const int16_t> samples);

}  // namespace zelk

/*
 * Builds the 44-byte header and appends the samples as they lie in memory.
 */
#include "base/files/wave_file.h"

#include <bit>

namespace zelk {
namespace {

// Lowest byte first: 44100 in four bytes is 44 AC 00 00 in hex.
void append_number(std::string& out, uint32_t number, int bytes) {
    for (int i = 0; i < bytes; ++i) out += static_cast<char>(number >> (8 * i));
}

}  // namespace

std::string wave_file(uint32_t rate, std::span<const int16_t> samples) {
    static_assert(std::endian::native == std::endian::little);
    const auto bytes = static_cast<uint32_t>(samples.size_bytes());
    std::string wave = "RIFF";
    // The header's 44 bytes without the first eight, plus the samples.
    append_number(wave, 36 + bytes, 4);
    wave += "WAVEfmt ";
    append_number(wave, 16, 4);
    append_number(wave, 1, 2);  // plain samples
    append_number(wave, 1, 2);  // one channel
    append_number(wave, rate, 4);
    // Bytes per second.
    append_number(wave, 2 * rate, 4);
    // Bytes per sample, then its bits.
    append_number(wave, 2, 2);
    append_number(wave, 16, 2);
    wave += "data";
    append_number(wave, bytes, 4);
    return wave.append(reinterpret_cast<const char*>(samples.data()), samples.size_bytes());
}

}  // namespace zelk

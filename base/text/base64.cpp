#include "base/text/base64.h"

#include <cstdint>

namespace zelk {

void append_base64(std::string& out, std::string_view bytes) {
    static constexpr char kDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    size_t start = out.size();
    out.resize(start + (bytes.size() + 2) / 3 * 4);
    char* to = out.data() + start;
    auto from = reinterpret_cast<const uint8_t*>(bytes.data());
    size_t left = bytes.size();
    for (; left >= 3; left -= 3, from += 3, to += 4) {
        uint32_t group = uint32_t{from[0]} << 16 | uint32_t{from[1]} << 8 | from[2];
        to[0] = kDigits[group >> 18];
        to[1] = kDigits[group >> 12 & 63];
        to[2] = kDigits[group >> 6 & 63];
        to[3] = kDigits[group & 63];
    }
    if (left == 0) return;
    uint32_t group = uint32_t{from[0]} << 16 | (left == 2 ? uint32_t{from[1]} << 8 : 0);
    to[0] = kDigits[group >> 18];
    to[1] = kDigits[group >> 12 & 63];
    to[2] = left == 2 ? kDigits[group >> 6 & 63] : '=';
    to[3] = '=';
}

}  // namespace zelk

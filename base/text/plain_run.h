#pragma once
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace zelk {

// How many bytes from that position on are printable ASCII: text that needs no closer look.
inline size_t plain_run(std::string_view text, size_t at) {
    constexpr uint64_t kEach = 0x0101010101010101;
    size_t end = at;
    for (uint64_t eight; end + 8 <= text.size(); end += 8) {
        std::memcpy(&eight, text.data() + end, 8);
        // The top bit of a byte: set already, by 0x7f + 1, or by borrowing for less than a blank.
        if ((eight | (eight + kEach) | (eight - 0x20 * kEach)) & 0x80 * kEach) break;
    }
    while (end < text.size() && text[end] >= 0x20 && text[end] < 0x7f) end++;
    return end - at;
}

}  // namespace zelk

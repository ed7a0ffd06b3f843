#pragma once
#include <bit>
#include <cstring>
#include <string_view>

namespace zelk::sessions {

// Takes numbers, lowest byte first, and bytes off the front of a binary file. What would pass its end is zero
// or empty, and `bad` says so.
struct PackedReader {
    std::string_view rest;
    bool bad = false;

    std::string_view bytes(size_t size) {
        if (size > rest.size()) bad = true;
        if (bad) return {};
        const std::string_view taken = rest.substr(0, size);
        rest.remove_prefix(size);
        return taken;
    }
    template <typename Number>
    Number number() {
        static_assert(std::endian::native == std::endian::little);
        Number number{};
        const std::string_view raw = bytes(sizeof number);
        if (!bad) std::memcpy(&number, raw.data(), sizeof number);
        return number;
    }
};

}  // namespace zelk::sessions

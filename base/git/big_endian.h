#pragma once
#include <bit>
#include <cstddef>
#include <cstring>
#include <string_view>

namespace zelk::git {

// A number as git's binary files hold it; its bytes must be there.
template <typename T>
T big_endian(std::string_view bytes, size_t at) {
    T value;
    std::memcpy(&value, bytes.data() + at, sizeof value);
    return std::endian::native == std::endian::little ? std::byteswap(value) : value;
}

}  // namespace zelk::git

#pragma once
#include <cstdint>
#include <cstring>

namespace zelk::ui {

// A number that tells values apart by their bytes: they must have no gaps.
class Sum {
public:
    template <typename... T>
    Sum& add(const T&... values) {
        (mix(&values, sizeof values), ...);
        return *this;
    }
    Sum& mix(const void* bytes, size_t size) {
        auto* at = static_cast<const char*>(bytes);
        for (; size >= 8; at += 8, size -= 8) {
            uint64_t word;
            std::memcpy(&word, at, 8);
            step(word);
        }
        uint64_t rest = size;
        std::memcpy(&rest, at, size);
        if (size) step(rest);
        return *this;
    }
    uint64_t value = 0x9e3779b97f4a7c15;

private:
    void step(uint64_t word) {
        value = (value ^ word) * 0xff51afd7ed558ccd;
        value ^= value >> 32;
    }
};

}  // namespace zelk::ui

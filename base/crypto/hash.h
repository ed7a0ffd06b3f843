#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace zelk {

using Digest = std::array<uint8_t, 32>;  // SHA-256

Digest sha256(std::string_view bytes);
inline std::string_view bytes_of(const Digest& digest) {
    return {reinterpret_cast<const char*>(digest.data()), digest.size()};
}
std::string hex(std::string_view bytes);  // lowercase
inline std::string hex(const Digest& digest) { return hex(bytes_of(digest)); }
std::optional<Digest> digest_from_hex(std::string_view text);  // 64 digits, lowercase
inline std::string sha256_hex(std::string_view bytes) { return hex(sha256(bytes)); }

// SHA-256 of bytes that come in pieces.
class Sha256 {
public:
    Sha256();
    ~Sha256();
    Sha256(Sha256&&) noexcept;
    Sha256& operator=(Sha256&&) noexcept;
    void add(std::string_view bytes);
    Digest finish();  // once

private:
    struct State;
    std::unique_ptr<State> state_;
};

uint32_t crc32c(std::string_view bytes);  // Castagnoli polynomial, as the session log uses it

// A 64-bit hash that stays the same across versions and machines (FNV-1a): it may be stored.
uint64_t stable_hash(std::string_view bytes);

}  // namespace zelk

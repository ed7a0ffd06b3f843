/*
 * Computes SHA-256 with OpenSSL, CRC-32C, a 64-bit hash and the hex form of digests. A text that
 * is there as a whole is hashed with a context on the stack, while bytes in pieces go through an
 * object that keeps its context on the heap. The CRC is chosen at run time between a processor
 * instruction and tables; both ways start from all ones and leave the final inversion to crc32c,
 * so they must agree bit for bit.
 */
#include "base/crypto/hash.h"

// The old functions, since the new ones set up all of OpenSSL for the first hash:
// milliseconds at every start.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/sha.h>

#include <bit>
#include <cstring>

namespace zelk {
namespace {

// Table 0 is the CRC step for one byte, lowest bit first. Table t is for the same byte followed by
// t zero bytes, which lets crc_by_table take eight bytes in one round.
constexpr std::array<std::array<uint32_t, 256>, 8> crc_tables() {
    std::array<std::array<uint32_t, 256>, 8> tables{};
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t crc = i;
        for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0x82f63b78u : 0);
        tables[0][i] = crc;
    }
    for (uint32_t i = 0; i < 256; ++i)
        for (size_t t = 1; t < 8; ++t)
            tables[t][i] = tables[t - 1][i] >> 8 ^ tables[0][tables[t - 1][i] & 255];
    return tables;
}
constexpr auto kCrcTables = crc_tables();

uint64_t eight_bytes(const char* at) {
    static_assert(std::endian::native == std::endian::little);
    uint64_t word;
    std::memcpy(&word, at, sizeof word);
    return word;
}

uint32_t crc_by_table(const char* at, size_t size) {
    uint32_t crc = ~0u;
    for (; size >= 8; at += 8, size -= 8) {
        // The CRC so far only touches the first four bytes. Byte 0 has seven more after it in the
        // word, so it uses table 7, and byte 7 uses table 0. This order rests on the little-endian
        // load.
        uint64_t word = eight_bytes(at) ^ crc;
        crc = 0;
        for (size_t i = 0; i < 8; ++i) crc ^= kCrcTables[7 - i][word >> (8 * i) & 255];
    }
    for (; size > 0; ++at, --size) crc = crc >> 8 ^ kCrcTables[0][(crc ^ static_cast<uint8_t>(*at)) & 255];
    return crc;
}

#ifdef __x86_64__
// Compiled for SSE 4.2 whatever the rest is built for, so it may only be called after the check in
// crc32c.
__attribute__((target("sse4.2"))) uint32_t crc_by_processor(const char* at, size_t size) {
    uint64_t wide = ~0u;
    for (; size >= 8; at += 8, size -= 8) wide = __builtin_ia32_crc32di(wide, eight_bytes(at));
    auto crc = static_cast<uint32_t>(wide);
    for (; size > 0; ++at, --size) crc = __builtin_ia32_crc32qi(crc, static_cast<uint8_t>(*at));
    return crc;
}
#endif

}  // namespace

struct Sha256::State {
    SHA256_CTX context;
};

Sha256::Sha256() : state_(std::make_unique<State>()) { SHA256_Init(&state_->context); }
// Defaulted here, where State is complete, because unique_ptr needs that to delete it. A
// moved-from object has no state left and may only be destroyed or assigned to.
Sha256::~Sha256() = default;
Sha256::Sha256(Sha256&&) noexcept = default;
Sha256& Sha256::operator=(Sha256&&) noexcept = default;

void Sha256::add(std::string_view bytes) { SHA256_Update(&state_->context, bytes.data(), bytes.size()); }

Digest Sha256::finish() {
    Digest digest;
    SHA256_Final(digest.data(), &state_->context);
    return digest;
}

Digest sha256(std::string_view bytes) {
    SHA256_CTX context;
    SHA256_Init(&context);
    SHA256_Update(&context, bytes.data(), bytes.size());
    Digest digest;
    SHA256_Final(digest.data(), &context);
    return digest;
}

std::string hex(std::string_view bytes) {
    constexpr char kDigits[] = "0123456789abcdef";
    std::string text;
    text.reserve(2 * bytes.size());
    for (char c : bytes) {
        text += kDigits[static_cast<uint8_t>(c) >> 4];
        text += kDigits[c & 15];
    }
    return text;
}

std::optional<Digest> digest_from_hex(std::string_view text) {
    Digest digest{};
    if (text.size() != digest.size() * 2) return {};
    for (size_t i = 0; i < text.size(); ++i) {
        size_t digit = std::string_view("0123456789abcdef").find(text[i]);
        if (digit == std::string_view::npos) return {};
        // The first digit of a pair moves up when the second comes: "a7" makes 0x0a, then 0xa7.
        digest[i / 2] = static_cast<uint8_t>(digest[i / 2] << 4 | digit);
    }
    return digest;
}

uint32_t crc32c(std::string_view bytes) {
#ifdef __x86_64__
    static const bool fast = __builtin_cpu_supports("sse4.2");
    if (fast) return ~crc_by_processor(bytes.data(), bytes.size());
#endif
    return ~crc_by_table(bytes.data(), bytes.size());
}

uint64_t stable_hash(std::string_view bytes) {
    uint64_t hash = 0xcbf29ce484222325;
    // The cast keeps the result the same whether char is signed or not; the product wraps modulo
    // 2^64.
    for (char c : bytes) hash = (hash ^ static_cast<uint8_t>(c)) * 0x100000001b3;
    return hash;
}

}  // namespace zelk

/*
 * Makes HMAC-SHA-256 sums with OpenSSL and checks a sum given in hex against them.
 */
#include "base/crypto/hmac.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <new>

namespace zelk {

Digest hmac_sha256(std::string_view key, std::string_view bytes) {
    Digest digest{};
    unsigned size = digest.size();
    // Null means that no sum was made; throwing keeps the zeroed digest from passing as one.
    if (!::HMAC(::EVP_sha256(), key.data(), static_cast<int>(key.size()),
                reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(), digest.data(), &size))
        throw std::bad_alloc();
    return digest;
}

bool is_hmac_sha256(std::string_view hex, std::string_view key, std::string_view bytes) {
    const auto given = digest_from_hex(hex);
    // Computed even when the hex is malformed, in which case `given` is empty and the answer is
    // false.
    const Digest wanted = hmac_sha256(key, bytes);
    return given && ::CRYPTO_memcmp(given->data(), wanted.data(), wanted.size()) == 0;
}

}  // namespace zelk

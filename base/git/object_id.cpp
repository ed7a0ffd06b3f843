/*
 * Computes a blob's id as git does, by hashing a short head and then the content; the hex text has
 * 40 digits with SHA-1 and 64 with SHA-256.
 */
#include "base/git/object_id.h"

#include <openssl/evp.h>

#include <array>

#include "base/crypto/hash.h"

namespace zelk::git {

std::string blob_id(std::string_view content, bool sha256_objects) {
    // The zero byte belongs to what is hashed: for "hi" the head is "blob 2" and a zero, 7 bytes.
    const std::string head = "blob " + std::to_string(content.size()) + '\0';
    std::array<char, EVP_MAX_MD_SIZE> sum;
    unsigned size = 0;
    EVP_MD_CTX* context = ::EVP_MD_CTX_new();
    ::EVP_DigestInit_ex(context, sha256_objects ? ::EVP_sha256() : ::EVP_sha1(), nullptr);
    ::EVP_DigestUpdate(context, head.data(), head.size());
    ::EVP_DigestUpdate(context, content.data(), content.size());
    ::EVP_DigestFinal_ex(context, reinterpret_cast<unsigned char*>(sum.data()), &size);
    ::EVP_MD_CTX_free(context);
    return hex(std::string_view(sum.data(), size));
}

}  // namespace zelk::git

/*
 * Keeps a SHA-256 context open while bytes are added and gives the digest of those so far at any
 * point.
 */
#include "base/crypto/running_digest.h"

#define OPENSSL_SUPPRESS_DEPRECATED  // as in hash.cpp
#include <openssl/sha.h>

namespace zelk {

struct RunningDigest::State {
    SHA256_CTX context;
};

RunningDigest::RunningDigest() : state_(std::make_unique<State>()) { SHA256_Init(&state_->context); }
RunningDigest::~RunningDigest() = default;
RunningDigest::RunningDigest(RunningDigest&&) noexcept = default;
RunningDigest& RunningDigest::operator=(RunningDigest&&) noexcept = default;

void RunningDigest::add(std::string_view bytes) {
    SHA256_Update(&state_->context, bytes.data(), bytes.size());
}

Digest RunningDigest::so_far() const {
    // SHA256_Final pads and uses up the context it gets. Spending a copy leaves the real one ready
    // for more bytes.
    SHA256_CTX copy = state_->context;
    Digest digest;
    SHA256_Final(digest.data(), &copy);
    return digest;
}

}  // namespace zelk

#pragma once
#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"

namespace zelk::background {

// A key pair for one answer that reaches us through the browser, which must not read it: X25519, SHA-256 and
// AES-256-GCM. Sent are the sender's key (32 bytes), a nonce (12), the text, its tag (16).
class SealedAnswer {
public:
    static constexpr size_t kLeastBytes = 60;

    SealedAnswer();
    ~SealedAnswer();
    SealedAnswer(const SealedAnswer&) = delete;
    SealedAnswer& operator=(const SealedAnswer&) = delete;

    std::string public_key() const;             // DER, in base64url; empty: there is no random source
    Secret open(std::string_view bytes) const;  // empty: it wasn't meant for this key

    // What a sender does; `to` as from public_key().
    static std::string seal(std::string_view text, std::string_view to);

private:
    struct Key;
    std::unique_ptr<Key> key_;
};

}  // namespace zelk::background

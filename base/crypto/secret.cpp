/*
 * Overwrites secret bytes before their memory is emptied, reused or given back.
 */
#include "base/crypto/secret.h"

#include <openssl/crypto.h>

#include <utility>

namespace zelk {

void wipe(void* bytes, size_t size) { OPENSSL_cleanse(bytes, size); }

void wipe(std::string& text) {
    // Growing to the capacity doesn't reallocate, so the wipe reaches the same buffer.
    text.resize(text.capacity());  // shorter texts than before leave their end behind
    wipe(text.data(), text.size());
    text.clear();
}

Secret Secret::take(std::string&& text) {
    Secret secret(text);
    wipe(text);
    return secret;
}

// Copies and then wipes, because moving a short string, which is kept inside the object, could
// leave its bytes in the source.
Secret::Secret(Secret&& other) noexcept : text_(other.text_) { wipe(other.text_); }

Secret& Secret::operator=(const Secret& other) {
    if (this != &other) {
        // Comes first, since the assignment may free the old buffer with the secret still in it.
        wipe(text_);
        text_ = other.text_;
    }
    return *this;
}

Secret& Secret::operator=(Secret&& other) noexcept {
    if (this != &other) {
        wipe(text_);
        text_ = other.text_;
        wipe(other.text_);
    }
    return *this;
}

bool Secret::operator==(const Secret& other) const {
    return text_.size() == other.text_.size() &&
           CRYPTO_memcmp(text_.data(), other.text_.data(), text_.size()) == 0;
}

}  // namespace zelk

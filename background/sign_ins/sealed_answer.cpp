/*
 * Encrypts a short text to a public key and opens it with the private half. Both ends derive an
 * X25519 secret, hash it with SHA-256 and use the result as the AES-256-GCM key. The sealed bytes
 * are the sender's 32-byte public key, a 12-byte nonce, the ciphertext and a 16-byte tag, so seal
 * and open must agree on this order. An object holds one key pair for its whole life: what was
 * sealed to its public_key can be opened only by that same object.
 */
#include "background/sign_ins/sealed_answer.h"

#include <openssl/evp.h>
#include <openssl/x509.h>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/free_with.h"
#include "base/text/base64.h"

namespace zelk::background {
namespace {

constexpr size_t kKeyBytes = 32, kNonceBytes = 12, kTagBytes = 16;

using KeyPair = std::unique_ptr<EVP_PKEY, FreeWith<EVP_PKEY_free>>;
using KeyWork = std::unique_ptr<EVP_PKEY_CTX, FreeWith<EVP_PKEY_CTX_free>>;
using Cipher = std::unique_ptr<EVP_CIPHER_CTX, FreeWith<EVP_CIPHER_CTX_free>>;

const unsigned char* bytes_of(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* bytes_of(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

// The key that both ends of it come to. Empty for a key that is none.
Secret shared_key(EVP_PKEY* ours, EVP_PKEY* theirs) {
    KeyWork work(EVP_PKEY_CTX_new(ours, nullptr));
    std::string secret(kKeyBytes, '\0');
    size_t size = secret.size();
    // The chain stops at the first failure, so `theirs` may be null, as it is when a key couldn't
    // be parsed.
    const bool done = theirs && work && EVP_PKEY_derive_init(work.get()) == 1 &&
                      EVP_PKEY_derive_set_peer(work.get(), theirs) == 1 &&
                      EVP_PKEY_derive(work.get(), bytes_of(secret), &size) == 1;
    Digest digest = done ? sha256(secret) : Digest();
    // An empty key tells the callers that nothing was derived. The raw secret and the digest are
    // wiped because `key` has its own copy.
    Secret key(done ? zelk::bytes_of(digest) : "");
    wipe(secret);
    wipe(digest.data(), digest.size());
    return key;
}

KeyPair new_pair() { return KeyPair(EVP_PKEY_Q_keygen(nullptr, nullptr, "X25519")); }

}  // namespace

struct SealedAnswer::Key {
    KeyPair pair = new_pair();
};

SealedAnswer::SealedAnswer() : key_(std::make_unique<Key>()) {}
// Defined here, where Key is complete, since the unique_ptr has to delete one.
SealedAnswer::~SealedAnswer() = default;

std::string SealedAnswer::public_key() const {
    unsigned char* der = nullptr;
    // With a null `der`, OpenSSL allocates the buffer itself, which is why it is released with
    // OPENSSL_free after encoding.
    const int size = key_->pair ? i2d_PUBKEY(key_->pair.get(), &der) : 0;
    if (size <= 0) return {};
    std::string text = base64url({reinterpret_cast<const char*>(der), static_cast<size_t>(size)});
    OPENSSL_free(der);
    return text;
}

Secret SealedAnswer::open(std::string_view bytes) const {
    // Must come before the slicing below, where a shorter input would make the unsigned length
    // wrap around.
    if (bytes.size() < kLeastBytes || !key_->pair) return {};
    KeyPair sender(EVP_PKEY_new_raw_public_key(EVP_PKEY_X25519, nullptr, bytes_of(bytes), kKeyBytes));
    const Secret key = shared_key(key_->pair.get(), sender.get());
    if (key.empty()) return {};
    // Of 70 bytes, 0 to 31 are the sender's key, 32 to 43 the nonce, 44 to 53 the text and 54 to
    // 69 the tag.
    const std::string_view nonce = bytes.substr(kKeyBytes, kNonceBytes),
                           sealed = bytes.substr(kKeyBytes + kNonceBytes,
                                                 bytes.size() - kKeyBytes - kNonceBytes - kTagBytes);
    std::string tag(bytes.substr(bytes.size() - kTagBytes)), text(sealed.size(), '\0');
    Cipher cipher(EVP_CIPHER_CTX_new());
    int size = 0;
    // The tag has to be set before the final step, which is the one that checks it.
    const bool ours =
        EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, bytes_of(key.reveal()),
                           bytes_of(nonce)) == 1 &&
        EVP_DecryptUpdate(cipher.get(), bytes_of(text), &size, bytes_of(sealed), int(sealed.size())) == 1 &&
        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, kTagBytes, tag.data()) == 1 &&
        EVP_DecryptFinal_ex(cipher.get(), bytes_of(text) + size, &size) == 1;
    // DecryptUpdate has already written plaintext by the time the tag is checked, so text that
    // fails the check must not be handed on.
    if (!ours) wipe(text);
    return Secret::take(std::move(text));
}

std::string SealedAnswer::seal(std::string_view text, std::string_view to) {
    // A key that isn't base64url, or isn't a public key in DER, leaves `reader` null; shared_key
    // then comes back empty and so does the result.
    const std::string der = from_base64url(to).value_or("");
    // d2i_PUBKEY moves the pointer it is given, so it gets one of its own.
    const unsigned char* at = bytes_of(std::string_view(der));
    KeyPair reader(d2i_PUBKEY(nullptr, &at, long(der.size()))), ours = new_pair();
    // The sender's pair is new for each message, so each gets its own AES key; the reader needs
    // only the public half, which goes in front.
    const Secret key = shared_key(ours.get(), reader.get());
    if (key.empty()) return {};
    std::string out(kKeyBytes, '\0'), sealed(text.size(), '\0'), tag(kTagBytes, '\0');
    size_t public_size = out.size();
    EVP_PKEY_get_raw_public_key(ours.get(), bytes_of(out), &public_size);
    const std::string nonce = random_bytes(kNonceBytes);
    Cipher cipher(EVP_CIPHER_CTX_new());
    int size = 0;
    EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, bytes_of(key.reveal()),
                       bytes_of(std::string_view(nonce)));
    EVP_EncryptUpdate(cipher.get(), bytes_of(sealed), &size, bytes_of(text), int(text.size()));
    EVP_EncryptFinal_ex(cipher.get(), bytes_of(sealed) + size, &size);
    EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, kTagBytes, tag.data());
    return out + nonce + sealed + tag;
}

}  // namespace zelk::background

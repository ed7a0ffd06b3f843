/*
 * Makes P-256 keys, signs texts with them and checks signatures, all through OpenSSL. A key is
 * kept as its raw scalar and its uncompressed point; key_of turns these into the library's form
 * anew for each signing or check. OpenSSL reads and writes signatures as DER, while callers see r
 * and s as 32 bytes each, so signing unpacks DER and checking packs it again. Every library object
 * sits in a holder that frees it, which is what lets the functions return early at any step.
 */
#include "base/crypto/p256.h"

#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/evp.h>
#include <openssl/obj_mac.h>
#include <openssl/param_build.h>

#include <memory>

#include "base/crypto/random.h"
#include "base/free_with.h"

namespace zelk {
namespace {

// A point is one leading byte, x and y: 1 + 32 + 32. A signature is r and s: 32 + 32.
constexpr size_t kScalarBytes = 32, kPointBytes = 65, kSignatureBytes = 64;

using Number = std::unique_ptr<BIGNUM, FreeWith<BN_clear_free>>;
using Group = std::unique_ptr<EC_GROUP, FreeWith<EC_GROUP_free>>;
using Point = std::unique_ptr<EC_POINT, FreeWith<EC_POINT_free>>;
using Key = std::unique_ptr<EVP_PKEY, FreeWith<EVP_PKEY_free>>;
using KeyContext = std::unique_ptr<EVP_PKEY_CTX, FreeWith<EVP_PKEY_CTX_free>>;
using DigestContext = std::unique_ptr<EVP_MD_CTX, FreeWith<EVP_MD_CTX_free>>;
using Builder = std::unique_ptr<OSSL_PARAM_BLD, FreeWith<OSSL_PARAM_BLD_free>>;
using Parameters = std::unique_ptr<OSSL_PARAM, FreeWith<OSSL_PARAM_free>>;
using Signature = std::unique_ptr<ECDSA_SIG, FreeWith<ECDSA_SIG_free>>;

const unsigned char* bytes_of(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* bytes_of(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

Number number_of(std::string_view bytes) {
    return Number(BN_bin2bn(bytes_of(bytes), static_cast<int>(bytes.size()), nullptr));
}

// The key as the library takes it; null when the point isn't on the curve. `scalar` may be empty.
Key key_of(std::string_view point, std::string_view scalar) {
    Builder builder(OSSL_PARAM_BLD_new());
    // Null here means a public key only; the steps below test `secret` or the empty scalar to
    // choose between the two kinds.
    Number secret = scalar.empty() ? Number() : Number(BN_secure_new());
    if (!builder || (!scalar.empty() && !secret)) return {};
    if (secret) BN_bin2bn(bytes_of(scalar), static_cast<int>(scalar.size()), secret.get());
    // The builder keeps pointers to what is pushed and copies nothing until
    // OSSL_PARAM_BLD_to_param, so the point and the secret must stay alive up to that call.
    if (!OSSL_PARAM_BLD_push_utf8_string(builder.get(), OSSL_PKEY_PARAM_GROUP_NAME, SN_X9_62_prime256v1, 0) ||
        !OSSL_PARAM_BLD_push_octet_string(builder.get(), OSSL_PKEY_PARAM_PUB_KEY, point.data(),
                                          point.size()) ||
        (secret && !OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_PRIV_KEY, secret.get())))
        return {};
    Parameters parameters(OSSL_PARAM_BLD_to_param(builder.get()));
    KeyContext context(EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr));
    EVP_PKEY* key = nullptr;
    if (!parameters || !context || EVP_PKEY_fromdata_init(context.get()) != 1 ||
        EVP_PKEY_fromdata(context.get(), &key, scalar.empty() ? EVP_PKEY_PUBLIC_KEY : EVP_PKEY_KEYPAIR,
                          parameters.get()) != 1)
        return {};
    return Key(key);
}

}  // namespace

Result<P256Key> P256Key::from_scalar(Secret scalar) {
    if (scalar.reveal().size() != kScalarBytes) return fail("InvalidKey");
    Group group(EC_GROUP_new_by_curve_name(NID_X9_62_prime256v1));
    Number number = number_of(scalar.reveal());
    // A key is a number from 1 to the curve's order less one. Zero would give the point at
    // infinity, and the order or more would repeat a smaller scalar.
    if (!group || !number || BN_is_zero(number.get()) ||
        BN_cmp(number.get(), EC_GROUP_get0_order(group.get())) >= 0)
        return fail("InvalidKey");
    // Asks the library for its constant-time paths, since this number is the secret.
    BN_set_flags(number.get(), BN_FLG_CONSTTIME);
    Point product(EC_POINT_new(group.get()));
    std::string point(kPointBytes, '\0');
    // With no second point given, this is the curve's generator times the number, which is the
    // public half.
    if (!product || EC_POINT_mul(group.get(), product.get(), number.get(), nullptr, nullptr, nullptr) != 1 ||
        EC_POINT_point2oct(group.get(), product.get(), POINT_CONVERSION_UNCOMPRESSED, bytes_of(point),
                           point.size(), nullptr) != point.size())
        return fail("InvalidKey");
    // The number was a copy, so the scalar itself can be moved into the key now.
    return P256Key(std::move(scalar), std::move(point));
}

Result<P256Key> P256Key::generate() {
    // There is no second draw: a number out of range comes back as InvalidKey, so callers have to
    // look at the result here too.
    return from_scalar(Secret::take(random_bytes(kScalarBytes)));  // one in 2^32 is no key
}

Result<std::string> P256Key::sign(std::string_view text) const {
    Key key = key_of(point_, scalar_.reveal());
    DigestContext context(EVP_MD_CTX_new());
    std::string encoded(80, '\0');  // a DER signature has 72 bytes at most
    // Goes in as the room there is and comes back as the length used. The 72 bytes are a header of
    // 2 and two integers of 2 + 33, the 33rd byte being a zero in front of a high top bit.
    size_t size = encoded.size();
    if (!key || !context ||
        EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get()) != 1 ||
        EVP_DigestSign(context.get(), bytes_of(encoded), &size, bytes_of(text), text.size()) != 1)
        return fail("SigningFailed");
    // d2i moves the pointer it is given, so it gets one of its own.
    const unsigned char* at = bytes_of(encoded);
    Signature pair(d2i_ECDSA_SIG(nullptr, &at, static_cast<long>(size)));
    std::string signature(kSignatureBytes, '\0');
    // DER drops leading zeros, so r or s may be shorter than 32 bytes. The padded form puts the
    // zeros back and keeps s at offset 32.
    if (!pair || BN_bn2binpad(ECDSA_SIG_get0_r(pair.get()), bytes_of(signature), kScalarBytes) < 0 ||
        BN_bn2binpad(ECDSA_SIG_get0_s(pair.get()), bytes_of(signature) + kScalarBytes, kScalarBytes) < 0)
        return fail("SigningFailed");
    return signature;
}

bool p256_signed(std::string_view point, std::string_view text, std::string_view signature) {
    if (point.size() != kPointBytes || signature.size() != kSignatureBytes) return false;
    Key key = key_of(point, {});
    DigestContext context(EVP_MD_CTX_new());
    Signature pair(ECDSA_SIG_new());
    Number r = number_of(signature.substr(0, kScalarBytes)), s = number_of(signature.substr(kScalarBytes));
    if (!key || !context || !pair || !r || !s) return false;
    // Only a successful call takes r and s over. Releasing them earlier would leak them on
    // failure, and keeping them afterwards would free them twice.
    if (ECDSA_SIG_set0(pair.get(), r.get(), s.get()) != 1) return false;
    (void)r.release();  // both belong to the pair now
    (void)s.release();
    std::string encoded(80, '\0');
    unsigned char* at = bytes_of(encoded);
    // i2d moves `at` past what it wrote, so the check below starts from `encoded` again, with the
    // returned size. Two numbers of 32 bytes need 72 bytes at most, which fits the 80.
    int size = i2d_ECDSA_SIG(pair.get(), &at);
    // Verifying gives 1 for a match, 0 for a mismatch and may give a negative number for an error,
    // so only 1 counts.
    return size > 0 && EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get()) == 1 &&
           EVP_DigestVerify(context.get(), bytes_of(std::string_view(encoded)), static_cast<size_t>(size),
                            bytes_of(text), text.size()) == 1;
}

}  // namespace zelk

/*
 * Checks P-256 keys and signatures against a published example, against altered input and at the
 * edges of the range of keys. The example's values are decoded once, before the tests run, and
 * shared by them.
 */
#include "base/crypto/p256.h"

#include <gtest/gtest.h>

#include "base/text/base64.h"

namespace zelk {
namespace {

std::string plain(std::string_view text) { return from_base64url(text).value(); }

// The published example of an ES256 token (RFC 7515, A.3).
const std::string kScalar = plain("jpsQnnGQmL-YBIffH1136cspYG6-0iY7X1fCE9-E9LI");
const std::string kX = plain("f83OJ3D2xF1Bg8vub9tLe1gHMzV76e8Tus9uPHvRVEU");
const std::string kY = plain("x_FEzRu9m36HLN_tue659LNpXW6pCyStikYjKIWI5a0");
// Not decoded like the others: the signature covers the encoded text itself, with its dot.
const std::string kSigned =
    "eyJhbGciOiJFUzI1NiJ9.eyJpc3MiOiJqb2UiLA0KICJleHAiOjEzMDA4MTkzODAsDQogImh0dHA6Ly9leGFt"
    "cGxlLmNvbS9pc19yb290Ijp0cnVlfQ";
const std::string kSignature =
    plain("DtEhU3ljbEg8L38VWAfUAqOyKAM6-Xx-F4GawxaepmXFCgfTjDxw5djxLa8ISlSApmWQxfKTUJqPP3-Kg6NU1Q");

TEST(P256, AgreesWithPublishedVectors) {
    auto key = P256Key::from_scalar(Secret(kScalar));
    ASSERT_TRUE(key);
    EXPECT_EQ(key->x(), kX);
    EXPECT_EQ(key->y(), kY);
    EXPECT_TRUE(p256_signed(key->point(), kSigned, kSignature));
    // ECDSA signatures differ from run to run, so a fresh one is verified, not compared with the
    // published one.
    EXPECT_TRUE(p256_signed(key->point(), kSigned, key->sign(kSigned).value()));

    std::string off_the_curve(key->point()), forged = kSignature;
    // For one x only y and its negative lie on the curve, so a flipped low bit of y leaves it.
    off_the_curve.back() ^= 1;
    // Byte 40 lies in s, which takes bytes 32 to 63.
    forged[40] ^= 1;
    EXPECT_FALSE(p256_signed(off_the_curve, kSigned, kSignature));
    EXPECT_FALSE(p256_signed(key->point(), kSigned, forged));
    EXPECT_FALSE(p256_signed(key->point(), kSigned + " ", kSignature));
    EXPECT_FALSE(p256_signed(key->point(), kSigned, std::string(64, '\0')));
    EXPECT_FALSE(p256_signed(P256Key::generate()->point(), kSigned, kSignature));
}

TEST(P256, SignaturesAreAlwaysSixtyFourBytes) {  // also where r or s begins with zeros
    auto key = P256Key::generate().value();
    // r or s begins with a zero byte in about one signature of 128, so 300 of them should meet the
    // case about twice.
    for (int i = 0; i < 300; ++i) {
        std::string text = std::to_string(i), signature = key.sign(text).value();
        ASSERT_EQ(signature.size(), 64u);
        ASSERT_TRUE(p256_signed(key.point(), text, signature));
    }
}

TEST(P256, RefusesWhatIsNoKey) {
    const std::string order = plain("_____wAAAAD__________7zm-q2nF56E87nKwvxjJVE");
    std::string below = order;
    // One less than the order is the largest scalar that is a key; the order itself is refused
    // below.
    --below.back();
    EXPECT_TRUE(P256Key::from_scalar(Secret(below)));
    for (const std::string& scalar : {std::string(), std::string(32, '\0'), order, std::string(32, '\xff'),
                                      kScalar.substr(1), kScalar + "x"})
        EXPECT_EQ(P256Key::from_scalar(Secret(scalar)).error().name, "InvalidKey");
}

}  // namespace
}  // namespace zelk

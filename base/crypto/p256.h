#pragma once
#include <string>
#include <string_view>
#include <utility>

#include "base/crypto/secret.h"
#include "base/error.h"

namespace zelk {

// A key pair on the curve P-256, as proofs of possession and ES256 tokens use it.
class P256Key {
public:
    static Result<P256Key> generate();
    static Result<P256Key> from_scalar(Secret scalar);  // 32 bytes, the highest first; InvalidKey

    const Secret& scalar() const { return scalar_; }  // for storing it
    std::string_view x() const { return point().substr(1, 32); }
    std::string_view y() const { return point().substr(33); }
    std::string_view point() const { return point_; }  // 0x04, x and y: the public half

    // ECDSA over the text's SHA-256: r and s, 32 bytes each. SigningFailed.
    Result<std::string> sign(std::string_view text) const;

private:
    P256Key(Secret scalar, std::string point) : scalar_(std::move(scalar)), point_(std::move(point)) {}
    Secret scalar_;
    std::string point_;
};

// Whether the holder of that public half signed the text.
bool p256_signed(std::string_view point, std::string_view text, std::string_view signature);

}  // namespace zelk

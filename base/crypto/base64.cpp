/*
 * Turns bytes into Base64 text and back, in the plain alphabet with padding and in the URL
 * alphabet without it. Both spellings share encode and decode and differ only in the alphabet,
 * table and padding. The reverse tables are built from the alphabets at compile time, so the two
 * directions can't drift apart. Decoding is strict: a foreign character, an impossible length or
 * leftover bits that aren't zero give no value.
 */
#include "base/crypto/base64.h"

#include <array>
#include <cstdint>

namespace zelk {
namespace {

constexpr std::string_view kPlain = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view kUrl = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// 64 marks a byte that is no digit. It has a bit that no digit's value has, so decode can OR four
// values and find a bad one with a single comparison.
constexpr std::array<uint8_t, 256> reverse(std::string_view alphabet) {
    std::array<uint8_t, 256> values{};
    for (uint8_t& value : values) value = 64;
    for (uint8_t i = 0; i < 64; ++i) values[static_cast<uint8_t>(alphabet[i])] = i;
    return values;
}
constexpr auto kPlainValues = reverse(kPlain), kUrlValues = reverse(kUrl);

std::string encode(std::string_view bytes, std::string_view alphabet, bool padding) {
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    auto byte = [&](size_t at) -> uint32_t {
        return at < bytes.size() ? static_cast<uint8_t>(bytes[at]) : 0;
    };
    for (size_t at = 0; at < bytes.size(); at += 3) {
        uint32_t three = byte(at) << 16 | byte(at + 1) << 8 | byte(at + 2);
        // n bytes take n + 1 digits. "M" alone is 0x4d0000 here and gives the digits 19 and 16, so
        // "TQ", then "==" where padding is wanted.
        size_t digits = std::min<size_t>(bytes.size() - at, 3) + 1;
        for (size_t i = 0; i < digits; ++i) text += alphabet[three >> (18 - 6 * i) & 63];
        if (padding) text.append(4 - digits, '=');
    }
    return text;
}

std::optional<std::string> decode(std::string_view text, const std::array<uint8_t, 256>& values) {
    // One digit left over holds six bits, too few for a byte.
    if (text.size() % 4 == 1) return {};
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3 + 2);
    for (; text.size() >= 4; text.remove_prefix(4)) {
        uint32_t a = values[static_cast<uint8_t>(text[0])], b = values[static_cast<uint8_t>(text[1])],
                 c = values[static_cast<uint8_t>(text[2])], d = values[static_cast<uint8_t>(text[3])];
        if ((a | b | c | d) > 63) return {};
        uint32_t three = a << 18 | b << 12 | c << 6 | d;
        bytes += static_cast<char>(three >> 16);
        bytes += static_cast<char>(three >> 8);
        bytes += static_cast<char>(three);
    }
    if (text.empty()) return bytes;
    uint32_t left = 0;
    for (char digit : text) {
        uint32_t value = values[static_cast<uint8_t>(digit)];
        if (value > 63) return {};
        left = left << 6 | value;
    }
    if (text.size() == 2) {
        // Two digits carry 12 bits: a byte and 4 spare ones. "TQ" gives 0x4d0 and so 0x4d; "TR"
        // has a spare bit set and is refused, so no two texts decode to the same bytes.
        if (left & 15) return {};
        bytes += static_cast<char>(left >> 4);
    } else {
        if (left & 3) return {};
        bytes += static_cast<char>(left >> 10);
        bytes += static_cast<char>(left >> 2);
    }
    return bytes;
}

}  // namespace

std::string base64(std::string_view bytes) { return encode(bytes, kPlain, true); }
std::string base64url(std::string_view bytes) { return encode(bytes, kUrl, false); }

std::optional<std::string> from_base64(std::string_view text) {
    // At most two "=" are cut off below. One anywhere else is no digit in the table, so decode
    // refuses it.
    if (text.size() % 4 != 0) return {};
    if (text.ends_with("==")) {
        text.remove_suffix(2);
    } else if (text.ends_with('=')) {
        text.remove_suffix(1);
    }
    return decode(text, kPlainValues);
}

std::optional<std::string> from_base64url(std::string_view text) { return decode(text, kUrlValues); }

}  // namespace zelk

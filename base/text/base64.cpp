/*
 * Turns bytes into Base64 and back, in the plain alphabet with padding and in the URL alphabet
 * without. Both directions work on groups of three bytes and four digits and treat what is left
 * over apart. The public functions choose the alphabet and deal with padding, which decode itself
 * doesn't know. Decoding is strict: a byte outside the alphabet, an impossible length or a spare
 * bit that is set gives nothing.
 */
#include "base/text/base64.h"

#include <array>
#include <cstdint>

namespace zelk {
namespace {

constexpr std::string_view kPlain = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view kUrl = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

constexpr std::array<uint8_t, 256> reverse(std::string_view alphabet) {
    std::array<uint8_t, 256> values{};
    // 64 marks a byte outside the alphabet, one above the highest value of a digit.
    for (uint8_t& value : values) value = 64;
    for (uint8_t i = 0; i < 64; ++i) values[static_cast<uint8_t>(alphabet[i])] = i;
    return values;
}
constexpr auto kPlainValues = reverse(kPlain), kUrlValues = reverse(kUrl);

void append(std::string& out, std::string_view bytes, std::string_view digits, bool padding) {
    size_t start = out.size(), left = bytes.size();
    // Room for whole groups: 4 bytes give (4 + 2) / 3 * 4 = 8 characters. They start as '=', so
    // the padding already stands where no digit is written.
    out.resize(start + (left + 2) / 3 * 4, '=');
    char* to = out.data() + start;
    auto from = reinterpret_cast<const uint8_t*>(bytes.data());
    for (; left >= 3; left -= 3, from += 3, to += 4) {
        uint32_t group = uint32_t{from[0]} << 16 | uint32_t{from[1]} << 8 | from[2];
        to[0] = digits[group >> 18];
        to[1] = digits[group >> 12 & 63];
        to[2] = digits[group >> 6 & 63];
        to[3] = digits[group & 63];
    }
    if (left == 0) return;
    uint32_t group = uint32_t{from[0]} << 16 | (left == 2 ? uint32_t{from[1]} << 8 : 0);
    to[0] = digits[group >> 18];
    to[1] = digits[group >> 12 & 63];
    if (left == 2) to[2] = digits[group >> 6 & 63];
    // One byte left over keeps 2 of the last 4 characters, two bytes keep 3.
    if (!padding) out.resize(out.size() - 3 + left);
}

std::optional<std::string> decode(std::string_view text, const std::array<uint8_t, 256>& values) {
    // A single digit left over holds 6 bits, too few for a byte.
    if (text.size() % 4 == 1) return {};
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3 + 2);
    for (; text.size() >= 4; text.remove_prefix(4)) {
        uint32_t a = values[static_cast<uint8_t>(text[0])], b = values[static_cast<uint8_t>(text[1])],
                 c = values[static_cast<uint8_t>(text[2])], d = values[static_cast<uint8_t>(text[3])];
        // A 64 sets a bit that no digit's value has, so one comparison covers all four.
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
        // Two digits hold 12 bits for one byte, and the 4 spare ones must be 0 so that it has one
        // spelling: "TQ" is 19 << 6 | 16 = 1232, which gives 77, an "M", while "TR" is refused.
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

void append_base64(std::string& out, std::string_view bytes) { append(out, bytes, kPlain, true); }

std::string base64(std::string_view bytes) {
    std::string text;
    append(text, bytes, kPlain, true);
    return text;
}

std::string base64url(std::string_view bytes) {
    std::string text;
    append(text, bytes, kUrl, false);
    return text;
}

std::optional<std::string> from_base64(std::string_view text) {
    if (text.size() % 4 != 0) return {};
    if (text.ends_with("==")) {
        text.remove_suffix(2);
    } else if (text.ends_with('=')) {
        text.remove_suffix(1);
    }
    // An '=' that is still here counts as 64 and is refused: "A===" leaves "A=".
    return decode(text, kPlainValues);
}

std::optional<std::string> from_base64url(std::string_view text) { return decode(text, kUrlValues); }

}  // namespace zelk

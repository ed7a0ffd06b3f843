/*
 * Decodes, checks, writes and cuts UTF-8, without any shared state. Reading rests on utf8_step,
 * which returns a whole character or a single broken byte, so a loop that adds its size gets
 * through whatever bytes come. The check and the repair walk forward with it; the two cutting
 * functions use it to look back from the cut. Runs of ASCII are skipped eight bytes at a time in
 * the check, where speed counts.
 */
#include "base/text/utf8.h"

#include <bit>
#include <cstdint>
#include <cstring>

namespace zelk {
namespace {

// Counts the ASCII bytes from `at` on; 0 when the first one isn't ASCII or the text ends there.
size_t ascii_run(std::string_view text, size_t at) {
    size_t end = at;
    for (uint64_t eight; end + 8 <= text.size(); end += 8) {
        // memcpy reads from an address of whatever alignment, which a cast pointer may not.
        std::memcpy(&eight, text.data() + end, 8);
        // ASCII bytes have a clear top bit, so one AND tests eight. After a hit the loop below
        // finds the exact byte.
        if (eight & 0x8080808080808080) break;
    }
    while (end < text.size() && static_cast<unsigned char>(text[end]) < 0x80) end++;
    return end - at;
}

}  // namespace

Utf8Step utf8_step(std::string_view text, size_t at) {
    if (at >= text.size()) return {};
    const auto* bytes = reinterpret_cast<const unsigned char*>(text.data()) + at;
    size_t left = text.size() - at;
    unsigned lead = bytes[0];
    if (lead < 0x80) return {lead, 1, true};
    const Utf8Step broken{lead, 1, false};
    // The second byte's range rules out overlong forms, surrogates and what lies above U+10FFFF.
    size_t size;
    unsigned low = 0x80, high = 0xbf;
    char32_t character;
    // 0xc0 and 0xc1 are left out: they could only start overlong forms of ASCII.
    if (lead >= 0xc2 && lead <= 0xdf) {
        size = 2;
        character = lead & 0x1f;
    } else if ((lead & 0xf0) == 0xe0) {
        size = 3;
        character = lead & 0x0f;
        // E0 80 to E0 9F would spell characters below U+0800, which fit into two bytes.
        if (lead == 0xe0) low = 0xa0;
        // ED A0 would begin U+D800, the first surrogate.
        if (lead == 0xed) high = 0x9f;
    } else if (lead >= 0xf0 && lead <= 0xf4) {
        size = 4;
        character = lead & 0x07;
        if (lead == 0xf0) low = 0x90;
        if (lead == 0xf4) high = 0x8f;
    } else {
        return broken;
    }
    // The length is tested first, so bytes[1] is read only where it exists. A character cut off by
    // the end counts as broken.
    if (left < size || bytes[1] < low || bytes[1] > high) return broken;
    for (size_t i = 1; i < size; i++) {
        if ((bytes[i] & 0xc0) != 0x80) return broken;
        // Six bits come in with each further byte: E6 97 A5 gives 0x6, then 0x197, then 0x65E5.
        character = character << 6 | (bytes[i] & 0x3f);
    }
    return {character, size, true};
}

bool is_utf8(std::string_view text) {
    for (size_t at = ascii_run(text, 0); at < text.size();) {
        Utf8Step step = utf8_step(text, at);
        if (!step.valid) return false;
        at += step.size;
        // Looks for a run only when ASCII follows, which spares a call between neighbouring
        // characters of several bytes.
        if (at < text.size() && static_cast<unsigned char>(text[at]) < 0x80) at += ascii_run(text, at);
    }
    return true;
}

// Expects a code point up to U+10FFFF that is no surrogate; the value isn't tested here.
void append_utf8(std::string& out, char32_t character) {
    auto add = [&](unsigned byte) { out += static_cast<char>(byte); };
    if (character < 0x80) {
        add(character);
    } else if (character < 0x800) {
        add(0xc0 | character >> 6);
        add(0x80 | (character & 0x3f));
    } else if (character < 0x10000) {
        add(0xe0 | character >> 12);
        add(0x80 | (character >> 6 & 0x3f));
        add(0x80 | (character & 0x3f));
    } else {
        add(0xf0 | character >> 18);
        add(0x80 | (character >> 12 & 0x3f));
        add(0x80 | (character >> 6 & 0x3f));
        add(0x80 | (character & 0x3f));
    }
}

std::string to_valid_utf8(std::string_view text) {
    if (is_utf8(text)) return std::string(text);
    std::string out;
    // A broken byte grows to the three bytes of U+FFFD, so the 16 extra bytes take eight of them
    // before the string must grow.
    out.reserve(text.size() + 16);
    for (size_t at = 0; at < text.size();) {
        Utf8Step step = utf8_step(text, at);
        out += step.valid ? text.substr(at, step.size) : "\uFFFD";
        at += step.size;
    }
    return out;
}

std::string_view utf8_prefix(std::string_view text, size_t bytes) {
    if (bytes >= text.size()) return text;
    // Only the character that the cut falls into can be split: look back for its first byte.
    for (size_t back = 1; back <= 3 && back <= bytes; back++) {
        // For "a日本" cut at 3, one byte back is a continuation byte, two back starts 日 with size 3
        // > 2, so "a" is left.
        Utf8Step step = utf8_step(text, bytes - back);
        if (step.valid && step.size > back) return text.substr(0, bytes - back);
    }
    return text.substr(0, bytes);
}

std::string_view utf8_suffix(std::string_view text, size_t bytes) {
    if (bytes >= text.size()) return text;
    size_t at = text.size() - bytes;
    // Three bytes back are enough, as a character has at most four. A split character is dropped
    // whole, so the result may be shorter than `bytes`.
    for (size_t back = 1; back <= 3 && back <= at; back++) {
        Utf8Step step = utf8_step(text, at - back);
        if (step.valid && step.size > back) return text.substr(at - back + step.size);
    }
    return text.substr(at);
}

}  // namespace zelk

/*
 * Splits what a terminal sends into keys and answers. Replies::take looks for an escape, lets
 * take_answer read what stands there, and returns whatever was no answer as keys. Clipboard
 * packets go on to take_packet; the other answers end up in the public fields. An unfinished
 * answer waits in start_ and is put before the bytes of the next call, so pieces must come in
 * order. Cursor and ready reports count only while positions_due_ or ready_due_ says that one is
 * expected.
 */
#include "engine/tui/screen/replies.h"

#include "base/sync/deadline.h"
#include "base/text/number.h"

namespace zelk::tui {
namespace {

constexpr std::string_view kBackground = "\x1b]11;rgb:";
constexpr std::string_view kClipboard = "\x1b]5522;";
constexpr size_t kLongest = 64, kLongestPacket = 8192 + 16;
constexpr int64_t kPacketPauseMs = 1000;  // one that stopped for so long won't go on

bool take_sign(std::string_view& text, char sign) {
    if (!text.starts_with(sign)) return false;
    text.remove_prefix(1);
    return true;
}

}  // namespace

std::optional<terminal::Colour> read_reported_colour(std::string_view text) {
    if (!text.starts_with("rgb:")) return std::nullopt;
    text.remove_prefix(4);
    uint8_t parts[3];
    for (int i = 0; i < 3; ++i) {
        if (i > 0 && !take_sign(text, '/')) return std::nullopt;
        size_t before = text.size();
        auto value = take_number<unsigned>(text, 16);
        size_t digits = before - text.size();
        if (!value || digits > 4) return std::nullopt;
        // Scales one to four digits to 16 bits and keeps the upper eight: "8" gives 8 * 65535 / 15
        // = 34952, and that 136. The largest product, 65535 * 65535, still fits 32 bits.
        parts[i] = static_cast<uint8_t>(*value * 65535 / ((1u << (4 * digits)) - 1) >> 8);
    }
    if (!text.empty()) return std::nullopt;
    return terminal::Colour{terminal::Colour::Kind::rgb, parts[0], parts[1], parts[2]};
}

bool is_dark(const terminal::Colour& exact) {
    // The weights add up to 1000, so the limit is about half of 255,000: grey 127 is dark, grey
    // 128 isn't.
    return 299 * exact.r + 587 * exact.g + 114 * exact.b < 127'502;
}

std::string Replies::take(std::string_view bytes) {
    // The clock is read only when take is called: the stale start is dropped then, a null packet
    // stands for it, and the new bytes are read on their own.
    if (start_.starts_with(kClipboard) && monotonic_ms() - start_ms_ > kPacketPauseMs) {
        start_.clear();
        clipboard.packets.emplace_back();
    }
    std::string all = std::move(start_) + std::string(bytes), keys;
    start_.clear();
    std::string_view rest = all;
    while (!rest.empty()) {
        size_t escape = rest.find('\x1b');
        keys += rest.substr(0, escape);
        if (escape == rest.npos) break;
        rest.remove_prefix(escape);
        size_t taken = take_answer(rest);
        // Two bytes alone may be a key with alt: they wait for nothing.
        if (taken == rest.npos && rest.size() > 2 &&
            rest.size() < (rest.starts_with(kClipboard) ? kLongestPacket : kLongest)) {
            start_ = rest;
            // Set anew each time the answer is still incomplete, so a long packet in many pieces
            // survives: what counts is the pause since the last call.
            start_ms_ = monotonic_ms();
            break;
        }
        // No answer, or one that can't wait: just the escape goes to the keys, and the search goes
        // on behind it.
        if (taken == 0 || taken == rest.npos) {
            keys += rest[0];
            taken = 1;
        }
        rest.remove_prefix(taken);
    }
    return keys;
}

size_t Replies::take_packet(std::string_view text) {
    const size_t end = text.find_first_of("\x07\x1b", kClipboard.size());
    // An escape as the last byte may be half of the closing "\x1b\\", so it waits for the next
    // one. For \x07 the comparison can't hold, as end is below the size.
    if (end == text.npos || end + 1 == text.size() + (text[end] == '\x07')) return text.npos;
    const bool whole = text[end] == '\x07' || text[end + 1] == '\\';
    if (whole)
        clipboard.packets.emplace_back(text.substr(kClipboard.size(), end - kClipboard.size()));
    else
        clipboard.packets.emplace_back();
    return end + (text[end] == '\x07' ? 1 : 2);
}

size_t Replies::take_answer(std::string_view text) {
    if (text.starts_with(kClipboard)) return take_packet(text);
    if (text.size() > 2 && kClipboard.starts_with(text)) return text.npos;
    if (text.starts_with(kBackground.substr(0, text.size()))) {
        if (text.size() <= kBackground.size()) return text.npos;
        size_t end = text.find_first_of("\x07\x1b", 1);
        if (end == text.npos || (text[end] == '\x1b' && end + 1 == text.size())) return text.npos;
        // Offset 5 is behind "\x1b]11;", where "rgb:" starts. A colour that can't be read changes
        // nothing, but its bytes are still kept from the keys.
        if (auto colour = read_reported_colour(text.substr(5, end - 5))) {
            background = colour;
            dark = is_dark(*colour);
        }
        return end + (text[end] == '\x1b' ? 2 : 1);
    }
    if (!text.starts_with("\x1b[")) return text.size() < 2 ? text.npos : 0;
    std::string_view rest = text.substr(2);
    if (take_sign(rest, '>')) {  // which terminal it is
        const size_t end = rest.find_first_not_of("0123456789;");
        if (end == rest.npos) return text.npos;
        if (rest[end] != 'c') return 0;
        tmux |= rest.starts_with("84;0;0c");
        gnu_screen |= rest.starts_with("83;");
        return text.size() - rest.size() + end + 1;
    }
    bool marked = take_sign(rest, '?');
    if (rest.empty()) return text.npos;
    auto first = take_number<unsigned>(rest);
    if (!first) return 0;
    std::optional<unsigned> second;
    while (take_sign(rest, ';')) {
        auto next = take_number<unsigned>(rest);
        if (!next && rest.empty()) return text.npos;
        if (!next && !marked) return 0;
        if (!second) second = next.value_or(0);  // some terminals end their list of attributes with nothing
    }
    // Without the '?' this may be the start of a key, so it is held back only while an answer is
    // due.
    if (rest.empty()) return marked || answers_due() ? text.npos : 0;
    size_t size = text.size() - rest.size() + 1;
    if (marked && *first == 5522 && rest[0] == '$') {
        if (rest.size() < 2) return text.npos;
        clipboard.mode = second && *second >= 1 && *second <= 3;
        return size + 1;
    }
    if (marked && rest[0] == 'c') {
        attributes = true;
        ready_due_ = false;
        mosh |= text.substr(0, size) == "\x1b[?62c";  // others have more to tell
        return size;
    }
    if (marked && rest[0] == 'n' && *first == 997 && second) {
        dark = *second == 1;
        changed = true;
        return size;
    }
    if (!marked && rest[0] == 'n' && ready_due_ && !second) {
        ready_due_ = false;
        return size;
    }
    constexpr unsigned kFarthest = 65'535;
    // The row comes first and both count from 1: "\x1b[24;80R" gives column 79, row 23. With no
    // question due it falls through to 0 and stays a key.
    if (!marked && rest[0] == 'R' && positions_due_ > 0 && second && *first > 0 && *first <= kFarthest &&
        *second > 0 && *second <= kFarthest) {
        --positions_due_;
        position = Position{static_cast<int>(*second) - 1, static_cast<int>(*first) - 1};
        return size;
    }
    return 0;
}

}  // namespace zelk::tui

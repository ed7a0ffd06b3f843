/*
 * Turns terminal output into text for a client that shows Markdown. without_escapes walks the text
 * once: sequence_end says how far an escape sequence reaches, link_address whether it opens or
 * ends a link, and everything else about the sequence is dropped. The other functions shape
 * notices, code blocks and previews of tool output.
 */
#include "engine/server/plain_text.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/text/cut.h"
#include "base/text/take_start.h"
#include "base/text/utf8.h"
#include "engine/conversation/refusal.h"

namespace zelk::server {
namespace {

constexpr char kEscape = '\x1b';
constexpr size_t kPreviewBytes = 200;

// A string that is never ended reaches to the end of the text, so all of the rest goes with it.
size_t string_end(std::string_view text, size_t at) {  // of an OSC: behind BEL or ESC backslash
    for (; at < text.size(); ++at) {
        if (text[at] == '\a') return at + 1;
        if (text[at] == kEscape && at + 1 < text.size() && text[at + 1] == '\\') return at + 2;
    }
    return text.size();
}

size_t sequence_end(std::string_view text, size_t at) {
    if (at + 1 >= text.size()) return text.size();
    const auto in = [&](size_t i, unsigned char low, unsigned char high) {
        return i < text.size() && static_cast<unsigned char>(text[i]) >= low &&
               static_cast<unsigned char>(text[i]) <= high;
    };
    size_t end = at + 1;
    if (text[end] == ']') return string_end(text, end + 1);
    // Parameters run up to a final byte from 0x40 to 0x7e: in ESC [ 3 1 m the sequence ends behind
    // the m.
    if (text[end] == '[') {
        for (++end; end < text.size(); ++end)
            if (in(end, 0x40, 0x7e)) return end + 1;
        return end;
    }
    while (in(end, 0x20, 0x2f)) ++end;
    // Other sequences are ESC, any bytes from 0x20 to 0x2f, and one more byte, so ESC ( B is three
    // long. The minimum keeps a sequence that was cut off inside the text.
    return std::min(end + 1, text.size());
}

// The address of an OSC 8 sequence that begins here: empty where the link ends, nothing for another sequence.
std::optional<std::string_view> link_address(std::string_view sequence) {
    if (!sequence.starts_with("\x1b]8;")) return std::nullopt;
    sequence.remove_prefix(4);
    if (sequence.ends_with('\a'))
        sequence.remove_suffix(1);
    else if (sequence.ends_with("\x1b\\"))
        sequence.remove_suffix(2);
    // Parameters stand before the first semicolon: "id=1;a;b" gives the address "a;b".
    size_t at = sequence.find(';');
    if (at == std::string_view::npos) return std::nullopt;
    return sequence.substr(at + 1);
}

void close_link(std::string& out, std::string_view address) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    out += "](";
    for (unsigned char c : address) {
        // Bytes that could end the address or break the line are written in hex, a space as %20
        // and ")" as %29. A percent sign stays, so escapes already there are not doubled.
        if (c > 0x20 && c < 0x7f && !std::string_view("()<>\\\"").contains(static_cast<char>(c)))
            out += static_cast<char>(c);
        else
            (out += '%').append({kDigits[c >> 4], kDigits[c & 15]});
    }
    out += ')';
}

}  // namespace

std::string without_escapes(std::string_view text) {
    if (!text.contains(kEscape)) return std::string(text);
    std::string out;
    out.reserve(text.size());
    std::string_view link;
    for (size_t at = 0; at < text.size();) {
        if (text[at] != kEscape) {
            // Brackets and backslashes are escaped only inside a link, where they could end its
            // label early.
            if (!link.empty() && std::string_view("[]\\").contains(text[at])) out += '\\';
            out += text[at++];
            continue;
        }
        const size_t end = sequence_end(text, at);
        if (auto address = link_address(text.substr(at, end - at))) {
            // Links do not nest: while one is open, a further address is ignored until an empty
            // one closes it.
            if (address->empty() && !link.empty()) {
                close_link(out, std::exchange(link, {}));
            } else if (!address->empty() && link.empty()) {
                out += '[';
                link = *address;
            }
        }
        at = end;
    }
    // A link left open at the end of the text still gets its address, or a lone bracket would
    // remain.
    if (!link.empty()) close_link(out, link);
    return out;
}

std::string notice_text(std::string_view text) {
    constexpr std::string_view kTag = "[context]";
    const std::string clean = without_escapes(text);
    std::string_view shown = clean;
    take_start(shown, kTag);
    shown = trim(shown);
    // A notice that is nothing but the tag is shown with it, so that it doesn't come out empty.
    return std::string(shown.empty() ? trim(clean) : shown);
}

std::string fenced(std::string_view text, std::string_view language) {
    // Starting from 2 makes a fence of at least three backticks; a run of three in the text makes
    // it four, so no line inside can close the block.
    size_t longest = 2, run = 0;
    for (const char c : text) {
        run = c == '`' ? run + 1 : 0;
        longest = std::max(longest, run);
    }
    const std::string fence(longest + 1, '`');
    return fence + std::string(language) + "\n" + std::string(text) + "\n" + fence;
}

std::string output_preview(std::string_view output, bool failed) {
    if (!is_utf8(output)) return "binary or non-utf8 tool output omitted";
    // The UTF-8 test comes first, so even a refusal is left out if its bytes are not valid.
    if (failed && !conversation::refusal_in(output).empty()) return std::string(output);
    return std::string(utf8_prefix(output, kPreviewBytes));
}

}  // namespace zelk::server

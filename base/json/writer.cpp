/*
 * Appends JSON to a string that the caller owns and must keep alive. A single flag tells whether a
 * comma is due: keys and opening brackets clear it after themselves, values and closing brackets
 * set it. Strings are copied in plain runs, with escapes only for the bytes between them. Nesting
 * isn't tracked, so the caller must pair the brackets and put a key before each value in an
 * object.
 */
#include "base/json/writer.h"

#include <charconv>
#include <cmath>

#include "base/json/plain_part.h"
#include "base/text/utf8.h"

namespace zelk::json {
namespace {

void append_control(std::string& out, unsigned char c, Writer::Style style) {
    constexpr char kDigits[] = "0123456789abcdef";
    switch (c) {
        case '"': out += "\\\""; return;
        case '\\': out += "\\\\"; return;
        case '\n': out += "\\n"; return;
        case '\r': out += "\\r"; return;
        case '\t': out += "\\t"; return;
        case '\b':
            if (style == Writer::Style::store) break;
            out += "\\b";
            return;
        case '\f':
            if (style == Writer::Style::store) break;
            out += "\\f";
            return;
    }
    out += "\\u00";
    out += kDigits[c >> 4];
    out += kDigits[c & 15];
}

void append_quoted(std::string& out, std::string_view text, Writer::Style style) {
    out += '"';
    const char *at = text.data(), *end = at + text.size();
    for (;;) {
        bool wide = false;
        const char* stop = plain_part(at, end, wide);
        std::string_view part(at, stop);
        // The costly check runs only if a high byte was seen. Runs end at ASCII bytes, which never
        // stand inside a UTF-8 sequence, so each run can be judged by itself.
        if (!wide || is_utf8(part)) {
            out += part;
        } else {
            out += to_valid_utf8(part);
        }
        if (stop == end) break;
        append_control(out, static_cast<unsigned char>(*stop), style);
        at = stop + 1;
    }
    out += '"';
}

}  // namespace

void Writer::separate() {
    if (comma_) out_ += ',';
    comma_ = true;
}

Writer& Writer::open(char bracket) {
    separate();
    out_ += bracket;
    comma_ = false;
    return *this;
}

// No comma before the bracket, but one after it: in [[],1] the inner array is itself an item of
// the outer one.
Writer& Writer::close(char bracket) {
    out_ += bracket;
    comma_ = true;
    return *this;
}

Writer& Writer::key(std::string_view name) {
    separate();
    append_quoted(out_, name, style_);
    out_ += ':';
    comma_ = false;
    return *this;
}

Writer& Writer::value(std::string_view text) {
    separate();
    append_quoted(out_, text, style_);
    return *this;
}

Writer& Writer::value(double number) {
    // JSON has no spelling for infinity or NaN.
    if (!std::isfinite(number)) return null();
    // The shortest form of a double takes at most 24 characters, as in -1.7976931348623157e+308.
    char text[32];
    auto end = std::to_chars(text, text + sizeof text, number).ptr;
    return raw({text, end});
}

Writer& Writer::raw(std::string_view json) {
    separate();
    out_ += json;
    return *this;
}

Writer& Writer::integer(int64_t number) {
    // Room for the longest case, -9223372036854775808, with its 20 characters.
    char text[24];
    return raw({text, std::to_chars(text, text + sizeof text, number).ptr});
}

Writer& Writer::unsigned_(uint64_t number) {
    char text[24];
    return raw({text, std::to_chars(text, text + sizeof text, number).ptr});
}

std::string quoted(std::string_view text, Writer::Style style) {
    std::string out;
    // Exact when nothing needs an escape; otherwise the string grows.
    out.reserve(text.size() + 2);
    append_quoted(out, text, style);
    return out;
}

}  // namespace zelk::json

#include "base/json/writer.h"

#include <charconv>
#include <cmath>

#include "base/text/utf8.h"

namespace zelk::json {
namespace {

bool plain(unsigned char c) { return c >= 0x20 && c < 0x80 && c != '"' && c != '\\'; }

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
    for (size_t at = 0; at < text.size();) {
        size_t end = at;
        while (end < text.size() && plain(static_cast<unsigned char>(text[end]))) ++end;
        out.append(text, at, end - at);
        at = end;
        if (at == text.size()) break;
        unsigned char c = static_cast<unsigned char>(text[at]);
        if (c < 0x80) {
            append_control(out, c, style);
            ++at;
            continue;
        }
        Utf8Step step = utf8_step(text, at);
        if (step.valid) {
            out.append(text, at, step.size);
        } else {
            out += "\xef\xbf\xbd";
        }
        at += step.size;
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
    if (!std::isfinite(number)) return null();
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
    char text[24];
    return raw({text, std::to_chars(text, text + sizeof text, number).ptr});
}

Writer& Writer::unsigned_(uint64_t number) {
    char text[24];
    return raw({text, std::to_chars(text, text + sizeof text, number).ptr});
}

std::string quoted(std::string_view text, Writer::Style style) {
    std::string out;
    out.reserve(text.size() + 2);
    append_quoted(out, text, style);
    return out;
}

}  // namespace zelk::json

#include "engine/terminal/sgr.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <iterator>

namespace zelk::terminal {
namespace {

Colour indexed(int number) {
    return {.kind = Colour::Kind::indexed, .r = static_cast<uint8_t>(std::min(number, 255))};
}

// The parameters that an extended colour takes after its 38 or 48; 0 when it is malformed.
size_t extended_colour(std::span<const uint16_t> rest, Colour& colour) {
    auto byte = [&](size_t at) { return static_cast<uint8_t>(std::min<uint16_t>(rest[at], 255)); };
    if (rest.size() >= 2 && rest[0] == 5) {
        colour = indexed(rest[1]);
        return 2;
    }
    if (rest.size() >= 4 && rest[0] == 2) {
        colour = {.kind = Colour::Kind::rgb, .r = byte(1), .g = byte(2), .b = byte(3)};
        return 4;
    }
    return 0;
}

void append_colour(std::string& codes, const Colour& colour, int base) {
    auto out = std::back_inserter(codes);
    switch (colour.kind) {
        case Colour::Kind::standard: fmt::format_to(out, "{};", base + 9); break;
        case Colour::Kind::indexed:
            if (colour.r < 8)
                fmt::format_to(out, "{};", base + colour.r);
            else if (colour.r < 16)
                fmt::format_to(out, "{};", base + 60 + colour.r - 8);
            else
                fmt::format_to(out, "{};5;{};", base + 8, colour.r);
            break;
        case Colour::Kind::rgb:
            fmt::format_to(out, "{};2;{};{};{};", base + 8, colour.r, colour.g, colour.b);
            break;
    }
}

}  // namespace

void apply_sgr(std::span<const uint16_t> parameters, Style& style) {
    if (parameters.empty()) style = {};
    for (size_t i = 0; i < parameters.size(); ++i) {
        int code = parameters[i];
        switch (code) {
            case 0: style = {}; break;
            case 1: style.bold = true; break;
            case 2: style.dim = true; break;
            case 3: style.italic = true; break;
            case 4: style.underline = true; break;
            case 7: style.inverse = true; break;
            case 9: style.strike = true; break;
            case 22: style.bold = style.dim = false; break;
            case 23: style.italic = false; break;
            case 24: style.underline = false; break;
            case 27: style.inverse = false; break;
            case 29: style.strike = false; break;
            case 38: i += extended_colour(parameters.subspan(i + 1), style.text); break;
            case 39: style.text = {}; break;
            case 48: i += extended_colour(parameters.subspan(i + 1), style.background); break;
            case 49: style.background = {}; break;
            default:
                if (code >= 30 && code <= 37) style.text = indexed(code - 30);
                if (code >= 40 && code <= 47) style.background = indexed(code - 40);
                if (code >= 90 && code <= 97) style.text = indexed(code - 90 + 8);
                if (code >= 100 && code <= 107) style.background = indexed(code - 100 + 8);
        }
    }
}

void append_sgr(std::string& out, const Style& from, const Style& to) {
    if (from == to) return;
    if (to == Style{}) {
        out += "\x1b[m";
        return;
    }
    std::string codes;
    Style now = from;
    // Bold and dim share their way off, so what stays on is said again.
    if ((now.bold && !to.bold) || (now.dim && !to.dim)) {
        codes += "22;";
        now.bold = now.dim = false;
    }
    auto flag = [&](bool before, bool after, const char* on, const char* off) {
        if (before != after) codes += after ? on : off;
    };
    flag(now.bold, to.bold, "1;", "");
    flag(now.dim, to.dim, "2;", "");
    flag(now.italic, to.italic, "3;", "23;");
    flag(now.underline, to.underline, "4;", "24;");
    flag(now.inverse, to.inverse, "7;", "27;");
    flag(now.strike, to.strike, "9;", "29;");
    if (now.text != to.text) append_colour(codes, to.text, 30);
    if (now.background != to.background) append_colour(codes, to.background, 40);
    codes.back() = 'm';
    out += "\x1b[";
    out += codes;
}

Colour nearest_indexed(const Colour& colour) {
    if (colour.kind != Colour::Kind::rgb) return colour;
    // The palette has a cube of six levels a side, and a row of greys.
    constexpr int kLevels[] = {0, 95, 135, 175, 215, 255};
    int parts[] = {colour.r, colour.g, colour.b}, number = 16, cube_distance = 0, grey_distance = 0;
    int sum = colour.r + colour.g + colour.b;
    int grey = sum <= 23 ? 0 : std::min(23, (sum / 3 - 8) / 10);
    for (int i = 0, weight = 36; i < 3; ++i, weight /= 6) {
        int best = 0;
        for (int level = 1; level < 6; ++level) {
            if (std::abs(kLevels[level] - parts[i]) < std::abs(kLevels[best] - parts[i])) best = level;
        }
        number += weight * best;
        cube_distance += (kLevels[best] - parts[i]) * (kLevels[best] - parts[i]);
        grey_distance += (8 + 10 * grey - parts[i]) * (8 + 10 * grey - parts[i]);
    }
    return indexed(grey_distance < cube_distance ? 232 + grey : number);
}

}  // namespace zelk::terminal

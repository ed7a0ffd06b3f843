#include "base/text/named_character.h"

#include <algorithm>
#include <charconv>
#include <cstdint>

namespace zelk {

std::optional<char32_t> named_character(std::string_view name) {
    struct Named {
        std::string_view name;
        char32_t character;
    };
    constexpr Named kNames[] = {{"amp", '&'},       {"lt", '<'},       {"gt", '>'},       {"quot", '"'},
                                {"apos", '\''},     {"nbsp", 0xa0},    {"copy", 0xa9},    {"reg", 0xae},
                                {"hellip", 0x2026}, {"mdash", 0x2014}, {"ndash", 0x2013}, {"larr", 0x2190},
                                {"rarr", 0x2192},   {"uarr", 0x2191},  {"darr", 0x2193},  {"times", 0xd7},
                                {"deg", 0xb0},      {"middot", 0xb7},  {"bull", 0x2022},  {"laquo", 0xab},
                                {"raquo", 0xbb},    {"lsquo", 0x2018}, {"rsquo", 0x2019}, {"ldquo", 0x201c},
                                {"rdquo", 0x201d},  {"euro", 0x20ac},  {"pound", 0xa3},   {"trade", 0x2122},
                                {"le", 0x2264},     {"ge", 0x2265},    {"ne", 0x2260},    {"infin", 0x221e}};
    if (!name.starts_with('#')) {
        auto found = std::ranges::find(kNames, name, &Named::name);
        return found == std::end(kNames) ? std::nullopt : std::optional(found->character);
    }
    const bool hex = name.size() > 1 && (name[1] | 0x20) == 'x';
    const char *start = name.data() + (hex ? 2 : 1), *end = name.data() + name.size();
    uint32_t value = 0;
    auto [stop, error] = std::from_chars(start, end, value, hex ? 16 : 10);
    if (start == end || error != std::errc() || stop != end) return std::nullopt;
    if (value == 0 || (value >= 0xd800 && value <= 0xdfff)) return 0xfffd;
    if (value < 32 || (value >= 127 && value <= 159) || value >= 0x110000) return std::nullopt;
    return value;
}

}  // namespace zelk

/*
 * Looks up names by binary search in a table, and turns numeric references into UTF-8.
 * `character_reference` chooses between the two by the leading "#"; an empty result means that
 * there is nothing to put in place of the reference.
 */
#include "base/text/named_character.h"

#include <algorithm>
#include <cstdint>

#include "base/text/number.h"
#include "base/text/utf8.h"

namespace zelk {
namespace {

struct NamedCharacter {  // without pointers, which a start would have to set
    char name[kLongestCharacterName + 1], text[8];
};
#include "base/text/named_characters.inc"

}  // namespace

std::string_view named_character(std::string_view name) {
    auto name_of = [](const NamedCharacter& one) { return std::string_view(one.name); };
    // This needs the table sorted by the bytes of the names, with upper case before lower. The
    // search yields the first name that isn't less, which may be another one or the end.
    const auto* found = std::ranges::lower_bound(kNamedCharacters, name, {}, name_of);
    return found != std::end(kNamedCharacters) && found->name == name ? found->text : std::string_view();
}

std::string character_reference(std::string_view name) {
    if (!name.starts_with('#')) {
        const std::string_view text = named_character(name);
        // Text that begins with a control character, such as a line feed, sorts before a space and
        // is dropped.
        return std::string(text < " " ? std::string_view() : text);
    }
    constexpr size_t kLongestNumber = 8;
    const bool hex = name.size() > 1 && (name[1] | 0x20) == 'x';
    const auto number = read_number<uint32_t>(name.substr(hex ? 2 : 1), hex ? 16 : 10);
    // The length counts the "#" and the "x" too: up to seven decimal digits or six hexadecimal
    // ones.
    if (!number || name.size() > kLongestNumber) return {};
    const uint32_t value = *number == 0 || (*number >= 0xd800 && *number <= 0xdfff) ? 0xfffd : *number;
    if (value < 32 || (value >= 127 && value <= 159) || value >= 0x110000) return {};
    std::string text;
    append_utf8(text, value);
    return text;
}

}  // namespace zelk

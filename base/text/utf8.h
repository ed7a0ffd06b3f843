#pragma once
#include <cstddef>
#include <string>
#include <string_view>

namespace zelk {

// One step through text that may be broken: a whole character, or one byte that belongs to none.
struct Utf8Step {
    char32_t character{};  // the byte itself when not valid
    size_t size{};         // bytes, 0 at the end
    bool valid{};
};
Utf8Step utf8_step(std::string_view text, size_t at = 0);
bool is_utf8(std::string_view text);
void append_utf8(std::string& out, char32_t character);
std::string to_valid_utf8(std::string_view text);  // U+FFFD for what is broken

// The longest start (end) of the text of at most `bytes` bytes that splits no character.
std::string_view utf8_prefix(std::string_view text, size_t bytes);
std::string_view utf8_suffix(std::string_view text, size_t bytes);

}  // namespace zelk

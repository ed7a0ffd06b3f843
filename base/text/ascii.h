#pragma once

namespace zelk {

// Letters, digits and white space of ASCII, whatever the locale says; for single bytes and for whole
// characters.
constexpr bool is_digit(char32_t c) { return c >= '0' && c <= '9'; }
constexpr bool is_upper(char32_t c) { return c >= 'A' && c <= 'Z'; }
constexpr bool is_lower(char32_t c) { return c >= 'a' && c <= 'z'; }
constexpr bool is_letter(char32_t c) { return is_lower(c) || is_upper(c); }
constexpr bool is_letter_or_digit(char32_t c) { return is_letter(c) || is_digit(c); }
constexpr bool is_word_byte(char32_t c) { return is_letter_or_digit(c) || c == '_'; }
constexpr char small_letter(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; }
constexpr bool is_white_space(char32_t c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

}  // namespace zelk

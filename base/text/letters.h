#pragma once
#include <string>
#include <string_view>

// Letters by the rules of Unicode, whatever the script and the language of this machine.
namespace zelk {

bool is_word_character(char32_t c);   // a letter or a digit
bool is_any_white_space(char32_t c);  // not only of ASCII
std::string lower_letters(std::string_view text);
std::string upper_letters(std::string_view text);
std::string capitalized(std::string_view text);  // the first letter alone
std::string_view trim_white_space(std::string_view text);

}  // namespace zelk

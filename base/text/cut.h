#pragma once
#include <concepts>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace zelk {

std::string_view trim(std::string_view text, std::string_view characters = " \t\r\n");
std::string_view without_return(std::string_view line);  // without a carriage return at its end
std::string_view take_word(std::string_view& text);  // the first one; the text loses it and the blanks around
std::vector<std::string_view> split(std::string_view text, char separator);
template <std::same_as<std::string> Text>  // the parts would outlive it
std::vector<std::string_view> split(Text&& text, char separator) = delete;
std::string lower_ascii(std::string_view text);
bool equal_ignoring_case(std::string_view a, std::string_view b);  // ASCII letters
bool starts_ignoring_case(std::string_view text, std::string_view start);
bool is_one_of(std::string_view text, std::initializer_list<std::string_view> words);
std::string join(const std::vector<std::string>& parts, std::string_view between);

// At most `bytes` bytes, cut between characters; where something is gone, `marker` stands for it and counts.
std::string cut_end(std::string_view text, size_t bytes, std::string_view marker = "...");
std::string cut_middle(std::string_view text, size_t bytes, std::string_view marker = "...");
std::string collapse_white_space(std::string_view text);  // one blank for each run, none at the ends

// Roughly how many tokens a model sees in the text: a quarter of each word's bytes, rounded up.
size_t estimate_tokens(std::string_view text);

}  // namespace zelk

#pragma once
#include <string>
#include <string_view>

// Others' words, made fit for a prompt, a row or a record. All count characters.
namespace zelk::background {

std::string clip_chars(std::string_view text, size_t most);  // with "…" as the last of them
std::string clip_tail(std::string_view text);                // its last 600, from a word's begin on
// One line without what nobody sees; it can end no fenced block.
std::string flatten_to_line(std::string_view text);
std::string clip_line(std::string_view text, size_t most);  // both

}  // namespace zelk::background

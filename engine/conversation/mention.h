#pragma once
#include <cstddef>
#include <optional>
#include <string_view>

namespace zelk::conversation {

inline constexpr std::string_view kPromptBlanks = " \t\r\n";

// A file that a prompt names: @src/main.cpp, or @"my notes.txt" with \" and \\ for those two signs.
struct Mention {
    size_t start{}, end{};  // of all of it, from the @ on
    size_t path{};          // where the path starts
    bool quoted{};          // with double quotes
    bool closed{};          // and the second one is there
    bool ends_word{};       // nothing but punctuation between its end and the next blank
};
// The one that starts there.
std::optional<Mention> read_mention(std::string_view text, size_t at);

}  // namespace zelk::conversation

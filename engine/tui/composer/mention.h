#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace zelk::tui {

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

// The one that somebody writes: the cursor stands in it, or at its end.
struct MentionQuery {
    Mention mention;
    std::string path;  // up to the cursor, as it is on disk
    bool operator==(const MentionQuery& other) const {
        return path == other.path && mention.start == other.mention.start;
    }
};
std::optional<MentionQuery> mention_at(std::string_view text, size_t cursor);

// The path as a mention. A folder that is still open has no end: what follows belongs to it.
std::string mention_text(std::string_view path, bool open_folder = false);

}  // namespace zelk::tui

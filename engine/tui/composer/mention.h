#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "engine/conversation/mention.h"

namespace zelk::tui {

using conversation::kPromptBlanks;
using conversation::Mention;
using conversation::read_mention;

// The one that somebody writes: the cursor stands in it, or at its end.
struct MentionQuery {
    Mention mention;
    std::string path;  // up to the cursor, as it is on disk
    bool operator==(const MentionQuery& other) const {
        return path == other.path && mention.start == other.mention.start;
    }
};
std::optional<MentionQuery> mention_at(std::string_view text, size_t cursor);

// A path as a shell would read it, without its backslashes.
std::string without_escapes(std::string_view text);

// The path as a mention. A folder that is still open has no end: what follows belongs to it.
std::string mention_text(std::string_view path, bool open_folder = false);

}  // namespace zelk::tui

#pragma once
#include <string>
#include <string_view>

namespace zelk::conversation {

// Around what a compaction left of a conversation.
inline constexpr std::string_view kCompactedTag = "compacted_conversation";

// Some tags in what a model reads are written by zelk alone. Where text from files or tools would open or
// close one, its "<" stands as "&lt;".
std::string escape_reserved_tags(std::string_view text);
// The way back, for text that a model copied from what it read.
std::string unescape_reserved_tags(std::string_view text);

}  // namespace zelk::conversation

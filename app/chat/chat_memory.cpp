#include "app/chat/chat_memory.h"

#include <functional>

namespace zelk::app {

const std::vector<MarkdownBlock>& ChatMemory::read(std::string_view text, bool as_typed) {
    Read& kept = documents[std::hash<std::string_view>()(text) + as_typed];
    if (kept.used == 0 || kept.text != text) kept = {std::string(text), read_markdown(text, as_typed)};
    kept.used = frame;
    return kept.blocks;
}

void ChatMemory::begin_frame() {
    ++frame;
    // An answer that streams in is another document with each piece of it.
    auto is_gone = [&](const auto& entry) { return entry.second.used + 2 < frame; };
    std::erase_if(documents, is_gone);
    std::erase_if(changes, is_gone);
}

}  // namespace zelk::app

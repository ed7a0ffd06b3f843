#include "app/chat/chat_memory.h"

#include <functional>

namespace zelk::app {

const std::vector<MarkdownBlock>& ChatMemory::read(std::string_view text) {
    Read& kept = documents[std::hash<std::string_view>()(text)];
    if (kept.used == 0 || kept.text != text) kept = {std::string(text), read_markdown(text)};
    kept.used = frame;
    return kept.blocks;
}

void ChatMemory::begin_frame() {
    ++frame;
    pictures.begin_frame();
    // An answer that streams in is another document with each piece of it.
    std::erase_if(documents, [&](const auto& entry) { return entry.second.used + 2 < frame; });
}

}  // namespace zelk::app

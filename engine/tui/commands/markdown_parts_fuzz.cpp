#include <cstdint>
#include <cstdlib>

#include "engine/tui/commands/markdown_parts.h"

// Ends for any text, within the most parts that are wanted, and a copied part never ends a line.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr size_t kMost = 50;
    const auto parts =
        zelk::tui::markdown_parts(std::string_view(reinterpret_cast<const char*>(data), size), kMost);
    if (parts.size() > kMost) abort();
    for (const zelk::tui::MarkdownPart& part : parts)
        if (part.text.ends_with('\n') || part.kind.empty()) abort();
    return 0;
}

#include <cstdlib>

#include "engine/tui/screen/replies.h"

using namespace zelk::tui;

// What a terminal sends, its answers between the keys. The first byte says in what pieces.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view bytes(reinterpret_cast<const char*>(data) + 1, size - 1);
    Replies replies;
    replies.expect_position();
    size_t keys = 0;
    for (size_t at = 0, piece = 1 + data[0] % 8; at < bytes.size(); at += piece)
        keys += replies.take(bytes.substr(at, piece)).size();
    if (keys > bytes.size() || replies.clipboard.packets.size() > bytes.size() / 8) std::abort();
    if (replies.position && (replies.position->column < 0 || replies.position->row < 0)) std::abort();
    return 0;
}

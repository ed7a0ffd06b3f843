#include <cstdint>
#include <cstdlib>

#include "base/text/utf8.h"
#include "engine/tui/input/key_decoder.h"

using namespace zelk;
using namespace zelk::tui;

// The first byte says in what pieces the rest arrives, and after which of them the terminal pauses.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    std::string_view bytes(reinterpret_cast<const char*>(data) + 1, size - 1);
    size_t piece = 1 + data[0] % 16;
    int pauses = data[0] / 16;
    KeyDecoder decoder;
    KeyDecoder::Time now{};
    size_t got = 0;
    auto check = [&](const std::vector<Key>& keys) {
        for (const Key& key : keys) {
            if (!is_utf8(key.text) || key.column < 0 || key.row < 0) abort();
            got += key.text.size();
        }
    };
    for (int count = 1; !bytes.empty(); count++) {
        check(decoder.read(bytes.substr(0, piece), now));
        bytes.remove_prefix(std::min(piece, bytes.size()));
        if (pauses && count % pauses == 0) {
            now += std::chrono::seconds(2);
            check(decoder.pause(now));
            if (!decoder.due().never()) abort();
        }
    }
    if (got > 3 * size) abort();  // a broken byte of a paste becomes three
    return 0;
}

#include <cstdint>
#include <cstdlib>

#include "base/text/utf8.h"
#include "engine/tools/web/html_text.h"

// Any page becomes a text of at most that size, and no character of it breaks. The first byte chooses the
// size.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string page = zelk::to_valid_utf8({reinterpret_cast<const char*>(data) + 1, size - 1});
    const size_t limit = data[0] % 4 ? 1 << 20 : data[0];
    const std::string text = zelk::tools::html_to_text(page, limit);
    if (text.size() > limit || !zelk::is_utf8(text)) std::abort();
    return 0;
}

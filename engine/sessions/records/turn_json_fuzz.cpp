#include "engine/sessions/records/turn_json.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::sessions;

// A part of a conversation as another program keeps it. What was read is written so that it reads the same.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const auto stored = json::Document::parse({reinterpret_cast<const char*>(data) + 1, size - 1});
    if (!stored) return 0;
    PictureSource none;
    const bool first_schemas = data[0] % 2;
    (void)read_turn(stored->root(), none, first_schemas, {.steps = 1});
    const auto entry = read_history_entry(stored->root(), none, first_schemas);
    if (!entry) return 0;
    const auto written = history_entry_json(*entry);
    if (!written) return 0;  // the first versions took more
    const auto document = json::Document::parse(*written);
    require(document.has_value());
    const auto again = read_history_entry(document->root(), none);
    require(again && history_entry_json(*again).value_or("") == *written);
    return 0;
}

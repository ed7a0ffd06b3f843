#include <cstdint>
#include <cstdlib>

#include "engine/terminal/tape_format.h"

using namespace zelk::terminal;

// A tape is written again from what was read of it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    auto tape = TapeReader::open(bytes);
    if (!tape) return 0;
    std::string again = tape_head(tape->head());
    while (const auto record = tape->next()) {
        if (record->delta_ms < 0) return 0;  // no clock of ours writes that
        if (const auto sides = TapeReader::size_in(*record);
            sides && tape_size(sides->first, sides->second) != record->payload.substr(0, 4))
            std::abort();
        again += tape_record_head(*record);
        again += record->payload;
    }
    if (!bytes.starts_with(again) || (again.size() < size && !tape->incomplete())) std::abort();
    return 0;
}

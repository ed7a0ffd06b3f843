/*
 * Feeds one input to the event stream reader twice, whole and in small pieces, and aborts when the
 * events or the error that ended them differ.
 */
#include <cstdlib>
#include <string>

#include "base/net/event_stream.h"

namespace {

std::string events_of(std::string_view stream, size_t piece) {
    std::string events;
    // A limit of 64 bytes lets short inputs reach EventTooLarge too.
    zelk::EventStreamReader reader(64);
    auto sink = [&](const zelk::EventStreamReader::Event& event) {
        events.append(event.type).append("|").append(event.data).append("|").append(event.id).append("\n");
        return true;
    };
    for (size_t at = 0; at < stream.size(); at += piece)
        if (auto added = reader.add(stream.substr(at, piece), sink); !added)
            return events.append(added.error().name);
    return events;
}

}  // namespace

// The events don't depend on how the stream is cut.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 2) return 0;
    std::string_view stream(reinterpret_cast<const char*>(data + 1), size - 1);
    // A first byte of 9 gives pieces of 9 % 7 + 1 = 3 bytes.
    if (events_of(stream, stream.size()) != events_of(stream, data[0] % 7 + 1)) std::abort();
    return 0;
}

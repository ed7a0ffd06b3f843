/*
 * Keeps the latest events of each affair in memory: note_event writes them, and event_history
 * copies them out.
 */
#include "engine/providers/recent_events.h"

#include <atomic>

#include "base/sync/deadline.h"
#include "base/sync/ring.h"
#include "base/text/redaction/secrets.h"

namespace zelk::providers {
namespace {

struct Events {
    std::atomic<uint64_t> last{};
    Ring<ProviderEvent> recent{32}, failures{32};
};
Events& events_of(Affair affair) {
    static Events* const events = new Events[2];  // loads may outlive main()
    // The enum value is the index, so a new Affair needs a larger array.
    return events[static_cast<size_t>(affair)];
}

}  // namespace

void note_event(Affair affair, std::string_view kind, bool failed, std::string_view detail) {
    constexpr size_t kMostBytes = 256;
    // Shortened to 256 bytes at most, then redacted.
    const std::string safe = redact_secrets(detail.substr(0, safe_cut(detail, kMostBytes)));
    Events& events = events_of(affair);
    const ProviderEvent event{wall_ms(), ++events.last, kind, failed, safe};
    events.recent.add(event);
    // Failures also have their own ring, so that many successes can't push them out.
    if (failed) events.failures.add(event);
}

EventHistory event_history(Affair affair) {
    const Events& events = events_of(affair);
    auto recent = events.recent.read(), failures = events.failures.read();
    return {std::move(recent.entries), std::move(failures.entries), recent.count, failures.count};
}

}  // namespace zelk::providers

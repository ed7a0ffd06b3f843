#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "engine/terminal/session/record.h"

namespace zelk::terminal {

// What happened to a terminal, numbered, one file for each: event-ID-7.json. The newest 256 stay.
enum class EventKind { lifecycle, output, screen_recovery, authority_revoked };
struct TerminalEvent {
    uint64_t id{};
    EventKind kind{};
    Lifecycle lifecycle{};
    RawCursor cursor{};
    int64_t created_at_ms{};
    bool operator==(const TerminalEvent&) const = default;
};

// The next one, as the record then counts it. EventIdExhausted.
Result<TerminalEvent> next_event(TerminalRecord& record, EventKind kind, int64_t now_ms);

std::string event_name(std::string_view id, uint64_t event);
Result<void> write_event(const Folder& state, std::string_view id, const TerminalEvent& event);
// MissingDurableEvent, InvalidDurableEvent
Result<TerminalEvent> read_event(const Folder& state, std::string_view id, uint64_t event);

// A close is written down before it begins, so that it comes to its end whatever happens: its authority ends,
// and it counts as closed. Again after a crash: the same. `initiator`: the proof of who asked.
Result<void> close_record(const Folder& state, TerminalRecord& record, std::optional<Digest> initiator,
                          int64_t now_ms);
// One that was begun. Whether there was any. InvalidCloseTransaction.
Result<bool> finish_close(const Folder& state, TerminalRecord& record);

}  // namespace zelk::terminal

/*
 * Keeps a terminal's events as numbered JSON files and carries out a close as a plan that can be
 * repeated. An ordinary event gets its number from next_event, which changes the record in memory,
 * and reaches the disk by write_event. A close first stores its whole plan in one file; carry_out
 * then works through it, and finish_close hands a plan that was left behind to the same carry_out.
 * The plan's file is removed last, so while it exists the close can start over. What ties the
 * steps together is the record's next_event_id: publish tells by it which of them are done.
 */
#include "engine/terminal/session/events.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/file.h"
#include "engine/terminal/session/record_fields.h"

namespace zelk::terminal {

// These words stand in the stored files. Changing one makes older files unreadable, as FieldReader
// refuses a word that it doesn't find here.
template <>
struct Words<EventKind> {
    static constexpr auto words =
        enum_words<EventKind>({{EventKind::lifecycle, "lifecycle"},
                               {EventKind::output, "output"},
                               {EventKind::screen_recovery, "screen_recovery"},
                               {EventKind::authority_revoked, "authority_revoked"}});
};

// Serves reading and writing alike: a key that is added here is also demanded of the files that
// exist already.
template <typename Fields>
void describe(Fields& f, In<Fields, TerminalEvent>& event) {
    f("id", event.id);
    f("kind", event.kind);
    f("lifecycle", event.lifecycle);
    f("cursor", event.cursor);
    f("created_at_ms", event.created_at_ms);
}

namespace {

// Event 300 moves event_gap_through to 44, so that 45 to 300 remain, which are 256.
constexpr uint64_t kMostEvents = 256;
constexpr size_t kMostFile = 64 << 10;

struct StoredEvent {
    uint16_t schema_version = 1;
    TerminalEvent event{};
};
template <typename Fields>
void describe(Fields& f, In<Fields, StoredEvent>& stored) {
    f("schema_version", stored.schema_version);
    f("event", stored.event);
}

struct CloseTransaction {
    uint16_t schema_version = 2;
    int64_t updated_at_ms{};
    std::optional<Digest> initiator_verifier{};
    AuthorityGeneration authority_generation{};
    TerminalEvent authority_event{};
    // Without it carry_out still marks the terminal as closed, but publishes no event about that.
    std::optional<TerminalEvent> lifecycle_event{};
};
template <typename Fields>
void describe(Fields& f, In<Fields, CloseTransaction>& closing) {
    f("schema_version", closing.schema_version);
    f("updated_at_ms", closing.updated_at_ms);
    f("initiator_verifier", closing.initiator_verifier);
    f("authority_generation", closing.authority_generation);
    f("authority_event", closing.authority_event);
    f("lifecycle_event", closing.lifecycle_event);
}

// The name holds no number, so a terminal has one plan at a time; close_record therefore finishes
// an old one before it writes its own.
std::string transaction_name(const TerminalRecord& record) {
    return "close-transaction-" + record.session_id + ".json";
}

// Guards carry_out against a plan that parses but makes no sense. The closing event must have the
// higher number, since publish takes the two in that order and counts next_event_id up between
// them.
bool fits(const CloseTransaction& closing) {
    auto is = [](const TerminalEvent& event, EventKind kind) {
        return event.id != 0 && event.created_at_ms != 0 && event.kind == kind;
    };
    const auto& last = closing.lifecycle_event;
    return closing.schema_version == 2 && closing.updated_at_ms >= 0 &&
           closing.authority_generation.value != 0 &&
           is(closing.authority_event, EventKind::authority_revoked) &&
           (!last || (is(*last, EventKind::lifecycle) && last->lifecycle == Lifecycle::closed &&
                      last->id > closing.authority_event.id));
}

// Every step may have been done already.
Result<void> publish(const Folder& state, TerminalRecord& record, const TerminalEvent& event) {
    // With next_event_id at 7, event 7 is the one to publish now, a lower one was published
    // before, and 8 would leave a hole in the numbers.
    if (event.id > record.next_event_id) return fail("InvalidCloseTransaction");
    auto there = read_event(state, record.session_id, event.id);
    // A file that is there must hold the very same event. A missing one is fine just for the
    // number that is next: below it the record has counted the event already, so its file ought to
    // exist.
    if (there ? *there != event : there.error() != "MissingDurableEvent" || event.id < record.next_event_id)
        return fail("InvalidCloseTransaction");
    // The file comes before the record that counts it. After a crash between the two, the file is
    // found equal, isn't written again, and the record catches up.
    if (!there) TRY(write_event(state, record.session_id, event));
    if (event.id < record.next_event_id) return {};
    record.next_event_id = event.id + 1;
    if (event.id > kMostEvents)
        record.event_gap_through = std::max(record.event_gap_through, event.id - kMostEvents);
    return write_record(state, record);
}

// Those that nobody needs any more; the record then says so.
void remove_old_events(const Folder& state, TerminalRecord& record) {
    constexpr uint64_t kMostAtOnce = 100'000;  // a damaged record names billions
    const uint64_t through = std::max(record.event_gap_through, record.acknowledged_event_id);
    // Skips ahead instead of looping over a huge range: with `through` at 5,000,000 the removal
    // starts at 4,900,001.
    if (through > kMostAtOnce)
        record.event_cleanup_through = std::max(record.event_cleanup_through, through - kMostAtOnce);
    // Results are ignored, as a file may be gone already. The mark moves in memory; it reaches the
    // disk when the record is next written.
    for (; record.event_cleanup_through < through; ++record.event_cleanup_through)
        (void)state.remove_file(event_name(record.session_id, record.event_cleanup_through + 1));
}

Result<void> carry_out(const Folder& state, TerminalRecord& record, const CloseTransaction& closing) {
    // Works on a copy, so that a step that fails before the end leaves the caller's record as it
    // was.
    TerminalRecord changed = record;
    changed.authority_revoked = true;
    changed.authority_generation = closing.authority_generation;
    changed.attention = {};
    changed.takeover_owner_pid.reset();
    changed.takeover_owner_process_token.reset();
    changed.updated_at_ms = closing.updated_at_ms;
    // The authority is revoked on disk before the event that reports it, so no reader of the event
    // finds a record that still grants it.
    TRY(write_record(state, changed));
    TRY(publish(state, changed, closing.authority_event));
    changed.lifecycle = Lifecycle::closed;
    changed.pid.reset();
    changed.process_token.reset();
    TRY(write_record(state, changed));
    if (closing.lifecycle_event) TRY(publish(state, changed, *closing.lifecycle_event));
    remove_old_events(state, changed);
    // Handed over before the plan is removed: if the removal fails, the caller gets the error, yet
    // its record matches what was written.
    record = std::move(changed);
    return state.remove_file(transaction_name(record));
}

}  // namespace

std::string event_name(std::string_view id, uint64_t event) {
    return fmt::format("event-{}-{}.json", id, event);
}

// The event copies the record's lifecycle and cursor as they are now, so change those first. The
// highest number is refused because counting past it would wrap to 0, which fits takes for no
// event.
Result<TerminalEvent> next_event(TerminalRecord& record, EventKind kind, int64_t now_ms) {
    if (record.next_event_id == UINT64_MAX) return fail("EventIdExhausted");
    const TerminalEvent event{record.next_event_id++, kind, record.lifecycle, record.output_cursor, now_ms};
    if (event.id > kMostEvents)
        record.event_gap_through = std::max(record.event_gap_through, event.id - kMostEvents);
    return event;
}

Result<void> write_event(const Folder& state, std::string_view id, const TerminalEvent& event) {
    return replace_file(state, event_name(id, event.id), to_json(StoredEvent{1, event}));
}

Result<TerminalEvent> read_event(const Folder& state, std::string_view id, uint64_t event) {
    auto text = read_file(state, event_name(id, event), kMostFile, true);
    // publish depends on this distinction: a missing file may be written, while one that can't be
    // read must not be replaced.
    if (!text) return fail(text.error() == "FileNotFound" ? "MissingDurableEvent" : "InvalidDurableEvent");
    const auto document = json::Document::parse(*std::move(text));
    StoredEvent stored;
    // The number inside must match the one in the name, so a file under a wrong name isn't taken
    // for the event.
    if (!document || !FieldReader::read(document->root(), stored) || stored.schema_version != 1 ||
        stored.event.id != event)
        return fail("InvalidDurableEvent");
    return stored.event;
}

Result<void> close_record(const Folder& state, TerminalRecord& record, std::optional<Digest> initiator,
                          int64_t now_ms) {
    // A plan left behind is finished first. A terminal that is closed by then, or was before,
    // needs nothing more.
    if (TRY(finish_close(state, record)) || record.lifecycle == Lifecycle::closed) return {};
    if (record.authority_generation.value == UINT64_MAX) return fail("AuthorityGenerationExhausted");
    // Two numbers are used, and next_event_id must still fit after them: from UINT64_MAX - 2 it
    // ends at UINT64_MAX, the last that works.
    if (record.next_event_id >= UINT64_MAX - 1) return fail("EventIdExhausted");
    // fits refuses a time of 0 and a negative one, so a clock that gives these would leave a plan
    // that finish_close can't accept.
    const int64_t now = std::max<int64_t>(now_ms, 1);
    const CloseTransaction closing{
        .updated_at_ms = now,
        .initiator_verifier = initiator,
        .authority_generation = {record.authority_generation.value + 1},
        .authority_event = {record.next_event_id, EventKind::authority_revoked, record.lifecycle,
                            record.output_cursor, now},
        .lifecycle_event = TerminalEvent{record.next_event_id + 1, EventKind::lifecycle, Lifecycle::closed,
                                         record.output_cursor, now}};
    // From here on the close is bound to happen: if carry_out fails, the plan stays for
    // finish_close.
    TRY(replace_file(state, transaction_name(record), to_json(closing)));
    return carry_out(state, record, closing);
}

Result<bool> finish_close(const Folder& state, TerminalRecord& record) {
    auto text = read_file(state, transaction_name(record), kMostFile, true);
    // No file is the usual case and no error. Any other failure to read is passed on, since a plan
    // may exist.
    if (!text && text.error() == "FileNotFound") return false;
    if (!text) return std::unexpected(text.error());
    const auto document = json::Document::parse(*std::move(text));
    CloseTransaction closing;
    if (!document || !FieldReader::read(document->root(), closing) || !fits(closing))
        return fail("InvalidCloseTransaction");
    TRY(carry_out(state, record, closing));
    return true;
}

}  // namespace zelk::terminal

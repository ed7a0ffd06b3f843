/*
 * Stores a terminal's record as a JSON file and decides which records are valid. check_record()
 * stands on both paths: write_record() calls it before the file is replaced, read_record() after
 * the fields are filled in, so neither lets a contradictory record through. The checks are split
 * by subject and compare members with each other more than with fixed limits. Besides that, it
 * converts between ids and file names, and makes and tests the token by which a record names the
 * process that hosts its terminal.
 */
#include "engine/terminal/session/record.h"

#include <unistd.h>

#include <algorithm>

#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/process/identity.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/plain_name.h"
#include "engine/terminal/session/record_fields.h"

namespace zelk::terminal {
namespace {

constexpr uint16_t kSchema = 2;
constexpr size_t kMostRecord = 1 << 20;
constexpr uint16_t kLongestSide = 4096;
// Ends in the slash that parts it from the nonce, so a whole token splits into four parts.
constexpr std::string_view kTokenHead = "zelk-process-v1/";

struct StoredRecord {
    uint16_t schema_version = kSchema;
    TerminalRecord record;
};

// Each member, in the order of the file.
template <typename Fields>
void describe(Fields& f, In<Fields, StoredRecord>& stored) {
    // A member of the record that has no line here is neither stored nor read back.
    auto& r = stored.record;
    f("schema_version", stored.schema_version);
    f("session_id", r.session_id);
    f("owner_session_id", r.owner_session_id);
    f("host_identity", r.host_identity);
    f("backend_identity", r.backend_identity);
    f("shell", r.shell);
    f("cwd", r.cwd);
    f("command", r.command);
    f("timeout_ms", r.timeout_ms);
    f("timeout_at_ms", r.timeout_at_ms);
    f("timed_out", r.timed_out);
    f("backend", r.backend);
    f("lifecycle", r.lifecycle);
    f("attention", r.attention);
    f("dimensions", r.dimensions);
    f("pid", r.pid);
    f("process_token", r.process_token);
    f("takeover_owner_pid", r.takeover_owner_pid);
    f("takeover_owner_process_token", r.takeover_owner_process_token);
    f("output_cursor", r.output_cursor);
    f("available_from", r.available_from);
    f("raw_gap", r.raw_gap);
    f("raw_replay_exact", r.raw_replay_exact);
    f("screen_recovery", r.screen_recovery);
    f("checkpoint_payload_bytes", r.checkpoint_payload_bytes);
    f("journal_payload_bytes", r.journal_payload_bytes);
    f("journal_files", r.journal_files);
    f("journal_cleanup_through", r.journal_cleanup_through);
    f("checkpoint_generation", r.checkpoint_generation);
    f("checkpoint_cleanup_generation", r.checkpoint_cleanup_generation);
    f("next_event_id", r.next_event_id);
    f("acknowledged_event_id", r.acknowledged_event_id);
    f("event_gap_through", r.event_gap_through);
    f("event_cleanup_through", r.event_cleanup_through);
    f("monitor_count", r.monitor_count);
    f("authority_generation", r.authority_generation);
    f("authority_revoked", r.authority_revoked);
    f("termination", r.termination);
    f("created_at_ms", r.created_at_ms);
    f("updated_at_ms", r.updated_at_ms);
}

bool identity_fits(const TerminalRecord& r) {
    if (!is_terminal_id(r.session_id) || !is_terminal_id(r.owner_session_id)) return false;
    if (r.host_identity.empty() || r.backend_identity.empty() || r.shell.empty() || !r.cwd.starts_with('/'))
        return false;
    // A record may have a timeout and not have timed out, but not the reverse. The moment it falls
    // due can't lie before the creation.
    if (r.timed_out && (!r.timeout_ms || !r.timeout_at_ms)) return false;
    if (r.timeout_at_ms && (!r.timeout_ms || *r.timeout_at_ms < r.created_at_ms)) return false;
    const auto& end = r.termination;
    // An exit status fits in a byte, and no signal has the number 0.
    if (end && (end->value > 255 || (end->by_signal && end->value == 0))) return false;
    return !r.process_token || is_process_identity(*r.process_token);
}

bool lease_fits(const TerminalRecord& r) {
    // Four things have to agree: the mode, the human's lease, the owner's pid and the owner's
    // token. A takeover has them all; otherwise none may be left over, or a record could name an
    // owner without a takeover.
    const bool taken = r.attention.attention == AttentionMode::user_takeover;
    if (taken != (r.attention.write_lease == LeaseHolder::human)) return false;
    if (taken != r.takeover_owner_pid.has_value() || taken != r.takeover_owner_process_token.has_value())
        return false;
    return !taken || (read_number<int64_t>(*r.takeover_owner_pid) &&
                      is_process_identity(*r.takeover_owner_process_token));
}

bool gap_fits(const TerminalRecord& r) {
    if (!r.raw_gap) return true;
    // The gap isn't empty and ends no later than the output. It lies either directly before the
    // available output or within it: with output available from 500, 100 to 500 and 700 to 900
    // pass, 400 to 600 doesn't.
    const auto& [start, end] = *r.raw_gap;
    return start.segment != 0 && end.segment != 0 && start < end && end <= r.output_cursor &&
           (end == r.available_from || start >= r.available_from);
}

bool screen_fits(const TerminalRecord& r) {
    if (r.authority_generation.value == 0) return false;
    const ScreenRecovery& screen = r.screen_recovery;
    // Without a screen, generation and size must both be 0, so nothing still counts a checkpoint
    // that isn't there. With one, its length has to equal the size in the record, and it can't
    // show output beyond the cursor.
    if (screen.unavailable) return r.checkpoint_generation == 0 && r.checkpoint_payload_bytes == 0;
    return r.checkpoint_generation != 0 && screen.engine_schema_revision != 0 && screen.payload_len != 0 &&
           screen.payload_len <= kMostOfOne && screen.payload_len == r.checkpoint_payload_bytes &&
           screen.applied_cursor.segment != 0 && screen.applied_cursor <= r.output_cursor;
}

bool events_fit(const TerminalRecord& r) {
    // Cleanup may only reach events that were acknowledged or are given up in the gap. With the
    // next event 10, acknowledged 6 and a gap through 3, cleanup through 6 passes and through 7
    // doesn't.
    return r.acknowledged_event_id < r.next_event_id && r.event_gap_through < r.next_event_id &&
           r.event_cleanup_through < r.next_event_id &&
           r.event_cleanup_through <= std::max(r.event_gap_through, r.acknowledged_event_id);
}

// The files follow one another; only the gap may lie between two of them.
bool journal_fits(const TerminalRecord& r) {
    // For example, output from 0 to 200 in the files 0 to 100 and 150 to 200 needs exactly the gap
    // 100 to 150, and a total of 150 bytes.
    uint64_t total = 0;
    bool jumped = false;
    const JournalFile* last = nullptr;
    for (const JournalFile& file : r.journal_files) {
        const auto& [start, end] = file.range;
        // A file stays within one segment, which is what makes its length the difference of two
        // offsets. An empty file is allowed.
        if (file.file_id == 0 || start.segment == 0 || start.segment != end.segment || start > end ||
            file.payload_bytes != end.offset - start.offset ||
            __builtin_add_overflow(total, file.payload_bytes, &total))
            return false;
        // Ids must rise but may skip numbers.
        if (last && file.file_id <= last->file_id) return false;
        const RawCursor expected = last ? last->range.end : r.available_from;
        if (start != expected) {
            // The first file has to start where the available output does, and only one jump is
            // allowed, which must match the recorded gap at both ends.
            if (!last || jumped || !r.raw_gap || *r.raw_gap != RawGap{expected, start}) return false;
            jumped = true;
        }
        last = &file;
    }
    // A gap that no two files enclose must be output lost from the front, so it ends where the
    // available output begins.
    if (r.raw_gap && !jumped && r.raw_gap->available_from != r.available_from) return false;
    if (total != r.journal_payload_bytes) return false;
    // The files reach up to the cursor. Without files nothing is available, so both cursors are
    // the same.
    return last ? last->range.end == r.output_cursor : r.available_from == r.output_cursor;
}

}  // namespace

bool is_terminal_id(std::string_view id) {
    // The id becomes part of a file name. "v2" is refused in capitals too.
    return is_plain_name(id, 255, "-.") && id != "." && id != ".." && lower_ascii(id) != "v2";
}

Result<void> check_record(const TerminalRecord& r) {
    uint64_t both = 0;
    // The cursors and sides are tested before the parts that build on them. The sum of both sizes
    // is compared only if it didn't overflow, as a wrapped one could seem to be within the limit.
    const bool fits = identity_fits(r) && lease_fits(r) && r.output_cursor.segment != 0 &&
                      r.available_from.segment != 0 && r.dimensions.rows != 0 &&
                      r.dimensions.rows <= kLongestSide && r.dimensions.columns != 0 &&
                      r.dimensions.columns <= kLongestSide && r.available_from <= r.output_cursor &&
                      gap_fits(r) && screen_fits(r) && events_fit(r) && journal_fits(r) &&
                      !__builtin_add_overflow(r.checkpoint_payload_bytes, r.journal_payload_bytes, &both) &&
                      both <= kMostOfOne;
    return fits ? Result<void>() : fail("InvalidTerminalRecord");
}

std::string record_name(std::string_view id) { return "record-" + std::string(id) + ".json"; }

std::optional<std::string> id_of_record(std::string_view name) {
    // "record-" and ".json" take 12 characters, so 13 is the least that leaves an id:
    // "record-a.json" gives "a".
    if (!name.starts_with("record-") || !name.ends_with(".json") || name.size() < 13) return {};
    const std::string_view id = name.substr(7, name.size() - 12);
    return is_terminal_id(id) ? std::optional<std::string>(id) : std::nullopt;
}

Result<void> write_record(const Folder& state, const TerminalRecord& record, bool sync) {
    // Checked first, so that an invalid record never replaces a valid file.
    TRY(check_record(record));
    return replace_file(state, record_name(record.session_id), to_json(StoredRecord{kSchema, record}),
                        {.sync = sync});
}

Result<TerminalRecord> read_record(const Folder& state, std::string_view id) {
    auto text = read_file(state, record_name(id), kMostRecord, true);
    // A missing or oversized file gets an error of its own, which tells it from a damaged one.
    if (!text && text.error() == "FileNotFound") return fail("TerminalRecordNotFound");
    if (!text && text.error() == "StreamTooLong") return fail("TerminalRecordTooLarge");
    if (!text) return std::unexpected(text.error());
    const auto document = json::Document::parse(*std::move(text), {.refuse_duplicates = true});
    if (!document) return fail("InvalidTerminalRecord");
    // Comes before the fields are read, so that a record of another schema is reported as such and
    // not as invalid.
    if (auto schema = (*document)["schema_version"].unsigned_(); schema && *schema != kSchema)
        return fail("UnsupportedTerminalSchema");
    StoredRecord stored;
    // The id inside must be the one asked for, or a file copied to another name would pass as that
    // terminal's record.
    if (!FieldReader::read(document->root(), stored) || stored.record.session_id != id)
        return fail("InvalidTerminalRecord");
    TRY(check_record(stored.record));
    return std::move(stored.record);
}

std::string host_token() {
    // Made once and kept while the process lives, so its calls return the same nonce each time.
    static const std::string nonce = random_hex(16);
    return std::string(kTokenHead) + nonce + "/" + std::to_string(getpid()) + "/" +
           process_identity(getpid()).value_or("unknown");
}

// True or false only when it is certain; nothing when the system can't tell, so that a caller
// needn't take a living host for dead. A malformed token counts as not running.
std::optional<bool> host_runs(std::string_view token) {
    const auto parts = split(token, '/');
    if (!token.starts_with(kTokenHead) || parts.size() != 4 || parts[1].size() != 32) return false;
    const auto pid = read_number<pid_t>(parts[2]);
    if (!pid || *pid < 1 || !is_process_identity(parts[3])) return false;
    switch (same_process(*pid, parts[3])) {
        case SameProcess::yes: return true;
        case SameProcess::gone:
        // The pid is in use again, but by another process: the host itself is gone.
        case SameProcess::another: return false;
        case SameProcess::unknown: break;
    }
    return std::nullopt;
}

}  // namespace zelk::terminal

/*
 * Writes a terminal's screen as a checkpoint and gets it back later. note_screen() puts size,
 * checksum and output position into the record and returns the bytes for the file, which the
 * caller has to store. recover_screen() restores the checkpoint and feeds it the output that came
 * after; where the checkpoint can't be used, it builds the screen from the whole output, provided
 * none is missing.
 */
#include "engine/terminal/session/checkpoint.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/file.h"
#include "engine/terminal/session/journal.h"
#include "engine/terminal/vt/screen_codec.h"

namespace zelk::terminal {
namespace {

constexpr std::string_view kMagic = "ZKCP";
// 4 bytes of magic, 2 + 2 for the revisions, 8 + 8 for the cursor, 4 for the length and 32 for the
// checksum. It must change together with head_of().
constexpr size_t kHead = 60;
constexpr uint16_t kFileSchema = 1;

void append_number(std::string& out, uint64_t value, int size) {
    for (int i = 0; i < size; ++i) out += static_cast<char>(value >> (8 * i) & 0xff);
}

// Undoes append_number(). The caller must know that the bytes are there. The cast to unsigned char
// keeps a byte such as 0xff from spreading its sign into the upper bits.
uint64_t number_at(std::string_view bytes, size_t at, int size) {
    uint64_t value = 0;
    for (int i = 0; i < size; ++i)
        value |= uint64_t{static_cast<unsigned char>(bytes[at + static_cast<size_t>(i)])} << (8 * i);
    return value;
}

// Used for writing and for checking: read_checkpoint() builds the head again from the record and
// compares it whole, so its fields needn't be parsed.
std::string head_of(const ScreenRecovery& screen) {
    std::string head(kMagic);
    append_number(head, kFileSchema, 2);
    append_number(head, screen.engine_schema_revision, 2);
    append_number(head, screen.applied_cursor.segment, 8);
    append_number(head, screen.applied_cursor.offset, 8);
    append_number(head, screen.payload_len, 4);
    head.append(bytes_of(screen.checksum));
    return head;
}

std::string_view error_of(NoScreen why) {
    switch (why) {
        case NoScreen::missing: return "ScreenMissing";
        case NoScreen::corrupt: return "ScreenCorrupt";
        case NoScreen::unsupported_schema: return "ScreenUnsupported";
        case NoScreen::retention_evicted: return "ScreenRetentionEvicted";
        case NoScreen::raw_gap: return "ScreenRawGap";
        case NoScreen::resize_uncheckpointed: break;
    }
    return "ScreenResizeUncheckpointed";
}

NoScreen why_not(const Error& error) {
    if (error == "MissingCheckpoint") return NoScreen::missing;
    if (error == "UnsupportedCheckpointSchema" || error == "UnsupportedEngineRevision")
        return NoScreen::unsupported_schema;
    // Whatever has no kind of its own, such as a wrong checksum or a file that is too large,
    // counts as corrupt.
    return NoScreen::corrupt;
}

// What the screen answered to the program's questions went to the program then.
Result<void> replay(const Folder& state, const TerminalRecord& record, RawCursor from, VtScreen& screen) {
    while (from < record.output_cursor) {
        auto piece = read_output(state, record, from);
        if (!piece) return fail(piece.error() == "MissingJournalSegment" ? "ScreenRawGap" : "ScreenCorrupt");
        // An empty piece would leave `from` where it is and the loop would never end, so it is
        // treated as a gap.
        if (piece->gap || piece->data.empty()) return fail("ScreenRawGap");
        screen.feed(piece->data);
        (void)screen.take_replies();
        from = piece->range.end;
    }
    return {};
}

}  // namespace

std::string checkpoint_name(std::string_view id, uint64_t generation) {
    return fmt::format("checkpoint-{}-{}.bin", id, generation);
}

// The journal and the screen share the limit kMostOfOne. The screen must show all output up to
// output_cursor, because replay starts from there.
std::string note_screen(TerminalRecord& record, std::string_view screen) {
    if (screen.empty() || screen.size() + record.journal_payload_bytes > kMostOfOne) return {};
    // The old file is only marked for removal. The new generation gives a new name, so the old
    // checkpoint stays whole until a record names the next one.
    if (record.checkpoint_generation) record.checkpoint_cleanup_generation = record.checkpoint_generation;
    ++record.checkpoint_generation;
    record.checkpoint_payload_bytes = screen.size();
    record.screen_recovery = {.unavailable = {},
                              .engine_schema_revision = screen_revision(screen),
                              .applied_cursor = record.output_cursor,
                              .payload_len = static_cast<uint32_t>(screen.size()),
                              .checksum = sha256(screen)};
    return head_of(record.screen_recovery).append(screen);
}

// Generation 0 stands for no checkpoint, which is why the old number is saved for cleanup first.
void forget_screen(TerminalRecord& record, NoScreen why) {
    if (record.checkpoint_generation) record.checkpoint_cleanup_generation = record.checkpoint_generation;
    record.checkpoint_generation = record.checkpoint_payload_bytes = 0;
    record.screen_recovery = {.unavailable = why};
}

Result<VtScreen> read_checkpoint(const Folder& state, const TerminalRecord& record) {
    auto text = read_file(state, checkpoint_name(record.session_id, record.checkpoint_generation),
                          kHead + kMostOfOne, true);
    if (!text && text.error() == "FileNotFound") return fail("MissingCheckpoint");
    if (!text) return fail(text.error() == "StreamTooLong" ? "CheckpointTooLarge" : "InvalidCheckpoint");
    const std::string_view bytes = *text;
    if (bytes.size() < kHead || !bytes.starts_with(kMagic)) return fail("InvalidCheckpoint");
    // Asked before the heads are compared, as another schema would differ there too and be
    // reported as invalid.
    if (number_at(bytes, 4, 2) != kFileSchema) return fail("UnsupportedCheckpointSchema");
    if (bytes.substr(0, kHead) != head_of(record.screen_recovery) ||
        bytes.size() - kHead != record.screen_recovery.payload_len)
        return fail("InvalidCheckpoint");
    if (sha256(bytes.substr(kHead)) != record.screen_recovery.checksum)
        return fail("CheckpointChecksumMismatch");
    return restore_screen(bytes.substr(kHead));
}

Result<VtScreen> recover_screen(const Folder& state, const TerminalRecord& record) {
    NoScreen why = record.screen_recovery.unavailable.value_or(NoScreen::corrupt);
    if (!record.screen_recovery.unavailable) {
        auto screen = read_checkpoint(state, record);
        if (screen) {
            // An error here is final: output that is missing after the checkpoint would be missing
            // from a full replay as well.
            TRY(replay(state, record, record.screen_recovery.applied_cursor, *screen));
            return screen;
        }
        why = why_not(screen.error());
    }
    // Full replay is given up where the record says that it wouldn't be exact. A merely missing
    // checkpoint is then reported as ScreenResizeUncheckpointed.
    if (!record.raw_replay_exact)
        return fail(error_of(why == NoScreen::missing ? NoScreen::resize_uncheckpointed : why));
    // Replay has to begin at the very first byte. If output was dropped, eviction is named as the
    // cause where the record knows of it.
    if (record.available_from != RawCursor{} || record.raw_gap)
        return fail(why == NoScreen::retention_evicted ? "ScreenRetentionEvicted" : "ScreenRawGap");
    VtScreen screen(
        {.columns = record.dimensions.columns, .rows = record.dimensions.rows, .line_feed_returns = false});
    TRY(replay(state, record, {}, screen));
    return screen;
}

}  // namespace zelk::terminal

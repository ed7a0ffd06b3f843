#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/running_digest.h"
#include "base/files/fd.h"
#include "engine/terminal/session/record.h"

namespace zelk::terminal {

// Writes what a terminal prints, byte for byte, into files that hold nothing else: journal-ID-1.bin and so
// on, of 1 MiB each. They are listed in the terminal's record, which this changes in memory; who writes the
// record syncs them.
class Journal {
public:
    // For a terminal that begins. Both outlive this.
    Journal(const Folder& state, TerminalRecord& record) : state_(state), record_(record) {}

    // At once, so that it outlives this process. What finds no place is missing from the record (`raw_gap`);
    // the terminal goes on.
    void add(std::string_view bytes);
    bool keeps() const { return missing_ == 0; }  // the last bytes have found a place

    void finish();  // nothing more comes: the record tells what is missing at the end

    // Before the record is written: its checksums are right then, and these files need a sync.
    using File = std::shared_ptr<const Fd>;
    std::vector<File> take_unsynced();

    void drop(size_t files);  // the oldest of the record's, which then says what may be deleted

private:
    bool open_next(bool tells_gap = false);
    void close_gap();

    const Folder& state_;
    TerminalRecord& record_;
    File file_;  // the last one of the record, while it has room
    RunningDigest digest_;
    std::vector<File> unsynced_;  // full ones
    uint64_t last_id_{};
    uint64_t missing_{};  // bytes since the last file's end
    bool dirty_{};
};

// A piece of the output, from there or from the first byte after it that is still kept.
struct OutputPiece {
    std::string data;
    CursorRange range;          // of the data
    std::optional<RawGap> gap;  // what was passed over
};
// At most 64 KiB; nothing at the end. InvalidCursor: after the end. MissingJournalSegment,
// CorruptJournalSegment.
Result<OutputPiece> read_output(const Folder& state, const TerminalRecord& record, RawCursor from);

// Whether the text stands in what is kept from there on. InvalidMatchPattern, and the errors above.
Result<bool> output_has(const Folder& state, const TerminalRecord& record, std::string_view text,
                        RawCursor from);

std::string journal_name(std::string_view id, uint64_t file);
// The number in "journal-ID-7.bin", for that prefix and id.
std::optional<uint64_t> number_in(std::string_view name, std::string_view prefix, std::string_view id);

}  // namespace zelk::terminal

/*
 * Brings the files of a terminal whose process has died back into agreement with its record.
 * mend() reads the record and leaves it alone while its process may still run; otherwise Mending
 * works on a copy of it in a fixed order: a close that was begun, the lifecycle, the journal, the
 * screen, then files that nothing refers to. The steps share that copy, the list of what was wrong
 * and a flag that tells whether the record must be written again. Journal files are read through
 * look(), which checks the part that the record knows and measures the rest.
 */
#include "engine/terminal/session/stored.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "base/crypto/running_digest.h"
#include "base/sync/deadline.h"
#include "base/trace/trace.h"
#include "engine/terminal/session/checkpoint.h"
#include "engine/terminal/session/events.h"
#include "engine/terminal/session/journal.h"

namespace zelk::terminal {
namespace {

// A journal file as it lies on the disk, whose first bytes may be those that a record knows.
struct Found {
    // Size and checksum are of the whole file, also of what lies behind the known part, so
    // extend() can take both over as they are.
    uint64_t size{};
    Digest checksum{};
    bool fits{};
};
Result<Found> look(const Folder& state, const std::string& name, const JournalFile* known) {
    const Fd file = TRY(state.file(name, O_RDONLY, 0600, true));
    RunningDigest digest;
    // With nothing known there is nothing to compare. Otherwise this stays false until the known
    // bytes have been read, so a file that is too short doesn't fit.
    Found found{.fits = !known || known->payload_bytes == 0};
    std::array<char, 64 << 10> buffer;
    for (;;) {
        size_t wanted = buffer.size();
        // No read crosses the end of the known part, so the digest can be compared exactly there.
        // With 100000 known bytes the reads ask for 65536 and then at most 34464; only after that
        // is the rest read in full buffers.
        if (known && found.size < known->payload_bytes)
            wanted = std::min<size_t>(wanted, known->payload_bytes - found.size);
        const ssize_t got = ::read(file.get(), buffer.data(), wanted);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return fail_errno(errno);
        if (got == 0) break;
        digest.add({buffer.data(), static_cast<size_t>(got)});
        found.size += static_cast<uint64_t>(got);
        if (known && found.size == known->payload_bytes) found.fits = digest.so_far() == known->checksum;
    }
    found.checksum = digest.so_far();
    return found;
}

// For one run(): it moves the record and the findings out at its end. The folder is held by
// reference and must outlive it.
class Mending {
public:
    Mending(const Folder& state, TerminalRecord record) : state_(state), r_(std::move(record)) {}

    Mended run() {
        finish();
        // Still live in the record, though mend() found the process gone: nobody wrote down its
        // end. Only then may there be more output on disk than the record tells of.
        const bool died = is_live(r_.lifecycle);
        if (died) {
            r_.lifecycle = Lifecycle::lost;
            r_.pid.reset();
            r_.process_token.reset();
            give_back();
            changed_ = true;
        }
        mend_journal(died);
        mend_screen();
        remove_strays();
        if (changed_) {
            // A failed write is only traced. The caller gets the mended record all the same, and
            // the next mend() starts again from the files.
            r_.updated_at_ms = wall_ms();
            if (auto saved = write_record(state_, r_); !saved)
                trace("terminal_host", "{}: mended, but not written: {}", r_.session_id, saved.error().name);
        }
        for (const std::string& each : what_) trace("terminal_host", "{}: {}", r_.session_id, each);
        return {std::move(r_), std::move(what_)};
    }

private:
    // A close that was begun.
    void finish() {
        auto closed = finish_close(state_, r_);
        // False means that no close was under way. With an error the close can't be finished, and
        // its file is removed so that the next mend() doesn't stumble over it again.
        if (closed && !*closed) return;
        what_.emplace_back(closed ? "CloseTransactionReconciled" : closed.error().name);
        if (!closed) (void)state_.remove_file("close-transaction-" + r_.session_id + ".json");
    }

    // Nobody types there any more.
    void give_back() {
        r_.attention = {};
        r_.takeover_owner_pid.reset();
        r_.takeover_owner_process_token.reset();
    }

    void mend_journal(bool died) {
        std::vector<JournalFile> kept;
        // The highest id that the record accounts for, counting files already cleaned up. The
        // search for newer files starts one above it.
        uint64_t last_id = r_.journal_cleanup_through;
        bool broken = false;
        for (JournalFile& file : r_.journal_files) {
            last_id = std::max(last_id, file.file_id);
            auto found = look(state_, journal_name(r_.session_id, file.file_id), &file);
            const bool is_last = &file == &r_.journal_files.back();
            if (!found || !found->fits || found->size < file.payload_bytes) {
                // What comes before a hole can't be told as well: the newest counts.
                kept.clear();
                broken = true;
                continue;
            }
            // Only the last file can have grown. If the record knows 1000 bytes of it from offset
            // 0 and 1500 are there, its range and output_cursor now end at 1500.
            if (died && is_last) extend(file, *found);
            kept.push_back(file);
        }
        // Empty after a break means that the last file is itself broken. Where it really ended is
        // unknown, so files begun after it have no place to start from and aren't taken in.
        const bool lost_last = broken && kept.empty();
        r_.journal_files = std::move(kept);
        // Files that were begun after the record was written.
        for (uint64_t id = last_id + 1; died && !lost_last; ++id) {
            auto found = look(state_, journal_name(r_.session_id, id), nullptr);
            if (!found) break;
            const RawCursor at = r_.output_cursor;
            // Starts where the output ended so far: after 1500, a file of 200 bytes covers 1500 to
            // 1700. An empty one stays with no bytes and no checksum, which look() accepts.
            r_.journal_files.push_back({.file_id = id, .range = {at, at}});
            extend(r_.journal_files.back(), *found);
        }
        if (!broken) return count();
        what_.emplace_back("CorruptJournalChain");
        changed_ = true;
        const RawCursor from = r_.available_from;
        // Of three files covering 0-100, 100-200 and 200-300 with the second broken, only the
        // third is left: output is available from 200, and the gap runs from 0 to 200.
        r_.available_from =
            r_.journal_files.empty() ? r_.output_cursor : r_.journal_files.front().range.start;
        r_.raw_gap.reset();
        if (from < r_.available_from) r_.raw_gap = RawGap{from, r_.available_from};
        r_.raw_replay_exact = false;
        count();
    }

    void extend(JournalFile& file, const Found& found) {
        if (found.size == file.payload_bytes) return;
        file.payload_bytes = found.size;
        file.checksum = found.checksum;
        file.range.end.offset = file.range.start.offset + found.size;
        r_.output_cursor = file.range.end;
        changed_ = true;
    }

    void count() {
        r_.journal_payload_bytes = 0;
        for (const JournalFile& file : r_.journal_files) r_.journal_payload_bytes += file.payload_bytes;
    }

    // A screen that can't be read costs only the screen: the record says why there is none, and
    // the journal stays.
    void mend_screen() {
        if (r_.screen_recovery.unavailable) return;
        auto screen = read_checkpoint(state_, r_);
        if (screen) return;
        what_.emplace_back(screen.error().name);
        forget_screen(r_, screen.error() == "MissingCheckpoint" ? NoScreen::missing : NoScreen::corrupt);
        changed_ = true;
    }

    // Comes after the journal and the screen, since it goes by what these left in the record.
    // Names that are no journal or checkpoint of this terminal stay, among them the files of other
    // terminals in the same folder.
    void remove_strays() {
        const auto names = state_.names();
        if (!names) return;
        bool any = false;
        for (const std::string& name : *names) {
            const auto journal = number_in(name, "journal", r_.session_id);
            const auto checkpoint = number_in(name, "checkpoint", r_.session_id);
            const bool stays =
                (!journal && !checkpoint) ||
                (journal && std::ranges::find(r_.journal_files, *journal, &JournalFile::file_id) !=
                                r_.journal_files.end()) ||
                (checkpoint && !r_.screen_recovery.unavailable && *checkpoint == r_.checkpoint_generation);
            if (stays) continue;
            any |= state_.remove_file(name).has_value();
        }
        if (any) what_.emplace_back("UnreferencedArtifacts");
    }

    const Folder& state_;
    TerminalRecord r_;
    std::vector<std::string> what_;
    bool changed_{};
};

}  // namespace

Result<Mended> mend(const Folder& state, std::string_view id) {
    TerminalRecord record = TRY(read_record(state, id));
    // None: nobody can tell, so it is left alone.
    if (is_live(record.lifecycle) && host_runs(record.backend_identity).value_or(true))
        return Mended{std::move(record), {}};
    // Terminals that had already ended come here too, without a question about their process.
    // Their journal is checked but not extended.
    return Mending(state, std::move(record)).run();
}

Result<std::vector<std::string>> stored_terminals(const Folder& state) {
    std::vector<std::string> ids;
    for (const std::string& name : TRY(state.names()))
        if (auto id = id_of_record(name)) ids.push_back(*std::move(id));
    // A folder lists its names in no particular order; sorted, the result is the same each time.
    std::ranges::sort(ids);
    return ids;
}

}  // namespace zelk::terminal

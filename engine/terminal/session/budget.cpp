/*
 * Keeps a running total of the bytes that terminals hold on disk and frees space when it passes
 * the limit. add() takes in differences and decides when a scan is due; look() counts everything
 * afresh from the stored records and empties ended terminals, the earliest created first, until
 * the total fits. What is still too much afterwards shows in is_tight().
 */
#include "engine/terminal/session/budget.h"

#include <algorithm>
#include <vector>

#include "base/trace/trace.h"
#include "engine/terminal/session/checkpoint.h"
#include "engine/terminal/session/journal.h"
#include "engine/terminal/session/stored.h"

namespace zelk::terminal {
namespace {

// 16 MiB of growth between two scans while the total stays over the limit.
constexpr uint64_t kStep = 16 << 20;

struct Old {
    std::string owner;
    TerminalRecord record;
};

Result<Folder> state_of(const Folder& owners, const std::string& owner) {
    const Folder own = TRY(owners.folder(owner));
    const Folder terminal = TRY(own.folder("terminal"));
    return terminal.folder("state");
}

uint64_t size_of(const TerminalRecord& record) {
    return record.journal_payload_bytes + record.checkpoint_payload_bytes;
}

// The record first: it never tells of what isn't there.
Result<void> empty(const Folder& state, TerminalRecord record) {
    const std::vector<JournalFile> files = std::exchange(record.journal_files, {});
    // Kept aside because forget_screen() sets the generation to zero, and the file's name is
    // needed once the record is written.
    const uint64_t screen = record.checkpoint_generation;
    if (record.available_from < record.output_cursor)
        record.raw_gap = RawGap{record.available_from, record.output_cursor};
    record.available_from = record.output_cursor;
    record.journal_payload_bytes = 0;
    forget_screen(record, NoScreen::retention_evicted);
    // forget_screen() has just noted the old file for later cleanup, but it is removed right here.
    record.checkpoint_cleanup_generation.reset();
    TRY(write_record(state, record));
    for (const JournalFile& file : files)
        (void)state.remove_file(journal_name(record.session_id, file.file_id));
    if (screen) (void)state.remove_file(checkpoint_name(record.session_id, screen));
    return {};
}

}  // namespace

void Budget::add(int64_t bytes) {
    if (owners_.empty()) return;
    // Stops at zero instead of wrapping round: 10 with -30 added gives 0.
    total_ = bytes < 0 ? total_ - std::min(total_, static_cast<uint64_t>(-bytes))
                       : total_ + static_cast<uint64_t>(bytes);
    if (total_ <= most_) seen_ = 0;
    // If a scan leaves 520 MiB under a limit of 512, the next one comes at 536, not with each
    // piece of output. Once the total has fit again seen_ is 0, so the next excess is looked at
    // without that wait.
    if (!looked_ || (total_ > most_ && total_ >= seen_ + kStep)) look();
}

void Budget::look() {
    looked_ = true;
    const auto owners = Folder::open(owners_);
    const auto names = owners ? owners->names() : std::unexpected(owners.error());
    if (!names) return;
    std::vector<Old> ended;
    uint64_t total = 0;
    for (const std::string& owner : *names) {
        const auto state = is_terminal_id(owner) ? state_of(*owners, owner) : fail("FileNotFound");
        const auto ids = state ? stored_terminals(*state) : std::unexpected(state.error());
        if (!ids) continue;
        for (const std::string& id : *ids) {
            auto record = read_record(*state, id);
            if (!record) continue;  // it isn't ours to judge
            // Counted before asking whether it runs: live terminals use up the limit too, though
            // they are never emptied here.
            total += size_of(*record);
            // None: nobody can tell whether its process runs.
            const bool runs =
                is_live(record->lifecycle) && host_runs(record->backend_identity).value_or(true);
            if (!runs && size_of(*record) > 0) ended.push_back({owner, *std::move(record)});
        }
    }
    std::ranges::sort(ended, {}, [](const Old& old) { return old.record.created_at_ms; });
    for (const Old& old : ended) {
        if (total <= most_) break;
        const auto state = state_of(*owners, old.owner);
        const auto emptied = state ? empty(*state, old.record) : std::unexpected(state.error());
        trace("terminal_host", "{}: its output made room: {}", old.record.session_id,
              emptied ? "done" : emptied.error().name);
        // A terminal that couldn't be emptied still counts, so the loop goes on to the next.
        if (emptied) total -= size_of(old.record);
    }
    // Replaces the sum of differences with what the records say. Disk::write() stores its record
    // before calling add(), so the scan has that one in it already.
    total_ = seen_ = total;
}

}  // namespace zelk::terminal

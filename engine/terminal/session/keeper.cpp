/*
 * Holds the working record of one terminal and turns each event of its life into a change that
 * goes to the disk. begin() writes the first record itself; from then on the event methods alter
 * record_, let the journal take the output, and end in save(). That publishes a copy for readers
 * and passes the same copy on with the unsynced journal, the queued events and, at times, a
 * checkpoint of the screen. Old journal files are dropped on the way to stay within the limits.
 */
#include "engine/terminal/session/keeper.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/process/identity.h"
#include "base/sync/deadline.h"
#include "engine/terminal/session/checkpoint.h"
#include "engine/terminal/vt/screen_codec.h"

namespace zelk::terminal {
namespace {

// What a screen of that size takes at most, usually.
uint64_t reserve_of(const TerminalRecord& record) {
    // Widened before the multiplication. An 80 by 24 screen reserves 1920 * 16 + 65536 = 96256
    // bytes, unless the last checkpoint was larger.
    const uint64_t cells = uint64_t{record.dimensions.columns} * record.dimensions.rows;
    return std::max<uint64_t>(record.checkpoint_payload_bytes, cells * 16 + (64 << 10));
}

}  // namespace

Keeper::Keeper(std::shared_ptr<Disk> disk, TerminalRecord record)
    : disk_(std::move(disk)), record_(std::move(record)), journal_(disk_->state(), record_) {}

Result<std::unique_ptr<Keeper>> Keeper::begin(std::shared_ptr<Disk> disk, Begin begin) {
    std::string host = TRY(process_identity(getpid()));
    TerminalRecord record{.session_id = std::move(begin.id),
                          .owner_session_id = std::move(begin.owner),
                          .host_identity = std::move(host),
                          .backend_identity = host_token(),
                          .shell = std::move(begin.shell),
                          .cwd = std::move(begin.cwd),
                          .command = std::move(begin.command),
                          .timeout_ms = begin.timeout_ms,
                          .dimensions = begin.dimensions};
    record.created_at_ms = wall_ms();
    // Capped before the cast, so that a huge timeout can't overflow the sum; timeout_ms itself
    // keeps the value asked for. Created at 1000000 with 5000 gives 1005000.
    if (record.timeout_ms)
        record.timeout_at_ms =
            record.created_at_ms + static_cast<int64_t>(std::min<uint64_t>(*record.timeout_ms, INT32_MAX));
    // At once, though the disk may take its time: this process can be killed at any moment.
    TRY(write_record(disk->state(), record, false));
    std::unique_ptr<Keeper> keeper(new Keeper(std::move(disk), std::move(record)));
    // This also fills published_, which record() reads.
    keeper->save();
    return keeper;
}

void Keeper::save(std::string checkpoint, bool soon) {
    // The disk gets the published copy, not record_, which goes on changing. Events are moved out,
    // so each is handed over once.
    auto unsynced = journal_.take_unsynced();
    record_.updated_at_ms = wall_ms();
    published_.set(record_);
    disk_->save({published_.get(), std::move(unsynced), std::move(checkpoint), std::exchange(events_, {})},
                soon);
}

// Only queues the event; the caller has to save() afterwards.
void Keeper::move_to(Lifecycle lifecycle) {
    record_.lifecycle = lifecycle;
    if (auto event = next_event(record_, EventKind::lifecycle, wall_ms())) events_.push_back(*event);
}

void Keeper::runs(pid_t pid) {
    move_to(Lifecycle::running);
    // The number and the token are set together or not at all, since a pid alone may later belong
    // to another process.
    if (auto identity = process_identity(pid)) {
        record_.pid = std::to_string(pid);
        record_.process_token = *identity;
    }
    save();
}

// What the last checkpoint covers goes first. A program that prints on and on loses its oldest output.
void Keeper::make_room() {
    const uint64_t used = record_.journal_payload_bytes + reserve_of(record_);
    if (used + kJournalFile <= kMostOfOne) return;
    // Counts the files to give up so that one more still fits. If that overshoots the limit by
    // half a file, 0 + 1 = 1 goes; the newest stays in any case.
    const size_t surplus = static_cast<size_t>((used + kJournalFile - kMostOfOne) / kJournalFile) + 1;
    journal_.drop(std::min(surplus, record_.journal_files.size() - 1));
}

std::string Keeper::checkpoint(const VtScreen& screen) {
    return can_store(screen) && journal_.keeps() ? note_screen(record_, store_screen(screen)) : std::string();
}

// Where all terminals together hold too much, one that prints on gives up two files for each that it begins,
// as long as its screen doesn't need them.
void Keeper::give_way() {
    const auto& files = record_.journal_files;
    const ScreenRecovery& screen = record_.screen_recovery;
    size_t surplus = 0;
    // With files that end at 100, 200 and 300 and a screen applied up to 250, the first two go.
    // Without a checkpoint none does, as the output is then the only source of the screen.
    while (!screen.unavailable && surplus < 2 && surplus + 1 < files.size() &&
           files[surplus].range.end <= screen.applied_cursor)
        ++surplus;
    journal_.drop(surplus);
}

void Keeper::printed(std::string_view bytes, const VtScreen& screen) {
    make_room();
    // Counted after make_room(), so that a higher number later means that add() began a file.
    const size_t files = record_.journal_files.size();
    journal_.add(bytes);
    if (record_.journal_files.size() > files && disk_->is_tight()) give_way();
    const ScreenRecovery& last = record_.screen_recovery;
    // The screen is stored only after a journal file's worth of output since the last checkpoint,
    // or since offset 0 when there is none.
    const uint64_t since = record_.output_cursor.offset - (last.unavailable ? 0 : last.applied_cursor.offset);
    save(since >= kJournalFile ? checkpoint(screen) : std::string());
}

void Keeper::resized(const VtScreen& screen) {
    record_.dimensions = {static_cast<uint16_t>(screen.rows()), static_cast<uint16_t>(screen.columns())};
    record_.raw_replay_exact = false;
    // Forgotten first: checkpoint() may return nothing, and the record must not go on naming a
    // screen of the old size.
    forget_screen(record_, NoScreen::resize_uncheckpointed);
    std::string file = checkpoint(screen);
    save(std::move(file));
}

void Keeper::ended(std::optional<Termination> how, bool timed_out, const VtScreen& screen) {
    move_to(how ? Lifecycle::exited : Lifecycle::lost);
    record_.termination = how;
    // check_record() refuses a record that timed out without both timeout values.
    record_.timed_out = timed_out && record_.timeout_ms && record_.timeout_at_ms;
    record_.pid.reset();
    record_.process_token.reset();
    journal_.finish();
    std::string file;
    // Output that is complete from its beginning and was never resized can be replayed to give the
    // screen, so it needs no checkpoint.
    if (!record_.raw_replay_exact || record_.available_from != RawCursor{}) file = checkpoint(screen);
    save(std::move(file), true);
}

Result<void> Keeper::change(const std::function<Result<void>(TerminalRecord&)>& apply) {
    // Works on a copy, so that a failing function or a record that doesn't pass the check leaves
    // record_ as it was.
    TerminalRecord changed = record_;
    TRY(apply(changed));
    TRY(check_record(changed));
    record_ = std::move(changed);
    save();
    return {};
}

}  // namespace zelk::terminal

/*
 * Runs one session: appends batches of records to its log and keeps the state that follows from
 * them in memory. A batch is checked by itself, then under `writing` against the state, and then
 * goes to the held list, into a new folder or to the end of the open log. The state follows only
 * after the write has succeeded. Blobs are put beforehand and stay loose until an item in the log
 * refers to them. Background syncs and index entries run on a thread that takes `mutex` but not
 * `writing`.
 */
#include "engine/sessions/store/durable_session.h"

#include <sys/stat.h>

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <set>

#include "base/crypto/random.h"
#include "base/sync/thread.h"
#include "base/trace/trace.h"
#include "engine/sessions/store/append_rules.h"
#include "engine/sessions/store/blobs.h"
#include "engine/sessions/store/index.h"
#include "engine/sessions/store/index_queue.h"
#include "engine/sessions/store/reopen.h"
#include "engine/sessions/store/session_files.h"

namespace zelk::sessions {
namespace {

constexpr uint64_t kSnapshotEvery = 64 << 10;  // bytes of log; more when the state itself is long

// Flags and not a queue: ten requests for a sync that come while the thread is busy end in one
// sync.
struct Errands {
    bool sync{}, publish{}, blobs{};
    explicit operator bool() const { return sync || publish || blobs; }
};

// Does on a thread of its own what no turn should wait for. The thread starts with the first errand.
class ErrandThread {
public:
    explicit ErrandThread(std::function<void(Errands)> run) : run_(std::move(run)) {}
    ~ErrandThread() { finish(); }

    void ask(Errands errands) {
        std::unique_lock lock(mutex_);
        wanted_.sync |= errands.sync;
        wanted_.publish |= errands.publish;
        wanted_.blobs |= errands.blobs;
        if (!thread_.running()) {
            auto started = Thread::start("session", [this] { work(); });
            if (!started) {
                // Without a thread the caller does the work itself, with everything asked for so
                // far. The lock goes first, since run_ may take long and others must be able to
                // ask meanwhile.
                Errands now = std::exchange(wanted_, {});
                lock.unlock();
                return run_(now);
            }
            thread_ = *std::move(started);
        }
        came_.notify_one();
    }
    void finish() {
        // Declared before the lock, so it is destroyed after it: the join happens with mutex_
        // free. Joining under the lock would wait forever for a thread that needs it to wake up.
        Thread last;  // joined on the way out
        std::lock_guard lock(mutex_);
        finish_ = true;
        last = std::move(thread_);
        came_.notify_one();
    }

private:
    void work() {
        std::unique_lock lock(mutex_);
        for (;;) {
            came_.wait(lock, [&] { return wanted_ || finish_; });
            // Errands come before the end: after finish the thread still does what was asked, and
            // leaves when nothing is wanted.
            if (!wanted_) return;
            // Taken and cleared under the lock, then run without it. What is asked during the run
            // sets the flags again, and the next wait returns at once.
            Errands now = std::exchange(wanted_, {});
            lock.unlock();
            run_(now);
            lock.lock();
        }
    }

    std::function<void(Errands)> run_;
    std::mutex mutex_;
    std::condition_variable came_;
    Errands wanted_;
    bool finish_ = false;
    Thread thread_;
};

}  // namespace

// Starts unsaved, without a folder, and becomes live with the first turn or by reopening. An error
// that breaks it makes it failed, and from there it can only be closed.
struct DurableSession::Impl {
    enum class Phase { unsaved, live, failed, closed };

    std::shared_ptr<SessionStore> store;
    SessionCreated identity;

    std::mutex writing;                             // one batch after the other; taken before `mutex`
    std::vector<std::pair<Record, uint64_t>> held;  // before there is a folder: records and their times
    uint64_t snapshot_due = kSnapshotEvery;         // when the log has grown so far
    uint32_t version = 1;
    bool lost_lines = false;
    uint64_t lost_turns = 0;

    mutable std::mutex mutex;  // guards what follows, and is never held while a file is touched
    Phase phase = Phase::unsaved;
    Error failure;  // the first one, of a failed session
    std::shared_ptr<SessionFiles> files;
    SessionState state;  // changes only under both locks
    uint64_t created = 0, updated = 0;
    SessionHost host{};                 // that has it now
    bool worked_here = false;           // this process wrote something of a turn
    std::set<std::string> loose_blobs;  // no record refers to them yet: a compaction leaves thousands

    // The last member, so it is destroyed first: its thread is joined while all that run uses
    // still exists.
    ErrandThread errands{[this](Errands now) { run(now); }};

    Impl(std::shared_ptr<SessionStore> in, SessionCreated who)
        : store(std::move(in)), identity(std::move(who)), host(identity.host) {}

    // Three answers: an error for a failed or closed session, a null pointer while there is no
    // folder yet, or the files. Callers must tell the second from the third. The shared pointer
    // keeps the files open for a caller even if close lets go of them meanwhile.
    Result<std::shared_ptr<SessionFiles>> live_files() const {
        std::lock_guard lock(mutex);
        if (phase == Phase::failed) return std::unexpected(failure);
        if (phase == Phase::closed) return fail("SessionClosed");
        return files;
    }
    // Remembers only the first error, which later calls then get; a closed session stays closed.
    // The caller gets its own error back.
    std::unexpected<Error> broken(const Error& error) {
        std::lock_guard lock(mutex);
        if (phase == Phase::live || phase == Phase::unsaved) {
            phase = Phase::failed;
            failure = error;
        }
        return std::unexpected(error);
    }

    // A full disk leaves the session usable, so the same batch can be tried again, as
    // TurnRecorder::end counts on. Any other failed write ends it.
    std::unexpected<Error> failed_write(const Error& error) {
        return lacks_room(error) ? std::unexpected(error) : broken(error);
    }

    Result<uint64_t> append(std::vector<Record> records);
    Result<void> hold(std::vector<Record> records, uint64_t now);
    Result<void> make_folder(std::vector<Record> records, uint64_t now);
    Result<void> write(const std::vector<Record>& records, uint64_t now);
    void write_snapshot(uint64_t now);
    std::string take_blob(std::string digest);
    void attach_loose_blobs(std::vector<Record>& records, std::vector<std::string>& attached);
    Result<void> sync();
    void publish();
    void run(Errands now);
    Result<void> close();
};

namespace {

// Appends the record as a line; answers where it begins.
Result<size_t> add_line(std::string& lines, const Record& record, uint32_t version, uint64_t seq,
                        uint64_t ts) {
    size_t start = lines.size();
    begin_line(lines, version, seq, ts, kind_word(record));
    write_members(lines, record);
    TRY(finish_line(lines, start));
    return start;
}

bool shows_activity(const Record& record) {
    auto* item = std::get_if<Item>(&record);
    return item && SessionState::shows_activity(item->type);
}

template <typename Kind>
bool holds(const std::vector<Record>& records) {
    return std::ranges::any_of(records,
                               [](const Record& record) { return std::holds_alternative<Kind>(record); });
}

}  // namespace

// Nothing of a batch is applied when one of its records is refused. Checks that need no state run
// before the lock, and the sync after it, so other batches can be written while this one waits for
// the disk.
Result<uint64_t> DurableSession::Impl::append(std::vector<Record> records) {
    TRY(check_records(records));
    const uint64_t now = static_cast<uint64_t>(wall_ms());
    Errands later{holds<TurnStarted>(records) || holds<TurnCancelling>(records),
                  std::ranges::any_of(records, changes_index)};
    // The caller gets its answer only after the disk has these records. The start of a turn isn't
    // among them: it is synced in the background, through `later`.
    const bool wait =
        std::ranges::any_of(records, needs_sync) || (identity.parent && holds<InputAccepted>(records));
    uint64_t seq = 0;
    {
        std::lock_guard lock(writing);
        auto live = TRY(live_files());
        // Reads the state without `mutex`, which is enough here: changing it takes both locks, and
        // this thread holds `writing`.
        TRY(fit_records(records, state));
        if (!live) {
            // A subagent's parent is told that its message is kept: the first one makes the folder.
            TRY(holds<TurnStarted>(records) || identity.parent ? make_folder(std::move(records), now)
                                                               : hold(std::move(records), now));
        } else {
            std::vector<std::string> attached;
            attach_loose_blobs(records, attached);
            // Checked before the write, so that the log gets no reference to a blob that isn't
            // there. The loose blobs just attached are checked with the rest.
            for (const Record& record : records)
                for (const std::string& blob : blobs_of(record))
                    if (!live->has_blob(blob)) return fail("InvalidTransition", "a blob is missing");
            TRY(write(records, now));

            std::lock_guard held_lock(mutex);
            // Only now are they reachable from the log. Had the write failed, they would still be
            // loose and go with the next item.
            for (const std::string& blob : attached) loose_blobs.erase(blob);
        }
        seq = state.last_seq;
    }
    if (wait) TRY(sync());
    if (later) errands.ask(later);
    return seq;
}

// Keeps what may come before the first turn.
Result<void> DurableSession::Impl::hold(std::vector<Record> records, uint64_t now) {
    // The whole batch is looked at before any of it is kept. Records with blobs are refused, as
    // there is no folder yet to hold a blob.
    for (const Record& record : records) {
        bool aside =
            std::holds_alternative<SettingChanged>(record) || std::holds_alternative<InputAccepted>(record) ||
            std::holds_alternative<InputDelivered>(record) || std::holds_alternative<InputWithdrawn>(record);
        if (!aside || !blobs_of(record).empty()) return fail("InvalidTransition", "no turn has started");
    }
    std::lock_guard lock(mutex);
    // Number 1 is reserved for the identity, so the first held record gets 2, the same number that
    // make_folder gives it later.
    if (state.last_seq == 0) state.last_seq = 1;  // the line that will say who this is
    for (Record& record : records) {
        // There is no log yet to point into, hence offset 0; make_folder works out the real
        // offsets.
        apply(state, record, state.last_seq + 1, 0);
        held.emplace_back(std::move(record), now);
    }
    return {};
}

// The first turn: the folder comes to be with all that was held and this batch in its log.
Result<void> DurableSession::Impl::make_folder(std::vector<Record> records, uint64_t now) {
    for (const Record& record : records)
        if (!blobs_of(record).empty()) return fail("InvalidTransition");
    std::vector<std::pair<Record, uint64_t>> all;
    all.emplace_back(identity, now);
    // Copied and not moved: if the disk has no room, the held records must still be there for the
    // next try.
    all.insert(all.end(), held.begin(), held.end());
    for (Record& record : records) all.emplace_back(std::move(record), now);

    std::string log;
    // Built from nothing instead of going on with `state`, whose held records were applied without
    // offsets.
    SessionState whole;
    for (const auto& [record, at] : all) {
        size_t offset = TRY(add_line(log, record, version, whole.last_seq + 1, at));
        apply(whole, record, whole.last_seq + 1, offset);
    }
    auto made = SessionFiles::stage(*store, identity.id);
    auto written = made ? (*made)->append(log) : std::unexpected(made.error());
    // Published only with its full first log inside, and the session takes over files and state
    // only after that. A failure before this point leaves it unsaved.
    if (written) written = (*made)->publish();
    if (!written) return failed_write(written.error());

    std::lock_guard lock(mutex);
    files = *std::move(made);
    state = std::move(whole);
    phase = Phase::live;
    created = updated = now;
    worked_here = true;
    held.clear();
    return {};
}

// Needs `writing`, or a session that nobody else has yet, as in reopen. All lines are built first
// and go out in one append, so a record that can't be put into a line stops the batch before the
// file is touched.
Result<void> DurableSession::Impl::write(const std::vector<Record>& records, uint64_t now) {
    std::string lines;
    std::vector<uint64_t> offsets;
    uint64_t seq = state.last_seq;
    for (const Record& record : records) {
        size_t start = TRY(add_line(lines, record, version, ++seq, now));
        // add_line counts from the start of this batch, the state from the start of the log: with
        // the log at 1000 bytes, lines of 120 and 80 begin at 1000 and 1120.
        offsets.push_back(files->end() + start);
    }
    if (auto written = files->append(lines); !written) return failed_write(written.error());

    {
        std::lock_guard lock(mutex);
        const uint64_t fork_seq = identity.forked_from ? identity.forked_from->seq : 0;
        for (size_t i = 0; i < records.size(); ++i)
            apply(state, records[i], state.last_seq + 1, offsets[i], fork_seq);
        // The larger one is kept, so a clock that was set back doesn't make the session look
        // older.
        if (std::ranges::any_of(records, shows_activity)) updated = std::max(updated, now);
        worked_here |= holds<TurnStarted>(records) || holds<Item>(records) || holds<TurnCommitted>(records);
    }
    // A compaction gets its snapshot at once; otherwise one follows when the log has reached the
    // due length.
    if (holds<Compacted>(records) || files->end() >= snapshot_due) write_snapshot(now);
    return {};
}

// Saves later readers the log so far. The session does well without, so a failure is only traced.
void DurableSession::Impl::write_snapshot(uint64_t now) {
    // Covers everything up to last_seq, while its own line takes the number after that.
    Snapshot snapshot{state.last_seq, state_json(state), state.compaction_offset};
    std::string line;
    auto written = add_line(line, snapshot, version, state.last_seq + 1, now);
    if (written) {
        if (auto appended = files->append(line); !appended) written = std::unexpected(appended.error());
    }
    // The distance grows with the snapshot, so that big ones don't fill the log: a line of 1 KiB
    // puts the next 64 KiB away, one of 20 KiB puts it 160 KiB away.
    snapshot_due =
        files->end() + std::max<uint64_t>(kSnapshotEvery, 8 * line.size());  // after a failure, too
    if (!written)
        return trace("session", "{}: no snapshot of {} bytes: {}", identity.id, line.size(),
                     written.error().name);
    std::lock_guard lock(mutex);
    apply(state, snapshot, state.last_seq + 1, 0);
}

// Its way to the disk begins now: a turn may have hundreds, and its end waits for all.
std::string DurableSession::Impl::take_blob(std::string digest) {
    {
        std::lock_guard lock(mutex);
        loose_blobs.insert(digest);
    }
    // Asked after `mutex` is released: if no thread can be started, the errand runs right here and
    // takes that lock itself.
    errands.ask({.blobs = true});
    return digest;
}

// Blobs must be reachable from the log, or a fork would lose them: the batch's first item refers to them.
void DurableSession::Impl::attach_loose_blobs(std::vector<Record>& records,
                                              std::vector<std::string>& attached) {
    auto first = std::ranges::find_if(
        records, [](const Record& record) { return std::holds_alternative<Item>(record); });
    // Without an item nothing is attached, and the blobs wait for a later batch.
    if (first == records.end()) return;
    std::lock_guard lock(mutex);
    constexpr size_t kMost = 8192;  // or the line grows too long: the rest goes with the next ones
    for (const std::string& blob : loose_blobs) {
        // With 10000 loose blobs this item takes 8192 and the next one the other 1808.
        if (attached.size() == kMost) break;
        attached.push_back(blob);
    }
    auto& blobs = std::get<Item>(*first).blobs;
    // The item may name some of them already. These aren't added twice, but they stay in
    // `attached`, so append stops counting them as loose.
    const std::set<std::string> there(blobs.begin(), blobs.end());
    for (const std::string& blob : attached)
        if (!there.contains(blob)) blobs.push_back(blob);
}

Result<void> DurableSession::Impl::sync() {
    auto live = TRY(live_files());
    // Before the first turn there is nothing on the disk to sync, which counts as success.
    if (!live) return {};
    // After a failed sync nobody can tell what reached the disk, so the session takes no more
    // records.
    if (auto synced = live->sync(); !synced) return broken(synced.error());
    return {};
}

// Tells the index where the session stands. It is a cache: failing to write it harms nobody.
void DurableSession::Impl::publish() {
    IndexRecord record{identity.id, {}};
    std::shared_ptr<SessionFiles> live;
    {
        std::lock_guard lock(mutex);
        if (!files) return;
        live = files;
        // Copied under the lock so that state and times belong together; the file and the index
        // are touched after it is released.
        IndexEntry entry = index_entry(identity, state);
        entry.created = created;
        entry.updated = updated;
        if (worked_here) entry.opened[static_cast<size_t>(host)] = updated;
        record.what = std::move(entry);
    }
    struct stat status{};
    if (::fstat(live->log(), &status) != 0) return;
    auto& entry = std::get<IndexEntry>(record.what);
    // reopen compares this size with the log it finds, to notice one that was cut.
    entry.log_size = static_cast<uint64_t>(status.st_size);
    entry.log_mtime = modified_ms(status);
    tell_index(*store, std::move(record));
}

void DurableSession::Impl::run(Errands now) {
    // The error needn't reach anybody from here: sync has already marked the session as failed,
    // and the next append returns it.
    if (now.sync)
        if (auto synced = sync(); !synced)
            trace("session", "{} not synced: {}", identity.id, synced.error().name);
    if (now.publish) publish();
    if (now.blobs)
        if (auto live = live_files(); live && *live) (*live)->sync_blobs();
}

// May be called again: a closed session answers with success, so the destructor can follow an
// explicit close. An append that waits for `writing` meanwhile finds the session closed.
Result<void> DurableSession::Impl::close() {
    std::lock_guard lock(writing);
    auto live = live_files();
    if (!live && live.error() == "SessionClosed") return {};
    Result<void> closed;
    if (live && *live) {
        std::vector<Record> last;
        // A turn still open gets its end here, as cancelled if that was under way. These lines go
        // straight to write, since check_records would refuse Closed.
        if (state.open_turn)
            last.push_back(TurnInterrupted{
                state.cancelling ? InterruptReason::cancel : InterruptReason::closed, *state.open_turn});
        // A session that is closed in the log already and has no open turn gets no further line.
        if (state.open_turn || !state.closed) last.push_back(Closed{});
        if (!last.empty()) closed = write(last, static_cast<uint64_t>(wall_ms()));
        if (closed) closed = sync();
    } else if (!live) {
        closed = std::unexpected(live.error());
    } else {
        if (!held.empty()) trace("session", "{}: {} records of no turn dropped", identity.id, held.size());
        if (auto stored = store->session(identity.id); !stored && stored.error() == "NotFound")
            store->remove_live_folders(identity.id);
    }
    // Must come before publish, so that no older entry from the thread follows the last one.
    // Waiting with `writing` held works only because no errand takes that lock.
    errands.finish();
    publish();
    store->index().settle();
    std::lock_guard state_lock(mutex);
    // Comes last, since publish still needs the files.
    phase = Phase::closed;
    files.reset();
    return closed;
}

DurableSession::DurableSession(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}

DurableSession::~DurableSession() {
    if (auto closed = close(); !closed) trace("session", "{} not closed well: {}", id(), closed.error().name);
}

// Touches no session folder: that comes with the first turn, or with a subagent's first batch.
std::unique_ptr<DurableSession> DurableSession::create(std::shared_ptr<SessionStore> store,
                                                       NewSession session) {
    SessionCreated identity;
    identity.id = session.id.empty() ? random_id() : std::move(session.id);
    identity.workspace = std::move(session.workspace);
    identity.role = session.role;
    identity.host = session.host;
    identity.parent = std::move(session.parent);
    return std::unique_ptr<DurableSession>(
        new DurableSession(std::make_unique<Impl>(std::move(store), std::move(identity))));
}

Result<std::unique_ptr<DurableSession>> DurableSession::reopen(std::shared_ptr<SessionStore> store,
                                                               const ReopenRequest& request) {
    // Asked before this session tells the index anything, or the comparison below would see its
    // own news.
    const auto known = last_told(*store, request.id);
    auto reopened = TRY(reopen_files(*store, request));
    LogSummary& summary = reopened.summary;
    auto impl = std::make_unique<Impl>(std::move(store), summary.origin);
    impl->phase = Impl::Phase::live;
    impl->files = std::move(reopened.files);
    // Counted from the end of the last snapshot, so a log that has grown 64 KiB past it gets a new
    // one with the next write.
    impl->snapshot_due = summary.snapshot_end + kSnapshotEvery;
    impl->version = summary.version;
    impl->lost_lines = reopened.lost_lines;
    impl->created = summary.created;
    impl->updated = summary.updated;
    impl->state = summary.state;
    impl->host = request.host.value_or(summary.origin.host);

    const uint64_t now = static_cast<uint64_t>(wall_ms());
    const bool torn = reopened.lost_lines || impl->files->end() < reopened.found_bytes;
    // All three are worked out from the log as it was found, before the first is written. No lock
    // is needed, as nobody else has this session yet.
    for (const auto& owed : {owed_turn_end(summary.state, torn), owed_child_ends(*impl->store, summary.state),
                             owed_workspace(summary, request.workspace)})
        if (!owed.empty()) TRY(impl->write(owed, now));
    // The index heard of more than there is: somebody or something cut the log.
    if (known && known->log_size > reopened.found_bytes) {
        const uint64_t turns = impl->state.ended_turns();
        // If the index knew of 12 turns and the log ends 9, 3 are lost. The minimum keeps the
        // difference from wrapping when the log has more turns than the index heard of. If no turn
        // is missing, the shorter log still counts as lost lines.
        impl->lost_turns = known->turns - std::min(known->turns, turns);
        impl->lost_lines |= impl->lost_turns == 0;
    }
    if (known) impl->lost_turns += known->lost_turns;
    impl->errands.ask({.sync = true, .publish = true});
    return std::unique_ptr<DurableSession>(new DurableSession(std::move(impl)));
}

const SessionCreated& DurableSession::identity() const { return impl_->identity; }
SessionStore& DurableSession::store() const { return *impl_->store; }

bool DurableSession::saved() const {
    std::lock_guard lock(impl_->mutex);
    // Also false again after close, which lets go of the files.
    return impl_->files != nullptr;
}

bool DurableSession::lost_lines() const { return impl_->lost_lines; }
uint64_t DurableSession::lost_turns() const { return impl_->lost_turns; }

SessionState DurableSession::state() const {
    std::lock_guard lock(impl_->mutex);
    return impl_->state;
}

std::optional<std::string> DurableSession::setting(SessionSettingKey key) const {
    std::lock_guard lock(impl_->mutex);
    return impl_->state.setting(key);
}

Result<uint64_t> DurableSession::append(std::vector<Record> records) {
    return impl_->append(std::move(records));
}
Result<void> DurableSession::sync() { return impl_->sync(); }
Result<void> DurableSession::close() { return impl_->close(); }

Result<LogReader> DurableSession::read_log(uint64_t from) const {
    auto live = TRY(impl_->live_files());
    if (!live) return fail("NotFound");
    // The reader gets the log's end as it is now, while other threads may go on appending.
    return LogReader(live->log(), from, live->end());
}

Result<std::string> DurableSession::put_blob(std::string_view bytes) {
    auto live = TRY(impl_->live_files());
    // Blobs live in the session's folder, so a turn must have started. TurnRecorder::open
    // therefore begins a turn with pictures before it puts them.
    if (!live) return fail("InvalidTransition", "no turn has started");
    auto digest = TRY(live->put_blob(bytes));
    return impl_->take_blob(std::move(digest));
}

Result<std::string> DurableSession::put_blob(BlobWriter writer) {
    auto live = TRY(impl_->live_files());
    if (!live) return fail("InvalidTransition", "no turn has started");
    auto digest = TRY(live->put_blob(std::move(writer)));
    return impl_->take_blob(std::move(digest));
}

Result<BlobWriter> DurableSession::blob_writer() const {
    auto live = TRY(impl_->live_files());
    if (!live) return fail("InvalidTransition", "no turn has started");
    return live->blob_writer();
}

Result<Fd> DurableSession::open_blob(std::string_view digest) const {
    auto live = TRY(impl_->live_files());
    // Reading before there is a folder just finds nothing, while putting is out of turn; hence the
    // different errors.
    if (!live) return fail("NotFound");
    return live->open_blob(digest);
}

Result<std::string> DurableSession::read_blob(std::string_view digest) const {
    auto live = TRY(impl_->live_files());
    if (!live) return fail("NotFound");
    return live->read_blob(digest);
}

}  // namespace zelk::sessions

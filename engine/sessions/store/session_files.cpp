/*
 * Builds, extends and flushes the folder of one session while this process holds its lock. stage()
 * makes it under a random name in `.tmp`, publish() renames it to its id, and the destructor
 * removes one that was not published. Lines go to the log at `end_`; descriptors of new blobs wait
 * in `new_blobs_`. sync() flushes blobs, then their folder, then the log, then for a new session
 * the folders around it. Where both mutexes are held, sync_mutex_ is taken before blob_mutex_.
 */
#include "engine/sessions/store/session_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <utility>
#include <vector>

#include "base/crypto/random.h"
#include "base/sync/deadline.h"
#include "base/sync/thread.h"
#include "base/trace/trace.h"
#include "engine/sessions/store/blobs.h"

namespace zelk::sessions {
namespace {

Result<void> sync_file(int file) {
    while (::fdatasync(file) != 0)
        if (errno != EINTR) return fail_errno(errno);
    return {};
}

// Each waits for a flush of the disk, and those that wait at the same time share one.
Result<void> sync_files(const std::vector<Fd>& files) {
    // One worker for every eight files, at least one and at most eight: 20 files get 2, 100 files
    // would get 12 and get 8.
    constexpr size_t kForEach = 8, kMostThreads = 8;
    // Workers draw the next index from here, so a slow file holds up one of them and the others
    // take the rest.
    std::atomic<size_t> next = 0;
    std::vector<Result<void>> done(std::clamp(files.size() / kForEach, size_t{1}, kMostThreads));
    auto work = [&](Result<void>& result) {
        // A worker stops at its own first failure; the others go on, and the failure comes out of
        // `done` below.
        for (size_t i; result && (i = next++) < files.size();) result = sync_file(files[i].get());
    };
    std::vector<Thread> beside;
    // A thread that can't start costs only speed: its slot stays a success and the other workers
    // draw its files.
    for (size_t i = 1; i < done.size(); ++i)
        if (auto thread = Thread::start("sync", [&, i] { work(done[i]); }))
            beside.push_back(*std::move(thread));
    work(done[0]);
    // The threads write into `done` and read `files` by reference, so all must have ended before
    // the results are read or this returns.
    for (Thread& thread : beside) thread.join();
    for (const Result<void>& result : done) TRY(result);
    return {};
}

// Folder::folder waits for the disk when it makes one; here one sync at the end does for all.
Result<Folder> make_unsynced(const Folder& parent, std::string_view name) {
    if (::mkdirat(parent.fd(), std::string(name).c_str(), 0700) != 0) return fail_errno(errno);
    return parent.folder(name);
}

// Who holds the lock, for people and for `doctor`.
void write_owner(const FileLock& lock) {
    std::string owner = std::to_string(::getpid()) + "\n";
    // The cut takes off the tail of a longer number from an earlier owner: "99\n" over "12345\n"
    // leaves three bytes.
    if (write_all_at(lock.fd(), owner, 0)) (void)!::ftruncate(lock.fd(), static_cast<off_t>(owner.size()));
}

// What a killed process left unfinished: nobody holds its lock any more. A young one may be about to take it.
void remove_leftovers(const Folder& building) {
    constexpr int64_t kYoung = 60;  // seconds
    auto names = building.names();
    if (!names) return;
    for (const std::string& name : *names) {
        auto status = building.status(name);
        if (!status || status->st_mtim.tv_sec > wall_ms() / 1000 - kYoung) continue;
        auto folder = building.folder(name);
        // A deadline of 0 doesn't wait: a lock that somebody holds means that the folder is still
        // being built, and it is skipped.
        auto lock = folder ? take_lock(*folder, "lock", Deadline::in_ms(0)) : std::unexpected(folder.error());
        if (!lock) continue;
        auto removed = building.remove_tree(name);
        trace("session", "unfinished {} {}", name, removed ? "removed" : removed.error().name);
    }
}

}  // namespace

Result<std::unique_ptr<SessionFiles>> SessionFiles::stage(SessionStore& store, std::string_view id,
                                                          const Folder* shared_blobs) {
    // The id becomes a folder name in publish(), so it is checked before anything is made.
    if (!is_session_id(id)) return fail("InvalidArgument");
    const Folder* root = TRY(store.root(true));
    auto building = root->folder(".tmp", Folder::Mode::any, true);
    if (!building) return std::unexpected(store_error(building.error()));
    remove_leftovers(*building);
    // The random name lets two builders of the same id work side by side; publish() decides
    // between them.
    const std::string staged_as = random_id();
    auto made = [&]() -> Result<std::unique_ptr<SessionFiles>> {
        auto folder = TRY(make_unsynced(*building, staged_as));
        // The lock is made and taken before the blobs and the log, so that remove_leftovers() in
        // another process finds it held.
        TRY(folder.file("lock", O_RDWR | O_CREAT | O_EXCL));
        auto lock = TRY(FileLock::take(folder, "lock", Deadline::in_ms(0)));
        auto blobs = TRY(make_unsynced(folder, "blobs"));
        if (shared_blobs) TRY(share_blobs(*shared_blobs, blobs));
        Fd file = TRY(folder.file("log.jsonl", O_RDWR | O_CREAT | O_EXCL));
        return std::make_unique<SessionFiles>(std::move(folder), std::move(lock), std::move(file), 0);
    }();
    if (!made) {
        (void)building->remove_tree(staged_as);
        return std::unexpected(store_error(made.error()));
    }
    (*made)->new_in_ = root;
    (*made)->staged_in_ = *std::move(building);
    (*made)->id_ = id;
    (*made)->staged_as_ = staged_as;
    return made;
}

Result<void> SessionFiles::publish() {
    // A rename can't replace a folder that has something in it, so a session already there under
    // this id is kept and the answer is Exists.
    auto moved = staged_in_.rename(staged_as_, *new_in_, id_);
    if (!moved)
        return moved.error() == "DirNotEmpty" ? fail("Exists") : std::unexpected(store_error(moved.error()));
    // From here the destructor leaves the folder alone, and the next sync() goes on to the store's
    // root.
    staged_in_ = Folder();
    return {};
}

SessionFiles::~SessionFiles() {
    if (staged_in_) (void)staged_in_.remove_tree(staged_as_);
}

// What lies before `end` counts as flushed: until something is appended, sync() doesn't flush the
// log.
SessionFiles::SessionFiles(Folder folder, FileLock lock, Fd log, uint64_t end)
    : folder_(std::move(folder)), lock_(std::move(lock)), log_(std::move(log)), end_(end), synced_end_(end) {
    if (auto blobs = folder_.folder("blobs", Folder::Mode::any, true)) blobs_ = *std::move(blobs);
    write_owner(lock_);
}

Result<void> SessionFiles::append(std::string_view lines) {
    auto written = write_all_at(log_.get(), lines, end_);
    if (!written) {
        // `end_` hasn't moved yet, so it is still the length before this write, and the next
        // append starts there again.
        const bool undone = ::ftruncate(log_.get(), static_cast<off_t>(end_.load())) == 0;
        return undone ? std::unexpected(store_error(written.error())) : fail("Io", "half a line stays");
    }
    end_ += lines.size();
    return {};
}

Result<std::string> SessionFiles::put_blob(std::string_view bytes) {
    auto blob = write_blob(blobs_, bytes);
    // TooLarge is kept by hand, since store_error() would turn it into Io.
    if (!blob) return std::unexpected(blob.error() == "TooLarge" ? blob.error() : store_error(blob.error()));
    if (blob->to_sync) sync_later(std::move(blob->to_sync));
    return std::move(blob->digest);
}

Result<std::string> SessionFiles::put_blob(BlobWriter writer) {
    auto blob = FinishedBlob::of(std::move(writer));
    if (!blob) return std::unexpected(store_error(blob.error()));
    sync_later(std::move(blob->to_sync));
    return std::move(blob->digest);
}

void SessionFiles::sync_later(Fd blob) {
    constexpr size_t kMostOpen = 256;
    std::lock_guard lock(blob_mutex_);
    // Past 256 waiting blobs the descriptor isn't kept; the flag makes sync_now() flush the whole
    // file system in place of single files.
    if (new_blobs_.size() < kMostOpen)
        new_blobs_.push_back(std::move(blob));
    else
        too_many_blobs_ = true;
}

Result<BlobWriter> SessionFiles::blob_writer() const {
    // The writer gets a descriptor of its own, numbered 3 or higher so that it can't land on
    // standard input, output or error.
    Fd folder(::fcntl(blobs_.fd(), F_DUPFD_CLOEXEC, 3));
    if (!folder) return fail_errno(errno);
    return BlobWriter(Folder(std::move(folder)));
}

Result<std::string> SessionFiles::read_blob(std::string_view digest) const {
    return sessions::read_blob(blobs_, digest);
}

Result<Fd> SessionFiles::open_blob(std::string_view digest) const {
    // has_blob() also refuses what is no digest, so no other text reaches the folder as a file
    // name.
    if (!has_blob(digest)) return fail("NotFound");
    return blobs_.file(digest, O_RDONLY);
}

bool SessionFiles::has_blob(std::string_view digest) const {
    return is_digest(digest) && blobs_.exists(digest).value_or(false);
}

void SessionFiles::sync_blobs() {
    // One blob for each hold of the lock, so that a waiting sync() gets in after at most one
    // flush.
    while (!sync_waits_) {
        std::lock_guard lock(sync_mutex_);
        if (!sync_failure_) return;
        Fd blob;
        {
            std::lock_guard blob_lock(blob_mutex_);
            if (new_blobs_.empty()) return;
            blob = std::move(new_blobs_.back());
            new_blobs_.pop_back();
        }
        if (auto synced = sync_file(blob.get()); !synced)
            sync_failure_ = std::unexpected(store_error(synced.error()));
        // The blob has left `new_blobs_`, but its name in the folder isn't flushed; this tells
        // sync_now() to do it even when the list is empty.
        new_names_ = true;
    }
}

Result<void> SessionFiles::sync() {
    sync_waits_ = true;
    std::lock_guard lock(sync_mutex_);
    sync_waits_ = false;
    if (!sync_failure_) return sync_failure_;
    auto synced = sync_now();
    if (!synced) sync_failure_ = std::unexpected(store_error(synced.error()));
    return sync_failure_;
}

Result<void> SessionFiles::sync_now() {
    // Read before the blobs are taken: a blob put before a line up to `end` is then among them.
    // Lines that come later are left to the next sync.
    const uint64_t end = end_;
    std::vector<Fd> blobs;
    bool all = false;
    {
        std::lock_guard lock(blob_mutex_);
        blobs.swap(new_blobs_);
        all = std::exchange(too_many_blobs_, false);
    }
    if (all && ::syncfs(blobs_.fd()) != 0) return fail_errno(errno);
    // All are on their way before one is waited for: the disk takes them together.
    if (blobs.size() > 1)
        for (const Fd& blob : blobs) (void)::sync_file_range(blob.get(), 0, 0, SYNC_FILE_RANGE_WRITE);
    TRY(sync_files(blobs));
    if (!blobs.empty() || new_names_) TRY(blobs_.sync());
    new_names_ = false;
    if (end != synced_end_) TRY(sync_file(log_.get()));
    synced_end_ = end;
    if (new_in_) {
        TRY(folder_.sync());
        // Before publish() `new_in_` stays set, so the sync after it comes here again and flushes
        // the root, which holds the new name.
        if (staged_in_) return {};
        TRY(new_in_->sync());
        new_in_ = nullptr;
    }
    return {};
}

}  // namespace zelk::sessions

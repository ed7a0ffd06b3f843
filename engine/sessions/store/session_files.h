#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sessions/store/blob_writer.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {

// The open files of a session that this process writes, and its lock. Bytes only: what they mean is
// durable_session.h's business. One thread appends; blobs and syncs come from any.
class SessionFiles {
public:
    // A new session, built in `.tmp` where nobody looks; it may share another one's blobs. publish() moves it
    // among the others in one step and syncs nothing. Without that it is gone with this object.
    static Result<std::unique_ptr<SessionFiles>> stage(SessionStore& store, std::string_view id,
                                                       const Folder* shared_blobs = nullptr);
    Result<void> publish();  // Exists
    // One that stands; writing goes on at `end`.
    SessionFiles(Folder folder, FileLock lock, Fd log, uint64_t end);
    ~SessionFiles();

    uint64_t end() const { return end_; }
    int log() const { return log_.get(); }

    // One write. When it fails, the log is cut back to where it was.
    Result<void> append(std::string_view lines);

    Result<std::string> put_blob(std::string_view bytes);  // its digest
    Result<std::string> put_blob(BlobWriter writer);
    Result<BlobWriter> blob_writer() const;
    Result<std::string> read_blob(std::string_view digest) const;
    Result<Fd> open_blob(std::string_view digest) const;
    bool has_blob(std::string_view digest) const;

    // All that was appended or put before survives a power failure when this returns. A failure is
    // remembered: what was lost once can't be promised later.
    Result<void> sync();

    // Blobs first: beside the work, so that the next sync() has less to wait for.
    void sync_blobs();

private:
    Result<void> sync_now();
    void sync_later(Fd blob);

    Folder folder_, blobs_;
    FileLock lock_;
    Fd log_;
    std::atomic<uint64_t> end_;
    const Folder* new_in_ = nullptr;  // the store's root, until the new folder is synced
    Folder staged_in_;                // `.tmp`, until it is published
    std::string id_, staged_as_;      // two may be making the same session

    std::mutex blob_mutex_;
    std::vector<Fd> new_blobs_;
    bool too_many_blobs_ = false;  // to keep them open: then one sync is for the whole disk
    std::atomic<bool> sync_waits_ = false;
    std::mutex sync_mutex_;  // of all below
    uint64_t synced_end_;
    bool new_names_ = false;  // of blobs that are on disk
    Result<void> sync_failure_;
};

}  // namespace zelk::sessions

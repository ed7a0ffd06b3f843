#pragma once
#include <memory>
#include <string>

#include "engine/sessions/log/new_lines.h"
#include "engine/sessions/store/session_files.h"

namespace zelk::sessions {

// A session that isn't begun by a turn but copied from another, whole or in part. Its lines go to the disk
// piece by piece, with the times that they are given; nobody sees it before it is published.
class StagedSession {
public:
    // The identity is the first line. The blobs of another session come along.
    static Result<StagedSession> begin(SessionStore& store, SessionCreated identity, uint64_t now,
                                       const Folder& blobs);

    const std::string& id() const { return identity_.id; }
    const SessionState& state() const { return lines_.state; }
    // For who adds lines: write() follows each few of them.
    NewLines& lines() { return lines_; }
    Result<void> write();
    Result<void> add(const Record& record, uint64_t ts);
    // These from any thread.
    Result<std::string> put_blob(std::string_view bytes) { return files_->put_blob(bytes); }
    Result<std::string> put_blob(BlobWriter writer) { return files_->put_blob(std::move(writer)); }
    Result<BlobWriter> blob_writer() const { return files_->blob_writer(); }
    Result<std::string> read_blob(std::string_view digest) const { return files_->read_blob(digest); }

    // On disk and in the index when this returns, and closed.
    Result<void> publish();

private:
    StagedSession(SessionStore& store, SessionCreated identity, uint64_t now)
        : store_(&store), identity_(std::move(identity)), now_(now) {}
    Result<void> write_all_lines();

    SessionStore* store_;
    SessionCreated identity_;
    uint64_t now_;
    std::unique_ptr<SessionFiles> files_;
    NewLines lines_;
};

}  // namespace zelk::sessions

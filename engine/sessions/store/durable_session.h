#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sessions/log/line.h"
#include "engine/sessions/log/state.h"
#include "engine/sessions/store/blob_writer.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {

struct NewSession {
    std::string workspace;
    SessionHost host{};
    SessionRole role{};
    std::optional<std::string> parent;
    std::string id;  // empty: a new one
};
struct ReopenRequest {
    std::string id, workspace;          // the workspace it goes on in; empty: where it was last
    std::optional<std::string> parent;  // needed for a child's session
    int64_t lock_wait_ms = 2000;
    std::optional<SessionHost> host;  // that opens it now; none: its first one
};

// Fetches a blob of one session, open or not: what reads a conversation takes this.
using ReadBlob = std::function<Result<std::string>(std::string_view digest)>;
using PutBlob = std::function<Result<std::string>(std::string_view bytes)>;  // its digest

// A session that this process writes: it holds the session's lock, appends records to the log and knows what
// they add up to. Any thread may call.
//
// What append() returned from survives the death of the process. It also survives a power failure when
// the batch ended a turn, told of a child or changed a setting (but permissions, usage and moved files); a
// turn's start and its cancellation are on their way to the disk by then, and steps go there with the turn's
// end at the latest.
class DurableSession {
public:
    // Touches no disk: the folder is made with the first turn. Until then inputs and settings are kept in
    // memory, blobs are refused (InvalidTransition), and a session that goes leaves nothing behind.
    static std::unique_ptr<DurableSession> create(std::shared_ptr<SessionStore> store, NewSession session);

    // Takes the lock, leaves out what a crash tore at the log's end, ends what the last process left open
    // (its turn as a crash or cancelled, its children as interrupted or lost) and notes a changed workspace.
    // NotFound, Busy, Corrupt, UnsupportedVersion, ChildSession. What can't be read is left as it is.
    static Result<std::unique_ptr<DurableSession>> reopen(std::shared_ptr<SessionStore> store,
                                                          const ReopenRequest& request);
    ~DurableSession();  // closes

    const SessionCreated& identity() const;
    const std::string& id() const { return identity().id; }
    SessionStore& store() const;
    bool saved() const;           // its folder stands
    bool lost_lines() const;      // when it was reopened, some of its last turn were missing
    uint64_t lost_turns() const;  // or whole turns at its end
    SessionState state() const;
    std::optional<std::string> setting(SessionSettingKey key) const;  // JSON

    // Writes the records in one piece, all or none, and answers the last one's number. Turns start, take
    // items and end once, children are spawned and finish once: anything else is InvalidTransition. What
    // found no room on the disk may be tried again; after another failed write, or a failed sync, the session
    // only answers that failure.
    Result<uint64_t> append(std::vector<Record> records);
    Result<void> sync();

    // Everything appended so far, from that place on (0, or a state's compaction_offset).
    Result<LogReader> read_log(uint64_t from = 0) const;

    // Content kept beside the log once, under its SHA-256. The next item that is appended refers to it.
    Result<std::string> put_blob(std::string_view bytes);
    Result<std::string> put_blob(BlobWriter writer);
    Result<BlobWriter> blob_writer() const;
    Result<std::string> read_blob(std::string_view digest) const;  // NotFound, Corrupt
    Result<Fd> open_blob(std::string_view digest) const;           // NotFound

    // Ends an open turn, says so in the log and gives the lock back.
    Result<void> close();

private:
    struct Impl;
    explicit DurableSession(std::unique_ptr<Impl> impl);
    std::unique_ptr<Impl> impl_;
};

}  // namespace zelk::sessions

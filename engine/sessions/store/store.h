#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/files/file.h"
#include "base/files/folder.h"

namespace zelk::sessions {

// The folder of all sessions, sessions/v2 in Zelk's own:
//     index.jsonl  index.lock          what the lists show, a cache of the logs (store/index.h)
//     <id>/log.jsonl  lock  blobs/     one session; who writes it holds `lock`
//     .tmp/<id>  .trash/<id>           one that is being made, or taken away
class SessionStore {
public:
    explicit SessionStore(std::string home) : home_(std::move(home)), path_(home_ + "/sessions/v2") {}
    static std::shared_ptr<SessionStore> of_home();  // one for the process, in state_folder()

    const std::string& path() const { return path_; }
    // NotFound while there is none, unless it is to be made.
    Result<const Folder*> root(bool create = false);
    Result<Folder> session(std::string_view id);  // NotFound, also for what can't be an id

    // Where a running session keeps live things, outside its own folder: terminal/<id>, session-files/<id>.
    Result<Folder> live_folder(std::string_view kind, std::string_view id, bool create);
    void remove_live_folders(std::string_view id);

    std::atomic<bool> index_stuck{};     // somebody kept its lock the last time
    std::atomic<uint64_t> index_size{};  // of the index when it held nothing but what counts, more or less

private:
    std::string home_, path_;
    std::mutex mutex_;
    Folder root_;
};

bool is_session_id(std::string_view text);

// A stored session's log for reading; needs no lock. `end`: of its whole lines. Where a power
// failure left some behind a gap, reopening the session brings them back.
struct StoredLog {
    Folder folder;
    Fd file;
    uint64_t end{};
};
Result<StoredLog> open_log(SessionStore& store, std::string_view id);  // NotFound, Corrupt

// Whatever went wrong below, in the names that the store answers: AccessDenied, NoSpaceLeft,
// ReadOnlyFileSystem, FileTooBig, OutOfMemory, or Io.
Error store_error(const Error& error);

// Takes a session away, from the index too. One that is in use stays: Busy.
Result<void> delete_session(SessionStore& store, std::string_view id);

}  // namespace zelk::sessions

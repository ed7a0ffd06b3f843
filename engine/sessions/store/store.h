#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/files/file.h"
#include "base/files/folder.h"

namespace zelk::sessions {

// The folder of all sessions, ~/.zelk/sessions/v2:
//     index.jsonl  index.lock          what the lists show, a cache of the logs
//     <id>/log.jsonl  lock  blobs/     one session; who writes it holds `lock`
//     .tmp/<id>  .trash/<id>           one that is being made, or taken away
class SessionStore {
public:
    explicit SessionStore(std::string path) : path_(std::move(path)) {}
    static std::shared_ptr<SessionStore> of_home();  // one for the process

    const std::string& path() const { return path_; }
    // NotFound while there is none, unless it is to be made.
    Result<const Folder*> root(bool create = false);
    Result<Folder> session(std::string_view id);  // NotFound, also for what can't be an id

private:
    std::string path_;
    std::mutex mutex_;
    Folder root_;
};

bool is_session_id(std::string_view text);
std::string new_session_id();

// A stored session's log for reading; needs no lock. `end`: after its last whole line.
struct StoredLog {
    Folder folder;
    Fd file;
    uint64_t end{};
};
Result<StoredLog> open_log(SessionStore& store, std::string_view id);  // NotFound, Corrupt

// Whatever went wrong below, in the names that the store answers: AccessDenied, NoSpaceLeft,
// ReadOnlyFileSystem, FileTooBig, OutOfMemory, or Io.
Error store_error(const Error& error);

// Takes a session's folder away. One that is in use stays: Busy.
Result<void> delete_session(SessionStore& store, std::string_view id);

}  // namespace zelk::sessions

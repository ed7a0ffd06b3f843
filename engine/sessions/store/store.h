#pragma once
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/files/file.h"
#include "base/files/folder.h"

namespace zelk::sessions {

class IndexQueue;

// The folder of all sessions, sessions/v2 in Zelk's own:
//     index.jsonl  index.lock          what the lists show, a cache of the logs (store/index.h)
//     <id>/log.jsonl  lock  blobs/     one session; who writes it holds `lock`
//     .tmp/<any>  .trash/<id>          one that is being made, or taken away
class SessionStore {
public:
    explicit SessionStore(std::string home);
    ~SessionStore();
    static std::shared_ptr<SessionStore> of_home();  // one for the process, in state_folder()

    const std::string& path() const { return path_; }
    // NotFound while there is none, unless it is to be made.
    Result<const Folder*> root(bool create = false);
    Result<Folder> session(std::string_view id);  // NotFound, also for what can't be an id
    // Its log as it lies there, for read_log_items(): also one that open_log() can't answer for.
    Result<Fd> log(std::string_view id);

    // Where a running session keeps live things, outside its own folder: terminal/<id>, session-files/<id>.
    Result<Folder> live_folder(std::string_view kind, std::string_view id, bool create);
    Result<void> remove_live_folder(std::string_view kind, std::string_view id);
    void remove_live_folders(std::string_view id);

    IndexQueue& index() { return *index_; }  // what it is told

private:
    std::string home_, path_;
    std::mutex mutex_;
    Folder root_;
    std::unique_ptr<IndexQueue> index_;  // the last: it works until it goes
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

// Of a disk that is full, or a file that may grow no more: tried again later, the same may work.
bool lacks_room(const Error& error);

// Why a part of a stored session ("its folder", "log.jsonl") can't be opened. What is missing or no file at
// all is said in a sentence's second half: Corrupt and DurablePathUnsafe.
Error part_error(std::string_view part, const Error& error);

// FileLock::take, also where a backup brought the lock's file back with the modes of every other file.
Result<FileLock> take_lock(const Folder& folder, std::string_view name, Deadline deadline,
                           const Cancel& cancel = Cancel::never());

// Takes a session away, from the index too. One that is in use stays: Busy.
Result<void> delete_session(SessionStore& store, std::string_view id);
// As if it had never been there: of who has just made it.
Result<void> withdraw_session(SessionStore& store, std::string_view id);

}  // namespace zelk::sessions

#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/files/folder.h"
#include "base/sync/cancel.h"

namespace zelk {

// The whole file. StreamTooLong when it holds more than `max_bytes`; nothing is read beyond them.
Result<std::string> read_file(const Folder& folder, std::string_view name, size_t max_bytes,
                              bool require_private = false);
Result<std::string> read_file(const std::string& path, size_t max_bytes);
Result<std::string> read_all(int fd, size_t max_bytes);

Result<void> write_all(int fd, std::string_view bytes);
Result<void> write_all_at(int fd, std::string_view bytes, uint64_t offset);

// For logs: a regular file, made with the mode 0600 when missing, whose writes all go to its end.
Result<Fd> open_for_append(const std::string& path, bool follow_links = true);

bool is_folder(const std::string& path);  // links are followed

// Makes the folders above a path as far as they are missing. What goes wrong shows when the path is opened.
void make_folders_above(std::string_view path, mode_t mode);

struct ReplaceOptions {
    mode_t mode = 0600;
    bool keep_mode = false;  // of the file that is replaced, where there is one
    bool sync = true;        // file before, folder after the rename
};
// The file is the old one or the new one at every moment, also after a power failure. A failure after the
// rename has the name ReplaceIndeterminate: the new text stands but may not be safe on disk yet. A file that
// nobody may write is left alone (AccessDenied), and so are links and files with several names.
Result<void> replace_file(const Folder& folder, std::string_view name, std::string_view bytes,
                          const ReplaceOptions& options = {});

// The same for the user's own files, by path: the mode stays as it was, a new file gets what the umask
// leaves. A link at the path is replaced, its target stays.
Result<void> replace_user_file(const std::string& path, std::string_view bytes);

// Called before anything of the private state changes on disk. In checked builds the process ends here with
// status 86 when ZELK_TEST_FAIL_ON_DURABLE_MUTATION is 1: a test sees what runs before the first change.
void before_durable_change();

// A lock that other processes see, held while this lives. The lock file stays.
enum class Share { nobody, readers };  // readers: many at once, and nobody who shares it with none
class FileLock {
public:
    FileLock(FileLock&&) = default;
    FileLock& operator=(FileLock&&) = default;
    ~FileLock();

    // LockBusy when the deadline passes first (one that has passed already: one try), or Cancelled.
    static Result<FileLock> take(const Folder& folder, std::string_view name, Deadline deadline,
                                 const Cancel& cancel = Cancel::never(), Share share = Share::nobody);
    int fd() const { return fd_.get(); }  // the holder may write who it is

private:
    explicit FileLock(Fd fd) : fd_(std::move(fd)) {}
    Fd fd_;
};

}  // namespace zelk

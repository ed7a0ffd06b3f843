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

struct ReplaceOptions {
    mode_t mode = 0600;
    bool keep_mode = false;  // of the file that is replaced, where there is one
    bool sync = true;        // file before, folder after the rename
};
// The file is the old one or the new one at every moment, also after a power failure. A failure after the
// rename has the name ReplaceIndeterminate: the new text stands but may not be safe on disk yet.
Result<void> replace_file(const Folder& folder, std::string_view name, std::string_view bytes,
                          const ReplaceOptions& options = {});

// An exclusive lock that other processes see, held while this lives. The lock file stays.
class FileLock {
public:
    // LockBusy when the deadline passes first (one that has passed already: one try), or Cancelled.
    static Result<FileLock> take(const Folder& folder, std::string_view name, Deadline deadline,
                                 const Cancel& cancel = Cancel::never());
    int fd() const { return fd_.get(); }  // the holder may write who it is

private:
    explicit FileLock(Fd fd) : fd_(std::move(fd)) {}
    Fd fd_;
};

}  // namespace zelk

#include "base/files/shared_file.h"

#include <fcntl.h>

#include <cerrno>

#include "base/files/put_in_place.h"

namespace zelk {
namespace {

constexpr int64_t kWaitMs = 5000;  // a change takes milliseconds

}  // namespace

Result<SharedFile> SharedFile::open(const Folder& folder, std::string_view name, size_t max_bytes,
                                    const Cancel& cancel) {
    Fd own(::fcntl(folder.fd(), F_DUPFD_CLOEXEC, 0));
    if (!own) return fail_errno(errno);
    FileLock lock =
        TRY(FileLock::take(folder, std::string(name) + ".lock", Deadline::in_ms(kWaitMs), cancel));
    // One that others may read, as copies and backups often are, is private again once it is written.
    auto text = read_file(folder, name, max_bytes);
    if (!text && text.error() != "FileNotFound") return std::unexpected(std::move(text.error()));
    return SharedFile(Folder(std::move(own)), std::string(name), std::move(lock),
                      text ? std::move(*text) : std::string());
}

Result<void> SharedFile::replace(std::string_view text) {
    std::string next(text);
    remove_unfinished(folder_, name_);
    auto replaced = replace_file(folder_, name_, next);
    // After an uncertain rename the new text is what the next reader finds.
    if (replaced || replaced.error() == "ReplaceIndeterminate") text_ = std::move(next);
    return replaced;
}

}  // namespace zelk

/*
 * Reads, writes, replaces and locks files, and gives system errors back as named ones. The
 * whole-file reads share one loop that grows its buffer up to the caller's limit. Both ways to
 * replace a file write the new text under a temporary name in the same folder and then rename it
 * over the old one; until the rename, a failure removes the temporary file and leaves the old one
 * as it was. They differ in what they check and in how the new file gets its rights. Locks are
 * tried again and again until a deadline, since cancelling must stay possible.
 */
#include "base/files/file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/crypto/random.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/files/user_file.h"
#include "base/test_switches.h"
#include "base/text/utf8.h"

namespace zelk {
namespace {

// `expected` is only a first guess at the size: a file may be longer or shorter by the time it is
// read.
Result<std::string> read_sized(int fd, size_t max_bytes, size_t expected) {
    std::string bytes;
    size_t size = 0;
    // One byte more than expected: the read that fills it would be followed by the one that finds the end.
    size_t room = std::min(expected, max_bytes) + 1;
    for (;;) {
        bytes.resize(room);
        ssize_t got = ::read(fd, bytes.data() + size, room - size);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return fail_errno(errno);
        size += static_cast<size_t>(got);
        // The buffer may hold one byte more than the limit. With a limit of 10, an eleventh byte
        // proves the file too long, while exactly 10 bytes pass.
        if (size > max_bytes) return fail("StreamTooLong");
        if (got == 0) break;
        // Keeps room above size, as a read into no space would return 0 and look like the end.
        // From 4096 it grows to 12289, if the limit allows.
        if (size == room) room = std::min(max_bytes, room * 2 + 4096) + 1;
    }
    bytes.resize(size);
    return bytes;
}

Result<void> sync_file(int fd) {
    while (::fsync(fd) != 0)
        if (errno != EINTR) return fail_errno(errno);
    return {};
}

// A new file that is removed again unless it gets its real name.
class NewFile {
public:
    static Result<NewFile> make(int at, std::string name, mode_t mode, bool exact_mode) {
        Fd fd(::openat(at, name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode));
        if (!fd) return fail_errno(errno);
        // The object exists before the mode is set, so that its destructor removes the file when
        // fchmod fails.
        NewFile file(at, std::move(name), std::move(fd));
        // The umask may have taken bits from the mode given to openat; fchmod pays no heed to it.
        if (exact_mode && ::fchmod(file.fd_.get(), mode) != 0)
            return fail("PrivateStatePermissionsUnsupported");
        return file;
    }
    // The name is emptied in the old object, whose destructor would otherwise remove the file that
    // the new one holds.
    NewFile(NewFile&& other) noexcept
        : at_(other.at_), name_(std::exchange(other.name_, {})), fd_(std::move(other.fd_)) {}
    ~NewFile() {
        if (!name_.empty()) ::unlinkat(at_, name_.c_str(), 0);
    }

    int fd() const { return fd_.get(); }
    Result<void> rename(const std::string& target) {
        if (::renameat(at_, name_.c_str(), at_, target.c_str()) != 0) return fail_errno(errno);
        // An empty name tells the destructor that there is nothing left to remove.
        name_.clear();
        return {};
    }

private:
    NewFile(int at, std::string name, Fd fd) : at_(at), name_(std::move(name)), fd_(std::move(fd)) {}
    // Borrowed, not owned: the folder's descriptor must stay open as long as this object lives.
    // AT_FDCWD stands for paths.
    int at_;
    std::string name_;
    Fd fd_;
};

// Hidden, and short enough where the name itself is as long as one may be.
std::string temporary_beside(const std::string& path) {
    return join_path(parent_path(path),
                     "." + std::string(utf8_prefix(file_name(path), 200)) + "." + random_hex(6) + ".tmp");
}

// Opens the file, or else makes it. When another process makes it between the two steps, O_EXCL
// fails and the third step opens that one, so both lock the same file. Only a newly made file
// needs its folder synced.
Result<Fd> open_lock_file(const Folder& folder, std::string_view name) {
    auto file = folder.file(name, O_RDWR, 0600, true);
    if (file || file.error() != "FileNotFound") return file;
    file = folder.file(name, O_RDWR | O_CREAT | O_EXCL, 0600, true);
    if (!file && file.error() == "PathAlreadyExists") return folder.file(name, O_RDWR, 0600, true);
    if (file && !folder.sync()) return fail("DirectorySyncFailed");
    return file;
}

}  // namespace

Result<std::string> read_file(const Folder& folder, std::string_view name, size_t max_bytes,
                              bool require_private) {
    Fd fd = TRY(folder.file(name, O_RDONLY, 0, require_private));
    return read_all(fd.get(), max_bytes);
}

Result<std::string> read_file(const std::string& path, size_t max_bytes) {
    // Without O_NONBLOCK, opening a named pipe would wait for a writer before the type could be
    // checked.
    Fd fd(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    if (!fd) return fail_errno(errno);
    struct stat status;
    if (::fstat(fd.get(), &status) != 0) return fail_errno(errno);
    if (S_ISDIR(status.st_mode)) return fail("IsDir");
    if (!S_ISREG(status.st_mode)) return fail("DurablePathUnsafe");
    // Files such as those in /proc may report a size of 0. The first read then asks for 1 byte and
    // the next has room for 4099 in all.
    return read_sized(fd.get(), max_bytes, static_cast<size_t>(std::max<off_t>(status.st_size, 0)));
}

Result<std::string> read_all(int fd, size_t max_bytes) {
    struct stat status;
    if (::fstat(fd, &status) != 0) return fail_errno(errno);
    // Pipes have no useful size, so the first read asks for at least 4096 bytes, if the limit
    // allows.
    return read_sized(fd, max_bytes, static_cast<size_t>(std::max<off_t>(status.st_size, 4095)));
}

// One write may take only a part, so the loop goes on with the rest. After an error, some of the
// bytes may already be written.
Result<void> write_all(int fd, std::string_view bytes) {
    while (!bytes.empty()) {
        ssize_t written = ::write(fd, bytes.data(), bytes.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return fail_errno(errno);
        bytes.remove_prefix(static_cast<size_t>(written));
    }
    return {};
}

// Leaves the descriptor's own position alone. It must not be open with O_APPEND, as Linux then
// writes at the end whatever the offset.
Result<void> write_all_at(int fd, std::string_view bytes, uint64_t offset) {
    while (!bytes.empty()) {
        ssize_t written = ::pwrite(fd, bytes.data(), bytes.size(), static_cast<off_t>(offset));
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return fail_errno(errno);
        bytes.remove_prefix(static_cast<size_t>(written));
        offset += static_cast<uint64_t>(written);
    }
    return {};
}

Result<Fd> open_for_append(const std::string& path, bool follow_links) {
    int flags = O_WRONLY | O_CREAT | O_APPEND | O_NOCTTY | O_NONBLOCK | O_CLOEXEC;
    Fd fd(::open(path.c_str(), follow_links ? flags : flags | O_NOFOLLOW, 0600));
    // What open reports for things that are no regular file: ELOOP for a link that isn't followed,
    // EISDIR for a folder, ENXIO for a pipe without a reader.
    if (!fd && (errno == ELOOP || errno == ENOTDIR || errno == EISDIR || errno == ENXIO || errno == ENODEV))
        return fail("DurablePathUnsafe");
    if (!fd) return fail_errno(errno);
    struct stat status;
    if (::fstat(fd.get(), &status) != 0) return fail_errno(errno);
    if (!S_ISREG(status.st_mode)) return fail("DurablePathUnsafe");
    // O_NONBLOCK was needed only for the opening.
    int mode = ::fcntl(fd.get(), F_GETFL);
    if (mode < 0 || ::fcntl(fd.get(), F_SETFL, mode & ~O_NONBLOCK) != 0) return fail("FileControlFailed");
    return fd;
}

bool is_folder(const std::string& path) {
    struct stat status{};
    return ::stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

void make_folders_above(std::string_view path, mode_t mode) {
    std::string parent(parent_path(path));
    // The search starts at 1 to skip the slash of the root. For the parent /x/y it makes /x first
    // and then, when no slash is left, /x/y.
    for (size_t slash = parent.find('/', 1); !parent.empty(); slash = parent.find('/', slash + 1)) {
        ::mkdir(parent.substr(0, slash).c_str(), mode);
        if (slash == std::string::npos) return;
    }
}

void before_durable_change() {
    if (test_switch(TestSwitch::end_at_durable_change) == "1") ::_exit(86);
}

Result<void> replace_file(const Folder& folder, std::string_view name, std::string_view bytes,
                          const ReplaceOptions& options) {
    before_durable_change();
    std::string target(name);
    mode_t mode = options.mode;
    auto old = folder.status(name);
    if (old) {
        // A rename would move only this one name to the new text; other names of the same file
        // would keep the old.
        if (!S_ISREG(old->st_mode) || old->st_nlink != 1) return fail("DurablePathUnsafe");
        // A rename asks for rights on the folder, not on the file, so a read-only file has to be
        // refused here.
        if ((old->st_mode & 0222) == 0) return fail("AccessDenied");
        if (options.keep_mode) mode = old->st_mode & 0777;
    } else if (old.error() == "BadPathName") {
        return fail("DurablePathUnsafe");
    } else if (old.error() != "FileNotFound") {
        return std::unexpected(old.error());
    }
    NewFile file = TRY(NewFile::make(folder.fd(), "." + target + ".tmp." + random_hex(16), mode, true));
    TRY(write_all(file.fd(), bytes));
    // Before the rename, or a power failure could leave the name on a file whose text never
    // reached the disk.
    if (options.sync) TRY(sync_file(file.fd()));
    TRY(file.rename(target));
    // The name already leads to the new file, so failures from here on can't be told as if nothing
    // had changed.
    auto now = folder.status(name);
    if (!now || !S_ISREG(now->st_mode) || now->st_nlink != 1 || (now->st_mode & 0777) != mode)
        return fail("ReplaceIndeterminate");
    if (options.sync && !folder.sync()) return fail("ReplaceIndeterminate");
    return {};
}

Result<void> replace_user_file(const std::string& path, std::string_view bytes) {
    return replace_user_file(path, bytes, UserFileOptions());
}

Result<void> replace_user_file(const std::string& path, std::string_view bytes,
                               const UserFileOptions& options) {
    before_durable_change();
    std::string target = path;
    // A rename would replace the link itself, so the path it leads to becomes the target. Where
    // that can't be found, the path stays as given.
    if (options.follow_links)
        if (auto real = real_path(path)) target = *std::move(real);
    struct stat old;
    const bool is_there = ::stat(target.c_str(), &old) == 0 && S_ISREG(old.st_mode);
    // A new file gets 0666 less the umask, because make is told not to set the exact mode.
    const mode_t mode = is_there ? old.st_mode & 0777 : 0666;
    if ((mode & 0222) == 0) return fail("AccessDenied");
    NewFile file = TRY(NewFile::make(AT_FDCWD, temporary_beside(target), mode, false));
    TRY(write_all(file.fd(), bytes));
    // O_PATH opens the old file without needing the right to read it.
    if (const Fd now(is_there ? ::open(target.c_str(), O_PATH | O_CLOEXEC) : -1); now)
        TRY(take_rights(file.fd(), now.get()));
    TRY(sync_file(file.fd()));
    // `turn` lives to the end of this block, so a lock that was obtained covers both the last
    // check and the rename.
    if (options.still) {
        const auto turn = turn_to_replace();
        TRY(options.still(target));
        TRY(file.rename(target));
    } else {
        TRY(file.rename(target));
    }
    // It stands; a folder that can't be synced is no reason to tell that it doesn't.
    const std::string folder(parent_path(target));
    if (const Fd opened(::open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        opened)
        (void)sync_file(opened.get());
    return {};
}

// Gives the new file the owner, group, access list and mode of the old one, as far as the system
// lets us. The mode comes last, because setting an access list changes the permission bits too.
Result<void> take_rights(int fresh, int old) {
    constexpr const char* kList = "system.posix_acl_access";
    struct stat status;
    if (::fstat(old, &status) != 0) return fail_errno(errno);
    if (!S_ISREG(status.st_mode)) return fail("FileChanged");
    [[maybe_unused]] const bool is_kept =
        ::fchown(fresh, status.st_uid, status.st_gid) == 0 ||
        ::fchown(fresh, static_cast<uid_t>(-1), status.st_gid) == 0;  // a group's file of somebody else
    // 65536 bytes is the most that Linux allows for one attribute.
    std::string list(64 << 10, '\0');
    // An O_PATH descriptor can't be used for fgetxattr, so the list is read through its path in
    // /proc.
    const std::string place = "/proc/self/fd/" + std::to_string(old);
    const ssize_t size = ::getxattr(place.c_str(), kList, list.data(), list.size());
    if (size <= 0)
        ::fremovexattr(fresh, kList);  // that of its folder for new files
    else if (::fsetxattr(fresh, kList, list.data(), static_cast<size_t>(size), 0) != 0)
        return fail_errno(errno);
    return ::fchmod(fresh, status.st_mode & 0777) == 0 ? Result<void>() : fail_errno(errno);
}

Result<FileLock> turn_to_replace(const Cancel& cancel) {
    const Folder state = TRY(Folder::open(state_folder()));
    return FileLock::take(state, "changes.lock", Deadline::in_ms(2000), cancel);
}

Result<FileLock> FileLock::take(const Folder& folder, std::string_view name, Deadline deadline,
                                const Cancel& cancel, Share share) {
    const int kind = share == Share::readers ? LOCK_SH : LOCK_EX;
    Fd fd = TRY(open_lock_file(folder, name));
    for (;;) {
        if (cancel.requested()) return fail("Cancelled");
        // LOCK_NB returns at once when somebody else holds the lock, which leaves the loop free to
        // look at the deadline and at cancel. The try comes before the deadline check, so there is
        // at least one unless cancelled.
        if (::flock(fd.get(), kind | LOCK_NB) == 0) return FileLock(std::move(fd));
        if (errno == EINTR) continue;
        if (errno != EWOULDBLOCK) return fail("LockUnsupported");
        if (deadline.passed()) return fail("LockBusy");
        // The kernel has no wait with an end for this lock.
        if (cancel.wait(Deadline::in_ms(10).or_earlier(deadline))) return fail("Cancelled");
    }
}

FileLock::~FileLock() {
    // Closing alone would leave it with a child that was forked and has not started its program yet.
    if (fd_) ::flock(fd_.get(), LOCK_UN);
}

}  // namespace zelk

/*
 * Opens, lists, creates and removes files and folders relative to an open descriptor, so that a
 * path replaced meanwhile can't lead elsewhere. The Folder methods first check that a name is a
 * single component, then hand it to the helpers above, which refuse links and check what was
 * really opened. Errors from those helpers pass through private_or_not, which merges several of
 * them for private state. Creating a folder also syncs its parent, whereas rename and the removals
 * leave that to the caller, through sync.
 */
#include "base/files/folder.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <memory>

#include "base/files/file.h"
#include "base/files/path.h"
#include "base/trace/trace.h"

namespace zelk {
namespace {

constexpr int kFolderFlags = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
constexpr mode_t kPermissions = 0777;

bool is_name(std::string_view name) {
    // The length 3 keeps the zero byte in the set. A name holding one would be cut short at
    // c_str() and mean another file.
    return !name.empty() && name != "." && name != ".." &&
           name.find_first_of(std::string_view("/\\\0", 3)) == std::string_view::npos;
}

// What went wrong, as the owners of private state want to hear it.
Error for_private_state(Error error) {
    for (std::string_view unsafe : {"BadPathName", "SymLinkLoop", "NotDir", "IsDir"})
        if (error == unsafe) return {"DurablePathUnsafe", {}};
    // Other errors keep their name; FileNotFound above all, by which callers tell missing state
    // from unusable state.
    return error;
}

template <typename T>
Result<T> private_or_not(Result<T> result, bool private_state) {
    if (!result && private_state) return std::unexpected(for_private_state(std::move(result).error()));
    return result;
}

Result<struct stat> status_of(int fd) {
    struct stat status;
    if (::fstat(fd, &status) != 0) return fail_errno(errno);
    return status;
}

Result<Fd> open_folder(int at, const std::string& name) {
    Fd fd(::openat(at, name.c_str(), kFolderFlags));
    if (fd) return fd;
    // Saved at once, since the fstatat below overwrites errno.
    int reason = errno;
    // The kernel calls a link to a folder no folder here.
    struct stat status;
    if (reason == ENOTDIR && ::fstatat(at, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
        S_ISLNK(status.st_mode))
        reason = ELOOP;
    return fail_errno(reason);
}

// Accepts exactly 0700 in the lowest nine bits. With `repair`, 0755 is changed to 0700, but 0500
// is refused; without it, both are refused.
Result<void> make_private(int fd, bool repair) {
    auto status = TRY(status_of(fd));
    if (repair && (status.st_mode & kPermissions) != 0700) {
        // A folder that its owner may not write was closed on purpose.
        if (!(status.st_mode & S_IWUSR)) return fail("AccessDenied");
        if (::fchmod(fd, 0700) != 0)  // another user's, as after sudo, or one on a disk without permissions
            return fail(status.st_uid != ::geteuid() ? "AccessDenied" : "PrivateStatePermissionsUnsupported");
        // Read again because a file system may accept the change and still keep its own modes; the
        // test below then refuses the folder.
        status = TRY(status_of(fd));
    }
    if ((status.st_mode & kPermissions) != 0700) return fail("PrivateStatePermissionsUnsupported");
    return {};
}

Result<void> check_file(const struct stat& status, bool require_private) {
    if (S_ISLNK(status.st_mode)) return fail("SymLinkLoop");
    if (S_ISDIR(status.st_mode)) return fail("IsDir");
    if (!S_ISREG(status.st_mode)) return fail("DurablePathUnsafe");
    if (!require_private) return {};
    // Zero links pass here on purpose: the file lost its name after it was opened, and
    // Folder::file answers that by trying again.
    if (status.st_nlink > 1) return fail("DurablePathUnsafe");
    if ((status.st_mode & kPermissions) != 0600) return fail("PrivateStatePermissionsUnsupported");
    return {};
}

Result<Fd> open_file(int at, const std::string& name, int flags, mode_t create_mode, bool require_private) {
    // Looked at before it is opened, since opening a device can already do something; and again after, since
    // it may be another one by then. Emptied only when both looks were good.
    struct stat before;
    if (::fstatat(at, name.c_str(), &before, AT_SYMLINK_NOFOLLOW) == 0) {
        // Comes before check_file, so that an exclusive creation reports an existing name as such,
        // whatever kind of thing it is.
        if (flags & O_EXCL) return fail_errno(EEXIST);
        TRY(check_file(before, require_private));
    } else if (errno != ENOENT || !(flags & O_CREAT)) {
        return fail_errno(errno);
    }
    // O_NONBLOCK keeps the open from hanging should a pipe have taken the name since the first
    // look. O_TRUNC is held back for the ftruncate at the end.
    Fd fd(::openat(at, name.c_str(), (flags & ~O_TRUNC) | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC,
                   create_mode));
    // ENXIO comes from sockets, or from pipes opened for writing without a reader: no regular
    // files, so they get the same error as in check_file.
    if (!fd) return errno == ENXIO || errno == ENODEV ? fail("DurablePathUnsafe") : fail_errno(errno);
    // The umask may have taken bits from create_mode. Only O_EXCL guarantees that the file is new,
    // so only then is its mode set; an existing file with a wrong mode is refused instead.
    if ((flags & O_EXCL) && require_private && ::fchmod(fd.get(), 0600) != 0)
        return fail("PrivateStatePermissionsUnsupported");
    auto after = TRY(status_of(fd.get()));
    TRY(check_file(after, require_private));
    int mode = ::fcntl(fd.get(), F_GETFL);
    // The flag served the opening only; callers get a descriptor in the usual blocking mode.
    if (mode < 0 || ::fcntl(fd.get(), F_SETFL, mode & ~O_NONBLOCK) != 0) return fail("FileControlFailed");
    if ((flags & O_TRUNC) && ::ftruncate(fd.get(), 0) != 0) return fail_errno(errno);
    return fd;
}

struct CloseFolder {
    void operator()(DIR* folder) const { ::closedir(folder); }
};

Result<std::vector<std::string>> names_in(int fd) {
    // A descriptor of its own: closedir closes it, and its place in the folder is not shared.
    int own = ::openat(fd, ".", kFolderFlags);
    if (own < 0) return fail_errno(errno);
    // On success the stream owns `own` and closes it; on failure it is still ours to close.
    std::unique_ptr<DIR, CloseFolder> folder(::fdopendir(own));
    if (!folder) {
        int reason = errno;
        ::close(own);
        return fail_errno(reason);
    }
    std::vector<std::string> names;
    for (;;) {
        // readdir returns null both at the end and on failure. Only errno tells them apart, so it
        // has to be cleared before each call.
        errno = 0;
        const dirent* entry = ::readdir(folder.get());
        if (!entry) break;
        std::string_view name = entry->d_name;
        if (name != "." && name != "..") names.emplace_back(name);
    }
    if (errno) return fail_errno(errno);
    // The names are gathered before anything is done with them, so remove_entry can delete entries
    // without disturbing a listing in progress.
    return names;
}

// Tries a plain unlink first, which also removes links themselves, and goes into the entry only
// when the error suggests a folder. An entry that disappears on the way counts as removed.
Result<void> remove_entry(int at, const std::string& name) {
    if (::unlinkat(at, name.c_str(), 0) == 0 || errno == ENOENT) return {};
    // Linux answers EISDIR for a folder and POSIX names EPERM, but EPERM can also mean a file that
    // may not be deleted.
    if (errno != EISDIR && errno != EPERM) return fail_errno(errno);
    int reason = errno;
    auto folder = open_folder(at, name);
    // If it can't be opened as a folder, the first reason is reported, since that one explains why
    // the entry stays.
    if (!folder) return folder.error() == "FileNotFound" ? Result<void>() : fail_errno(reason);
    // Caches of packages are folders that nobody may write to, not even their owner.
    struct stat status;
    if (::fstat(folder->get(), &status) == 0 && (status.st_mode & S_IRWXU) != S_IRWXU)
        (void)::fchmod(folder->get(), (status.st_mode & 07777) | S_IRWXU);
    auto names = TRY(names_in(folder->get()));
    Result<void> all;
    for (const std::string& inner : names)
        if (auto removed = remove_entry(folder->get(), inner); !removed && all)
            all = removed;  // the rest goes
    if (::unlinkat(at, name.c_str(), AT_REMOVEDIR) == 0 || errno == ENOENT) return {};
    // The first failure inside says more than the "not empty" that it causes here.
    return all ? fail_errno(errno) : all;
}

}  // namespace

FileIdentity identity_of(const struct stat& status) {
    // Only the kind is taken from the mode, so a chmod leaves the identity equal.
    return {status.st_dev, status.st_ino, status.st_mode & S_IFMT};
}

Result<Folder> Folder::open(const std::string& path, Mode mode, bool create) {
    std::string trimmed(without_trailing_slashes(path));
    std::string name(file_name(trimmed)), above(parent_path(trimmed));
    // A path whose last part is no usable name, such as "..", can't be created; it is opened as it
    // stands even when `create` is set.
    if (!create || !is_name(name)) {
        Fd fd = TRY(private_or_not(open_folder(AT_FDCWD, trimmed), mode != Mode::any));
        if (mode != Mode::any) TRY(make_private(fd.get(), mode == Mode::repair_private));
        return Folder(std::move(fd));
    }
    // A bare name lies in the working folder.
    if (above.empty()) above = ".";
    // Links are fine above the last component.
    Fd parent(::open(above.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (parent) return Folder(std::move(parent)).folder(name, mode, true);
    if (errno != ENOENT) return fail_errno(errno);
    // Goes up until a folder exists, then makes the missing ones on the way back: for "x/y/z" with
    // only x present, y is made first, then z. The folders above get Mode::any, so existing ones
    // aren't checked for privacy.
    Folder made = TRY(open(above, Mode::any, true));
    return made.folder(name, mode, true);
}

Result<Folder> Folder::open_without_links(std::string_view path) {
    if (!path.starts_with('/')) return fail("BadPathName");
    Folder folder = TRY(open("/"));
    for (size_t at = 0; at < path.size();) {
        size_t end = std::min(path.find('/', at), path.size());
        // Each step opens one name relative to the folder before it and refuses a link. Empty
        // parts are skipped, so "/a//b/" opens a, then b, while ".." fails as BadPathName.
        if (end > at) folder = TRY(folder.folder(path.substr(at, end - at)));
        at = end + 1;
    }
    return folder;
}

Result<Folder> Folder::folder(std::string_view name, Mode mode, bool create) const {
    bool private_state = mode != Mode::any;
    // Called before the folder is even looked for, so it runs for a folder that exists too.
    if (create) before_durable_change();
    if (!is_name(name)) return private_or_not<Folder>(fail("BadPathName"), private_state);
    std::string text(name);
    auto opened = open_folder(fd(), text);
    bool missing = !opened && opened.error() == "FileNotFound";
    if (missing && create) {
        // EEXIST means that someone else made it since the first try. It is opened and checked
        // like any other.
        if (::mkdirat(fd(), text.c_str(), 0700) != 0 && errno != EEXIST) return fail_errno(errno);
        opened = open_folder(fd(), text);
    }
    Fd folder = TRY(private_or_not(std::move(opened), private_state));
    // A folder found missing is repaired even under require_private, because the umask may have
    // narrowed the 0700 given to mkdirat.
    if (private_state) TRY(make_private(folder.get(), mode == Mode::repair_private || missing));
    // Writes the new entry in the parent to disk, so that the folder is still there after a crash.
    // If this fails the call fails, though the folder exists.
    if (missing) TRY(sync());
    return Folder(std::move(folder));
}

Result<Fd> Folder::file(std::string_view name, int flags, mode_t create_mode, bool require_private) const {
    if (!is_name(name)) return private_or_not<Fd>(fail("BadPathName"), require_private);
    std::string text(name);
    for (int tries = 0; tries < 3; ++tries) {
        auto file = open_file(fd(), text, flags, create_mode, require_private);
        if (!file || !require_private) return private_or_not(std::move(file), require_private);
        // Without a name by now: a writer has just put a new file in its place.
        auto status = TRY(status_of(file->get()));
        // A count of 0 means that the opened file was replaced, and what is read or written there
        // would be lost to others. The name is then opened again, three times at most.
        if (status.st_nlink == 1) return file;
        trace("files", "{} was replaced while it was opened", name);
    }
    return fail("FileKeptChanging");
}

Result<struct stat> Folder::status(std::string_view name) const {
    if (!is_name(name)) return fail("BadPathName");
    struct stat status;
    if (::fstatat(fd(), std::string(name).c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
        return fail_errno(errno);
    return status;
}

// A link counts as existing even if its target is gone. Failures other than a missing name are
// passed on, not taken for false.
Result<bool> Folder::exists(std::string_view name) const {
    auto found = status(name);
    if (found) return true;
    if (found.error() == "FileNotFound") return false;
    return std::unexpected(std::move(found).error());
}

Result<std::vector<std::string>> Folder::names() const { return names_in(fd()); }

// An existing file called `to` is replaced in one step, so others see the old or the new one. Both
// folders must be on the same file system.
Result<void> Folder::rename(std::string_view from, const Folder& target, std::string_view to) const {
    if (!is_name(from) || !is_name(to)) return fail("BadPathName");
    if (::renameat(fd(), std::string(from).c_str(), target.fd(), std::string(to).c_str()) != 0)
        return fail_errno(errno);
    return {};
}

Result<void> Folder::remove_file(std::string_view name) const {
    if (!is_name(name)) return fail("BadPathName");
    // Unlike remove_tree, this reports a missing name as an error, and it doesn't remove folders.
    if (::unlinkat(fd(), std::string(name).c_str(), 0) != 0) return fail_errno(errno);
    return {};
}

Result<void> Folder::remove_tree(std::string_view name) const {
    if (!is_name(name)) return fail("BadPathName");
    return remove_entry(fd(), std::string(name));
}

Result<void> Folder::sync() const {
    while (::fsync(fd()) != 0) {
        switch (errno) {
            // Continues the outer loop, which calls fsync again.
            case EINTR: continue;
            case EINVAL:
            // Some file systems can't sync a folder at all. That has an error of its own, so
            // callers can tell it from a sync that failed.
            case EOPNOTSUPP: return fail("OperationUnsupported");
            case ENOSPC:
            case EDQUOT:
            case EROFS: return fail_errno(errno);
            default: return fail("DirectorySyncFailed");
        }
    }
    return {};
}

Result<std::string> Folder::path() const {
    char text[PATH_MAX];
    ssize_t size = ::readlink(("/proc/self/fd/" + std::to_string(fd())).c_str(), text, sizeof text);
    if (size < 0) return fail("FileNotFound");
    // readlink writes no closing zero, so the length has to come from its result.
    return std::string(text, static_cast<size_t>(size));
}

void remove_path_tree(std::string_view absolute_path) {
    std::string_view parent = parent_path(absolute_path), name = file_name(absolute_path);
    if (parent.empty() || name.empty()) return;
    // Opened without links, so that a link on the way can't turn the removal on another tree.
    auto folder = Folder::open_without_links(parent);
    auto removed = folder ? folder->remove_tree(name) : std::unexpected(folder.error());
    if (!removed) trace("files", "{} not removed: {}", absolute_path, removed.error().name);
}

}  // namespace zelk

/*
 * Makes errors from names read at run time and from errno values. An Error only holds a view of
 * its name, so each name must live as long as the program: here it is a literal or an entry in a
 * set that is never freed.
 */
#include "base/error.h"

#include <cerrno>
#include <mutex>
#include <set>
#include <string>

namespace zelk {

Error error_named(std::string_view name) {
    static std::mutex mutex;
    // Entries of a std::set don't move when others are added, so earlier views stay valid. The set
    // is never deleted, so they also hold while the program shuts down. It grows by one entry for
    // each new name.
    static std::set<std::string, std::less<>>* names = new std::set<std::string, std::less<>>;
    std::lock_guard lock(mutex);
    auto found = names->find(name);
    if (found == names->end()) found = names->emplace(name).first;
    return {*found, {}};
}

Error error_from_errno(int code) {
    switch (code) {
        case EACCES:
        // Codes that share a name can't be told apart by the caller afterwards.
        case EPERM: return {"AccessDenied", {}};
        case ENOENT: return {"FileNotFound", {}};
        case EEXIST: return {"PathAlreadyExists", {}};
        case ENOTDIR: return {"NotDir", {}};
        case EISDIR: return {"IsDir", {}};
        case ELOOP: return {"SymLinkLoop", {}};
        case ENAMETOOLONG: return {"NameTooLong", {}};
        case ENOTEMPTY: return {"DirNotEmpty", {}};
        case EXDEV: return {"CrossDevice", {}};
        case ENOSPC: return {"NoSpaceLeft", {}};
        case EDQUOT: return {"DiskQuota", {}};
        case EROFS: return {"ReadOnlyFileSystem", {}};
        case EFBIG: return {"FileTooBig", {}};
        case ETXTBSY:
        case EBUSY: return {"FileBusy", {}};
        case EMFILE: return {"ProcessFdQuotaExceeded", {}};
        case ENFILE: return {"SystemFdQuotaExceeded", {}};
        case ENOMEM: return {"OutOfMemory", {}};
        case EPIPE: return {"BrokenPipe", {}};
        case ECONNRESET: return {"ConnectionResetByPeer", {}};
        case ECONNREFUSED: return {"ConnectionRefused", {}};
        case ETIMEDOUT: return {"ConnectionTimedOut", {}};
        case ENETUNREACH:
        case EHOSTUNREACH: return {"NetworkUnreachable", {}};
        case EADDRINUSE: return {"AddressInUse", {}};
        case EADDRNOTAVAIL: return {"AddressNotAvailable", {}};
        // EWOULDBLOCK is the same number on Linux, and a case of its own wouldn't compile.
        case EAGAIN: return {"WouldBlock", {}};
        case EIO: return {"InputOutput", {}};
        case ESRCH: return {"ProcessNotFound", {}};
        case EINVAL: return {"InvalidArgument", {}};
        // The number goes into the text, as the name no longer tells it.
        default: return {"Unexpected", "errno " + std::to_string(code)};
    }
}

}  // namespace zelk

/*
 * Walks an absolute path from "/" and records the identity of what stands at each step. Each name
 * is looked up relative to the folder opened before it, so a folder renamed meanwhile can't divert
 * the walk. For "/a/b" the prefix lengths are 1, 2 and 4.
 */
#include "engine/tools/files/walk.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

namespace zelk::tools {

Result<Walk> walk_to(const std::string& path) {
    struct stat status;
    Walk walk;
    walk.folder = Fd(::open("/", O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!walk.folder || ::fstat(walk.folder.get(), &status) != 0) return fail_errno(errno);
    walk.places.push_back({1, identity_of(status)});

    for (size_t start = 1, end; start < path.size(); start = end + 1) {
        end = std::min(path.find('/', start), path.size());
        std::string name = path.substr(start, end - start);
        Place place{.prefix_length = end, .identity = {}};
        bool last = end == path.size();
        // Looked at by name first: opening a file could already do something.
        if (walk.folder && ::fstatat(walk.folder.get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0) {
            if (!last) {
                if (S_ISLNK(status.st_mode)) return fail("SymLinkLoop");
                Fd next(
                    ::openat(walk.folder.get(), name.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
                // status is filled again from the opened folder, so the identity is that of what
                // is held, even if the name was replaced since the lookup.
                if (!next || ::fstat(next.get(), &status) != 0) return fail_errno(errno);
                walk.folder = std::move(next);
            }
            place.identity = identity_of(status);
        } else if (walk.folder) {
            if (errno != ENOENT) return fail_errno(errno);
            // The names that follow still get their places, without identity.
            if (!last) walk.folder.reset();
        }
        walk.places.push_back(place);
    }
    return walk;
}

}  // namespace zelk::tools

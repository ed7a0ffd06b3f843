/*
 * Works out from HOME and ZELK_HOME where the state folder is, and opens it. The variables are
 * read anew at each call; nothing is kept here. check_state_folder() belongs before the first
 * opening, because it makes the folders above, while open_state_folder() expects the one directly
 * above to exist and makes or repairs just the last folder.
 */
#include "base/files/home.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "base/files/file.h"
#include "base/files/path.h"
#include "base/process/environment.h"

namespace zelk {
namespace {

// The environment's wish without its trailing slashes; empty when there is none.
std::string_view chosen_state_folder() { return without_trailing_slashes(environment_variable("ZELK_HOME")); }

}  // namespace

std::string home_folder() {
    std::string_view home = environment_variable("HOME");
    // An unset, empty or relative HOME falls through to ZELK_HOME: "/srv/zk/home" then gives
    // "/srv/zk".
    if (home.starts_with('/')) return std::string(home);
    return std::string(parent_path(chosen_state_folder()));
}

std::string state_folder() {
    if (auto chosen = chosen_state_folder(); !chosen.empty()) return std::string(chosen);
    std::string home = home_folder();
    return home.empty() ? home : join_path(home, ".zelk");
}

std::string state_path(std::string_view rest) {
    std::string folder = state_folder();
    return folder.empty() ? folder : join_path(folder, rest);
}

std::string_view state_folder_label() { return chosen_state_folder().empty() ? "~/.zelk" : "$ZELK_HOME"; }

Result<void> check_state_folder() {
    std::string_view chosen = chosen_state_folder();
    if (chosen.empty()) return {};
    if (chosen == "/") return fail("InvalidHome", "ZELK_HOME can't be the root folder");
    if (chosen.front() != '/') return fail("InvalidHome", "ZELK_HOME must be an absolute path");
    if (chosen == without_trailing_slashes(environment_variable("HOME")))
        return fail("InvalidHome", "ZELK_HOME can't be your home folder; zelk keeps its folder private");
    // The slash at the end makes the lookup demand a folder: a file in the way gives ENOTDIR,
    // while a missing folder gives ENOENT and passes.
    if (::access((std::string(chosen) + "/").c_str(), F_OK) != 0 && errno == ENOTDIR)
        return fail("InvalidHome", "ZELK_HOME must name a folder, but it or a folder above it is a file");
    // The folder itself is left to open_state_folder(), which makes it private.
    make_folders_above(chosen, 0755);
    return {};
}

Result<Folder> open_state_folder(StateUse use) {
    std::string path = state_folder();
    if (path.empty()) return use == StateUse::write ? Result<Folder>(fail("FileNotFound")) : Folder();
    // The folder above is the user's and may be a link.
    Fd parent(::open(std::string(parent_path(path)).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!parent) {
        if (errno == ENOENT && use != StateUse::write) return Folder();
        return fail_errno(errno);
    }
    Folder above(std::move(parent));
    // Going by the name within the opened parent keeps the steps below on the same parent, even if
    // its path is changed meanwhile.
    if (use == StateUse::write) return above.folder(file_name(path), Folder::Mode::repair_private, true);
    auto found = above.folder(file_name(path));
    if (!found) {
        if (found.error() == "FileNotFound") return Folder();
        // The state folder itself, unlike the one above, may not be a link; a file in its place is
        // refused with the same error.
        if (found.error() == "SymLinkLoop" || found.error() == "NotDir") return fail("DurablePathUnsafe");
        return std::unexpected(found.error());
    }
    struct stat status;
    if (::fstat(found->fd(), &status) != 0) return fail_errno(errno);
    // 022 are the write bits of group and others. For `read` the first half of the bracket is
    // true, so fchmod isn't tried; for `repair` 0775 becomes 0755, and only a failed fchmod leads
    // to the error.
    if ((status.st_mode & 022) != 0 &&
        (use != StateUse::repair || ::fchmod(found->fd(), status.st_mode & 0755) != 0))
        return fail("PrivateStatePermissionsUnsupported");
    return found;
}

}  // namespace zelk

/*
 * Turns the texts by which folders are named into real paths and gathers them in one list without
 * duplicates. merge_directories sends each text through resolve_directory and then add_directory,
 * the saved ones before those of the command line, and has activate_directories settle the
 * `active` marks last, when the other marks are complete. Entries are matched by path, so two
 * names of one existing folder become one entry with the marks of both.
 */
#include "engine/config/directories.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>

#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/utf8.h"

namespace zelk::config {

Result<std::string> resolve_directory(const std::string& workspace, std::string_view path) {
    if (path.empty() || path.size() > 4096 || path.find('\0') != path.npos || !is_utf8(path))
        return fail("InvalidPath");
    std::string whole = expand_home(path).value_or(std::string(path));
    if (!whole.starts_with('/')) whole = join_path(workspace, whole);
    char real[PATH_MAX];
    // realpath follows links and needs the folder to exist. A link and its target therefore give
    // the same text, which add_directory needs to notice a repeat.
    if (!::realpath(whole.c_str(), real)) {
        if (errno == ENOTDIR) return fail("NotDirectory");
        bool unreachable = errno == ENOENT || errno == EACCES || errno == EPERM || errno == ELOOP ||
                           errno == EIO || errno == ENAMETOOLONG;
        return fail(unreachable ? "PathNotFound" : "InvalidPath");
    }
    struct stat status;
    if (::lstat(real, &status) != 0) return fail(errno == ENOENT ? "PathNotFound" : "InvalidPath");
    if (!S_ISDIR(status.st_mode)) return fail("NotDirectory");
    // Compared as text, so the workspace must be given as a real path itself for this to match.
    if (workspace == real) return fail("PrimaryDirectory");
    return std::string(real);
}

Result<void> add_directory(std::vector<AdditionalDirectory>& directories, AdditionalDirectory directory) {
    auto same = std::ranges::find(directories, directory.path, &AdditionalDirectory::path);
    // A repeat only adds its marks: the first `written` stays, and it succeeds even with a full
    // list, as the limit is checked afterwards.
    if (same != directories.end()) {
        same->saved |= directory.saved;
        same->command_line |= directory.command_line;
        same->present |= directory.present;
        return {};
    }
    if (directories.size() == kMostAdditionalDirectories) return fail("TooManyDirectories");
    directories.push_back(std::move(directory));
    return {};
}

void activate_directories(std::vector<AdditionalDirectory>& directories, bool ignore_saved) {
    for (AdditionalDirectory& directory : directories)
        directory.active =
            directory.present && (directory.command_line || (directory.saved && !ignore_saved));
}

Result<std::vector<AdditionalDirectory>> merge_directories(const std::string& workspace,
                                                           const std::vector<std::string>& saved,
                                                           const std::vector<std::string>& command_line,
                                                           bool ignore_saved) {
    std::vector<AdditionalDirectory> out;
    for (const std::string& text : saved) {
        auto path = resolve_directory(workspace, text);
        // A saved folder that can't be reached stays in the list with `present` false. Any other
        // error, such as PrimaryDirectory, ends the merge.
        bool missing = !path && (path.error() == "PathNotFound" || path.error() == "NotDirectory");
        if (!path && !missing) return std::unexpected(std::move(path).error());
        TRY(add_directory(out,
                          {.path = missing ? join_path(text.starts_with('/') ? "" : workspace, text) : *path,
                           .written = text,
                           .saved = true,
                           .present = !missing}));
    }
    for (const std::string& text : command_line) {
        // Unlike a saved folder, one from the command line that is missing fails the whole merge.
        std::string path = TRY(resolve_directory(workspace, text));
        TRY(add_directory(out, {.path = path, .written = text, .command_line = true, .present = true}));
    }
    activate_directories(out, ignore_saved);
    return out;
}

}  // namespace zelk::config

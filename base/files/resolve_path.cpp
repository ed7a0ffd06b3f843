/*
 * Turns a path as somebody wrote it into a real one and checks that it stays inside the root.
 * resolve_path() first cleans the text with normal_path(), then real_place() follows the links and
 * compares the result with the root; for what doesn't exist yet, resolve_missing() does so with
 * the deepest folder that does. The root is compared as text, so it must itself be a real path.
 * open_resolved() then opens such a result without following any link, so one put there since is
 * noticed.
 */
#include "base/files/resolve_path.h"

#include <fcntl.h>
#include <limits.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <memory>
#include <vector>

#include "base/files/home.h"
#include "base/files/path.h"
#include "base/text/cut.h"

namespace zelk {
namespace {

constexpr int kMaxBrokenLinks = 16;

// Keeps `normal` either empty or starting with a slash and without one at the end. ".." takes off
// the last name as text, whatever links there are: "/a/b" with "../c" gives "/a/c". At the root it
// changes nothing.
void append_normal(std::string& normal, std::string_view path) {
    for (std::string_view part : split(path, '/')) {
        if (part.empty() || part == ".") continue;
        if (part == "..") {
            normal.resize(normal.rfind('/') == std::string::npos ? 0 : normal.rfind('/'));
            continue;
        }
        normal += '/';
        normal += part;
    }
}

Result<void> must_be_inside(std::string_view path, std::string_view root) {
    if (root.empty()) return fail("WorkspaceUnavailable");
    if (!is_inside(path, root)) return fail("PathOutsideWorkspace");
    return {};
}

// The target of a link, absolute; empty when the path is no link.
Result<std::string> link_target(const std::string& path) {
    std::string target(PATH_MAX, '\0');
    ssize_t size = ::readlink(path.c_str(), target.data(), target.size());
    // EINVAL means that something else than a link is there, ENOENT that nothing is.
    if (size < 0) return errno == EINVAL || errno == ENOENT ? Result<std::string>("") : fail_errno(errno);
    target.resize(static_cast<size_t>(size));
    // A relative target counts from the link's folder: "../x" in "/w/l" means "/x".
    return normal_path(parent_path(path), target);
}

// A broken link has no real path, yet what is written through it lands where it points to.
Result<void> links_stay_inside(std::string path, std::string_view root, int depth = 0) {
    if (depth > kMaxBrokenLinks) return fail("PathOutsideWorkspace");
    // Climbs until something real is found, and at each step looks into a broken link first. With
    // the root "/w" and "/w/out" pointing to the missing "/etc/new", the inner call climbs to
    // "/etc" and refuses it.
    for (;;) {
        auto real = real_path(path);
        if (real) return must_be_inside(*real, root);
        if (real.error() != "FileNotFound") return std::unexpected(real.error());
        std::string target = TRY(link_target(path));
        if (!target.empty()) TRY(links_stay_inside(std::move(target), root, depth + 1));
        // The root is its own parent, so the climb would never end.
        if (path == "/") return fail("FileNotFound");
        path = parent_path(path);
    }
}

// The real path of the deepest folder that exists, and what is missing below it.
Result<std::string> resolve_missing(const std::string& path, std::string_view root, bool anywhere) {
    // Must come before the climb below, which passes a broken link as if it were just a missing
    // name.
    if (!anywhere) TRY(links_stay_inside(path, root));
    std::string existing = path;
    for (;;) {
        auto real = real_path(existing);
        if (!real && real.error() == "FileNotFound" && existing != "/") {
            existing = parent_path(existing);
            continue;
        }
        std::string folder = TRY(std::move(real));
        if (!anywhere) TRY(must_be_inside(folder, root));
        // Starts with a slash: when "/w/l" leads to "/w/real", "/w/l/x/y" leaves "/x/y" and
        // becomes "/w/real/x/y".
        std::string_view missing = std::string_view(path).substr(existing == "/" ? 0 : existing.size());
        struct stat status;
        if (!missing.empty() && ::stat(folder.c_str(), &status) == 0 && !S_ISDIR(status.st_mode))
            return fail("NotDir");
        return join_path(folder, missing);
    }
}

Result<std::string> real_place(const std::string& path, std::string_view root, bool anywhere,
                               bool may_be_missing) {
    auto real = real_path(path);
    if (!real && may_be_missing && real.error() == "FileNotFound")
        return resolve_missing(path, root, anywhere);
    if (real && !anywhere) TRY(must_be_inside(*real, root));
    return real;
}

}  // namespace

Result<std::string> real_path(const std::string& path) {
    struct Free {
        void operator()(char* text) const { ::free(text); }
    };
    // Given no buffer, realpath() allocates one, which has to go back through free().
    std::unique_ptr<char, Free> real(::realpath(path.c_str(), nullptr));
    if (!real) return fail_errno(errno);
    return std::string(real.get());
}

bool is_inside(std::string_view path, std::string_view folder) {
    if (folder.empty() || !path.starts_with(folder)) return false;
    // The next character must be a slash, or "/workshop" would lie inside "/work". The root
    // already ends with one.
    return path.size() == folder.size() || folder.back() == '/' || path[folder.size()] == '/';
}

// The folder itself gives an empty path; a path outside comes back unchanged.
std::string_view relative_to(std::string_view folder, std::string_view path) {
    if (!is_inside(path, folder)) return path;
    path.remove_prefix(folder.size());
    if (path.starts_with('/')) path.remove_prefix(1);
    return path;
}

std::string normal_path(std::string_view folder, std::string_view path) {
    std::string normal;
    if (!path.starts_with('/')) append_normal(normal, folder);
    append_normal(normal, path);
    return normal.empty() ? "/" : normal;
}

Result<std::string> current_folder() {
    char path[PATH_MAX];
    if (!::getcwd(path, sizeof path)) return errno == ENOENT ? fail("CurrentFolderGone") : fail_errno(errno);
    if (path[0] != '/') return fail("CurrentFolderGone");  // "(unreachable)…": it lies outside of what we see
    return path;
}

Result<std::string> expand_home(std::string_view path) {
    if (!path.starts_with('~')) return std::string(path);
    // "~ana" would be another user's home, which isn't looked up.
    if (path.size() > 1 && path[1] != '/') return fail("InvalidPath");
    std::string home = home_folder();
    if (home.empty()) return fail("HomeNotSet");
    return join_path(home, path.substr(1));
}

Result<std::string> resolve_path(std::string_view root, std::string_view path, ResolveOptions options) {
    // A zero byte would end the path early in the system calls.
    if (path.empty() || path.find('\0') != path.npos) return fail("InvalidPath");
    std::string expanded(path);
    bool anywhere = false;
    if (options.reach == Reach::by_name) {
        expanded = TRY(expand_home(path));
        // A path that names a place outside, as "/etc/x", "~/x" or "../x" do, may lead anywhere.
        // One that looks inside must also stay inside once its links are followed.
        anywhere = expanded.starts_with('/') || !is_inside(normal_path(root, expanded), root);
    }
    if (!expanded.starts_with('/') && root.empty()) return fail("WorkspaceUnavailable");
    std::string normal = normal_path(root, expanded);
    // Otherwise only the folder is resolved and the last name kept, so the caller gets a link
    // itself and not its target. "/" has no last name, and the root's parent would count as
    // outside.
    if (options.follow_last || normal == "/" || normal == root)
        return real_place(normal, root, anywhere, options.may_be_missing);
    std::string folder(parent_path(normal));
    folder = TRY(real_place(folder, root, anywhere, options.may_be_missing));
    return join_path(folder, file_name(normal));
}

// Goes down from "/" name by name, with O_NOFOLLOW at each step. `flags` counts for the last name
// only and must not ask to create a file, as no mode is passed.
Result<Fd> open_resolved(const std::string& path, int flags) {
    Fd folder(::open("/", O_PATH | O_DIRECTORY | O_CLOEXEC));
    std::vector<std::string_view> names = split(path, '/');
    std::erase_if(names, [](std::string_view name) { return name.empty(); });
    // The path was "/" itself: "." opens it with the caller's flags.
    if (names.empty()) names.emplace_back(".");
    for (size_t i = 0; i < names.size(); ++i) {
        bool last = i + 1 == names.size();
        std::string name(names[i]);
        Fd next(::openat(folder.get(), name.c_str(),
                         O_NOFOLLOW | O_CLOEXEC | (last ? flags : O_PATH | O_DIRECTORY)));
        if (!next) {
            // fstatat() may overwrite errno.
            int reason = errno;
            struct stat status;
            // The kernel calls a link to a folder no folder here.
            if (reason == ENOTDIR &&
                ::fstatat(folder.get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
                S_ISLNK(status.st_mode))
                reason = ELOOP;
            return fail_errno(reason);
        }
        folder = std::move(next);
    }
    return folder;
}

}  // namespace zelk

/*
 * Finds the git repository around a folder from the files on disk. find_repository() climbs from
 * the folder towards "/" and asks repository_at() at each step, which takes a .git folder or
 * follows a .git file. with_git_dir() accepts the place only with a proper HEAD and with folders
 * for objects and refs. Above the start, counts_above() has to agree as well.
 */
#include "base/git/repository.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>

#include "base/files/file.h"
#include "base/files/owner.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/config.h"
#include "base/text/cut.h"

namespace zelk::git {
namespace {

constexpr size_t kMaxPointer = 4096;  // HEAD, commondir, a .git that is a file
constexpr std::string_view kWhiteSpace = " \t\r\n\v\f";

std::string read_pointer(const std::string& path) {
    // Missing, unreadable and too large all come out as empty text, which is_head() rejects.
    auto text = read_git_file(AT_FDCWD, path, kMaxPointer);
    return text ? text->value_or("") : "";
}

bool is_head(std::string_view head) {
    if (head.starts_with("ref:")) return trim(head.substr(4), kWhiteSpace).starts_with("refs/");
    // Counts the hex digits up to the first other character, so a line end behind the id does no
    // harm.
    auto digits = static_cast<size_t>(
        std::ranges::find_if_not(head, [](unsigned char c) { return std::isxdigit(c); }) - head.begin());
    return digits == 40 || digits == 64;
}

std::optional<Repository> with_git_dir(std::string git_dir) {
    if (!is_head(read_pointer(git_dir + "/HEAD"))) return {};
    std::string common = read_pointer(git_dir + "/commondir");
    // With nothing but white space find_last_not_of() gives npos, and npos + 1 is 0: the text
    // becomes empty, and git_dir is its own common folder.
    common.resize(common.find_last_not_of(kWhiteSpace) + 1);
    common = common.empty() ? git_dir : normal_path(git_dir, common);
    if (!is_folder(common + "/objects") || !is_folder(common + "/refs")) return {};
    return Repository{.git_dir = std::move(git_dir), .common_dir = std::move(common)};
}

}  // namespace

Result<std::optional<std::string>> read_git_file(int folder, const std::string& path, size_t max_bytes,
                                                 bool follow_link) {
    // O_NONBLOCK keeps a FIFO in the file's place from holding up the open. Without follow_link, a
    // link as the last part of the path fails with ELOOP, so it is an error and not a missing
    // file.
    Fd file(::openat(folder, path.c_str(),
                     O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY | (follow_link ? 0 : O_NOFOLLOW)));
    if (!file && (errno == ENOENT || errno == ENOTDIR)) return std::nullopt;
    if (!file) return fail_errno(errno);
    auto text = read_all(file.get(), max_bytes);
    if (text) return *std::move(text);
    return fail(text.error() == "StreamTooLong" ? "too_large" : "ReadFailed");
}

bool is_git_folder(const std::string& folder) { return with_git_dir(folder).has_value(); }

std::optional<Repository> repository_at(const std::string& folder) {
    std::string path = join_path(folder, ".git");
    struct stat status;
    // lstat() shows a link as a link, so a .git that is one fits neither case below and gives
    // nothing.
    if (::lstat(path.c_str(), &status) != 0) return {};
    std::optional<Repository> found;
    if (S_ISDIR(status.st_mode)) {
        found = with_git_dir(path);
    } else if (S_ISREG(status.st_mode)) {
        constexpr std::string_view kOpening = "gitdir: ";
        std::string pointer = read_pointer(path);
        pointer.resize(pointer.find_last_not_of(kWhiteSpace) + 1);
        if (!pointer.starts_with(kOpening) || pointer.size() == kOpening.size()) return {};
        found = with_git_dir(normal_path(folder, std::string_view(pointer).substr(kOpening.size())));
    }
    if (found) found->work_tree = folder;
    return found;
}

bool counts_above(const Repository& repository, const std::string& folder) {
    struct stat git, below;
    const std::string& tree = repository.work_tree;
    if (::lstat(join_path(tree, ".git").c_str(), &git) != 0) return false;
    const bool is_there = ::stat(folder.c_str(), &below) == 0;
    if (counts_for(git, is_there ? below.st_uid : ::geteuid())) return true;
    // Read without a repository, so the one in question has no say in whether it counts.
    return std::ranges::any_of(read_git_config({}).entries, [&](const GitConfigEntry& entry) {
        return entry.section == "safe" && entry.name == "directory" && entry.value &&
               (*entry.value == "*" || expand_home(*entry.value).value_or("") == tree);
    });
}

std::optional<Repository> find_repository(const std::string& folder) {
    std::string start = normal_path("/", folder);
    for (std::string_view here = start;; here = parent_path(here)) {
        auto found = repository_at(std::string(here));
        if (found && (here == start || counts_above(*found, start))) {
            // From "/r/a/b" with the repository in "/r" this leaves "/a/b", then "a/b". With "/"
            // as the work tree there is no slash to drop.
            std::string_view prefix = std::string_view(start).substr(here.size());
            found->prefix = prefix.starts_with('/') ? prefix.substr(1) : prefix;
            return found;
        }
        if (here == "/") return {};
    }
}

}  // namespace zelk::git

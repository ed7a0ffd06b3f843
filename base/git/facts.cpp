/*
 * Tells the branch, the GitHub repository and possible changes of a workspace from a few small
 * files in git's folder, without running git. collect_git_facts finds that folder, then reads
 * HEAD, the configuration and last the index, and looks at the deadline between these steps; when
 * time is up, it answers with what it has. What can't be read or understood is left out or counts
 * as not changed. current_branch finds the folder through find_repository instead, and so works
 * from deeper folders too.
 */
#include "base/git/facts.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

#include "base/files/path.h"
#include "base/git/big_endian.h"
#include "base/git/repository.h"
#include "base/text/cut.h"
#include "base/text/plain_name.h"
#include "base/text/take_start.h"

namespace zelk::git {
namespace {

constexpr size_t kMaxName = 4095, kMaxConfig = 16383, kSmallIndex = 16384;
constexpr uint32_t kMaxEntries = 32;

// A failed read and one that found nothing both come out as nothing; the callers don't tell them
// apart.
std::optional<std::string> read_small(const std::string& path, size_t max_bytes) {
    auto text = read_git_file(AT_FDCWD, path, max_bytes);
    return text ? *std::move(text) : std::nullopt;
}

std::string absolute_or_in(const std::string& folder, std::string_view path) {
    return path.starts_with('/') ? std::string(path) : join_path(folder, path);
}

// In a linked worktree `.git` is a file that holds `gitdir: PATH`; a relative path there starts at
// the workspace. Because of lstat, a `.git` that is a symbolic link is neither folder nor file
// here and gives an empty answer.
std::string git_folder_of(const std::string& workspace_root) {
    constexpr std::string_view kOpening = "gitdir:";
    std::string path = join_path(workspace_root, ".git");
    struct stat status;
    if (::lstat(path.c_str(), &status) != 0) return {};
    if (S_ISDIR(status.st_mode)) return path;
    if (!S_ISREG(status.st_mode)) return {};
    std::string text = read_small(path, kMaxName).value_or("");
    std::string_view pointer = trim(text);
    if (!pointer.starts_with(kOpening)) return {};
    pointer = trim(pointer.substr(kOpening.size()));
    return pointer.empty() ? "" : absolute_or_in(workspace_root, pointer);
}

// `ref: refs/heads/a/b` gives "a/b". A HEAD that holds an id gives "detached:" and its first 12
// digits, 21 characters together.
std::optional<std::string> branch_in(std::string_view head) {
    constexpr std::string_view kReference = "ref:", kBranches = "refs/heads/";
    head = trim(head);
    if (head.empty()) return {};
    if (!head.starts_with(kReference)) return "detached:" + std::string(head.substr(0, 12));
    head = trim(head.substr(kReference.size()));
    take_start(head, kBranches);
    return std::string(head);
}

bool is_repository_name(std::string_view name) {
    return is_plain_name(name, name.npos, "-.") && name != "." && name != "..";
}

std::optional<GitHubRepository> github_repository(std::string_view url) {
    const std::string host(kGitHubHost);
    std::string_view path;
    for (const std::string& opening :
         {"https://" + host + "/", "git@" + host + ":", "ssh://git@" + host + "/"})
        if (url.starts_with(opening)) path = trim(url.substr(opening.size()));
    if (path.ends_with(".git")) path.remove_suffix(4);
    // An address with none of the three openings leaves the path empty and ends here. The split is
    // at the first slash, so the `b/c` of `a/b/c` fails as a name.
    size_t slash = path.find('/');
    if (slash == path.npos || !is_repository_name(path.substr(0, slash)) ||
        !is_repository_name(path.substr(slash + 1)))
        return {};
    return GitHubRepository{std::string(path), std::string(path.substr(slash + 1))};
}

// The first address of the remote "origin". Other settings don't matter here, so their lines may be anything.
std::optional<GitHubRepository> origin(const std::string& common_folder) {
    std::string config = read_small(common_folder + "/config", kMaxConfig).value_or("");
    bool in_origin = false;
    for (std::string_view line : split(config, '\n')) {
        line = trim(line);
        if (line.starts_with('[')) {
            std::string_view inside = line.ends_with(']') ? trim(line.substr(1, line.size() - 2), " \t") : "";
            // For `[remote "origin"]` the brackets are gone by now; the first test makes sure that
            // there are 6 characters to skip.
            in_origin = inside.starts_with("remote") && trim(inside.substr(6), " \t") == "\"origin\"";
        } else if (size_t equals = line.find('='); in_origin && equals != line.npos && line[0] != '#' &&
                                                   line[0] != ';' && trim(line.substr(0, equals)) == "url") {
            // The first url decides, even when it isn't one of GitHub's; a later one isn't tried.
            return github_repository(trim(line.substr(equals + 1)));
        }
    }
    return {};
}

// Whether one of the few tracked files is known to have changed. An index that isn't
// understood knows nothing.
bool index_shows_change(const std::string& workspace_root, std::string_view index, Deadline deadline) {
    // What stands before the path in an entry: times, mode, size and the like, an object id of 20
    // bytes, and two bytes of flags at 60.
    constexpr size_t kFixed = 62;
    if (index.size() < 12 || !index.starts_with("DIRC")) return false;
    auto version = big_endian<uint32_t>(index, 4), count = big_endian<uint32_t>(index, 8);
    if (version < 2 || version > 3 || count > kMaxEntries) return false;
    for (size_t start = 12; count > 0; --count) {
        // The second test keeps the fixed fields of this entry within the index, so that the reads
        // below need no checks.
        if (deadline.passed() || start + kFixed >= index.size()) return false;
        auto flags = big_endian<uint16_t>(index, start + 60);
        if (flags & 0x3000) return true;  // a conflict
        // An extended entry has two more bytes of flags before its path, so the path wouldn't
        // start where it is sought.
        if (flags & 0x4000) return false;
        size_t end = index.find('\0', start + kFixed);
        if (end == index.npos) return false;
        std::string_view path = index.substr(start + kFixed, end - start - kFixed);
        // An absolute path or one with `..` would lead the lstat below out of the workspace.
        for (std::string_view name : split(path, '/'))
            if (name.empty() || name == "." || name == "..") return false;
        // The upper bits of the mode tell the type: 0100644 >> 12 is 8, a regular file. For a
        // symbolic link or a submodule the answer is "not known".
        if (big_endian<uint32_t>(index, start + 24) >> 12 != S_IFREG >> 12) return false;

        struct stat now;
        // Only a missing file is a change; after another error, such as a folder that may not be
        // entered, nothing is known.
        if (::lstat(join_path(workspace_root, path).c_str(), &now) != 0) return errno == ENOENT;
        if (!S_ISREG(now.st_mode)) return true;
        if (now.st_size != big_endian<uint32_t>(index, start + 36)) return true;
        if (now.st_mtim.tv_sec < 0 || now.st_mtim.tv_sec > UINT32_MAX) return false;
        if (now.st_mtim.tv_sec != big_endian<uint32_t>(index, start + 8) ||
            now.st_mtim.tv_nsec != big_endian<uint32_t>(index, start + 12))
            return true;
        // Entries are filled up with 1 to 8 zero bytes to a multiple of 8. With the path "file" an
        // entry has 62 + 4 = 66 bytes, and the next one starts 72 after it.
        start += (end - start) / 8 * 8 + 8;
    }
    return false;
}

bool is_dirty(const std::string& workspace_root, const std::string& git_folder, Deadline deadline) {
    struct stat status;
    for (const char* name :
         {"MERGE_HEAD", "CHERRY_PICK_HEAD", "REVERT_HEAD", "rebase-merge", "rebase-apply"}) {
        if (::lstat(join_path(git_folder, name).c_str(), &status) == 0) return true;
        // Only "not there" lets the search go on; any other error leaves the state unknown.
        if (errno != ENOENT) return false;
    }
    // Where git is writing, the index tells nothing.
    if (::lstat(join_path(git_folder, "index.lock").c_str(), &status) == 0 || errno != ENOENT) return false;
    std::string index = join_path(git_folder, "index");
    // The size is looked at before the read, so a large index costs one lstat.
    if (deadline.passed() || ::lstat(index.c_str(), &status) != 0 || !S_ISREG(status.st_mode) ||
        status.st_size > static_cast<off_t>(kSmallIndex))
        return false;
    return index_shows_change(workspace_root, read_small(index, kSmallIndex).value_or(""), deadline);
}

}  // namespace

std::optional<std::string> current_branch(const std::string& folder) {
    const auto repository = find_repository(folder);
    return repository ? branch_in(read_small(join_path(repository->git_dir, "HEAD"), kMaxName).value_or(""))
                      : std::nullopt;
}

GitFacts collect_git_facts(const std::string& workspace_root, Deadline deadline) {
    GitFacts facts;
    if (workspace_root.empty()) return facts;
    std::string folder = git_folder_of(workspace_root);
    if (folder.empty() || deadline.passed()) return facts;
    auto head = read_small(join_path(folder, "HEAD"), kMaxName);
    if (!head || deadline.passed()) return facts;
    facts.branch = branch_in(*head);
    std::string common = read_small(join_path(folder, "commondir"), kMaxName).value_or("");
    // HEAD and the index belong to the worktree, but the remotes stand in the folder that all
    // worktrees share. `commondir` leads there, relative to the worktree's git folder; without
    // that file both are the same folder.
    common = trim(common).empty() ? folder : absolute_or_in(folder, trim(common));
    if (!deadline.passed()) facts.github = origin(common);
    facts.dirty = !deadline.passed() && is_dirty(workspace_root, folder, deadline);
    return facts;
}

}  // namespace zelk::git

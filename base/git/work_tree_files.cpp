/*
 * Gathers the files and links of a work tree and sorts what it leaves out by the reason. find()
 * lets walk() collect paths by the ignore rules, then has workers ask may_hold() and read each
 * status, and last picks out the refused ones. walk() also fills ignored_ and repositories_ and
 * keeps in rules_ the ignore files it reads, each linked to the one above. look() answers for
 * single paths by the same may_hold(); folders_ keeps the first answer for a folder as long as the
 * object lives.
 */
#include "base/git/work_tree_files.h"

#include <fcntl.h>

#include <algorithm>
#include <atomic>
#include <cerrno>

#include "base/files/fd.h"
#include "base/files/path.h"
#include "base/git/project_rules.h"
#include "base/git/walk.h"
#include "base/sync/workers.h"
#include "base/text/cut.h"

namespace zelk::git {
namespace {

constexpr size_t kMostFiles = 2'000'000, kLongestPath = 4096, kShare = 512;

std::string joined(const std::vector<std::string>& lines) {
    std::string text;
    for (const std::string& line : lines) (text += line) += '\n';
    return text;
}

// Whether the rules ignore it or a folder above it, from `start` on.
bool is_ignored(const IgnoreRules& rules, std::string_view path, size_t start = 0) {
    // For a/b/c it asks for a, then a/b, both as folders, then for the file. The first match ends
    // it, so a rule can't bring back a file below an ignored folder.
    for (size_t slash = path.find('/', start); slash != path.npos; slash = path.find('/', slash + 1))
        if (IgnoreRules::ignores(&rules, path.substr(0, slash), true, false)) return true;
    return IgnoreRules::ignores(&rules, path, false, false);
}

// Git takes no such path.
bool names_git(std::string_view path) {
    // Whole parts are compared, whatever their case: a/.GIT/x is such a path, .gitignore isn't.
    for (size_t start = 0; start <= path.size();) {
        const size_t end = std::min(path.find('/', start), path.size());
        if (equal_ignoring_case(path.substr(start, end - start), ".git")) return true;
        start = end + 1;
    }
    return false;
}

}  // namespace

WorkTreeFiles::WorkTreeFiles(std::string work_tree, std::string below,
                             const std::vector<std::string>& excludes, bool (*refuses)(std::string_view))
    : work_tree_(std::move(work_tree)),
      below_(std::move(below)),
      excludes_("", joined(excludes), nullptr),
      refuses_(refuses) {}

bool WorkTreeFiles::may_hold(std::string_view path) const {
    // With `below_` src, src/a passes, but src2/a and src itself don't.
    if (!below_.empty() && !(path.starts_with(below_) && path.substr(below_.size()).starts_with('/')))
        return false;
    return !names_git(path) && !is_ignored(excludes_, path) && !(refuses_ && refuses_(path));
}

Result<void> WorkTreeFiles::walk(const std::string& folder, const IgnoreRules* above,
                                 std::vector<std::string>& paths, Deadline deadline, const Cancel& cancel) {
    const auto found = walk_workspace(
        join_path(work_tree_, folder),
        {.max_files = kMostFiles, .max_path_bytes = kLongestPath, .ignored = true, .deadline = deadline},
        cancel);
    // A walk that ran past the deadline is a Timeout, unless it was cancelled as well.
    if (!found) return fail(deadline.passed() && !cancel.requested() ? "Timeout" : found.error().name);
    if (found->truncated) return fail("TooManyFiles");
    for (std::string_view path : found->ignored) ignored_.push_back(join_path(folder, path));
    for (std::string_view path : found->repositories) repositories_.push_back(join_path(folder, path));
    // Behind the folder and its slash, 10 for src/build: the caller has already judged the folder
    // itself.
    const size_t start = folder.empty() ? 0 : folder.size() + 1;
    for (WalkedFile file(found->runs); file.next();) {
        std::string path = join_path(folder, file.path());
        if (above && is_ignored(*above, path, start))
            ignored_.push_back(std::move(path));
        else
            paths.push_back(std::move(path));  // find() asks may_hold(), by many threads
    }

    // Outside a repository the walk passes over folders such as "build". Here only ignore rules decide.
    for (std::string_view name : found->skipped) {
        const std::string path = join_path(folder, name);
        struct stat status;
        if (::lstat(join_path(work_tree_, path).c_str(), &status) != 0) continue;
        const bool is_folder = S_ISDIR(status.st_mode);
        const IgnoreRules* rules = above;
        // Reads the ignore files from `folder` down to the parent of `path`, not that of `path`
        // itself. For src/dist in the top folder these are the ones of "" and src.
        for (size_t end = folder.size(); end != path.npos; end = path.find('/', end + 1)) {
            const std::string here = path.substr(0, end);
            const Fd opened(::open(join_path(work_tree_, here).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
            if (!opened) continue;
            // rules_ is a deque because each set of rules points to the one above it, and
            // emplace_back() leaves a deque's elements where they are.
            if (const auto text = read_ignore_file(opened.get()); text && *text)
                rules = &rules_.emplace_back(here.empty() ? "" : here + "/", **text, rules);
        }
        // What the excludes name is dropped here without an entry in ignored_.
        if (names_git(path) || IgnoreRules::ignores(&excludes_, path, is_folder, false)) continue;
        if (rules && IgnoreRules::ignores(rules, path, is_folder, false))
            ignored_.push_back(path);
        else if (is_folder)
            TRY(walk(path, rules, paths, deadline, cancel));
        else if (S_ISREG(status.st_mode) || S_ISLNK(status.st_mode))
            paths.push_back(path);
    }
    return {};
}

Result<std::vector<WorkTreeFiles::File>> WorkTreeFiles::find(Deadline deadline, const Cancel& cancel) {
    refused_.clear();
    ignored_.clear();
    repositories_.clear();
    // A missing folder is an empty answer and no error; one that can't be read goes on to the
    // walk.
    if (look_at_folder(below_) == Look::gone) return {};
    std::vector<std::string> paths;
    TRY(walk(below_, nullptr, paths, deadline, cancel));
    // Paths from folders that the first walk skipped come last, such as build/x behind src/a.
    if (!std::ranges::is_sorted(paths)) std::ranges::sort(paths);
    std::ranges::sort(ignored_);
    std::vector<File> files(paths.size());
    std::atomic<size_t> next = 0;
    // Rounded up: 513 paths make two shares. A worker takes the next share from `next` and writes
    // just the entries of files and paths that belong to it, so no lock is needed.
    const size_t shares = (paths.size() + kShare - 1) / kShare;
    run_workers(static_cast<unsigned>(std::clamp<size_t>(shares, 1, processor_count())), [&](unsigned) {
        const Fd top(::open(work_tree_.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        auto look_at = [&](const std::string& path, struct stat& status) {
            return top ? ::fstatat(top.get(), path.c_str(), &status, AT_SYMLINK_NOFOLLOW)
                       : ::lstat(join_path(work_tree_, path).c_str(), &status);
        };
        for (size_t share = next++; share < shares; share = next++)
            for (size_t i = share * kShare; i < std::min(paths.size(), (share + 1) * kShare); ++i) {
                if (!may_hold(paths[i])) {
                    // Emptied when `refuses_` isn't the reason; a refused path keeps its name for
                    // the loop behind the workers.
                    if (!refuses_ || !refuses_(paths[i])) paths[i].clear();
                    continue;  // what is left of them was refused
                }
                if (look_at(paths[i], files[i].status) == 0 &&
                    (S_ISREG(files[i].status.st_mode) || S_ISLNK(files[i].status.st_mode)))
                    files[i].path = std::move(paths[i]);
            }
    });
    // A path whose file vanished kept its name too, so `refuses_` is asked again. Going by index
    // keeps refused_ sorted.
    for (size_t i = 0; i < paths.size(); ++i)
        if (refuses_ && files[i].path.empty() && !paths[i].empty() && refuses_(paths[i]))
            refused_.push_back(std::move(paths[i]));
    std::erase_if(files, [](const File& file) { return file.path.empty(); });  // gone meanwhile
    return files;
}

WorkTreeFiles::Look WorkTreeFiles::look_at_folder(std::string_view path) {
    if (path.empty()) return Look::there;
    if (const auto known = folders_.find(path); known != folders_.end()) return known->second;
    // Parents first: once one is gone or unknown, its answer holds for what lies below, and lstat
    // isn't asked.
    Look look = look_at_folder(parent_path(path));
    struct stat status;
    if (look == Look::there) {
        if (::lstat(join_path(work_tree_, path).c_str(), &status) == 0)
            look = S_ISDIR(status.st_mode) ? Look::there : Look::gone;
        else
            look = errno == ENOENT || errno == ENOTDIR ? Look::gone : Look::unknown;
    }
    folders_.emplace(path, look);
    return look;
}

WorkTreeFiles::Look WorkTreeFiles::look(const std::string& path, struct stat& status) {
    if (!may_hold(path)) return Look::gone;
    // Has to come before lstat, which would follow a link in the middle of the path.
    if (const Look above = look_at_folder(parent_path(path)); above != Look::there) return above;
    if (::lstat(join_path(work_tree_, path).c_str(), &status) != 0)
        return errno == ENOENT || errno == ENOTDIR ? Look::gone : Look::unknown;
    if (S_ISDIR(status.st_mode)) return Look::folder;
    return S_ISREG(status.st_mode) || S_ISLNK(status.st_mode) ? Look::there : Look::gone;
}

}  // namespace zelk::git

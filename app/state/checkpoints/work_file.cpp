/*
 * Reads and writes single files of a work tree in git's terms: a mode and the id of the content.
 * Files are reached through open folders, not whole paths. A write goes in steps: write_work_entry
 * fills a new file beside the old one, sync_files can bring many to the disk at once, and
 * name_fresh_file gives a name to one that has none. None of these steps replaces the old file.
 */
#include "app/state/checkpoints/work_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>

#include "base/files/file.h"
#include "base/files/user_file.h"
#include "base/git/object_id.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/number.h"

namespace zelk::app {
namespace {

constexpr int64_t kClockTick = 10;  // by so many milliseconds the time of a file may lag
// Files are read up to 20 MiB, and at most 16 are synced at a time.
constexpr size_t kLargestRead = 20 << 20, kSyncs = 16;
// The modes that git gives a link, an executable and a plain file.
constexpr std::string_view kLink = "120000", kProgram = "100755", kPlain = "100644";

}  // namespace

Result<Folder> open_work_folder(const Folder& work_tree, const std::string& path, bool create) {
    // A copy of the descriptor, so that the result can be closed while work_tree stays open.
    Folder at(Fd(::fcntl(work_tree.fd(), F_DUPFD_CLOEXEC, 0)));
    if (path.empty()) return at;
    for (std::string_view part : split(path, '/')) {
        const std::string name(part);
        // At any depth and in any case: "src/.GIT/x" is refused too.
        if (equal_ignoring_case(name, ".git")) return fail("BadPathName");
        if (create && ::mkdirat(at.fd(), name.c_str(), 0777) != 0 && errno != EEXIST)
            return fail_errno(errno);
        Folder next = TRY(at.folder(name));
        at = std::move(next);
    }
    return at;
}

// Absent means that git would have no file here, which includes a folder in its place. What exists
// but can't be read, or is a socket or the like, is unusable.
WorkEntry read_work_entry(const Folder& folder, const std::string& name, bool sha256_objects) {
    WorkEntry entry{.kind = WorkEntry::Kind::unusable};
    if (equal_ignoring_case(name, ".git")) return entry;  // a file in some work trees
    const auto status = folder.status(name);
    if (!status) {
        if (status.error() == "FileNotFound") entry.kind = WorkEntry::Kind::absent;
        return entry;
    }
    if (S_ISLNK(status->st_mode)) {
        char target[PATH_MAX];
        const ssize_t size = ::readlinkat(folder.fd(), name.c_str(), target, sizeof target);
        if (size < 0) return entry;
        // readlinkat writes no closing zero, so the size marks the end.
        entry.bytes.assign(target, static_cast<size_t>(size));
        entry.state.mode = kLink;
    } else if (S_ISREG(status->st_mode)) {
        auto bytes = read_file(folder, name, kLargestRead);
        if (!bytes) return entry;
        entry.bytes = *std::move(bytes);
        entry.state.mode = status->st_mode & S_IXUSR ? kProgram : kPlain;
    } else {
        if (S_ISDIR(status->st_mode)) entry.kind = WorkEntry::Kind::absent;
        return entry;
    }
    entry.state.id = git::blob_id(entry.bytes, sha256_objects);
    entry.kind = WorkEntry::Kind::content;
    return entry;
}

// Empty if the file system has no birth times. With a checkpoint of 5000 ms, a file born at 4995
// isn't older, as its clock may lag; one born at 4989 is.
std::optional<bool> is_older(int folder, const std::string& name, std::string_view checkpoint) {
    struct statx status;
    const int64_t made = take_number<int64_t>(checkpoint).value_or(0);
    if (::statx(folder, name.c_str(), AT_SYMLINK_NOFOLLOW, STATX_BTIME, &status) != 0 ||
        !(status.stx_mask & STATX_BTIME))
        return {};
    return status.stx_btime.tv_sec * 1000 + status.stx_btime.tv_nsec / 1'000'000 < made - kClockTick;
}

Result<FreshFile> write_work_entry(const Folder& folder, const std::string& fresh, const std::string& name,
                                   std::string_view mode, std::string_view bytes) {
    if (mode == kLink) {
        const std::string target(bytes);
        if (::symlinkat(target.c_str(), folder.fd(), fresh.c_str()) != 0) return fail_errno(errno);
        return FreshFile{{}, true};
    }
    // A file without a name vanishes by itself if the work breaks off. Where that can't be had, it
    // gets the fresh name at once.
    FreshFile made{Fd(::openat(folder.fd(), ".", O_TMPFILE | O_WRONLY | O_CLOEXEC, 0666))};
    if (!made.file) made = {TRY(folder.file(fresh, O_WRONLY | O_CREAT | O_EXCL, 0666)), true};
    auto write = [&]() -> Result<void> {
        TRY(write_all(made.file.get(), bytes));
        // The old file's rights come first, as the mode below adjusts them.
        if (const auto old = folder.status(name); old && S_ISREG(old->st_mode)) {
            const Fd now(::openat(folder.fd(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
            TRY(take_rights(made.file.get(), now.get()));
        }
        struct stat status;
        if (::fstat(made.file.get(), &status) != 0) return fail_errno(errno);
        mode_t rights = status.st_mode & 0777;
        if (mode == kProgram)
            rights |= S_IXUSR | (rights & (S_IRGRP | S_IROTH)) >> 2;
        else
            rights &= ~static_cast<mode_t>(S_IXUSR | S_IXGRP | S_IXOTH);
        if (::fchmod(made.file.get(), rights) != 0) return fail_errno(errno);
        return {};
    };
    if (auto written = write(); !written) {
        if (made.named) (void)folder.remove_file(fresh);
        return std::unexpected(written.error());
    }
    return made;
}

Result<void> name_fresh_file(const Folder& folder, const FreshFile& made, const std::string& fresh) {
    if (made.named) return {};
    const std::string open = "/proc/self/fd/" + std::to_string(made.file.get());
    // The path in /proc is a link to the open file; without the flag, linkat would take the link
    // itself.
    if (::linkat(AT_FDCWD, open.c_str(), folder.fd(), fresh.c_str(), AT_SYMLINK_FOLLOW) == 0) return {};
    return fail_errno(errno);
}

std::vector<Result<void>> sync_files(const std::vector<int>& files) {
    std::vector<Result<void>> results(files.size());
    std::atomic<size_t> next = 0;
    auto work = [&] {
        // Each index goes to one thread, so the results need no lock. A negative descriptor, as
        // for a link, counts as synced.
        for (size_t i = next++; i < files.size(); i = next++)
            if (files[i] >= 0 && ::fdatasync(files[i]) != 0) results[i] = fail_errno(errno);
    };
    // The disk takes many at once as fast as one.
    std::vector<Thread> threads;
    // This thread works too: 40 files get 15 more threads, a single file none. If one can't start,
    // the others do its share.
    while (threads.size() + 1 < std::min(kSyncs, files.size())) {
        auto thread = Thread::start("undo-sync", work);
        if (!thread) break;
        threads.push_back(*std::move(thread));
    }
    work();
    threads.clear();  // waits for them
    return results;
}

}  // namespace zelk::app

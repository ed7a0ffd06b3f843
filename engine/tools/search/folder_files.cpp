/*
 * Shares the files below a folder among threads and opens them within the limits of the scope.
 * list() has to come before read(); each worker then takes whole runs of candidates from a common
 * counter and steps through those that the glob and the permissions let pass.
 */
#include "engine/tools/search/folder_files.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/sync/workers.h"
#include "engine/tools/search/candidates.h"

namespace zelk::tools {
namespace {

constexpr unsigned kMaxThreads = 8;
constexpr size_t kFewFiles = 64;  // not worth a second thread
// O_NONBLOCK keeps the opening of a named pipe from waiting for a writer.
constexpr int kOpen = O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK;

}  // namespace

Result<void> FolderFiles::list() {
    candidates_ = TRY(list_candidates(scope_.workspace_root, scope_.root, false, cancel_));
    return {};
}

void FolderFiles::read(const std::function<void(Share&)>& work) {
    unsigned threads = candidates_.count < kFewFiles ? 1 : std::min(processor_count(), kMaxThreads);
    run_workers(threads, [&](unsigned) {
        Share share(*this);
        work(share);
    });
}

// O_PATH is enough for a base that openat starts from. If this fails, next() returns false at
// once.
FolderFiles::Share::Share(FolderFiles& files)
    : files_(files), root_(::open(files.scope_.root.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)) {}

bool FolderFiles::Share::next() {
    for (;;) {
        while (file_.next())
            if (files_.is_wanted(path()) && files_.may_read(path())) return true;
        // Stopping is checked before a run is claimed, not within one, so a claimed run is
        // finished and no gap is left before it.
        if (!root_ || files_.cancel_.requested() || files_.stopped_) return false;
        const auto& runs = files_.candidates_.runs;
        const size_t run = files_.next_run_++;
        if (run >= runs.size()) return false;
        file_ = git::WalkedFile({&runs[run], 1});
    }
}

Result<Fd> FolderFiles::Share::open() const { return open_in_scope(files_.scope_, root_.get(), path()); }

bool FolderFiles::is_wanted(const std::string& path) const {
    return !scope_.include || scope_.include->matches(scope_.include_from + path);
}

bool FolderFiles::may_read(const std::string& path) const {
    return scope_.readable.all() || scope_.readable.contains(join_path(scope_.root, path));
}

// Needs the candidates, so it has to be called before take_candidates() moves them out.
uint64_t FolderFiles::held_back() const {
    uint64_t count = 0;
    if (!scope_.readable.all())
        for (git::WalkedFile file(candidates_.runs); file.next();)
            count += is_wanted(file.path()) && !may_read(file.path());
    return count;
}

Result<Fd> open_in_scope(const SearchScope& scope, int root, const std::string& path) {
    Fd opened(::openat(root, path.c_str(), kOpen | O_NOFOLLOW));
    if (opened) return opened;
    // With O_NOFOLLOW, ELOOP means that the last part of the path is a link. Its target then has
    // to pass the workspace and permission checks itself, as next() asked only about the link's
    // own path.
    if (errno != ELOOP) return fail_errno(errno);
    std::string real = TRY(resolve_path("/", join_path(scope.root, path)));
    if (!is_inside(real, scope.workspace_root)) return fail("PathOutsideWorkspace");
    if (!scope.readable.contains(real)) return fail("PermissionRequired");
    return open_resolved(real, kOpen);
}

Result<Fd> open_root_file(const SearchScope& scope) {
    Fd file = TRY(open_resolved(scope.root, kOpen));
    struct stat status;
    // Asks the open descriptor rather than the path, so the file checked is the one that will be
    // read.
    if (::fstat(file.get(), &status) != 0) return fail_errno(errno);
    if (!S_ISREG(status.st_mode)) return fail("NotRegularFile");
    return file;
}

}  // namespace zelk::tools

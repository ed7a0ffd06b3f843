#include "engine/tools/search/grep.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <mutex>

#include "base/files/fd.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/sync/workers.h"
#include "base/trace/trace.h"
#include "engine/tools/search/candidates.h"

namespace zelk::tools {
namespace {

constexpr unsigned kMaxThreads = 8;
constexpr size_t kFewFiles = 64;  // not worth a second thread
constexpr int kOpen = O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK;

size_t most_to_keep(const GrepQuery& query) { return query.only_count ? 0 : kMaxCollected; }

// All files of a folder, by several threads.
class FolderScan {
public:
    FolderScan(const GrepQuery& query, const Cancel& cancel) : query_(query), cancel_(cancel) {}

    Result<GrepFound> run();

private:
    struct Hit {
        std::string path;
        FoundLines found;
    };
    void work();
    bool is_wanted(const git::WalkedFile& file) const {
        return !query_.include || query_.include->matches(file.path());
    }
    bool may_read(const git::WalkedFile& file) const {
        return query_.readable.all() || query_.readable.contains(join_path(query_.root, file.path()));
    }
    Result<Fd> open(int root, const git::WalkedFile& file) const;

    const GrepQuery& query_;
    const Cancel& cancel_;
    const Literal wanted_{query_.pattern, query_.ignore_case};
    git::WalkResult candidates_;
    std::atomic<size_t> next_ = 0, collected_ = 0;
    std::mutex mutex_;
    std::vector<Hit> hits_;
};

Result<GrepFound> FolderScan::run() {
    candidates_ = TRY(list_candidates(query_.root, false, cancel_));
    unsigned threads = candidates_.count < kFewFiles ? 1 : std::min(processor_count(), kMaxThreads);
    run_workers(threads, [this](unsigned) { work(); });
    if (cancel_.requested()) return fail("Cancelled");

    GrepFound result;
    std::ranges::sort(hits_, {}, &Hit::path);
    for (Hit& hit : hits_) {
        if (!query_.only_count && result.lines + hit.found.count >= kMaxCollected) {
            hit.found.count = kMaxCollected - result.lines;
            hit.found.lines.resize(hit.found.count);
            result.capped = true;
        }
        result.lines += hit.found.count;
        result.files.emplace_back(join_path(query_.root, hit.path), std::move(hit.found));
        if (result.capped) break;
    }
    // Counted here, since a search that has enough lines ends early.
    if (!query_.readable.all())
        for (git::WalkedFile file(candidates_.runs); file.next();)
            result.held_back += is_wanted(file) && !may_read(file);
    result.candidates = std::move(candidates_);
    return result;
}

// The runs are taken in order, and each is finished: what is done is always the beginning of the list.
void FolderScan::work() {
    Fd root(::open(query_.root.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    LineScanner scanner(wanted_, most_to_keep(query_));
    std::vector<Hit> hits;
    while (root && !cancel_.requested() && (query_.only_count || collected_ < kMaxCollected)) {
        size_t run = next_++;
        if (run >= candidates_.runs.size()) break;
        for (git::WalkedFile file({&candidates_.runs[run], 1}); file.next();) {
            if (!is_wanted(file) || !may_read(file)) continue;
            auto opened = open(root.get(), file);
            auto found = opened ? scanner.scan(opened->get(), file.path()) : std::unexpected(opened.error());
            if (!found) {
                trace("tool", "{} is not searched: {}", file.path(), found.error().name);
            } else if (found->count) {
                collected_ += found->lines.size();
                hits.emplace_back(file.path(), *std::move(found));
            }
        }
    }
    std::lock_guard lock(mutex_);
    std::ranges::move(hits, std::back_inserter(hits_));
}

Result<Fd> FolderScan::open(int root, const git::WalkedFile& file) const {
    if (!file.is_link()) {
        Fd opened(::openat(root, file.path().c_str(), kOpen | O_NOFOLLOW));
        if (opened) return opened;
        return fail_errno(errno);
    }
    std::string real = TRY(resolve_path("/", join_path(query_.root, file.path())));
    if (!is_inside(real, query_.workspace_root)) return fail("PathOutsideWorkspace");
    if (!query_.readable.contains(real)) return fail("PermissionRequired");
    return open_resolved(real, kOpen);
}

}  // namespace

Result<GrepFound> grep_folder(const GrepQuery& query, const Cancel& cancel) {
    return FolderScan(query, cancel).run();
}

Result<GrepFound> grep_file(const GrepQuery& query) {
    GrepFound result;
    if (query.include && !query.include->matches(relative_to(query.workspace_root, query.root)))
        return result;
    Fd file = TRY(open_resolved(query.root, kOpen));
    Literal wanted(query.pattern, query.ignore_case);
    FoundLines found = TRY(LineScanner(wanted, most_to_keep(query)).scan(file.get(), query.root));
    result.lines = found.count;
    result.capped = !query.only_count && found.count >= kMaxCollected;
    if (found.count) result.files.emplace_back(query.root, std::move(found));
    return result;
}

}  // namespace zelk::tools

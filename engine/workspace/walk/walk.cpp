/*
 * Lists the files of a project by reading its folders on several threads and putting the results
 * in order on one. Walk::scan reads a folder, drops what doesn't belong, sorts the rest and queues
 * the folders below it as new FolderScans. The calling thread starts alone and others join once
 * enough folders wait; from then on they pass work along through shared_, guarded by mutex_. When
 * all are done, collect goes down the tree of entries and fills the result, whose paths are views
 * into the workers' text stores.
 */
#include "engine/workspace/walk/walk.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <cstddef>
#include <cstring>
#include <deque>
#include <mutex>
#include <ranges>

#include "base/files/fd.h"
#include "base/sync/workers.h"
#include "base/trace/trace.h"
#include "engine/workspace/walk/project_rules.h"

namespace zelk::workspace {
namespace {

constexpr unsigned kMaxThreads = 8;
constexpr size_t kFoldersForThreads = 16;  // fewer are read before a second thread has started

constexpr std::array<std::string_view, 8> kLeftBehind{".git",  ".zig-cache", "zig-out", "node_modules",
                                                      ".next", "dist",       "build",   "coverage"};

struct FolderScan;
struct Entry {
    std::string_view path;  // relative to the repository; a folder's ends with a slash, and so sorts right
    unsigned char type{};   // DT_REG, DT_LNK or DT_DIR
    bool ignored{};         // but with tracked files in it
    // Null for files, and for folders that were not queued because the walk was full; collect
    // passes over the latter.
    FolderScan* folder{};
    bool is_folder() const { return type == DT_DIR; }
};
struct FolderScan {
    std::string_view path;
    const IgnoreRules* rules{};
    bool ignored{};  // read only for the tracked files in it
    std::vector<Entry> entries;
};

// What one thread works with alone.
struct Worker {
    Fd root;
    bool working = false;
    std::vector<FolderScan*> waiting;  // the last one is next
    std::vector<Entry> entries;        // of the folder that is read now
    bool holds_git = false, holds_rules = false;
    std::vector<std::string_view> skipped;
    TextStore texts;
    // Deques, because entries, queues and the rules further down point to the elements, and
    // appending to a deque leaves those where they are.
    std::deque<FolderScan> folders;
    std::deque<IgnoreRules> rules;
    // The kernel writes whole dirent64 records here, which are read in place; hence the alignment.
    alignas(8) std::array<char, 32 << 10> names;
};

bool is_hidden(std::string_view name) { return name.size() > 1 && name[0] == '.'; }

class Walk {
public:
    Walk(const std::string& root, const WalkOptions& options, const Cancel& cancel)
        : root_(root), options_(options), cancel_(cancel), project_(root) {}
    Result<WalkResult> run();

private:
    bool open_root(Worker& worker) const;
    void work(Worker& worker);
    void work_alone(Worker& worker);
    bool take_folders(Worker& worker);
    void share_folders(Worker& worker);

    void scan(Worker& worker, FolderScan& folder);
    bool read_names(Worker& worker, const FolderScan& folder, int fd);
    void add_entry(Worker& worker, const FolderScan& folder, int fd, std::string_view name,
                   unsigned char type);
    bool belongs(Entry& entry, const FolderScan& folder, const IgnoreRules* rules);
    const IgnoreRules* rules_in(Worker& worker, const FolderScan& folder, int fd);
    bool is_other_repository(const FolderScan& folder) const;
    void add_folders(Worker& worker, FolderScan& folder, const IgnoreRules* rules);
    void note_unreadable(const FolderScan& folder, std::string_view reason);

    // A folder's own path is as long as that of the root at least.
    std::string_view below_root(std::string_view path) const { return path.substr(project_.prefix().size()); }
    void collect(const FolderScan& folder, WalkResult& result) const;

    // References, so a Walk must not outlive the arguments of walk_workspace.
    const std::string& root_;
    const WalkOptions& options_;
    const Cancel& cancel_;
    const ProjectRules project_;
    std::deque<Worker> workers_;

    std::mutex mutex_;  // of the next three
    std::condition_variable changed_;
    std::vector<FolderScan*> shared_;
    unsigned working_ = 0;

    // Changed under the mutex, but work() reads it without, as a mere hint.
    std::atomic<unsigned> idle_ = 0;
    std::atomic<bool> stopped_ = false, incomplete_ = false, full_ = false;
    std::atomic<size_t> found_ = 0, too_long_ = 0;
};

Result<WalkResult> Walk::run() {
    // This reference stays good while more workers are added, as workers_ is a deque.
    Worker& first = workers_.emplace_back();
    if (!root_.starts_with('/') || !open_root(first)) return fail("RootUnavailable");
    const FolderScan& top = first.folders.emplace_back(project_.prefix(), project_.rules());
    first.waiting.push_back(&first.folders.front());
    work_alone(first);
    if (!first.waiting.empty()) {
        unsigned count = std::min(processor_count(), kMaxThreads);
        while (workers_.size() < count) workers_.emplace_back();
        // Set before the threads start. Otherwise another worker could find nobody working and
        // nothing shared, and leave before the first one has shared a folder.
        first.working = true;
        working_ = 1;
        run_workers(count, [&](unsigned number) {
            Worker& worker = workers_[number];
            // A worker that can't open the root just stays out. It was never counted as working,
            // so the others don't wait for it.
            if (number == 0 || open_root(worker)) work(worker);
        });
    }
    // The deadline is asked once more here, so a walk that finished but took too long fails as
    // well.
    if (stopped_ || cancel_.requested() || options_.deadline.passed()) return fail("Cancelled");

    WalkResult result{.too_long = too_long_,
                      .in_repository = project_.in_repository(),
                      .incomplete = incomplete_ || project_.incomplete(),
                      .truncated = full_};
    result.files.reserve(std::min<size_t>(found_, options_.max_files));
    collect(top, result);
    for (Worker& worker : workers_) {
        result.skipped.insert(result.skipped.end(), worker.skipped.begin(), worker.skipped.end());
        // The views in files and skipped point into these stores, so they have to go along with
        // the result.
        result.texts.push_back(std::move(worker.texts));
    }
    std::ranges::sort(result.skipped);
    return result;
}

bool Walk::open_root(Worker& worker) const {
    worker.root = Fd(::open(root_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return static_cast<bool>(worker.root);
}

// Stops with folders still waiting when there are enough for threads, which is how run() knows to
// start them.
void Walk::work_alone(Worker& worker) {
    while (!worker.waiting.empty() && worker.waiting.size() < kFoldersForThreads && !stopped_) {
        FolderScan* next = worker.waiting.back();
        worker.waiting.pop_back();
        scan(worker, *next);
    }
}

void Walk::work(Worker& worker) {
    do {
        while (!worker.waiting.empty() && !stopped_) {
            FolderScan* next = worker.waiting.back();
            worker.waiting.pop_back();
            scan(worker, *next);
            // A stale value only puts the sharing off until the next folder. Of three waiting
            // folders one is given away, and a single one is kept.
            if (idle_.load(std::memory_order_relaxed) && worker.waiting.size() > 1) share_folders(worker);
        }
    } while (take_folders(worker));
}

// The older half: it lies higher in the tree, with more below it.
void Walk::share_folders(Worker& worker) {
    auto half = worker.waiting.begin() + static_cast<ptrdiff_t>(worker.waiting.size() / 2);
    std::lock_guard lock(mutex_);
    shared_.insert(shared_.end(), worker.waiting.begin(), half);
    worker.waiting.erase(worker.waiting.begin(), half);
    changed_.notify_all();
}

// Waits for folders of others; false when there will be none any more.
bool Walk::take_folders(Worker& worker) {
    std::unique_lock lock(mutex_);
    // A worker that has just started has not been counted yet, so there is nothing to take back.
    if (worker.working) --working_;
    ++idle_;
    // Only a working thread can share folders; with none working and nothing shared, there is
    // nothing more to come.
    changed_.wait(lock, [&] { return stopped_ || !shared_.empty() || working_ == 0; });
    worker.working = !stopped_ && !shared_.empty();
    if (worker.working) {
        // An equal part, rounded up: with 10 folders and 4 idle threads the first takes 3, the
        // next 3 of 7, then 2 and 2. This thread counts as idle here, so the divisor is at least
        // one.
        size_t part = (shared_.size() + idle_ - 1) / idle_;
        worker.waiting.assign(shared_.end() - static_cast<ptrdiff_t>(part), shared_.end());
        shared_.resize(shared_.size() - part);
        ++working_;
    } else {
        // Wakes the others, so that they see the end too. After a stop this is also what reaches
        // the threads that wait.
        changed_.notify_all();
    }
    --idle_;
    return worker.working;
}

void Walk::note_unreadable(const FolderScan& folder, std::string_view reason) {
    trace("indexer", "{}/{}: {}", root_, below_root(folder.path), reason);
    incomplete_ = true;
}

void Walk::scan(Worker& worker, FolderScan& folder) {
    if (cancel_.requested() || options_.deadline.passed()) stopped_ = true;
    if (stopped_ || full_) return;

    std::string path(below_root(folder.path));
    Fd opened;
    if (!path.empty()) {
        // O_NOFOLLOW keeps the walk out of a folder that was replaced by a link after its name was
        // read.
        opened =
            Fd(::openat(worker.root.get(), path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (!opened) return note_unreadable(folder, error_from_errno(errno).name);
    }
    int fd = path.empty() ? worker.root.get() : opened.get();
    // After a failure the names read so far are still used; the result is only marked incomplete.
    if (!read_names(worker, folder, fd)) note_unreadable(folder, error_from_errno(errno).name);
    // The root is exempt, since its own .git is no sign of another repository. A folder left here
    // keeps no entries and so adds no files.
    if (worker.holds_git && !path.empty() && is_other_repository(folder)) return;
    // Needs holds_rules from read_names and must come before belongs, since a folder's own ignore
    // file applies to its entries.
    const IgnoreRules* rules = rules_in(worker, folder, fd);

    size_t kept = 0, files = 0;
    for (Entry& entry : worker.entries) {
        if (!belongs(entry, folder, rules)) continue;
        files += !entry.is_folder();
        worker.entries[kept++] = entry;
    }
    worker.entries.resize(kept);
    // With its slash, the folder "a/" sorts after the file "a.b", just as "a/x" does. That is why
    // collect gets whole paths in byte order without sorting them again.
    std::ranges::sort(worker.entries, {}, &Entry::path);
    folder.entries.assign(worker.entries.begin(), worker.entries.end());
    // Far above the limit the rest can't be among the first any more.
    if ((found_ += files) > 4 * options_.max_files) full_ = true;
    if (!full_) add_folders(worker, folder, rules);
}

bool Walk::belongs(Entry& entry, const FolderScan& folder, const IgnoreRules* rules) {
    std::string_view name = entry.path;
    if (entry.is_folder()) name.remove_suffix(1);
    // Inside an ignored folder everything is ignored without asking the rules. If "build/" is
    // ignored but "build/keep" is tracked, the folder is read and that file is kept, while its
    // untracked neighbours are dropped.
    entry.ignored =
        folder.ignored || IgnoreRules::ignores(rules, name, entry.is_folder(), project_.ignore_case());
    if (entry.ignored) {
        // Git goes on tracking what it tracks.
        if (!project_.in_repository()) return false;
        const TrackedPaths& tracked = project_.tracked();
        if (!(entry.is_folder() ? tracked.has_any_in(name) : tracked.has_file(name))) return false;
    }
    // Measured without the slash. A folder that is too long counts once, and what lies in it is
    // never read or counted.
    if (below_root(name).size() <= options_.max_path_bytes) return true;
    ++too_long_;
    return false;
}

void Walk::add_folders(Worker& worker, FolderScan& folder, const IgnoreRules* rules) {
    // Backwards, because the last one waiting is taken first; so the folders are read in the order
    // of their names.
    for (Entry& entry : std::views::reverse(folder.entries)) {
        if (!entry.is_folder()) continue;
        entry.folder = &worker.folders.emplace_back(entry.path, rules, entry.ignored);
        worker.waiting.push_back(entry.folder);
    }
}

bool Walk::read_names(Worker& worker, const FolderScan& folder, int fd) {
    worker.entries.clear();
    worker.holds_git = worker.holds_rules = false;
    for (;;) {
        ssize_t size = ::getdents64(fd, worker.names.data(), worker.names.size());
        // One call may return just a part of the names, so only zero means the end; a negative
        // size is an error, with errno left for the caller.
        if (size <= 0) return size == 0;
        for (ssize_t at = 0; at < size;) {
            const auto* found = reinterpret_cast<const struct dirent64*>(worker.names.data() + at);
            at += found->d_reclen;
            add_entry(worker, folder, fd, found->d_name, found->d_type);
        }
    }
}

void Walk::add_entry(Worker& worker, const FolderScan& folder, int fd, std::string_view name,
                     unsigned char type) {
    if (name[0] == '.') {
        if (name == "." || name == "..") return;
        if (name == ".git") {
            worker.holds_git = true;
            return;
        }
        if (name == ".gitignore") worker.holds_rules = true;
    }
    if (type == DT_UNKNOWN) {  // some file systems don't tell
        struct stat status;
        // Works because the name comes straight from d_name and ends with a zero byte, which a
        // view in general does not. What has vanished by now is passed over.
        if (::fstatat(fd, name.data(), &status, AT_SYMLINK_NOFOLLOW) != 0) return;
        type = IFTODT(status.st_mode);
    }
    bool wanted = options_.hidden_folders || type != DT_DIR || !is_hidden(name);
    // Goes by the name alone, so a file called "dist" is skipped as well. A hidden folder that
    // isn't wanted anyway is left out without being listed.
    if (!project_.in_repository() && std::ranges::find(kLeftBehind, name) != kLeftBehind.end()) {
        if (wanted) worker.skipped.push_back(below_root(worker.texts.keep(folder.path, name)));
        return;
    }
    if (!wanted) return;
    if (type == DT_DIR)
        worker.entries.push_back({worker.texts.keep(folder.path, name, "/"), type});
    else if (type == DT_REG || type == DT_LNK)
        worker.entries.push_back({worker.texts.keep(folder.path, name), type});
}

const IgnoreRules* Walk::rules_in(Worker& worker, const FolderScan& folder, int fd) {
    // In an ignored folder belongs never asks the rules, so its ignore file needn't be read.
    if (!worker.holds_rules || folder.ignored) return folder.rules;
    auto text = read_ignore_file(fd);
    if (text && *text) return &worker.rules.emplace_back(std::string(folder.path), **text, folder.rules);
    if (!text) note_unreadable(folder, text.error().name);
    return folder.rules;
}

// A repository inside this one has files of its own, unless this one tracks files there too.
bool Walk::is_other_repository(const FolderScan& folder) const {
    if (!project_.in_repository()) return false;
    std::string_view name = folder.path.substr(0, folder.path.size() - 1);
    const TrackedPaths& tracked = project_.tracked();
    // Asked first, since tracked files inside win over both signs of another repository.
    if (tracked.has_any_in(name)) return false;
    return tracked.has_submodule(name) || repository_at(root_ + "/" + std::string(below_root(name)));
}

void Walk::collect(const FolderScan& folder, WalkResult& result) const {
    for (const Entry& entry : folder.entries) {
        if (result.truncated && result.files.size() >= options_.max_files) return;
        if (entry.folder) {
            collect(*entry.folder, result);
        } else if (!entry.is_folder()) {
            // Set only when one more file turns up: with a limit of 3, three files are a full list
            // and the fourth makes it truncated.
            if (result.files.size() >= options_.max_files) {
                result.truncated = true;
                return;
            }
            result.files.push_back({below_root(entry.path), entry.type == DT_LNK});
        }
    }
}

}  // namespace

Result<WalkResult> walk_workspace(const std::string& root, const WalkOptions& options, const Cancel& cancel) {
    return Walk(root, options, cancel).run();
}

}  // namespace zelk::workspace

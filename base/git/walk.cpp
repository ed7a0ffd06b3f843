/*
 * Walks the folders of a project with up to eight threads and lists its files in the order of
 * their paths. Scanning turns a folder into parts: packed file names, and pointers to subfolders
 * that wait to be read. One worker starts alone; if enough folders wait, others join and take
 * folders over through a shared list. Entries that the rules ignore are put aside until it is
 * known what git tracks. When the threads are done, a single pass over the tree applies the file
 * limit and reads folders that were passed over but are needed.
 */
#include "base/git/walk.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <mutex>
#include <ranges>
#include <utility>

#include "base/contains.h"
#include "base/files/fd.h"
#include "base/files/file_stamp.h"
#include "base/git/project_rules.h"
#include "base/sync/workers.h"
#include "base/trace/trace.h"

namespace zelk::git {
namespace {

constexpr unsigned kMaxThreads = 8;
constexpr size_t kFoldersForThreads = 16;  // fewer are read before a second thread has started
constexpr char kFile = 'f', kLink = 'l';
constexpr size_t kMaxRun = 32;  // so that threads can share the files of a large folder

// Passed over by name outside a repository only, whether file or folder.
constexpr std::array<std::string_view, 8> kLeftBehind{".git",  ".zig-cache", "zig-out", "node_modules",
                                                      ".next", "dist",       "build",   "coverage"};

// A folder or some files, in the order of their names.
struct FolderScan;
// Either `folder` is set and the rest is empty, or `names` holds `count` packed files. A folder
// with 40 files and nothing else becomes parts of 32 and 8.
struct Part {
    std::string_view names;  // as in FileRun
    size_t count{};
    FolderScan* folder{};
};

// Made when the folder above is judged, filled when it is scanned itself.
struct FolderScan {
    std::string_view path;  // relative to the repository; ends with a slash, or is empty
    // At first those handed down from above; scan replaces them if the folder has an ignore file
    // of its own.
    const IgnoreRules* rules{};
    bool ignored{};     // read only for the tracked files in it
    // Keeps a folder from being queued or read twice. It is false again for one that was taken
    // from the queue but not read because the walk was full.
    bool waits{};       // or has been read
    size_t too_long{};  // paths that were left out
    std::span<Part> parts;
};

struct Entry {
    std::string_view name;  // a folder's ends with a slash, so that it sorts right among the files
    unsigned char type{};   // DT_REG, DT_LNK or DT_DIR
    FolderScan* folder{};   // where it is read already
    bool is_folder() const { return type == DT_DIR; }
};

// What ignore rules name in that folder. Git may track it all the same, which is known later.
struct Ignored {
    FolderScan* folder{};
    Entry entry;
};

// What one thread works with alone.
struct Worker {
    Fd root;
    // Whether it is counted in working_. It starts as false, so that a thread which never had
    // folders doesn't count itself out.
    bool working = false;
    std::vector<FolderScan*> waiting;  // the last one is next
    std::vector<Ignored> ignored;

    // Of the folder that is read now:
    std::string names;
    std::vector<std::pair<size_t, unsigned char>> found;  // where in `names`, and the type
    std::string path;                                     // of the entry that is judged
    std::vector<Entry> entries;                           // what belongs to the project
    std::string packed;
    std::vector<Part> parts;
    bool holds_git = false, holds_rules = false;

    std::vector<std::string_view> skipped, left_out, repositories;
    std::vector<FolderStamp> stamps;
    std::vector<std::string> inputs;
    TextStore texts;
    // Folders, also those of other workers, point to these and to the rules below; a deque leaves
    // its elements in place as it grows.
    std::deque<FolderScan> scans;
    std::deque<IgnoreRules> rules;
    // The kernel writes records with 8-byte fields here, which are read in place.
    alignas(8) std::array<char, 32 << 10> listing;
};

bool is_hidden(std::string_view name) { return name.size() > 1 && name[0] == '.'; }

class Walk {
public:
    Walk(const std::string& root, const WalkOptions& options, const Cancel& cancel)
        : root_(root), options_(options), cancel_(cancel), project_(root) {}
    Result<WalkResult> run();

private:
    bool open_root(Worker& worker) const;
    void work_alone(Worker& worker);
    void work(Worker& worker);
    void scan_next(Worker& worker);
    bool take_folders(Worker& worker);
    void share_folders(Worker& worker);

    void scan(Worker& worker, FolderScan& folder);
    bool read_names(Worker& worker, const FolderScan& folder, int fd);
    void add_name(Worker& worker, const FolderScan& folder, int fd, std::string_view name,
                  unsigned char type);
    const IgnoreRules* rules_in(Worker& worker, const FolderScan& folder, int fd);
    bool is_other_repository(const FolderScan& folder) const;
    void judge(Worker& worker, FolderScan& folder, const Entry& entry);
    void settle_ignored(Worker& worker);
    void add(Worker& worker, FolderScan& folder, const Entry& entry, bool ignored);
    void pack(Worker& worker, FolderScan& folder);
    void unpack(Worker& worker, const FolderScan& folder);
    void note_unreadable(const FolderScan& folder, std::string_view reason);
    void leave_out(Worker& worker, std::string_view path) const;

    std::string_view below_root(std::string_view path) const { return path.substr(project_.prefix().size()); }
    void collect(FolderScan& folder, WalkResult& result);

    // These three refer to what the caller holds, which must outlive the walk.
    const std::string& root_;
    const WalkOptions& options_;
    const Cancel& cancel_;
    const ProjectRules project_;
    std::deque<Worker> workers_;

    std::mutex mutex_;  // of the next three
    std::condition_variable changed_;
    std::vector<FolderScan*> shared_;
    // Threads that may still find folders. When it is zero and nothing is shared, the walk is
    // over.
    unsigned working_ = 0;

    // Threads inside take_folders; others read it without the lock, as a hint that sharing is
    // worth it.
    std::atomic<unsigned> idle_ = 0;
    std::atomic<bool> stopped_ = false, incomplete_ = false, full_ = false;
    std::atomic<size_t> found_ = 0;
};

Result<WalkResult> Walk::run() {
    Worker& first = workers_.emplace_back();
    if (!root_.starts_with('/') || !open_root(first)) return fail("RootUnavailable");
    // The last value marks it as waiting, since it is queued by hand here and not by pack.
    FolderScan& top = first.scans.emplace_back(project_.prefix(), project_.rules(), false, true);
    first.waiting.push_back(&top);
    work_alone(first);
    // Small projects end here without a second thread. Folders are left if at least 16 wait or the
    // walk was stopped.
    if (!first.waiting.empty()) {
        unsigned count = std::min(processor_count(), kMaxThreads);
        while (workers_.size() < count) workers_.emplace_back();
        // Counted before the others start: they would otherwise find nobody working and nothing
        // shared, and leave at once.
        first.working = true;
        working_ = 1;
        run_workers(count, [&](unsigned number) {
            // Nobody should have to wait for it later.
            if (number > 0 && number == count - 1 && project_.in_repository()) project_.tracked();
            Worker& worker = workers_[number];
            // A thread that can't open the root just takes no part; the first one has it open
            // already.
            if (number == 0 || open_root(worker)) work(worker);
            if (number > 0) worker.root.reset();  // its number means something else to other threads
        });
    }
    WalkResult result;
    // Comes before the workers' lists are merged, because it may scan more folders and add to
    // those of the first worker.
    collect(top, result);
    // Asked after collect, whose own scans can be stopped as well; part of a tree is no answer.
    if (stopped_ || cancel_.requested() || options_.deadline.passed()) return fail("Cancelled");

    result.incomplete = incomplete_ || project_.incomplete();
    for (Worker& worker : workers_) {
        result.skipped.insert(result.skipped.end(), worker.skipped.begin(), worker.skipped.end());
        result.ignored.insert(result.ignored.end(), worker.left_out.begin(), worker.left_out.end());
        result.repositories.insert(result.repositories.end(), worker.repositories.begin(),
                                   worker.repositories.end());
        // Paths in the result point into these stores, so they have to live as long as it does.
        result.texts.push_back(std::move(worker.texts));
        result.folders.insert(result.folders.end(), worker.stamps.begin(), worker.stamps.end());
        std::ranges::move(worker.inputs, std::back_inserter(result.inputs));
    }
    if (options_.stamps)
        result.inputs.insert(result.inputs.end(), project_.inputs().begin(), project_.inputs().end());
    std::ranges::sort(result.skipped);
    // Fewer slashes come first: `src` stands before `lib/a`.
    std::ranges::sort(result.beyond, {},
                      [](std::string_view path) { return std::pair(std::ranges::count(path, '/'), path); });
    if (full_ && result.truncated && !result.runs.empty()) {
        // What lies behind the last file was read or not, as it came.
        std::string last;
        // Runs are in order, so the last name of the last run is the greatest path listed.
        for (WalkedFile file(std::span(result.runs).last(1)); file.next();) last = file.path();
        // If the last file is `m/x`, `n/dist` goes and `a/dist` stays, so the answer doesn't
        // depend on which thread was faster.
        result.skipped.erase(std::ranges::upper_bound(result.skipped, last), result.skipped.end());
    }
    return result;
}

bool Walk::open_root(Worker& worker) const {
    worker.root = Fd(::open(root_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return static_cast<bool>(worker.root);
}

void Walk::work_alone(Worker& worker) {
    do {
        // Put off until no folder waits, since it needs the list of what git tracks. It can bring
        // new folders, hence the outer loop.
        if (worker.waiting.empty()) settle_ignored(worker);
        while (!worker.waiting.empty() && worker.waiting.size() < kFoldersForThreads && !stopped_)
            scan_next(worker);
    } while (worker.waiting.empty() && !worker.ignored.empty());
}

void Walk::work(Worker& worker) {
    do {
        while (!worker.waiting.empty() && !stopped_) {
            scan_next(worker);
            // A stale count only makes it share a little early or late. With one folder waiting,
            // the half to give away would be empty.
            if (idle_.load(std::memory_order_relaxed) && worker.waiting.size() > 1) share_folders(worker);
            // Has to happen before this thread counts as idle, because it may queue folders that
            // the others would no longer wait for.
            if (worker.waiting.empty()) settle_ignored(worker);
        }
    } while (take_folders(worker));
}

void Walk::scan_next(Worker& worker) {
    FolderScan* next = worker.waiting.back();
    worker.waiting.pop_back();
    // Marked as unread, so that collect can still read it if its files fall within the limit.
    if (full_)
        next->waits = false;
    else
        scan(worker, *next);
}

// The older half: it lies higher in the tree, with more below it.
void Walk::share_folders(Worker& worker) {
    // Of five folders the two oldest go and three stay.
    auto half = worker.waiting.begin() + static_cast<ptrdiff_t>(worker.waiting.size() / 2);
    std::lock_guard lock(mutex_);
    shared_.insert(shared_.end(), worker.waiting.begin(), half);
    worker.waiting.erase(worker.waiting.begin(), half);
    changed_.notify_all();
}

// Waits for folders of others; false when there will be none any more.
bool Walk::take_folders(Worker& worker) {
    std::unique_lock lock(mutex_);
    if (worker.working) --working_;
    ++idle_;
    changed_.wait(lock, [&] { return stopped_ || !shared_.empty() || working_ == 0; });
    worker.working = !stopped_ && !shared_.empty();
    if (worker.working) {
        // A fair share, rounded up: with 7 folders and 3 idle threads it takes 3. This thread
        // counts as idle itself, so the divisor is at least one.
        size_t part = (shared_.size() + idle_ - 1) / idle_;
        worker.waiting.assign(shared_.end() - static_cast<ptrdiff_t>(part), shared_.end());
        shared_.resize(shared_.size() - part);
        ++working_;
    } else {
        // The walk is over or stopped. Setting stopped_ wakes nobody, so each thread that leaves
        // wakes those that still sleep.
        changed_.notify_all();
    }
    --idle_;
    return worker.working;
}

void Walk::note_unreadable(const FolderScan& folder, std::string_view reason) {
    trace("indexer", "{}/{}: {}", root_, below_root(folder.path), reason);
    incomplete_ = true;
}

void Walk::leave_out(Worker& worker, std::string_view path) const {
    if (path.ends_with('/')) path.remove_suffix(1);
    // The path may lie in a buffer that the next entry overwrites, so a kept copy is listed.
    if (options_.ignored) worker.left_out.push_back(below_root(worker.texts.keep(path)));
}

// The order of steps matters: reading the names also tells whether there is a repository or an
// ignore file, and the names can be judged only once the folder's own rules are known.
void Walk::scan(Worker& worker, FolderScan& folder) {
    if (cancel_.requested() || options_.deadline.passed()) stopped_ = true;
    if (stopped_) return;

    std::string path(below_root(folder.path));
    Fd opened;
    if (!path.empty()) {
        path.pop_back();  // with its slash a link would be followed
        opened =
            Fd(::openat(worker.root.get(), path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (!opened) {
            note_unreadable(folder, error_from_errno(errno).name);
            return leave_out(worker, folder.path);
        }
    }
    // The root's descriptor is borrowed and stays open for the folders below; that of another
    // folder closes when this returns.
    int fd = path.empty() ? worker.root.get() : opened.get();
    struct stat status;
    // Taken before the names are read, so that a change during the reading shows later as a stamp
    // that differs.
    if (options_.stamps && ::fstat(fd, &status) == 0)
        worker.stamps.push_back(
            {below_root(folder.path), status.st_ino, ns_of(status.st_mtim), ns_of(status.st_ctim)});
    // After an error the names that did arrive are still judged.
    if (!read_names(worker, folder, fd)) note_unreadable(folder, error_from_errno(errno).name);
    // The root is exempt, as its own .git is no other repository. A folder that is one keeps no
    // parts, so none of its files are listed.
    if (worker.holds_git && !path.empty() && is_other_repository(folder)) {
        worker.repositories.push_back(below_root(folder.path.substr(0, folder.path.size() - 1)));
        return leave_out(worker, folder.path);
    }
    folder.rules = rules_in(worker, folder, fd);
    worker.entries.clear();
    // The views point into the name buffer, which doesn't grow again until the next folder is
    // read.
    for (auto [start, type] : worker.found) judge(worker, folder, {&worker.names[start], type});
    // Far above the limit most of the first ones are there; `collect` reads what is missing of them.
    if ((found_ += worker.entries.size()) > 4 * options_.max_files) full_ = true;
    pack(worker, folder);
}

// Git goes on tracking what it tracks, whatever the rules say.
bool is_tracked(const TrackedPaths& tracked, std::string_view path, bool is_folder) {
    return is_folder ? tracked.has_any_in(path) : tracked.has_file(path);
}

// What isn't ignored is added at once. Outside a repository the rest is left out; inside one it
// depends on whether git tracks it, and while that is unknown the entry is put aside.
void Walk::judge(Worker& worker, FolderScan& folder, const Entry& entry) {
    worker.path.assign(folder.path).append(entry.name);
    if (entry.is_folder()) worker.path.pop_back();
    // In an ignored folder the rules aren't asked, so no exception among them brings an entry
    // back.
    bool ignored = folder.ignored ||
                   IgnoreRules::ignores(folder.rules, worker.path, entry.is_folder(), project_.ignore_case());
    if (!ignored) return add(worker, folder, entry, false);
    if (!project_.in_repository()) return leave_out(worker, worker.path);
    const TrackedPaths* tracked = project_.tracked_if_known();
    // The name is copied, because the buffer it lies in is reused for the next folder.
    if (!tracked)
        worker.ignored.push_back({&folder, {worker.texts.keep(entry.name), entry.type}});
    else if (is_tracked(*tracked, worker.path, entry.is_folder()))
        add(worker, folder, entry, true);
    else
        leave_out(worker, worker.path);
}

void Walk::settle_ignored(Worker& worker) {
    if (worker.ignored.empty()) return;
    // Must come first, so that judge can decide each entry and doesn't append to the list that the
    // loop goes through.
    project_.tracked();
    worker.entries.clear();
    for (size_t i = 0; i < worker.ignored.size(); ++i) {
        const auto& [folder, entry] = worker.ignored[i];
        judge(worker, *folder, entry);
        // A scan puts the entries of one folder aside in a row, so a change of folder means that
        // all of them are judged and its parts need rebuilding just once.
        bool last_of_folder = i + 1 == worker.ignored.size() || worker.ignored[i + 1].folder != folder;
        if (!last_of_folder || worker.entries.empty()) continue;
        // The additions have to be sorted in among the old entries, so the parts are taken apart
        // and packed anew.
        unpack(worker, *folder);
        pack(worker, *folder);
        worker.entries.clear();
    }
    worker.ignored.clear();
}

void Walk::add(Worker& worker, FolderScan& folder, const Entry& entry, bool ignored) {
    // The length below the root, without a folder's slash: `lib/` in `src/` gives 4 + 4 - 1 = 7,
    // as in `src/lib`. A folder that is too long counts once, whatever it holds.
    if (folder.path.size() - project_.prefix().size() + entry.name.size() - entry.is_folder() >
        options_.max_path_bytes) {
        ++folder.too_long;
        return;
    }
    worker.entries.push_back(entry);
    // The new folder starts with the rules of this one, and stays ignored if it is here only for
    // tracked files in it.
    if (entry.is_folder())
        worker.entries.back().folder =
            &worker.scans.emplace_back(worker.texts.keep(folder.path, entry.name), folder.rules, ignored);
}

// The entries become the folder's parts; folders that weren't read yet wait, the first one is next.
void Walk::pack(Worker& worker, FolderScan& folder) {
    // With its slash `a/` comes after `a.txt` and before `a0`, just as the paths of the files in
    // it do.
    std::ranges::sort(worker.entries, {}, &Entry::name);
    worker.parts.clear();
    worker.packed.clear();
    size_t count = 0;
    auto end_run = [&] {
        if (count) worker.parts.push_back({worker.texts.keep(worker.packed), count});
        worker.packed.clear();
        count = 0;
    };
    // Files a and b, a folder c/ and a file d become three parts: a run of two, the folder, a run
    // of one.
    for (const Entry& entry : worker.entries) {
        if (entry.is_folder() || count == kMaxRun) end_run();
        if (entry.is_folder()) {
            worker.parts.push_back({.folder = entry.folder});
            continue;
        }
        ++count;
        // A file `a` and a link `b` become "fa", a zero, "lb", a zero.
        worker.packed += entry.type == DT_LNK ? kLink : kFile;
        (worker.packed += entry.name) += '\0';
    }
    end_run();
    folder.parts = worker.texts.keep_list(worker.parts);
    // Once full, new folders stay unmarked, and collect reads those that it needs.
    if (full_) return;
    // The last in the list is read first, so they are added backwards. Folders that were queued
    // before a rebuild are marked already and don't get in twice.
    for (const Entry& entry : std::views::reverse(worker.entries))
        if (entry.folder && !std::exchange(entry.folder->waits, true)) worker.waiting.push_back(entry.folder);
}

// Undoes pack and appends to the entries that are there. The names point into kept text, so
// packing again doesn't overwrite them.
void Walk::unpack(Worker& worker, const FolderScan& folder) {
    for (const Part& part : folder.parts) {
        if (part.folder) {
            // The folder's path is that of its parent and its name, so what remains is the name
            // with its slash.
            worker.entries.push_back({part.folder->path.substr(folder.path.size()), DT_DIR, part.folder});
            continue;
        }
        for (std::string_view rest = part.names; !rest.empty();) {
            size_t end = rest.find('\0');
            // For "fab" and a zero, `end` is 3 and the name is the two bytes behind the letter.
            worker.entries.push_back(
                {rest.substr(1, end - 1), static_cast<unsigned char>(rest[0] == kLink ? DT_LNK : DT_REG)});
            rest.remove_prefix(end + 1);
        }
    }
}

bool Walk::read_names(Worker& worker, const FolderScan& folder, int fd) {
    worker.names.clear();
    worker.found.clear();
    worker.holds_git = worker.holds_rules = false;
    for (;;) {
        ssize_t size = ::getdents64(fd, worker.listing.data(), worker.listing.size());
        // Zero is the end of the folder, less than zero an error whose errno the caller reports.
        if (size <= 0) return size == 0;
        for (ssize_t at = 0; at < size;) {
            const auto* found = reinterpret_cast<const struct dirent64*>(worker.listing.data() + at);
            at += found->d_reclen;
            add_name(worker, folder, fd, found->d_name, found->d_type);
        }
    }
}

void Walk::add_name(Worker& worker, const FolderScan& folder, int fd, std::string_view name,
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
        // The view spans d_name up to its zero, so its data serves as a C string. An entry that
        // vanished meanwhile is dropped.
        if (::fstatat(fd, name.data(), &status, AT_SYMLINK_NOFOLLOW) != 0) return;
        type = IFTODT(status.st_mode);
    }
    bool wanted = options_.hidden_folders || type != DT_DIR || !is_hidden(name);
    if (!project_.in_repository() && contains(kLeftBehind, name)) {
        if (wanted) worker.skipped.push_back(below_root(worker.texts.keep(folder.path, name)));
        return;
    }
    // Sockets, pipes and devices end here.
    if (!wanted || (type != DT_REG && type != DT_LNK && type != DT_DIR)) return;
    // An offset and not a pointer, since the buffer can move while names are added.
    worker.found.emplace_back(worker.names.size(), type);
    worker.names += name;
    if (type == DT_DIR) worker.names += '/';
    worker.names += '\0';
}

const IgnoreRules* Walk::rules_in(Worker& worker, const FolderScan& folder, int fd) {
    // In an ignored folder further rules would change nothing.
    if (!worker.holds_rules || folder.ignored) return folder.rules;
    // Noted before the reading, so that a file which can't be read is among the inputs too.
    if (options_.stamps)
        worker.inputs.push_back(root_ + "/" + std::string(below_root(folder.path)) + ".gitignore");
    // Three outcomes: text becomes rules on top of those from above, no text leaves those as they
    // are, and an error does too but marks the walk as incomplete.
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
    if (tracked.has_any_in(name)) return false;
    // A submodule that git lists needs no look at the disk; otherwise it depends on whether a
    // repository is found there.
    return tracked.has_submodule(name) || repository_at(root_ + "/" + std::string(below_root(name)));
}

// Follows the parts in their order, so the runs come out sorted whichever thread read a folder.
void Walk::collect(FolderScan& folder, WalkResult& result) {
    const std::string_view path = below_root(folder.path);
    // The root comes first, before anything is truncated, so the path here has a slash to cut off.
    if (result.truncated) {
        // Where it stopped early, nobody looks whether they hold anything.
        if (full_ || !folder.parts.empty()) result.beyond.push_back(path.substr(0, path.size() - 1));
        return;
    }
    // A folder passed over when the walk was full is read now. Its subfolders aren't queued then,
    // and are read by the recursion below in the same way.
    if (!std::exchange(folder.waits, true)) {
        scan(workers_[0], folder);
        settle_ignored(workers_[0]);
    }
    result.too_long += folder.too_long;
    bool cut = false;
    for (const Part& part : folder.parts) {
        if (part.folder) {
            collect(*part.folder, result);
            continue;
        }
        // The count doesn't exceed the limit, so the difference can't wrap: with 100 allowed and
        // 90 listed, a part of 32 gives 10.
        FileRun run{path, part.names, std::min(part.count, options_.max_files - result.count)};
        // Exactly as many files as allowed are not truncated; it takes one more.
        if (run.count < part.count) {
            result.truncated = cut = true;
            // Finds where the last name that fits ends. If none fits, this stays zero and no run
            // is added.
            size_t end = 0;
            for (size_t i = 0; i < run.count; ++i) end = run.names.find('\0', end) + 1;
            run.names = run.names.substr(0, end);
        }
        if (run.count) result.runs.push_back(run);
        result.count += run.count;
    }
    if (cut && !path.empty()) result.beyond.push_back(path.substr(0, path.size() - 1));
}

}  // namespace

bool WalkedFile::next() {
    // A loop, so that a run without names is passed over.
    while (names_.empty()) {
        if (runs_.empty()) return false;
        path_ = runs_[0].folder;
        folder_size_ = path_.size();
        names_ = runs_[0].names;
        runs_ = runs_.subspan(1);
    }
    size_t end = names_.find('\0');
    // Drops the previous name and keeps the folder, so one string serves the whole run.
    path_.resize(folder_size_);
    path_.append(names_, 1, end - 1);
    names_.remove_prefix(end + 1);
    return true;
}

Result<WalkResult> walk_workspace(const std::string& root, const WalkOptions& options, const Cancel& cancel) {
    return Walk(root, options, cancel).run();
}

}  // namespace zelk::git

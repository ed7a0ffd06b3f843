/*
 * Takes snapshots of a folder into a private git store and looks after these stores.
 * find_checkpoint_store settles which store and work tree belong to a folder,
 * open_checkpoint_store opens the store and marks it as used, and capture_work_tree writes the
 * files as a tree, without those that are too large. tend_checkpoint_store and forget_checkpoints
 * drop turns by their refs under turn/. Three small files in a store carry state from one call to
 * the next: work-tree names the folder it is for, used has the time of the last opening, and limit
 * the largest size still taken.
 */
#include "app/state/checkpoints/store.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/run.h"
#include "base/text/cut.h"
#include "base/text/line_diff.h"
#include "base/text/number.h"
#include "base/text/take_start.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/sessions/working_folders.h"

namespace zelk::app {
namespace {

constexpr size_t kMostNewFiles = 10'000, kMostNewInRepo = 60'000, kNameDigits = 24;
// 20 MiB for one file, unless the store's limit file says otherwise, and 200 MiB for all that one
// capture takes in.
constexpr uint64_t kLargestFile = 20 << 20, kMostAtOnce = 200 << 20;
constexpr int64_t kDay = 86'400'000, kTurnAge = 7 * kDay, kStoreAge = 30 * kDay, kHour = 3'600'000;
// The gap spares work: at 50 turns ten are forgotten, and the number alone starts no new round
// until ten more have come.
constexpr size_t kManyTurns = 50, kTurnsKept = 40;
// In KiB, as git counts: 1 GiB.
constexpr uint64_t kMostKib = 1 << 20;
constexpr std::chrono::seconds kUpkeepTime{60};
constexpr std::string_view kWorkTree = "work-tree";  // a file of the store
constexpr size_t kLongestPath = 1 << 16;

// As in gitignore, the last pattern that fits decides, so the exceptions have to stand behind
// .env.*. The last pattern keeps the fresh files of a restore out of the captures.
const std::vector<std::string> kNeverKept{"node_modules/", ".DS_Store",    ".env",           ".env.*",
                                          "!.env.example", "!.env.sample", "!.env.template", ".zelk-undo-*"};
constexpr std::string_view kBuiltFolders[]{".venv/",  "venv/",  "__pycache__/",
                                           "target/", ".next/", ".zig-cache/"};

// /a/bc doesn't lie in /a/b, as the rest has to start with a slash. The root folder needs its own
// case, since its only slash is already cut off. An empty folder would seem to hold every absolute
// path, so callers have to rule it out.
bool lies_in(std::string_view path, std::string_view folder) {
    return path == folder || folder == "/" ||
           (path.starts_with(folder) && path.substr(folder.size()).starts_with('/'));
}

// Exit code 0 means ignored. A failure or a timeout counts as not ignored, and the folder is then
// taken as a part of its repository.
bool is_ignored(const std::string& folder, const Cancel& cancel) {
    auto asked = git::closed_git(folder, {"check-ignore", "-q", "."}, cancel);
    if (!asked) return false;
    const auto said = run(*std::move(asked), {.deadline = Deadline::in(std::chrono::seconds(5))}, cancel);
    return said && said->end.ok();
}

// So that no more than so much is read at once, the largest files are left out, now and later.
Result<uint64_t> lower_limit(const std::string& git_dir, const std::vector<git::ChangedPath>& changes) {
    std::vector<uint64_t> sizes;
    for (const git::ChangedPath& change : changes)
        if (!change.gone) sizes.push_back(change.size);
    std::ranges::sort(sizes);
    uint64_t sum = 0, limit = 0;
    // Adds up from the smallest. The size that breaks the sum goes, and with it all files of that
    // size or more. With fifteen files of 15 MiB the 14th makes 210 MiB, so the limit is one byte
    // below 15 MiB and none of them is taken.
    for (uint64_t size : sizes)
        if ((sum += size) > kMostAtOnce) {
            limit = size - 1;
            break;
        }
    const Folder folder = TRY(Folder::open(git_dir));
    TRY(replace_file(folder, "limit", std::to_string(limit)));
    return limit;
}

Result<std::string> take_files(const CheckpointStore& store, git::PrivateStore& files,
                               std::map<std::string, FileStamp>& left_out) {
    // capture_work_tree() may come here twice with the same map.
    left_out.clear();
    auto changes = TRY(files.changes());
    auto leave_out = [&](uint64_t limit) {
        // The predicate also alters what it keeps. A large file that is known already stays in the
        // list as gone, so that the tree doesn't go on with its old content; an unknown one just
        // drops out. Its stamp in left_out tells that the file is there and wasn't deleted.
        std::erase_if(changes, [&](git::ChangedPath& change) {
            struct stat status;
            if (change.gone || change.size <= limit) return false;
            if (::lstat(join_path(store.work_tree, change.path).c_str(), &status) != 0) return false;
            left_out[change.path] = stamp_of(status);
            change.gone = true;
            return !change.known;
        });
    };
    const std::string stored = read_file(store.git_dir + "/limit", 64).value_or("");
    std::string_view largest = trim(stored);  // somebody may have written it by hand
    take_start(largest, "+");
    leave_out(read_number<uint64_t>(largest).value_or(kLargestFile));
    uint64_t all = 0;
    size_t count = 0;
    for (const git::ChangedPath& change : changes)
        if (!change.gone) all += change.size, ++count;
    // Counted when the large files are out, and before take() is called.
    if (count > (store.in_repo() ? kMostNewInRepo : kMostNewFiles)) return fail("TooManyFiles");
    if (all > kMostAtOnce) {
        const uint64_t limit = TRY(lower_limit(store.git_dir, changes));
        leave_out(limit);
    }
    // take() may mark further files as gone. The marks from before tell which ones, and those that
    // lstat still finds are noted as left out instead of passing for deleted.
    std::vector<bool> was_gone;
    for (const git::ChangedPath& change : changes) was_gone.push_back(change.gone);
    std::string tree = TRY(files.take(changes));
    for (size_t i = 0; i < changes.size(); ++i) {  // those that nobody may read
        struct stat status;
        if (changes[i].gone && !was_gone[i] &&
            ::lstat(join_path(store.work_tree, changes[i].path).c_str(), &status) == 0)
            left_out[changes[i].path] = stamp_of(status);
    }
    return tree;
}

Result<void> name_work_tree(const CheckpointStore& store) {
    const Folder folder = TRY(Folder::open(store.git_dir));
    return replace_file(folder, std::string(kWorkTree), store.work_tree);
}

// Stores that nobody has opened for a month.
void sweep_stale_stores(const Cancel& cancel) {
    const auto root = Folder::open(checkpoints_root());
    const auto names = root ? root->names() : std::vector<std::string>();
    if (!names) return;
    // Names without a used file in them, such as the locks, are passed over. A lock that is held
    // isn't waited for: somebody is at work in that store, so it stays.
    for (const std::string& name : *names) {
        const auto folder = root->folder(name);
        const auto used = folder ? folder->status("used") : fail("FileNotFound");
        if (!used || wall_ms() - used->st_mtim.tv_sec * 1000 <= kStoreAge) continue;
        const auto lock = FileLock::take(*root, name + ".lock", Deadline::in_ms(0), cancel);
        if (lock) (void)root->remove_tree(name);
    }
}

// Loose and packed objects together: a size of 120 and a size-pack of 300 make 420. If git fails
// the result is 0, which ends the loop in tend_checkpoint_store().
uint64_t size_in_kib(const git::PrivateStore& files) {
    const auto said = files.git({"count-objects", "-v"});
    uint64_t size = 0;
    if (said)
        for (std::string_view line : split_lines(*said))
            for (std::string_view name : {"size: ", "size-pack: "})
                if (line.starts_with(name))
                    size += read_number<uint64_t>(line.substr(name.size())).value_or(0);
    return size;
}

}  // namespace

// A path can't hold a NUL, so the parts can't run into each other. in_repo counts as well: a
// folder that becomes the root of a repository gets another store, though both paths stay the
// same.
std::string checkpoint_store_name(const std::string& work_tree, const std::string& folder, bool in_repo) {
    const std::string key =
        to_valid_utf8(work_tree) + '\0' + to_valid_utf8(folder) + '\0' + (in_repo ? "true" : "false");
    return sha256_hex(key).substr(0, kNameDigits);
}

Captured<CheckpointStore> find_checkpoint_store(const std::string& folder, const Cancel& cancel) {
    CheckpointStore store;
    const auto real = real_path(folder);
    if (!real) return std::unexpected(CaptureProblem::failed);
    store.folder = store.work_tree = *real;
    const std::string home = real_path(home_folder()).value_or("");
    const std::string root = real_path(checkpoints_root()).value_or("");
    // Refuses the home folder and those above it, and also a folder that holds the stores or lies
    // among them, as a capture would then take in stores. An empty root must be ruled out first,
    // since lies_in() would say yes to it for any folder.
    if (store.folder == "/" || lies_in(home, store.folder) ||
        (!root.empty() && (lies_in(root, store.folder) || lies_in(store.folder, root))))
        return std::unexpected(CaptureProblem::home_folder);

    const auto known = git::know_repository(store.folder, cancel);
    if (!known && known.error() == "GitMissing") return std::unexpected(CaptureProblem::no_git);
    // Within a repository its whole work tree is used. A folder that the repository ignores is
    // treated as one without a repository, since git would pass over its files.
    if (known && known->is_own && !known->is_moved && lies_in(store.folder, known->repository.work_tree) &&
        (store.folder == known->repository.work_tree || !is_ignored(store.folder, cancel))) {
        store.source = known->repository;
        store.work_tree = known->repository.work_tree;
    }
    store.git_dir =
        join_path(checkpoints_root(), checkpoint_store_name(store.work_tree, store.folder, store.in_repo()));
    return store;
}

Result<git::PrivateStore> open_checkpoint_store(const CheckpointStore& store, Deadline deadline,
                                                const Cancel& cancel) {
    git::StorePlace place{.folder = store.git_dir,
                          .index = store.git_dir + "/index",
                          .work_tree = store.work_tree,
                          .source = store.source,
                          .excludes = kNeverKept};
    if (store.in_repo())
        place.below = store.folder.substr(std::min(store.work_tree.size() + 1, store.folder.size()));
    else
        place.excludes.insert(place.excludes.end(), std::begin(kBuiltFolders), std::end(kBuiltFolders));
    // Files of a person lie in there.
    TRY(Folder::open(checkpoints_root(), Folder::Mode::repair_private, true));
    auto files = TRY(git::PrivateStore::open(std::move(place), deadline, cancel));
    // A new store has no such file yet. restore_turn_files() refuses a store whose file names
    // another root.
    if (work_tree_of(store.git_dir).value_or("") != store.work_tree)
        if (auto named = name_work_tree(store); !named) return std::unexpected(named.error());
    // With a null pointer futimens sets the time to now, and sweep_stale_stores() goes by that
    // time.
    const Fd used(::open((store.git_dir + "/used").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
    if (!used || ::futimens(used.get(), nullptr) != 0) return fail_errno(errno);
    return files;
}

Result<std::string> work_tree_of(const std::string& git_dir) {
    return read_file(join_path(git_dir, kWorkTree), kLongestPath);
}

CaptureProblem problem_of(const Error& error) {
    if (error == "GitMissing") return CaptureProblem::no_git;
    if (error == "TooManyFiles") return CaptureProblem::too_large;
    if (error == "Timeout" || error == "LockBusy") return CaptureProblem::slow;
    return CaptureProblem::failed;
}

Captured<WorkTreeCapture> capture_work_tree(const CheckpointStore& store, git::PrivateStore& files) {
    WorkTreeCapture capture;
    auto tree = take_files(store, files, capture.left_out);
    if (!tree && tree.error() == "StoreDamaged") (void)files.set_aside();  // the next turn gets a new one
    // What was borrowed is gone: the next try finds everything anew.
    if (!tree && tree.error() == "IndexUnusable") tree = take_files(store, files, capture.left_out);
    if (!tree) {
        trace("checkpoints", "{}: {} {}", store.folder, tree.error().name, tree.error().text);
        if (tree.error() == "StoreDamaged") (void)files.set_aside();
        return std::unexpected(problem_of(tree.error()));
    }
    capture.tree = *std::move(tree);
    capture.ignored = files.ignored();
    capture.private_files = files.private_files();
    return capture;
}

void tend_checkpoint_store(const CheckpointStore& store, const Cancel& cancel) {
    static std::once_flag swept;
    // Runs in the first call of the process and looks at all the stores, not just at this one.
    std::call_once(swept, [&] { sweep_stale_stores(cancel); });
    const Deadline deadline = Deadline::in(kUpkeepTime);
    auto files = open_checkpoint_store(store, deadline, cancel);
    const auto refs = files ? files->refs("turn") : fail("FileNotFound");
    if (!refs) return;
    std::vector<std::string> turns;  // the oldest first
    // A turn may have several refs, such as turn/ID/before and turn/ID/was-HASH/100644. The middle
    // part is cut out, and each ID is kept once.
    for (const git::StoreRef& ref : *refs) {
        const std::string_view rest = std::string_view(ref.name).substr(ref.name.find('/') + 1);
        turns.emplace_back(rest.substr(0, rest.find('/')));
    }
    std::ranges::sort(turns);
    turns.erase(std::ranges::unique(turns).begin(), turns.end());
    // A turn that runs remembers how it found the files, by nothing but their names in here.
    const bool in_use = sessions::is_any_task_running_in(store.folder);
    // Takes from the front, so turns has to be sorted. A name without an ID drops the refs of that
    // turn; the space comes back only with the prune.
    auto forget = [&](size_t count) {
        std::vector<git::StoreRef> gone;
        for (size_t i = 0; i < count; ++i) gone.push_back({.name = "turn/" + turns[i]});
        turns.erase(turns.begin(), turns.begin() + static_cast<ptrdiff_t>(count));
        if (files->keep(gone) && !in_use) (void)files->prune(kHour);
    };
    const auto old = static_cast<size_t>(
        std::ranges::count_if(turns, [](std::string_view id) {  // which begins with its time
            return take_number<int64_t>(id).value_or(0) + kTurnAge < wall_ms();
        }));
    if (old == 0 && turns.size() < kManyTurns) return;
    // With 3 old turns among 52, the larger of 3 and 12 is forgotten, which leaves 40.
    forget(std::max(old, turns.size() > kTurnsKept ? turns.size() - kTurnsKept : 0));
    // Halves the turns while the store is too large: 40, 20, 10, 5, 2, 1. The last one stays
    // whatever its size. While a task runs there is no prune, so the size wouldn't fall and the
    // loop would forget turns for nothing.
    while (!in_use && turns.size() > 1 && size_in_kib(*files) > kMostKib && !deadline.passed())
        forget((turns.size() + 1) / 2);
}

// The records go last, since they tell which stores and IDs belong to the thread: if this is cut
// off halfway, a second call still finds them. The objects stay until a later prune of their
// store.
void forget_checkpoints(const std::string& thread, const Cancel& cancel) {
    std::map<std::string, std::vector<git::StoreRef>> gone;  // by store
    for (const auto& [ord, record] : load_checkpoint_records(thread))
        if (!record.changes.empty()) gone[record.store].push_back({.name = "turn/" + record.id});
    for (const auto& [store, refs] : gone) {
        // The store's own folder is given as the work tree, as dropping refs doesn't need the real
        // one, which may be gone.
        auto files = git::PrivateStore::open({.folder = store, .index = store + "/index", .work_tree = store},
                                             Deadline::in(kUpkeepTime), cancel);
        if (files) (void)files->keep(refs);
    }
    remove_checkpoint_records(thread);
}

}  // namespace zelk::app

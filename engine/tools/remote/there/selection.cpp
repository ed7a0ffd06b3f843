/*
 * Gathers the files of a repository to be sent, and the ignore rules that lie outside them. The
 * git walk gives only names; look_at fills in size, time and mode on several threads. Then the
 * added paths are walked whatever git says, the two lists are merged by path, and zelk's own
 * folder is cut out last. Folders below the root are opened name by name from a descriptor without
 * following links. The paths are views into one TextStore, which the Selection holds alive.
 */
#include "engine/tools/remote/there/selection.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <cerrno>

#include "base/files/file_stamp.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/config.h"
#include "base/git/repository.h"
#include "base/git/walk.h"
#include "base/sync/workers.h"
#include "base/text/cut.h"
#include "base/text/text_store.h"
#include "base/trace/trace.h"

namespace zelk::tools::remote {
namespace {

constexpr size_t kMostExcludes = 1 << 20;
constexpr unsigned kMostThreads = 8;
// What the walk passes over where git says nothing; it isn't wanted back either.
constexpr std::string_view kLeftBehind = ".zig-cache\nzig-out\nnode_modules\n.next\ndist\nbuild\ncoverage\n";

// The path isn't copied: the result is valid only as long as the text behind it. The mask drops
// the type bits, so 0100755 becomes 0755.
LocalFile file_of(std::string_view path, const struct stat& status) {
    return {path, static_cast<uint64_t>(status.st_size), ns_of(status.st_mtim), status.st_mode & 07777u,
            S_ISLNK(status.st_mode)};
}

bool is_wanted(const struct stat& status) { return S_ISREG(status.st_mode) || S_ISLNK(status.st_mode); }

// O_PATH is enough for fstatat and needs no read permission on the folder. Empty names, as behind
// the last slash of "a/b/", are skipped; a name that can't be opened ends the loop with an empty
// Fd.
Fd open_below(int root, std::string_view folder) {
    Fd at;
    for (const std::string_view name : split(folder, '/')) {
        if (name.empty()) continue;
        at = Fd(::openat(at ? at.get() : root, std::string(name).c_str(),
                         O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (!at) break;
    }
    return at;
}

// Looks at all the files with all processors.
void look_at(const std::string& root, const git::WalkResult& walk, TextStore& texts,
             std::vector<LocalFile>& files) {
    // The index in files where each run begins: runs of 3, 0 and 2 files give 0, 3 and 3. So each
    // worker writes to slots of its own and no lock is needed.
    std::vector<size_t> first;
    size_t count = 0;
    for (const git::FileRun& run : walk.runs) {
        first.push_back(count);
        count += run.count;
    }
    files.resize(count);
    size_t at = 0;
    // Done before the threads start, so that only one thread ever adds to the store.
    for (git::WalkedFile file(walk.runs); file.next();) files[at++].path = texts.keep(file.path());
    constexpr size_t kShare = 32;
    std::atomic<size_t> next = 0;
    const unsigned threads = count < 512 ? 1 : std::min(processor_count(), kMostThreads);
    run_workers(threads, [&](unsigned) {
        const Fd top(::open(root.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        // Each worker takes 32 runs at a time. With 70 runs the shares begin at 0, 32 and 64, and
        // whoever gets 96 stops.
        for (size_t begin; (begin = next.fetch_add(kShare)) < walk.runs.size();) {
            Fd folder;
            std::string_view open;
            for (size_t i = begin; i < std::min(begin + kShare, walk.runs.size()); ++i) {
                const git::FileRun& run = walk.runs[i];
                // Neighbouring runs of the same folder share one descriptor.
                if (!run.folder.empty() && (!folder || open != run.folder)) {
                    folder = open_below(top.get(), run.folder);
                    open = run.folder;
                }
                const int where = run.folder.empty() ? top.get() : folder.get();
                for (size_t each = first[i]; each < first[i] + run.count; ++each) {
                    LocalFile& file = files[each];
                    struct stat status{};
                    // Kept texts lie behind each other: their ends aren't marked.
                    const std::string name(file.path.substr(run.folder.size()));
                    // The name is what follows run.folder, which therefore has to end with its
                    // slash: "src/a.c" in "src/" leaves "a.c". A link is looked at itself, not at
                    // its target.
                    if (where >= 0 && ::fstatat(where, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
                        is_wanted(status))
                        file = file_of(file.path, status);
                    else
                        file.path = {};  // gone meanwhile
                }
            }
        }
    });
    // Workers only empty a slot, since erasing there would shift the slots of the others.
    std::erase_if(files, [](const LocalFile& file) { return file.path.empty(); });
}

// The rules of an ignore file above the root, as they read at the root.
void add_rules_from_above(std::string_view text, std::string_view root_below, std::string& into) {
    for (std::string_view line : split(text, '\n')) {
        line = without_return(line);
        if (line.empty() || line[0] == '#') continue;
        const bool kept = line[0] == '!';
        std::string_view rule = line.substr(kept);
        // A slash at the end doesn't tie a rule to its folder: "build/" holds at any depth and is
        // copied as it is.
        const std::string_view inner = rule.ends_with('/') ? rule.substr(0, rule.size() - 1) : rule;
        std::string read(rule);
        // With root_below "app/web", "/app/web/out" becomes "/out", while "/docs/x" and
        // "/app/webby/x" are dropped because they lie beside the root.
        if (inner.contains('/') && !rule.starts_with("**/")) {
            if (rule.starts_with('/')) rule.remove_prefix(1);
            if (!rule.starts_with(root_below) || !rule.substr(root_below.size()).starts_with('/')) continue;
            read = rule.substr(root_below.size());
        }
        into.append(kept ? "!" : "").append(read).append("\n");
    }
}

// In git a later rule overrides an earlier one, so the sources are appended from the weakest to
// the strongest: the user's excludes file, info/exclude, then each .gitignore from the work tree
// downwards.
void add_excludes(const std::string& root, Selection& selection) {
    const auto repository = git::find_repository(root);
    if (!repository) {
        selection.excludes = kLeftBehind;
        return;
    }
    const git::GitConfig config = git::read_git_config(repository);
    const git::FileSettings settings = git::file_settings(config, repository);
    selection.excludes_complete = config.problems.empty() && settings.rejected.empty();
    auto read = [&](const std::string& path, bool follow) -> std::string {
        if (path.empty()) return {};
        auto text =
            path[0] == '/' ? git::read_git_file(AT_FDCWD, path, kMostExcludes, follow) : fail("BadPathName");
        selection.excludes_complete &= text.has_value();
        // A read that succeeds without a text counts as empty and leaves excludes_complete as it
        // was; only a failed one clears it.
        return text && *text ? **std::move(text) : std::string();
    };
    auto add = [&](const std::string& text) {
        selection.excludes += text;
        // Without the line end, "*.o" and the next file's "*.log" would become one rule.
        if (!text.empty() && !text.ends_with('\n')) selection.excludes += '\n';
    };
    add(read(settings.excludes_file, settings.excludes_follow_link));
    add(read(repository->common_dir + "/info/exclude", false));
    // The sandbox has nothing of what lies above the root.
    std::string folder = repository->work_tree;
    // For a root at "app/web" this reads the work tree's .gitignore against "app/web", then the
    // one in "app" against "web". It stops before the root's own.
    for (std::string_view below = relative_to(folder, root); !below.empty() && below != root;) {
        add_rules_from_above(read(folder + "/.gitignore", false), below, selection.excludes);
        const size_t slash = below.find('/');
        if (slash == below.npos) break;
        folder.append("/").append(below.substr(0, slash));
        below.remove_prefix(slash + 1);
    }
}

// Refuses "/etc", "a//b" and "a/" for their empty parts, and "../x" for leaving the root. A NUL
// would cut the name short in the system calls.
bool is_plain(std::string_view path) {
    if (path.empty() || path.contains('\0')) return false;
    return std::ranges::none_of(
        split(path, '/'), [](std::string_view part) { return part.empty() || part == "." || part == ".."; });
}

void walk_folder(const Folder& folder, const std::string& path, WalkBudget& budget,
                 const std::function<void(const LocalFile&)>& take) {
    const auto names = folder.names();
    if (!names) {
        // The same flag stands for a folder that can't be read: either way the list has gaps.
        budget.exhausted = true;
        return;
    }
    for (const std::string& name : *names) {
        // Every entry costs one, also folders and those not taken, and the budget is shared by all
        // added paths.
        if (budget.entries == 0 || budget.until.passed()) budget.exhausted = true;
        if (budget.exhausted) return;
        --budget.entries;
        struct stat status{};
        if (::fstatat(folder.fd(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) continue;
        const std::string inner = path + "/" + name;
        if (is_wanted(status)) take(file_of(inner, status));
        // Only a folder named .git is passed over; a regular file of that name has been taken
        // above.
        if (!S_ISDIR(status.st_mode) || name == ".git") continue;
        Fd below(::openat(folder.fd(), name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (below)
            walk_folder(Folder(std::move(below)), inner, budget, take);
        else
            budget.exhausted = true;
    }
}

}  // namespace

// The state folder is resolved first, so that a link on the way to it doesn't hide that it lies
// inside. The root is compared as given.
std::string own_folder_below(const std::string& root) {
    const auto own = real_path(state_folder());
    if (!own || *own == root || !is_inside(*own, root)) return {};
    return std::string(relative_to(root, *own));
}

Result<Place> find_place(const Folder& root, std::string_view path) {
    Place place{{}, std::string(file_name(path))};
    const std::string_view above = parent_path(path);
    if (above.empty()) {
        // A duplicate, so that Place owns its descriptor as it does for deeper paths, and root
        // keeps its own.
        place.folder = Folder(Fd(::fcntl(root.fd(), F_DUPFD_CLOEXEC, 0)));
        return place;
    }
    int at = root.fd();
    for (const std::string_view name : split(above, '/')) {
        Fd next(::openat(at, std::string(name).c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (!next) return fail_errno(errno);
        // The folder before is given up only now, after its descriptor has served to open this
        // one.
        place.folder = Folder(std::move(next));
        at = place.folder.fd();
    }
    return place;
}

Result<Fd> open_file(const Place& place) {
    // O_NONBLOCK keeps the open from waiting for a writer at a FIFO. The type is then asked of the
    // open descriptor, so it is that of the very file that will be read.
    Fd file(::openat(place.folder.fd(), place.name.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    struct stat status{};
    if (!file || ::fstat(file.get(), &status) != 0) return fail_errno(errno);
    return S_ISREG(status.st_mode) ? Result<Fd>(std::move(file)) : fail("DurablePathUnsafe");
}

// An empty folder gives true without a call of take, and so does a walk that ran out of budget,
// which shows only in budget.exhausted.
bool walk_added(const Folder& root, std::string_view path, WalkBudget& budget,
                const std::function<void(const LocalFile&)>& take) {
    if (!is_plain(path)) return false;
    const auto place = find_place(root, path);
    struct stat status{};
    if (!place || ::fstatat(place->folder.fd(), place->name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
        return false;
    if (is_wanted(status)) {
        take(file_of(path, status));
        return true;
    }
    if (!S_ISDIR(status.st_mode)) return false;
    Fd folder(
        ::openat(place->folder.fd(), place->name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!folder) return false;
    walk_folder(Folder(std::move(folder)), std::string(path), budget, take);
    return true;
}

Step<Selection> select_files(const std::string& root, const Texts& added, const Cancel& stop,
                             size_t most_files) {
    auto walk = git::walk_workspace(root, {.max_files = most_files}, stop);
    if (!walk && walk.error() == "Cancelled") return refuse("scan", walk.error());
    if (!walk) return refuse("scan", std::string("the repository folder is unavailable"));
    Selection selection;
    const auto texts = std::make_shared<TextStore>();
    selection.texts = texts;
    look_at(root, *walk, *texts, selection.files);
    add_excludes(root, selection);

    const Folder top = STEP("scan", Folder::open(root));
    WalkBudget budget;
    const size_t listed = selection.files.size();
    for (const std::string& path : added)
        if (!walk_added(top, path, budget, [&](LocalFile file) {
                // The path may point into a string that ends with the callback, so it is kept
                // first.
                file.path = texts->keep(file.path);
                selection.files.push_back(file);
            }))
            selection.missing.push_back(path);
    if (selection.files.size() > listed) {
        // The sort is stable and the added files stand behind the listed ones, so of two equal
        // paths the entry from git's walk remains.
        std::ranges::stable_sort(selection.files, {}, &LocalFile::path);
        const auto twice = std::ranges::unique(selection.files, {}, &LocalFile::path);
        selection.files.erase(twice.begin(), twice.end());
    }
    // After the merge, so that an added path can't bring the folder back in.
    if (const std::string own = own_folder_below(root); !own.empty())
        std::erase_if(selection.files, [&](const LocalFile& file) { return is_inside(file.path, own); });
    // An added path that is missing doesn't count here; it is told in missing alone.
    selection.complete =
        !walk->incomplete && !walk->truncated && selection.excludes_complete && !budget.exhausted;
    if (walk->truncated) selection.only_first = walk->count;
    if (stop.requested()) return refuse("scan", std::string("cancelled"));
    return selection;
}

}  // namespace zelk::tools::remote

#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/files/file.h"
#include "base/git/index.h"
#include "base/git/repository.h"
#include "base/git/run.h"
#include "base/process/child.h"
#include "base/sync/cancel.h"

namespace zelk::git {

struct StorePlace {
    std::string folder;                 // a bare repository of ours; made when it is missing or broken
    std::string index;                  // the work tree at the last snapshot; several may share one folder
    std::string work_tree;              // absolute
    std::string below;                  // only this folder of it; empty: all
    std::optional<Repository> source;   // lends objects and the first index; none: a folder without git
    std::vector<std::string> excludes;  // more ignore rules, which hold for tracked files too
    bool (*refuses)(std::string_view path){};  // the same, said of each path
    bool as_git{};                             // line ends as git keeps them; else byte by byte
    std::string program{kGit};
};

struct ChangedPath {
    std::string path;  // from the work tree on
    uint64_t size{};
    bool known{};  // in the index
    bool gone{};   // not there, or not to be kept
};

struct StoreRef {
    std::string name;  // below refs/zelk/: parts of A-Z a-z 0-9 _ -, with slashes between
    std::string id;    // none: removes it, with all below it
    int64_t at_ms{};   // of the commit; 0: it names a tree
};

// Snapshots of a work tree that never touch its repository. One value does one piece of work: it holds the
// store's lock, and all of it ends by one deadline.
//
// LockBusy, GitMissing, GitFailed with git's words, Timeout, Cancelled, and what files answer. IndexUnusable:
// the repository has dropped objects that were borrowed. The index is gone then, and the next changes() find
// everything anew. StoreDamaged: what git can't read lies in the store itself.
class PrivateStore {
public:
    static Result<PrivateStore> open(StorePlace place, Deadline deadline, Cancel cancel);

    // What differs from the index, by its stamps and without git; TooManyFiles. Sorted by path.
    Result<std::vector<ChangedPath>> changes();
    // What the last changes() found that no tree holds: refused files, and folders that are repositories of
    // their own, of which a tree has the commit alone.
    const std::vector<std::string>& refused() const { return refused_; }
    const std::vector<std::string>& submodules() const { return submodules_; }
    // What they passed over for other reasons: see WorkTreeFiles::ignored().
    const std::vector<std::string>& ignored() const { return ignored_; }
    // Files that only their owner may read, which git doesn't know of; none where nearly all are so.
    const std::vector<std::string>& private_files() const { return private_; }
    // How many files the index has besides these.
    Result<size_t> count_others(const TrackedPaths& tracked) const;
    // Takes them into the index and answers its tree. What can't be read, or converted, becomes `gone`.
    Result<std::string> take(std::vector<ChangedPath>& changes);
    // A tree of these files of that tree alone.
    Result<std::string> part(std::string_view tree, const std::vector<std::string>& paths);
    Result<std::string> commit(std::string_view tree, std::string_view parent, std::string_view message);

    // All or none. What a ref names is copied in first, with all it needs, and safe from any `git gc`.
    Result<void> keep(const std::vector<StoreRef>& refs);
    Result<std::vector<StoreRef>> refs(std::string_view below);  // empty: all
    Result<std::string> named(std::string_view ref) const;       // its object; empty: there is none
    // Frees what is at least so old and neither named by a ref nor in this index.
    Result<void> prune(int64_t older_than_ms);
    // A damaged store makes room for a new one, which the next open() makes. Until another follows it, it
    // lies beside that one, with kAside behind its name.
    static constexpr std::string_view kAside = ".damaged";
    Result<void> set_aside() const;

    // For other questions: `cat-file --batch`, `ls-tree`. It runs without anybody's configuration.
    Command command(std::vector<std::string> words) const;
    Result<std::string> git(std::vector<std::string> words, std::string_view input = {}) const;  // runs it

private:
    PrivateStore(StorePlace place, Deadline deadline, Cancel cancel, FileLock lock);
    Result<void> make(const Folder& parent);
    Result<void> write_attributes() const;
    void read_settings();
    Result<void> read_format();
    Result<void> make_first_index();
    Result<void> ask_first_index();
    Result<std::vector<std::string>> ask_sizes(const std::vector<std::string>& ids, bool borrowed) const;
    Result<std::map<std::string, std::string, std::less<>>> read_refs(const Folder& folder) const;
    Result<std::vector<std::string>> new_objects(const std::string& commit, const std::string& before) const;
    Result<void> copy_in(const std::vector<std::string>& ids, const std::string& before);
    std::unexpected<Error> drop_index(std::string_view why) const;

    struct View {
        std::string index;
        bool borrows = true;
    };
    Command command(std::vector<std::string> words, const View& view) const;
    Result<std::string> git(std::vector<std::string> words, std::string_view input, const View& view) const;
    Result<std::string> finish(Command command, std::string_view input) const;

    StorePlace place_;
    Deadline deadline_;
    Cancel cancel_;
    FileLock lock_;
    std::vector<std::string> settings_, refused_, submodules_, ignored_, private_;
    std::vector<size_t> stale_;  // where the index has what it knows of files that have changed since
    struct timespec index_written_{};
    Result<std::string> known_tree_ = fail("");  // of the index as changes() found it
    bool sha256_ = false, lends_ = false, trusts_modes_ = true;
};

}  // namespace zelk::git

#pragma once
#include <atomic>
#include <functional>
#include <optional>
#include <string>

#include "base/files/fd.h"
#include "base/git/walk.h"
#include "base/text/glob.h"
#include "engine/policy/readable_files.h"

namespace zelk::tools {

// Where a search looks, and at what.
struct SearchScope {
    std::string workspace_root;
    std::string root;  // resolved: a folder or a file
    std::optional<PathGlob> include;
    std::string include_from;        // comes before the paths that the glob is asked about: "src/"
    policy::ReadableFiles readable;  // below the root
};

// The files of one folder that a search may look into, shared out among several threads.
class FolderFiles {
public:
    FolderFiles(const SearchScope& scope, const Cancel& cancel) : scope_(scope), cancel_(cancel) {}

    Result<void> list();  // first of all; FileNotFound, Cancelled

    class Share {  // of one thread
    public:
        explicit Share(FolderFiles& files);
        bool next();
        const std::string& path() const { return file_.path(); }  // relative to the root
        Result<Fd> open() const;

    private:
        FolderFiles& files_;
        Fd root_;
        git::WalkedFile file_{{}};
    };
    // With as many threads as it is worth. The work goes through its share, to the end or until stop().
    void read(const std::function<void(Share&)>& work);
    // The files are taken in order, and what was begun is finished: the beginning of the list is always done.
    void stop() { stopped_ = true; }

    uint64_t held_back() const;  // files that may not be read unasked
    git::WalkResult take_candidates() { return std::move(candidates_); }

private:
    bool is_wanted(const std::string& path) const;
    bool may_read(const std::string& path) const;

    const SearchScope& scope_;
    const Cancel& cancel_;
    git::WalkResult candidates_;
    std::atomic<size_t> next_run_ = 0;
    std::atomic<bool> stopped_ = false;
};

// A file of the scope's root, opened as it may be read: links only where they lead to files of the workspace.
Result<Fd> open_in_scope(const SearchScope& scope, int root, const std::string& path);
// The root itself, where it is a file.
Result<Fd> open_root_file(const SearchScope& scope);

}  // namespace zelk::tools

#pragma once
#include <sys/stat.h>

#include <deque>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/git/ignore_rules.h"
#include "base/sync/cancel.h"

namespace zelk::git {

// The files of a work tree that a snapshot is to hold. All paths begin at the work tree.
class WorkTreeFiles {
public:
    // `below`: only this folder; empty: all. `excludes`: more ignore rules, for tracked files too; `refuses`
    // says the same of a path.
    WorkTreeFiles(std::string work_tree, std::string below, const std::vector<std::string>& excludes,
                  bool (*refuses)(std::string_view path));

    struct File {
        std::string path;
        struct stat status;
    };
    // Sorted by the bytes of their paths. TooManyFiles, Timeout, Cancelled.
    Result<std::vector<File>> find(Deadline deadline, const Cancel& cancel);

    // What find() passed over because `refuses` said so.
    const std::vector<std::string>& refused() const { return refused_; }
    // What it passed over for the folder's own ignore rules, other repositories, and folders that can't be
    // read; nothing below these. Sorted.
    std::vector<std::string>& ignored() { return ignored_; }
    // Only the other repositories, as they were met.
    const std::vector<std::string>& repositories() const { return repositories_; }

    // Whether a snapshot may hold a file of that name at all.
    bool may_hold(std::string_view path) const;

    // A file that find() didn't answer. What lies behind a link to a folder is gone; `unknown`: a folder
    // above it can't be read.
    enum class Look { there, folder, gone, unknown };
    Look look(const std::string& path, struct stat& status);

private:
    Result<void> walk(const std::string& folder, const IgnoreRules* above, std::vector<std::string>& paths,
                      Deadline deadline, const Cancel& cancel);
    Look look_at_folder(std::string_view path);

    std::string work_tree_, below_;
    IgnoreRules excludes_;
    bool (*refuses_)(std::string_view);
    std::vector<std::string> refused_, ignored_, repositories_;
    std::deque<IgnoreRules> rules_;
    std::map<std::string, Look, std::less<>> folders_;
};

}  // namespace zelk::git

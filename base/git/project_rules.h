#pragma once
#include <atomic>
#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/git/ignore_rules.h"
#include "base/git/index.h"
#include "base/git/repository.h"

namespace zelk::git {

// What decides which files below a folder belong to the project, but for the ignore files below it.
class ProjectRules {
public:
    explicit ProjectRules(const std::string& root);

    bool in_repository() const { return in_repository_; }
    bool ignore_case() const { return ignore_case_; }
    // The root relative to the repository, with a slash behind it; empty at the top.
    const std::string& prefix() const { return prefix_; }
    const IgnoreRules* rules() const { return rules_; }  // the deepest ones

    // Read when the first thing is ignored that git might track all the same. For any thread.
    const TrackedPaths& tracked() const;
    const TrackedPaths* tracked_if_known() const { return index_known_ ? &tracked_ : nullptr; }

    // The files that all this comes from, those that aren't there as well.
    const std::vector<std::string>& inputs() const { return inputs_; }

    // Whether something that counts couldn't be read or isn't understood.
    bool incomplete() const;

private:
    void add_excludes(const std::string& path, bool follow_link);
    bool root_is_ignored();

    std::string root_;
    std::optional<Repository> repository_;
    bool in_repository_ = false, ignore_case_ = false, sha256_objects_ = false, incomplete_ = false;
    std::string prefix_;
    std::deque<IgnoreRules> owned_;
    const IgnoreRules* rules_ = nullptr;
    std::vector<std::string> inputs_;

    mutable std::once_flag index_read_;
    mutable TrackedPaths tracked_;
    mutable std::atomic<bool> index_known_ = false;
    mutable bool index_refused_ = false;
};

// The rules of the ignore file in an open folder; nothing when it has none. Too large a file, or a link, is
// an error.
Result<std::optional<std::string>> read_ignore_file(int folder);

}  // namespace zelk::git

/*
 * Collects the ignore rules that hold for a folder before its own .gitignore is looked at. The
 * constructor finds the repository, reads the git settings and chains the rule files from the
 * widest to the deepest. The paths it tries go into the inputs, found or not, so that a change to
 * them can be noticed. The git index is read later, on the first call of tracked().
 */
#include "base/git/project_rules.h"

#include <fcntl.h>

#include <algorithm>

#include "base/files/folder.h"
#include "base/files/path.h"
#include "base/git/config.h"
#include "base/trace/trace.h"

namespace zelk::git {
namespace {

constexpr size_t kMaxIgnoreFile = 1 << 20;

}  // namespace

Result<std::optional<std::string>> read_ignore_file(int folder) {
    return read_git_file(folder, ".gitignore", kMaxIgnoreFile, false);
}

ProjectRules::ProjectRules(const std::string& root) : root_(root), repository_(find_repository(root)) {
    GitConfig config = read_git_config(repository_);
    FileSettings settings = file_settings(config, repository_);
    incomplete_ = !config.problems.empty() || !settings.rejected.empty();
    inputs_ = std::move(config.files);
    inputs_.push_back(join_path(root, ".git"));
    if (!settings.excludes_file.empty()) add_excludes(settings.excludes_file, settings.excludes_follow_link);
    if (!repository_) return;
    add_excludes(repository_->common_dir + "/info/exclude", false);
    inputs_.push_back(repository_->git_dir + "/index");
    // Set before root_is_ignored() runs, since that matches names with it.
    ignore_case_ = settings.ignore_case;
    sha256_objects_ = settings.sha256_objects;
    if (root_is_ignored()) {
        trace("indexer", "{} is ignored by its repository", root);
        // An ignored root counts as lying in no repository, so tracked() stays empty. The inputs
        // are kept, as a change to them can end this.
        repository_.reset();
        rules_ = nullptr;
        ignore_case_ = false;
        return;
    }
    in_repository_ = true;
    if (!repository_->prefix.empty()) prefix_ = repository_->prefix + "/";
}

void ProjectRules::add_excludes(const std::string& path, bool follow_link) {
    inputs_.push_back(path);
    auto text = path.starts_with('/') ? read_git_file(AT_FDCWD, path, kMaxIgnoreFile, follow_link)
                                      : fail("relative_path");
    if (!text) {
        trace("indexer", "ignore rules {}: {}", path, text.error().name);
        incomplete_ = true;
    } else if (*text) {
        // The rules so far become the parent of the new ones. A deque leaves its elements in place
        // when it grows at the end, so these pointers stay valid.
        rules_ = &owned_.emplace_back("", **text, rules_);
    }
}

// Reads the ignore files of the folders above the root on the way down to it.
bool ProjectRules::root_is_ignored() {
    const std::string& path = repository_->prefix;
    // For the prefix "a/b" this reads the files of "" and "a", and tests "a" and then "a/b". The
    // root's own file isn't read here.
    for (size_t end = 0; end < path.size();) {
        std::string above = path.substr(0, end);
        const std::string folder_above = join_path(repository_->work_tree, above);
        inputs_.push_back(join_path(folder_above, ".gitignore"));
        if (auto folder = Folder::open(folder_above)) {
            auto text = read_ignore_file(folder->fd());
            if (!text) incomplete_ = true;
            if (text && *text)
                rules_ = &owned_.emplace_back(above.empty() ? "" : above + "/", **text, rules_);
        }
        end = std::min(path.find('/', end + (end > 0)), path.size());
        if (IgnoreRules::ignores(rules_, std::string_view(path).substr(0, end), true, ignore_case_))
            return true;
    }
    return false;
}

const TrackedPaths& ProjectRules::tracked() const {
    std::call_once(index_read_, [this] {
        if (!repository_) return;
        auto read = TrackedPaths::read(repository_->git_dir + "/index", sha256_objects_);
        if (read) {
            tracked_ = *std::move(read);
        } else {
            index_refused_ = true;
            trace("indexer", "index of {}: {}", root_, read.error().name);
        }
        // Set last, so that tracked_if_known() hands out tracked_ only once the reading is over.
        // Without a repository it stays false.
        index_known_ = true;
    });
    return tracked_;
}

bool ProjectRules::incomplete() const { return incomplete_ || index_refused_; }

}  // namespace zelk::git

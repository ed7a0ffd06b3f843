/*
 * Picks from a list of modified paths those whose files still match their stamps in git's index.
 * The answer is empty if the list is, if no filter is configured or if the index can't be read: in
 * doubt a file counts as modified.
 */
#include "base/git/untouched_files.h"

#include <sys/stat.h>

#include <algorithm>

#include "base/files/path.h"
#include "base/git/config.h"
#include "base/git/stamped_index.h"

namespace zelk::git {

std::set<std::string> untouched_files(const Repository& repository,
                                      const std::vector<std::string>& modified) {
    std::set<std::string> untouched;
    if (modified.empty()) return untouched;
    const GitConfig config = read_git_config(repository);
    const bool filters = std::ranges::any_of(
        config.entries, [](const GitConfigEntry& entry) { return entry.section == "filter"; });
    if (!filters) return untouched;
    const auto index =
        read_stamped_index(repository.git_dir + "/index", file_settings(config, repository).sha256_objects);
    if (!index) return untouched;
    for (const std::string& path : modified) {
        // The first entry that isn't smaller than the path, perhaps a greater one.
        const auto entry = std::ranges::lower_bound(index->entries, path, {}, &StampedEntry::path);
        struct stat status;
        // A link is judged itself, not its target, and a file that is gone isn't untouched.
        if (entry != index->entries.end() && entry->path == path &&
            ::lstat(join_path(repository.work_tree, path).c_str(), &status) == 0 && entry->fits(status))
            untouched.insert(path);
    }
    return untouched;
}

}  // namespace zelk::git

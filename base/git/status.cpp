/*
 * Turns the zero-separated output of git status into entries. For a closed repository a second
 * pass then drops the entries marked " M" whose files still match the stamps in git's index. That
 * pass reads the config only if there is such an entry, and the index only if a filter is
 * configured; when the index can't be read, the entries stay.
 */
#include "base/git/status.h"

#include <sys/stat.h>

#include <algorithm>

#include "base/contains.h"
#include "base/files/path.h"
#include "base/git/config.h"
#include "base/git/stamped_index.h"
#include "base/text/cut.h"

namespace zelk::git {
namespace {

void leave_out_untouched(std::vector<StatusEntry>& entries, const Repository& repository) {
    const auto is_modified = [](const StatusEntry& entry) { return entry.letters == " M"; };
    if (std::ranges::none_of(entries, is_modified)) return;
    const GitConfig config = read_git_config(repository);
    const bool filters = contains(config.entries, "filter", &GitConfigEntry::section);
    if (!filters) return;
    const auto index =
        read_stamped_index(repository.git_dir + "/index", file_settings(config, repository).sha256_objects);
    if (!index) return;
    std::erase_if(entries, [&](const StatusEntry& entry) {
        if (!is_modified(entry)) return false;
        // The search relies on the index being sorted by the bytes of its paths. It may land on
        // the next greater path, so equality is checked below.
        const auto known = std::ranges::lower_bound(index->entries, entry.path, {}, &StampedEntry::path);
        struct stat status;
        return known != index->entries.end() && known->path == entry.path &&
               ::lstat(join_path(repository.work_tree, entry.path).c_str(), &status) == 0 &&
               known->fits(status);
    });
}

}  // namespace

std::vector<StatusEntry> read_status(std::string_view output, const std::optional<Repository>& closed) {
    std::vector<StatusEntry> entries;
    std::vector<std::string_view> parts = split(output, '\0');
    parts.pop_back();  // each ends with a zero: this is nothing, or was cut
    for (size_t i = 0; i < parts.size(); ++i) {
        // Two letters, a space and at least one byte of a path; substr(3) relies on it too.
        if (parts[i].size() <= 3) continue;
        // "R  new" gives the letters "R " and the path "new". The part behind it, "old", has no
        // letters, so it is consumed here and not read as an entry.
        StatusEntry& entry = entries.emplace_back(std::string(parts[i].substr(0, 2)),
                                                  std::string(parts[i].substr(3)), std::string());
        // The name that it had before stands behind it.
        if (entry.letters.find_first_of("RC") != entry.letters.npos && i + 1 < parts.size())
            entry.old_path = parts[++i];
    }
    if (closed) leave_out_untouched(entries, *closed);
    return entries;
}

}  // namespace zelk::git

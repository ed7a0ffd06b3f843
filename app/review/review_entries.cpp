/*
 * Merges the files a task touched with those that git reports as changed into one list, the task's
 * first, and sums their lines. A hash over the inputs decides whether the list of the last call
 * still holds. List and totals live in the object, so the counts are right only after of(), and
 * the reference it returned shows new contents once a later call rebuilds.
 */
#include "app/review/review_entries.h"

#include <functional>
#include <unordered_set>

#include "base/contains.h"
#include "base/files/resolve_path.h"

namespace zelk::app {
namespace {

class Hash {
public:
    Hash& add(std::string_view text) { return add(std::hash<std::string_view>()(text)); }
    Hash& add(size_t number) {
        // Each step works on the result of those before, so the same values in another order give
        // another hash.
        value_ = (value_ ^ number) * 0x9e3779b97f4a7c15u;
        value_ ^= value_ >> 29;
        return *this;
    }
    size_t value() const { return value_; }

private:
    size_t value_ = 1;
};

}  // namespace

const std::vector<ReviewEntry>& ReviewEntries::of(const ThreadState* thread, const GitStatus& git,
                                                  const std::string& folder) {
    static const std::vector<TouchedFile> kNone;
    const std::vector<TouchedFile>& touched = thread ? touched_.of(*thread) : kNone;
    Hash hash;
    hash.add(folder).add(touched.size()).add(git.unlisted.size());
    hash.add(git.unlisted_added).add(git.unlisted_removed).add(size_t{git.has_more_lines});
    // Times 8 leaves the three lowest bits to the flags: 5 lines removed and failed give 42.
    for (const TouchedFile& file : touched)
        hash.add(file.path)
            .add(file.lines.added)
            .add(file.lines.removed * 8 + file.running * 4u + file.failed * 2u + file.deleted);
    for (const ChangedFile& file : git.files)
        hash.add(file.path).add(file.status).add(file.added).add(file.removed);
    if (std::exchange(made_of_, hash.value()) == hash.value()) return entries_;

    entries_.clear();
    lines_ = {.added = git.unlisted_added, .removed = git.unlisted_removed, .has_more = git.has_more_lines};
    unlisted_ = git.unlisted.size();
    std::unordered_map<std::string_view, const ChangedFile*> in_git;
    for (const ChangedFile& file : git.files) in_git.emplace(file.path, &file);
    std::unordered_set<std::string> known;
    for (const TouchedFile& file : touched) {
        std::string path(relative_to(folder, file.path));
        const auto found = in_git.find(path);
        // Two touched paths can become the same relative one; the first wins. Stopping here also
        // keeps unlisted_ from being lowered twice for it.
        if (!known.insert(path).second) continue;
        // A file that gets an entry must not count among the unlisted too, as files() adds both.
        unlisted_ -= git.unlisted.count(path);
        const bool gone = found != in_git.end() && found->second->status.contains('D');
        entries_.push_back({.path = std::move(path),
                            .added = file.lines.added,
                            .removed = file.lines.removed,
                            .failed = file.failed,
                            .running = file.running,
                            .deleted = file.deleted || gone});
    }
    of_task_ = entries_.size();
    for (const ChangedFile& file : git.files)
        if (!known.contains(file.path))
            entries_.push_back({.path = file.path,
                                .added = file.added,
                                .removed = file.removed,
                                .deleted = file.status.contains('D')});
    for (const ReviewEntry& entry : entries_) {
        lines_.added += entry.added;
        lines_.removed += entry.removed;
    }
    return entries_;
}

}  // namespace zelk::app

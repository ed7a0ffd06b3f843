#pragma once
#include <sys/stat.h>

#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace zelk::git {

// A path in git's index, with what its file looked like when git last read it.
struct StampedEntry {
    std::string path;
    std::string_view record;  // as the index holds it: ten numbers about the file, then the object's id
    bool plain{};             // no conflict, nothing that git was told to pass over or to expect

    uint32_t mode() const;
    uint32_t size() const;
    std::string_view id() const { return record.substr(40); }
    // Whether the file looks as it did then.
    bool fits(const struct stat& status) const;
};

struct StampedIndex {
    std::string bytes;                  // the entries point into them
    std::vector<StampedEntry> entries;  // in the order of their paths' bytes
    struct timespec written{};

    // A file that changed as late as this may have changed again, and look the same.
    bool is_too_young(const struct stat& status) const;
};

// A missing file is an empty index. IndexUnusable: it is damaged, or a part of it lies elsewhere.
Result<StampedIndex> read_stamped_index(const std::string& file, bool sha256_objects);

// Makes git read the files anew whose records begin there; the index keeps its time. Git compares whole
// seconds, and would take a file that has just changed for the one it knows.
Result<void> forget_stamps(const std::string& file, const std::vector<size_t>& records,
                           struct timespec written);

// An index of these alone, which says that it was written when `written` says: what was too young stays so.
Result<void> write_stamped_index(const std::string& file, const std::vector<StampedEntry>& entries,
                                 struct timespec written, bool sha256_objects);

}  // namespace zelk::git

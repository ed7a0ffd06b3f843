#pragma once
#include <sys/stat.h>

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

namespace zelk {

int64_t ns_of(const timespec& time);  // 0 when that is further off than an int64_t reaches

// Tells at little cost whether somebody has touched a file: then its stamp is another one.
struct FileStamp {
    uint64_t device{}, inode{}, size{};
    int64_t modified_ns{}, changed_ns{};  // nobody can set the second one back

    // Some file systems count in seconds. What changed just before it was looked at may change again, and
    // look the same.
    bool is_settled(int64_t looked_at_ms) const;
    bool operator==(const FileStamp&) const = default;
};
FileStamp stamp_of(const struct stat& status);
std::optional<FileStamp> stamp_of(const std::string& path);  // behind links; none: nothing is there

struct StampedFile {
    explicit StampedFile(std::string at) : path(std::move(at)), stamp(stamp_of(path)) {}
    bool is_as_it_was() const { return stamp_of(path) == stamp; }
    bool operator==(const StampedFile&) const = default;

    std::string path;
    std::optional<FileStamp> stamp;
};

}  // namespace zelk

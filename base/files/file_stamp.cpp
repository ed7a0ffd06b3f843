/*
 * Turns a file's status into a stamp that can be compared, with its times as nanoseconds in one
 * number.
 */
#include "base/files/file_stamp.h"

#include <algorithm>

namespace zelk {

int64_t ns_of(const timespec& time) {
    int64_t ns = 0;
    if (__builtin_mul_overflow(int64_t{time.tv_sec}, int64_t{1'000'000'000}, &ns) ||
        __builtin_add_overflow(ns, int64_t{time.tv_nsec}, &ns))
        return 0;
    return ns;
}

bool FileStamp::is_settled(int64_t looked_at_ms) const {
    constexpr int64_t kCoarsestMs = 2000;
    // The later of the two times counts. For a look at 10000 ms, a change at 7999 is settled and
    // one at 8000 isn't.
    return std::max(modified_ns, changed_ns) / 1'000'000 < looked_at_ms - kCoarsestMs;
}

FileStamp stamp_of(const struct stat& status) {
    return {status.st_dev, status.st_ino, static_cast<uint64_t>(status.st_size), ns_of(status.st_mtim),
            ns_of(status.st_ctim)};
}

std::optional<FileStamp> stamp_of(const std::string& path) {
    struct stat status{};
    return ::stat(path.c_str(), &status) == 0 ? std::optional(stamp_of(status)) : std::nullopt;
}

}  // namespace zelk

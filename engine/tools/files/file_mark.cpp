#include "engine/tools/files/file_mark.h"

#include <sys/stat.h>

#include "base/crypto/hash.h"

namespace zelk::tools {
std::optional<timespec> last_change(const std::string& path) {
    struct stat status{};
    return ::lstat(path.c_str(), &status) == 0 ? std::optional(status.st_ctim) : std::nullopt;
}

uint64_t quick_hash(std::string_view content) { return uint64_t{content.size()} << 32 | crc32c(content); }

FileMark FileMark::of(const std::string& path, std::string_view content) {
    return {.content = quick_hash(content), .changed = last_change(path)};
}

bool FileMark::untouched(const std::string& path) const {
    const auto now = last_change(path);
    return now && changed && now->tv_sec == changed->tv_sec && now->tv_nsec == changed->tv_nsec;
}

}  // namespace zelk::tools

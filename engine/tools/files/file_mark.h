#pragma once
#include <cstdint>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>

namespace zelk::tools {

// Unlike the time of its content nobody can set that one back.
std::optional<timespec> last_change(const std::string& path);

// Tells whether a file's content has changed. All that is read or written has one made: SHA-256 would take
// many times as long, and nobody gains by fooling this one.
uint64_t quick_hash(std::string_view content);

// What a file held at a moment, and how to tell at little cost whether somebody has touched it since.
struct FileMark {
    std::optional<uint64_t> content{};  // its quick hash; none: nobody looked
    std::optional<timespec> changed{};  // as the file system says

    static FileMark of(const std::string& path, std::string_view content);
    bool untouched(const std::string& path) const;
};

}  // namespace zelk::tools

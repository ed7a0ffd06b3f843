#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/files/file_stamp.h"

namespace zelk::tools {

// Tells whether a file's content has changed. All that is read or written has one made: SHA-256 would take
// many times as long, and nobody gains by fooling this one.
uint64_t quick_hash(std::string_view content);

// What a file held at a moment, and how to tell at little cost whether it still does.
struct FileMark {
    std::optional<uint64_t> content{};  // its quick hash; none: nobody looked
    std::optional<FileStamp> stamp{};
    int64_t made_at_ms{};

    static FileMark of(const std::string& path, std::string_view content);
    bool untouched(const std::string& path) const;
};

}  // namespace zelk::tools

#pragma once
#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto/hash.h"

namespace zelk::tools {

// Unlike the time of its content nobody can set that one back.
std::optional<timespec> last_change(const std::string& path);

// What a file held at a moment, and how to tell at little cost whether somebody has touched it since.
struct FileMark {
    Digest content{};                   // zeros: nobody looked
    std::optional<timespec> changed{};  // as the file system says

    static FileMark of(const std::string& path, std::string_view content);
    bool untouched(const std::string& path) const;
};

}  // namespace zelk::tools

#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk {

struct UserFileOptions {
    bool follow_links = false;  // the file behind a link at the path is replaced, and the link stays
    // Asked when all is written, right before the file is replaced: an error leaves it as it is.
    std::function<Result<void>(const std::string& target)> still = {};
};
// As the plain one of base/files/file.h, with its safety: the file is the old one or the new one at every
// moment, and never more open to others than it was.
Result<void> replace_user_file(const std::string& path, std::string_view bytes,
                               const UserFileOptions& options);

}  // namespace zelk

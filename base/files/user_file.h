#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/files/file.h"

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

// Gives a new file the rights of the one that it will replace: owner and group as far as we have the right to
// say so, the mode, and the list of who else may. Both are open, `old` perhaps as a mere place (O_PATH).
Result<void> take_rights(int fresh, int old);

// Who looks whether a file may be replaced, and then does it, has their turn among all of Zelk's processes:
// the disk is often done with two new files at once, and both would find the old one. None when that takes
// too long, or there is no state folder.
Result<FileLock> turn_to_replace(const Cancel& cancel = Cancel::never());

}  // namespace zelk

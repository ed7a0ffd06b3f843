/*
 * Makes a typed folder absolute: home is expanded first, then the rest is resolved against the
 * current folder.
 */
#include "engine/cli/folder_argument.h"

#include "base/files/resolve_path.h"

namespace zelk::cli {

Result<std::string> folder_argument(std::string_view text) {
    if (text.empty()) return std::string();
    const std::string here = TRY(current_folder());
    const std::string folder = TRY(expand_home(text));
    return normal_path(here, folder);
}

}  // namespace zelk::cli

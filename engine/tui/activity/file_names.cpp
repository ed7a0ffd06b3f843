/*
 * Names a path by its file name and as many folders before it as tell it from the other paths
 * added with that file name, so the answer can grow longer as paths are added.
 */
#include "engine/tui/activity/file_names.h"

#include <algorithm>

#include "base/contains.h"
#include "base/files/path.h"

namespace zelk::tui {
namespace {

// The last folders of the path with its name.
std::string_view end_of(std::string_view path, size_t folders) {
    size_t at = path.rfind('/');
    for (; folders > 0 && at != std::string_view::npos && at > 0; --folders) at = path.rfind('/', at - 1);
    // Folders left over mean the path has too few, and it is given whole.
    return at == std::string_view::npos || folders > 0 ? path : path.substr(at + 1);
}

}  // namespace

void FileNames::add(std::string_view path) {
    std::vector<std::string>& same = paths_[std::string(file_name(path))];
    if (!contains(same, path)) same.emplace_back(path);
}

std::string FileNames::of(std::string_view path) const {
    auto same = paths_.find(file_name(path));
    if (same == paths_.end()) return std::string(file_name(path));
    // With "a/x/m.c" and "b/x/m.c", "m.c" and "x/m.c" clash, so the whole path is used; reaching
    // it ends the loop.
    for (size_t folders = 0;; ++folders) {
        const std::string_view name = end_of(path, folders);
        if (name == path || std::ranges::none_of(same->second, [&](const std::string& other) {
                return other != path && end_of(other, folders) == name;
            }))
            return std::string(name);
    }
}

}  // namespace zelk::tui

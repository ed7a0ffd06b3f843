/*
 * Takes paths apart and joins them purely as text, without asking the file system; the views
 * returned point into the caller's string.
 */
#include "base/files/path.h"

namespace zelk {

std::string join_path(std::string_view folder, std::string_view rest) {
    std::string joined(folder);
    if (rest.empty()) return joined;
    if (!folder.empty()) {
        // The root "/" becomes empty here and gets its slash back from the next line or from
        // `rest`.
        if (folder.back() == '/') joined.pop_back();
        if (rest.front() != '/') joined += '/';
    }
    joined += rest;
    return joined;
}

std::string_view without_trailing_slashes(std::string_view path) {
    while (path.size() > 1 && path.back() == '/') path.remove_suffix(1);
    return path;
}

std::string_view parent_path(std::string_view path) {
    path = without_trailing_slashes(path);
    size_t slash = path.rfind('/');
    if (slash == std::string_view::npos) return {};
    // The slash is kept for the cut, so that "/b" leaves "/" and not nothing; "/a/b" leaves "/a/",
    // then "/a".
    return without_trailing_slashes(path.substr(0, slash + 1));
}

std::string_view file_name(std::string_view path) {
    path = without_trailing_slashes(path);
    return path.substr(path.rfind('/') + 1);  // npos + 1 is 0
}

std::string_view file_ending(std::string_view path) {
    std::string_view name = file_name(path);
    const size_t dot = name.rfind('.');
    return dot == name.npos || dot == 0 ? std::string_view() : name.substr(dot + 1);
}

}  // namespace zelk

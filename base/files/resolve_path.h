#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/files/fd.h"

namespace zelk {

// Whether the path is the folder or lies below it, by their text alone.
bool is_inside(std::string_view path, std::string_view folder);
// The path relative to the folder when it lies in it (empty for the folder itself), else as it is.
std::string_view relative_to(std::string_view folder, std::string_view path);
// Without ".", ".." and doubled slashes; a relative path is taken from `folder`. Links are not looked at.
std::string normal_path(std::string_view folder, std::string_view path);

Result<std::string> real_path(const std::string& path);  // of what exists, all links followed
// That of the folder that this process works in.
Result<std::string> current_folder();

// "~" and "~/…" are the home folder. HomeNotSet, InvalidPath for "~user".
Result<std::string> expand_home(std::string_view path);

enum class Reach {
    inside,   // the real path must lie in the root, however it was written
    by_name,  // "~", absolute and "../" paths may lead anywhere; what is named inside must be inside
};
struct ResolveOptions {
    Reach reach = Reach::inside;
    bool may_be_missing = false;  // the last components may not exist yet
    bool follow_last = true;      // false: the last name stands as written, whatever it is
};
// The real absolute path, all links followed, of a path that a user or a model wrote. Fails with InvalidPath,
// HomeNotSet, FileNotFound, PathOutsideWorkspace (also when a broken link leads out), WorkspaceUnavailable
// for an empty root, and what else the system says.
Result<std::string> resolve_path(std::string_view root, std::string_view path, ResolveOptions options = {});

// Opens a resolved path as it was resolved: SymLinkLoop when a component has become a link since then.
Result<Fd> open_resolved(const std::string& path, int flags);

}  // namespace zelk

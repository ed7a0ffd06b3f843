#pragma once
#include <string>
#include <string_view>

namespace zelk {

// Joined with exactly one slash; an empty part adds nothing. "." and ".." stay as they are.
std::string join_path(std::string_view folder, std::string_view rest);

std::string_view without_trailing_slashes(std::string_view path);  // the root stays "/"

// "/a/b/" is "/a" and "b"; "b" has the empty parent, "/b" the parent "/".
std::string_view parent_path(std::string_view path);
std::string_view file_name(std::string_view path);
std::string_view file_ending(std::string_view path);  // "png"; "notes" and ".bashrc" have none

}  // namespace zelk

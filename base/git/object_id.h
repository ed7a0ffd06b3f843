#pragma once
#include <string>
#include <string_view>

namespace zelk::git {

// The name that git gives to a file's content, in a repository of either kind.
std::string blob_id(std::string_view content, bool sha256_objects);

}  // namespace zelk::git

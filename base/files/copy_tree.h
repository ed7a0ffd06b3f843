#pragma once
#include <functional>
#include <string_view>

#include "base/error.h"
#include "base/files/folder.h"

namespace zelk {

// Copies what is in a private folder into another, folders to that depth (1: none); the copies are private
// and on disk. Links and odd files are never followed or copied. One entry that fails doesn't stop the
// others: it is left out, and `left_out` hears its name and why. Whether all was copied.
bool copy_tree(const Folder& from, const Folder& to, int depth,
               const std::function<void(std::string_view name, const Error& why)>& left_out);

}  // namespace zelk

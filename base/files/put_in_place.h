#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "base/files/folder.h"

namespace zelk {

// Says of a file whether it is the one that may go. It is asked about the file's name at that moment.
using MayGo = std::function<bool(const std::string& name)>;

// For files that others may write at the same moment: nothing is lost that `may_go` didn't allow. The file
// `fresh` gets the name `name`, and what had that name is removed. Without `may_go` nothing may stand there.
// FileChanged: another file stands there, and stays. `fresh` is gone then, or is an older one of those that
// somebody else put there meanwhile.
Result<void> put_in_place(const Folder& folder, const std::string& fresh, const std::string& name,
                          const MayGo& may_go);

// Removes the file, by way of the name `aside`. FileChanged as above.
Result<void> take_away(const Folder& folder, const std::string& name, const std::string& aside,
                       const MayGo& may_go);

// Whether somebody has the file open and may still write to it, whatever name it has by then.
bool is_being_written(const Folder& folder, const std::string& name);

// What writers of this file left beside it when they were killed in replace_file(). For who holds its lock.
void remove_unfinished(const Folder& folder, std::string_view name);

}  // namespace zelk

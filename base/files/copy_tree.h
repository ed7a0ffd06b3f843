#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string_view>

#include "base/error.h"
#include "base/files/folder.h"
#include "base/sync/cancel.h"

namespace zelk {

// What a copy takes, and what it does about the rest. Links and odd files are never followed or copied.
struct CopyRules {
    int depth = 64;           // folders within each other, the one that is copied too
    size_t files = SIZE_MAX;  // regular ones, in all
    uint64_t bytes = UINT64_MAX;
    bool keeps_modes = false;  // permissions of files, so that programs stay programs; else 0600
    // Names that aren't copied, whatever they are. Depth 0 is the folder itself. None: all are.
    std::function<Result<bool>(std::string_view name, int depth)> leaves_out;
    // Hears why an entry can't be copied: SymLinkLoop (a link), NotAFile, TooDeep, or an error of the disk.
    // True goes on without it. None: the first one ends the copy.
    std::function<bool(std::string_view name, const Error& why)> goes_on;
};

// Copies what is in a folder into another, which may lie within it; folders are 0700. On disk when it
// returns. TooLarge: over `files` or `bytes`. After an error the copy is in part there.
Result<void> copy_tree(const Folder& from, const Folder& to, const CopyRules& rules,
                       const Cancel& cancel = Cancel::never());

// Copies as much as can be copied: `left_out` hears what couldn't. Whether all was.
bool copy_tree(const Folder& from, const Folder& to, int depth,
               const std::function<void(std::string_view name, const Error& why)>& left_out);

}  // namespace zelk

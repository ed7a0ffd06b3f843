#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/git/walk.h"
#include "base/sync/cancel.h"

namespace zelk::workspace {

struct FoundFile {
    std::string path;                // a folder's ends with a slash
    std::vector<uint32_t> matching;  // the bytes of the path that fit what was typed
    bool is_folder() const { return path.ends_with('/'); }
};

// The files and folders of a project, for somebody who types some letters of a name.
// Immutable: threads share it.
class FileList {
public:
    // RootUnavailable, Cancelled.
    static Result<std::shared_ptr<const FileList>> read(const std::string& root, const Cancel& cancel);

    // The best ones first, 32 at most; what lies at the top when nothing was typed. Cancelled: fewer.
    std::vector<FoundFile> find(std::string_view typed, const Cancel& cancel) const;

private:
    git::WalkResult walked_;
    std::vector<std::string> folders_;
};

// The same in one folder, for a path that somebody types: "../lib/fo", "~/", "/etc/ho". The folder stands in
// the answers as it was typed. Errors of reading it.
Result<std::vector<FoundFile>> find_in_folder(const std::string& root, std::string_view typed,
                                              const Cancel& cancel);

}  // namespace zelk::workspace

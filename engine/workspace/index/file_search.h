#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/workspace/index/stored_index.h"

namespace zelk::workspace {

struct FoundFile {
    std::string path;                // a folder's ends with a slash
    std::vector<uint32_t> matching;  // the bytes of the path that fit what was typed
    bool is_folder() const { return path.ends_with('/'); }
};

// The files and folders of a project and of the folders that belong to it as well, for somebody who types
// some letters of a name. Those of the others stand with their whole path. Immutable: threads share it.
class FileList {
public:
    // As it was when somebody last read it, at once; null: nobody did.
    static std::shared_ptr<const FileList> stored(const std::vector<std::string>& folders);
    // As it is: reads those folders of the disk that have changed. RootUnavailable, Cancelled.
    static Result<std::shared_ptr<const FileList>> read(const std::vector<std::string>& folders,
                                                        const Cancel& cancel);

    // The best ones first, 32 at most; what lies at the top when nothing was typed. Cancelled: fewer.
    std::vector<FoundFile> find(std::string_view typed, const Cancel& cancel) const;

private:
    void add(const IndexedRoot& root, bool first);
    void add(std::string_view path);
    std::string_view path(size_t i) const {
        return std::string_view(paths_).substr(starts_[i], starts_[i + 1] - starts_[i]);
    }

    // Many small texts of their own would take longer to make than to search.
    std::string paths_;  // behind each other; a folder's ends with a slash
    std::vector<uint32_t> starts_{0}, letters_;
    size_t files_ = 0;
};

// The same in one folder, for a path that somebody types: "../lib/fo", "~/", "/etc/ho". The folder stands in
// the answers as it was typed. Errors of reading it.
Result<std::vector<FoundFile>> find_in_folder(const std::string& root, std::string_view typed,
                                              const Cancel& cancel);

}  // namespace zelk::workspace

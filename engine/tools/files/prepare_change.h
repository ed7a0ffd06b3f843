#pragma once
#include <sys/types.h>

#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "engine/policy/action.h"
#include "engine/tools/files/apply_edit.h"
#include "engine/tools/files/walk.h"

namespace zelk::tools {

inline constexpr size_t kMaxPath = 4096;

struct ChangeRequest {
    std::string path;  // as the model wrote it
    bool edit{};
    std::string content;      // of a whole file
    std::vector<Edit> edits;  // one after the other
};

// A change of a file, worked out before anybody is asked, so that what was shown is what is written: bound to
// the way to the file, to what the file held, and to its new content.
struct PreparedChange {
    std::string path;  // absolute, without links
    std::vector<Place> places;
    std::optional<Digest> before;  // none: the file is new
    uint64_t before_hash{};        // the quick one of the same
    std::string content;
    std::optional<mode_t> rights{};  // of one that comes back; else a new file has those of all others
    std::shared_ptr<const CommittedFilePresentation> preview;
    bool unchanged{};
    bool removes{};  // in place of writing `content`: what `before` stands for goes
};

struct ChangeRefusal {
    std::string message;
    // When an edit doesn't fit: a message with lines of the file at this path, for those who may read it.
    std::string quoting, path;
};

// Reads, writes nothing. Errors are those of the process (out of memory, of descriptors).
Result<std::variant<PreparedChange, ChangeRefusal>> prepare_change(const std::string& workspace_root,
                                                                   const ChangeRequest& request);

// From now on no change reaches what is in there: the folder by which other programs drive this one. Once,
// before there are other threads.
void keep_from_tools(const std::string& folder);

policy::FileMutation describe_mutation(const PreparedChange& change, const std::string& workspace_root,
                                       bool edit);

}  // namespace zelk::tools

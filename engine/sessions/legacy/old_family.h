#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/files/folder.h"
#include "engine/sessions/log/record.h"

namespace zelk::sessions {

struct OldChild {
    std::string id, work_id;
    ChildOutcome outcome{};
    std::optional<std::string> spawn{}, finish{};  // the data of its records
};

// The subagents of an earlier session whose own sessions are kept beside it: its `children.json`, or the
// pages that stood for it where there were very many. InvalidSessionFormat, with a sentence for people.
Result<std::vector<OldChild>> read_old_children(const Folder& folder, const std::string& parent);

}  // namespace zelk::sessions

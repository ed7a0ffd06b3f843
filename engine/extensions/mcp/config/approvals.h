#pragma once
#include <string>
#include <vector>

#include "base/error.h"
#include "engine/config/mcp_choices.h"

// What the servers of a project's .mcp.json were when a person saw them. One that was approved by name waits
// for another yes when the repository has changed it since. A folder that is trusted as a whole has them all
// started, and those that are new or changed are shown then.
namespace zelk::extensions::mcp {

// `project`: the file's text, as the person has seen it. ApprovalsUnreadable: what was noted before stays.
Result<void> note_approved(const std::string& workspace, const std::string& project,
                           const std::vector<std::string>& names);

// Those of them that were shown to nobody as they are now. From now on they were.
std::vector<std::string> take_unseen(const std::string& workspace, const std::string& project,
                                     const std::vector<std::string>& names);

// Takes back the approvals that were given for something else than what stands there now, and all of them
// where the notes can't be read. Names that nobody noted stay, as those that were written into the settings
// by hand.
void withdraw_changed(config::McpChoices& choices, const std::string& workspace, const std::string& project);

}  // namespace zelk::extensions::mcp

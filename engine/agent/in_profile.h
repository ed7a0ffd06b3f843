#pragma once
#include <memory>
#include <optional>
#include <string>

#include "engine/config/profiles/profile.h"
#include "engine/sessions/records/child_json.h"
#include "engine/tools/workshop.h"

namespace zelk::agent {

using ProfileRef = std::shared_ptr<const config::AgentProfile>;  // null: the main one, which changes nothing

// The profile of that name, as it is now. InvalidProfile, with a sentence for people.
Result<ProfileRef> load_profile(const std::string& workspace, const std::string& name);

// The permission mode of a session that begins in it: the launch's wins, then the profile's own.
PermissionMode mode_in_profile(const config::AgentProfile& profile, PermissionMode otherwise,
                               const std::optional<PermissionMode>& of_launch);

// What an agent has in a profile: the servers before its tools are made, then those of its tools that are
// listed.
void narrow_servers(tools::Workshop& workshop, const config::AgentProfile& profile);
tools::ToolSet tools_in_profile(tools::ToolSet all, const config::AgentProfile& profile,
                                const config::Settings& settings);

// A subagent goes on with what it may use as it began, whatever became of the files; its prompt is read anew.
// Not for built-in ones.
sessions::ProfileSnapshot snapshot_of(const config::AgentProfile& profile);
ProfileRef restore_profile(const std::string& workspace, const std::string& name,
                           const sessions::ProfileSnapshot& began);

}  // namespace zelk::agent

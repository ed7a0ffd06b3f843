#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "engine/tools/answer.h"
#include "engine/tools/remote/setup/platform_requests.h"

namespace zelk::tools::remote {

// Why a command that belongs elsewhere wasn't run, for the model, and for the person who reads along.
DualText refuse_no_login();
DualText refuse_old_login();
DualText refuse_subagent();
DualText refuse_nobody_to_ask();
DualText refuse_declined();
DualText refuse_unanswered();
DualText refuse_changed_config();
DualText refuse_config(std::string_view what);  // it can't be used
DualText refuse_because(std::string_view sentence);
DualText refuse_team(std::string_view asked_for, const std::vector<PlatformTeam>& teams);
DualText refuse_project(std::string_view project, std::string_view team);
DualText refuse_new_project(const RequestFailure& failure);
DualText refuse_step(std::string_view step, std::string_view why);
DualText refuse_request(const RequestFailure& failure);

}  // namespace zelk::tools::remote

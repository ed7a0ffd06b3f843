#pragma once
#include <string>

#include "engine/server/session.h"

namespace zelk::server {

// What can be chosen in the session, and what is: provider, model, mode, effort and speed, as JSON.
std::string config_options(const ActiveSession& session);
std::string modes(PermissionMode current);  // the same for clients that know modes only

bool offers_ultrafast(const ModelChoice& choice, const providers::ModelInfo& model);

}  // namespace zelk::server

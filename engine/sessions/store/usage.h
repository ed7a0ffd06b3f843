#pragma once
#include <string>
#include <string_view>

#include "engine/conversation/choices.h"
#include "engine/sessions/store/durable_session.h"

namespace zelk::sessions {

std::string usage_json(const UsageRecord& usage);
Result<UsageRecord> read_usage(std::string_view json);

// Adds what a model call used to the session's total, which the log keeps. Calls for one session must not
// run side by side.
Result<void> add_usage(DurableSession& session, const UsageRecord& used);

}  // namespace zelk::sessions

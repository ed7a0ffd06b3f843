#pragma once
#include <optional>
#include <string_view>

#include "engine/agent/moments.h"

namespace zelk::agent {

// The hooks as this agent meets them; null where its folder has none.
std::shared_ptr<extensions::HookRuntime> hooks_of(const AgentSession& session,
                                                  const std::shared_ptr<extensions::HookFiles>& files);

// The event by which the user's hooks know a moment, with all that they read of it. Nothing: none listens.
std::optional<extensions::HookEventRecord> hook_record(const AgentSession& session, const Moment& moment);

// Runs the event's hooks, and tells the person what they said.
extensions::HookRunResult run_hooks(const AgentSession& session, TurnHost& host,
                                    extensions::HookEventRecord record, const Cancel& cancel);

// The person is asked something: "permission_prompt", "question" or "route_recovery". The hooks that tell
// them run beside the wait.
void notify_waiting(const AgentSession& session, std::string_view type);

}  // namespace zelk::agent

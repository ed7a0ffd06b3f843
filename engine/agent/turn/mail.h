#pragma once
#include "engine/agent/host.h"

namespace zelk::agent {

using sessions::SteeringDecision;
using sessions::StepBoundary;

// What came for the turn, or comes until then, between two of its steps. Help for a turn that waits is passed
// over: this one went on by itself.
SteeringDecision read_mail(const AgentSession& session, StepBoundary boundary, Deadline until,
                           const Cancel& cancel);

// The mail as the conversation has it, without what hooks refused of a person's words. The host hears that it
// was read.
std::vector<UserMessage> as_messages(const AgentSession& session, std::vector<sessions::Mail> mail,
                                     TurnHost& host, const Cancel& cancel);

// Adds that to the turn's messages. Whether there was any.
bool join_turn(RunningTurn& turn, std::vector<sessions::Mail> mail);

}  // namespace zelk::agent

#include "engine/agent/turn/mail.h"

namespace zelk::agent {

SteeringDecision read_mail(const AgentSession& session, StepBoundary boundary, Deadline until,
                           const Cancel& cancel) {
    using Kind = SteeringDecision::Kind;
    for (;;) {
        SteeringDecision decision = session.inbox->next(boundary, until, cancel);
        if (decision.kind != Kind::retry && decision.kind != Kind::sign_in_closed) return decision;
    }
}

std::vector<UserMessage> as_messages(std::vector<sessions::Mail> mail, TurnHost& host) {
    std::vector<UserMessage> messages;
    for (sessions::Mail& one : mail) {
        host.report(one);
        messages.push_back({.content = std::move(one.content),
                            .kind = UserMessage::Kind::steering,
                            .source = one.from,
                            .call_id = {}});
    }
    return messages;
}

}  // namespace zelk::agent

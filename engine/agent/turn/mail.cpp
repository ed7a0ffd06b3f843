/*
 * Brings mail from the session's inbox into a running turn. read_mail() waits for a decision,
 * as_messages() lets hooks judge a person's words and claims each mail, and join_turn() appends
 * what is left to the log.
 */
#include "engine/agent/turn/mail.h"

#include "engine/agent/turn/running_turn.h"
#include "engine/agent/turn/turn_hooks.h"

namespace zelk::agent {

SteeringDecision read_mail(const AgentSession& session, StepBoundary boundary, Deadline until,
                           const Cancel& cancel) {
    using Kind = SteeringDecision::Kind;
    for (;;) {
        // Each pass has the same deadline, so passed-over decisions don't prolong the wait.
        SteeringDecision decision = session.inbox->next(boundary, until, cancel);
        if (decision.kind != Kind::retry && decision.kind != Kind::sign_in_closed) return decision;
    }
}

std::vector<UserMessage> as_messages(const AgentSession& session, std::vector<sessions::Mail> mail,
                                     TurnHost& host, const Cancel& cancel) {
    std::vector<UserMessage> messages;
    for (sessions::Mail& one : mail) {
        WordsHeard heard;
        // Hooks are heard before take(), so mail whose hearing was cut short is still in the
        // inbox.
        if (one.from == SteeringSource::user) heard = hear_words(session, host, one.content, cancel);
        if (heard.cut_short) break;                      // they hear it again, before a turn of its own
        if (!session.inbox->take(one.number)) continue;  // its sender has it back
        // Reported before the refusal is looked at, and before the content is moved out below.
        host.report(one);
        if (!heard.refusal.empty()) {
            host.report(SessionText{SessionText::Kind::attention, std::move(heard.refusal), "hooks", {}});
            continue;
        }
        messages.push_back({.content = std::move(one.content),
                            .kind = UserMessage::Kind::steering,
                            .source = one.from,
                            .call_id = {}});
        if (heard.context) messages.push_back(*std::move(heard.context));
    }
    return messages;
}

bool join_turn(RunningTurn& turn, std::vector<sessions::Mail> mail) {
    auto messages = as_messages(turn.session, std::move(mail), turn.host, turn.cancel);
    for (UserMessage& message : messages) turn.log.messages.emplace_back(std::move(message));
    // The loop moved the messages' contents but not their number, so this still tells whether
    // there were any.
    if (messages.empty()) return false;
    turn.memory.forget_failures();  // whoever writes may have mended what they came from
    return true;
}

}  // namespace zelk::agent

/*
 * Finds words for shell and subagent calls whose arguments only point at something already
 * running. A shell session is looked up among the jobs, and its id is shown if the job is gone or
 * ended; subagents are listed from the team.
 */
#include "engine/agent/calls/target.h"

#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/agent/subagents/team.h"
#include "engine/tools/shell/jobs.h"
#include "engine/tools/wording/call_subject.h"

namespace zelk::agent {

std::string call_target(const AgentSession& session, const ToolCall& call) {
    constexpr int kMostColumns = 120;
    if (call.name != "shell" && call.name != "subagent") return {};
    const tools::CallSubject subject = tools::subject_of(call);
    if (subject.kind == CallKind::terminal && !subject.session.empty()) {
        const auto job = session.workshop.jobs ? session.workshop.jobs->find(subject.session) : nullptr;
        return one_line(job && !job->ended() ? job->command() : "session " + subject.session, kMostColumns);
    }
    const bool waits = subject.action == "wait";
    if (!session.team || !subject.text.empty() || (!waits && subject.action != "status")) return {};
    Texts names;
    // "wait" names only members in a state before `interrupted`, so it depends on the order of
    // MemberState; "status" names them all.
    for (const Team::Member& member : session.team->members())
        if (!waits || member.state < MemberState::interrupted) names.push_back(member.name);
    return join(names, ", ");
}

}  // namespace zelk::agent

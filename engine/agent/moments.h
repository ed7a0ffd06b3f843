#pragma once
#include <cstdint>
#include <span>
#include <string_view>

#include "engine/agent/host.h"
#include "engine/agent/questions.h"

namespace zelk::agent {

// Something that an agent does, at the moment when it does it, for who records it (TurnHost::hear) or may
// interfere (hooks). Views, some for each kind; nobody keeps one.
struct Moment {
    enum class Kind {
        session_begins,    // again: it was saved before
        rules_found,       // text: those that the model is now told
        turn_begins,       // text: the prompt; work: of a subagent; again: it goes on with one that broke off
        step_begins,       // number: the step's in its turn
        request_sent,      // number, request
        request_admitted,  // number: the provider begins to answer
        answer_begins,     // number: with words or a call
        request_ended,     // number, request, reply or error
        call_read,         // calls: the one that is looked at
        call_started,
        call_ended,     // calls, results: whole, as the tool has it; ran: it wasn't held back
        call_recorded,  // calls, results: as the model will read it
        calls_ended,    // calls and results of an answer
        leave_wanted,   // calls, leave: a person is to be asked
        leave_settled,  // calls, verdict or error; again: it holds for the session
        leave_refused,  // calls, verdict: by the safety review
        question,       // asked: by a tool
        question_over,  // asked, answer or error
        server_news,
        delegation,      // text: how far it is; child, work, said at its end; purpose: the call that gave it
        answer_offered,  // text: what would be the turn's last word; again: hooks had it go on before
        answer_stands,   // text: the last word of the turn
        compacting,      // purpose: why
        compacted,       // purpose, removed_turns, summary_bytes; error: it failed
        step_ends,       // number
        turn_ends        // end
    } kind{};
    uint64_t number{};
    std::string_view text, purpose, child, work, said;
    bool again{}, ran{};
    uint64_t removed_turns{}, summary_bytes{};
    const providers::ModelRequest* request{};
    const providers::ModelReply* reply{};
    std::span<const ToolCall> calls;
    std::span<const std::shared_ptr<const ToolResult>> results;
    const policy::ApprovalRequest* leave{};
    const policy::Verdict* verdict{};
    const Questions::Asked* asked{};
    const Questions::Answer* answer{};
    const Error* error{};
    const extensions::ServerNews* server{};
    const TurnEnd* end{};
};

// First TurnHost::hear, then the hooks that listen: the caller follows their answer. Any thread.
extensions::HookRunResult tell(const AgentSession& session, TurnHost& host, const Moment& moment,
                               const Cancel& cancel, uint64_t turn);

}  // namespace zelk::agent

/*
 * Builds the notice that names the requested and the answering model, and returns it only the
 * first time that this text comes up in the session.
 */
#include "engine/agent/context/served_model.h"

#include "base/text/display.h"
#include "engine/agent/context/context_memory.h"

namespace zelk::agent {
namespace {

std::string notice(std::string_view requested, std::string_view served) {
    return "requested model \"" + printable(requested) + "\", but the server answered with \"" +
           printable(served) + "\"";
}

}  // namespace

std::string served_model_notice(AgentSession& session, std::string_view requested, std::string_view served) {
    ContextMemory& memory = context_memory(session);
    // The first call with a new memory feeds it the notices that the recorded calls would have
    // given, so a resumed session doesn't repeat them.
    if (!std::exchange(memory.answers_recalled, true))
        for (const auto& entry : session.dialogue.history)
            if (auto* turn = std::get_if<conversation::Turn>(entry.get()))
                for (const ModelCallRecord& call : turn->execution.model_calls)
                    if (!call.served_model.empty()) memory.first_time(notice(call.model, call.served_model));
    std::string text = notice(requested, served);
    return memory.first_time(text) ? text : std::string();
}

}  // namespace zelk::agent

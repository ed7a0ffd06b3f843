/*
 * Supplies two tool rows, one that hands a subtask to agents and one that puts a question to
 * several models. A row pairs the name, description and JSON schema of the tool with a run
 * function. That function passes the call's input, store and cancel token to the background layer
 * and turns what comes back into a ClientAnswer. The rows hold no state of their own, and each
 * names the preference it belongs to.
 */
#include "app/client_tools/rows.h"
#include "background/crew/delegation.h"
#include "background/crew/team.h"

namespace zelk::app {
namespace {

ClientAnswer run_crew(const ClientCall& call, const Cancel& stop) {
    // Delegation also needs the folder, permission mode, thread and the person's words, because
    // the agents work on in the setting of this call. The inner braces are filled by position, so
    // their order must match the fields of the parameter type.
    auto answer = background::delegate_to_crew(
        call.input, {call.folder, call.permission_mode, call.thread_id, call.persons_words, call.unseen},
        call.store, stop);
    // The list of changes is moved out with the text. Without it the caller would get the words
    // but not what the agents report as changed.
    if (answer) return {.text = std::move(answer->text), .changed = std::move(answer->changed)};
    // The prefix tells the reader where the error arose, while the flag marks the answer as failed
    // for code that doesn't read the text.
    return {.text = "Crew delegation error: " + answer.error().text, .failed = true};
}

ClientAnswer run_team(const ClientCall& call, const Cancel& stop) {
    // The reply is plain text with no separate error, so `failed` keeps its default whatever the
    // text says.
    return {.text = background::ask_team(call.input, call.store, stop)};
}

}  // namespace

// What teammates do is judged by their own engines, at least as strictly as here.
ClientTool crew_tool() {
    return {
        .definition =
            {.name = "crew_delegate",
             .description =
                 "Use only for independent work. Give each agent a distinct scope and verification "
                 "target. Delegate a focused subtask to specialized Crew agents (or automatically select "
                 "the best-matching Crew agent by role and specialty). Actions: list, delegate.",
             .parameters =
                 R"({"type":"object","properties":{"action":{"type":"string","enum":["list","delegate"]},)"
                 R"("agent":{"type":"string","description":"Optional specific Crew agent name or id."},)"
                 R"("agents":{"type":"array","items":{"type":"string"},"description":"Optional list of )"
                 R"(Crew agents to run concurrently in parallel."},"task":{"type":"string","description":)"
                 R"("Clear, self-contained subtask prompt with expected deliverable."}},"required":)"
                 R"(["action"]})"},
        .effects = {{.kind = CallEffect::Kind::nothing}},
        .preference = "beta_crew",
        .run = run_crew};
}

// Only the prompt is required by the schema, so ask_team also gets calls that name no models.
ClientTool team_tool() {
    return {
        .definition = {.name = "team_ask",
                       .description =
                           "Consult up to 12 distinct models in parallel for architecture, review, or "
                           "multi-perspective answers. Send minimal evidence, never the full transcript.",
                       .parameters =
                           R"({"type":"object","properties":{"prompt":{"type":"string"},"models":{"type":)"
                           R"("array","items":{"type":"string"}}},"required":["prompt"]})"},
        .effects = {{.kind = CallEffect::Kind::nothing}},
        .preference = "agent_team",
        .run = run_team};
}

}  // namespace zelk::app

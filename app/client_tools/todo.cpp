/*
 * Puts the model's checklist on the thread that it works in. The entries are read from the input
 * first and then travel by value in a closure through call.door, together with the thread's id, so
 * that the closure needs nothing of the call when it runs.
 */
#include "app/client_tools/rows.h"
#include "app/state/backstage.h"
#include "app/state/transcript.h"

namespace zelk::app {
namespace {

ClientAnswer show_checklist(const ClientCall& call, const Cancel&) {
    call.door->push([id = call.thread_id, entries = read_plan_entries(call.input["items"])](App& app) {
        // The thread is looked up only now, by its id; if it has gone in the meantime, the list is
        // dropped.
        if (auto thread = app.threads.find(id); thread != app.threads.end())
            set_plan(thread->second, entries);
    });
    // Doesn't wait for the closure, so the words are the same whether or not the thread was found.
    return {.text = "Checklist updated."};
}

}  // namespace

// The description asks for the whole list because each call hands over its entries as the plan,
// without merging them with earlier ones.
ClientTool todo_tool() {
    return {
        .definition = {.name = "todo",
                       .description =
                           "Keep a short visible checklist for multi-step work. Use for complex work only. "
                           "Combine completed and newly started steps in one update. Skip unchanged lists. "
                           "Send the whole list each time. Exactly one item is in_progress while working.",
                       .parameters =
                           R"({"type":"object","properties":{"items":{"type":"array","items":{"type":)"
                           R"("object","properties":{"content":{"type":"string"},"status":{"type":"string",)"
                           R"("enum":["pending","in_progress","completed"]}},"required":["content",)"
                           R"("status"]}}},"required":["items"]})"},
        .effects = {{.kind = CallEffect::Kind::nothing}},
        .run = show_checklist};
}

}  // namespace zelk::app

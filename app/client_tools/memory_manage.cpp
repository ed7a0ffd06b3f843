/*
 * Runs the memory tool on the app's database and, after a change, has the window renew its tasks.
 * The row's effects decide beforehand which calls need a yes.
 */
#include "app/client_tools/rows.h"
#include "app/state/backstage.h"
#include "app/state/changed_memories.h"
#include "background/notes/memory_tool.h"
#include "base/error_words.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

ClientAnswer manage_memories(const ClientCall& call, const Cancel&) {
    const auto answer = call.store.in_database([&](background::Database& database) {
        return background::run_memory_tool(database, call.input, call.folder);
    });
    if (!answer) return {.text = "Memory error: " + error_notice(answer.error()), .failed = true};
    // Reached only after success, and only for the actions that change notes. `list` and `search`
    // leave the tasks as they are, so they don't need the door.
    if (is_one_of(call.input["action"].text(), {"add", "update", "toggle", "delete"}))
        call.door->push(renew_untold_tasks);
    return {.text = *answer};
}

}  // namespace

// What all projects are told takes a yes, for these very words. An id doesn't say whose note it is.
ClientTool memory_tool() {
    using Kind = CallEffect::Kind;
    const Texts all{"id", "scope", "category", "content", "tags", "enabled"};
    // The first effect that matches counts, and one fitting condition in its `when` is enough. An
    // `add` without a scope matches "!scope" and passes. An `add` with scope "global" or "" falls
    // through to the last effect and asks. An `update` with scope "project" is caught by the first
    // effect, so putting the second one before it would let that call pass without a yes.
    return {
        .definition =
            {.name = "memory_manage",
             .description =
                 "Inspect, search, store, update, enable/disable, or delete persistent global and "
                 "project-scoped memories across sessions. Never store API keys, tokens, or secrets.",
             .parameters =
                 R"({"type":"object","properties":{"action":{"type":"string","enum":["list","search","add",)"
                 R"("update","toggle","delete"]},"scope":{"type":"string","enum":["global","project","all"]},)"
                 R"("category":{"type":"string"},"content":{"type":"string"},"tags":{"type":"string"},)"
                 R"("query":{"type":"string"},"id":{"type":"integer"},"enabled":{"type":"boolean"},)"
                 R"("limit":{"type":"integer"}},"required":["action"]})"},
        .effects = {{.when = {"action=update", "action=toggle", "action=delete"},
                     .kind = Kind::other,
                     .bound = all},
                    {.when = {"!action", "action=list", "action=search", "!scope", "scope=project"},
                     .kind = Kind::nothing},
                    {.kind = Kind::other, .bound = all}},
        .preference = "memory_enabled",
        .run = manage_memories};
}

}  // namespace zelk::app

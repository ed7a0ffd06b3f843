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
    if (is_one_of(call.input["action"].text(), {"add", "update", "toggle", "delete"}))
        call.door->push(renew_untold_tasks);
    return {.text = *answer};
}

}  // namespace

ClientTool memory_tool() {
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
        .effects = {{.kind = CallEffect::Kind::nothing}},
        .preference = "memory_enabled",
        .run = manage_memories};
}

}  // namespace zelk::app

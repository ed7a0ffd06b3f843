/*
 * Gives the model a tool for the user's tasks, pages and small databases. attention_tool describes
 * it and names run as its handler; run passes the call's input on, returns the answer as text and
 * tells the app that something may have changed.
 */
#include "app/client_tools/rows.h"
#include "app/state/backstage.h"
#include "background/attention/attention_tool.h"

namespace zelk::app {
namespace {

// Needs call.attention to be set. The cancel signal is not looked at, so an action once begun is
// carried to its end.
ClientAnswer run(const ClientCall& call, const Cancel&) {
    const std::string answer = background::run_attention_action(*call.attention, call.input);
    // The counter goes up after reads and failures too, so a new value means only that the data
    // may differ. The push hands the change to the app instead of touching its state from here.
    call.door->push([](App& app) { ++app.attention_changes; });
    // Failure is told by the exact start of the answer: ok must come first and without spaces, or
    // a failed action passes for a success.
    return {.text = answer, .failed = answer.starts_with(R"({"ok":false)")};
}

}  // namespace

// The actions are listed in both the description and the schema's enum, so a new one belongs in
// both. Only action is required by the schema; what else an action needs is not stated there. The
// raw strings join without a gap, so each comma must stand on one side of a seam.
ClientTool attention_tool() {
    return {
        .definition =
            {.name = "attention",
             .description = "Read and update Zelk's native My Attention workspace (tasks, Markdown pages, "
                            "and structured table/kanban databases). Actions: summary, list_tasks, add_task, "
                            "update_task, toggle_task, delete_task, list_pages, create_page, update_page, "
                            "delete_page, list_dbs, create_db, add_row, update_row, delete_row.",
             .parameters =
                 R"({"type":"object","properties":{"action":{"type":"string","enum":["summary","list_tasks",)"
                 R"("add_task","update_task","toggle_task","delete_task","list_pages","create_page",)"
                 R"("update_page","delete_page","list_dbs","create_db","add_row","update_row","delete_row"]},)"
                 R"("id":{"type":"integer"},"db_id":{"type":"integer"},"page_id":{"type":"integer"},)"
                 R"("parent_id":{"type":"integer"},"title":{"type":"string"},"name":{"type":"string"},)"
                 R"("status":{"type":"string"},"priority":{"type":"string","enum":["low","medium","high",)"
                 R"("urgent"]},"due_date":{"type":"string"},"tags":{"type":"string"},"notes":{"type":"string"},)"
                 R"("icon":{"type":"string"},"content_md":{"type":"string"},"pinned":{"type":"boolean"},)"
                 R"("view_mode":{"type":"string","enum":["table","board"]},"columns":{"type":"array","items":)"
                 R"({"type":"string"}},"cells":{"type":"array","items":{"type":"string"}}},"required":)"
                 R"(["action"]})"},
        .effects = {{.kind = CallEffect::Kind::nothing}},
        .preference = {},
        .run = run};
}

}  // namespace zelk::app

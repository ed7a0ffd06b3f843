/*
 * Gives agents one tool by which they save, delete and list the folios of their own task. The
 * call's thread id is the scope for the store, so a call can't name another task's folios. After a
 * save or a deletion a message to the app asks for the folios panel, and the answer to the agent
 * is plain text or, for a list, JSON.
 */
#include "app/folios/folio_tool.h"

#include "app/folios/folio_store.h"
#include "app/state/backstage.h"
#include "app/state/client_tools.h"
#include "base/error_words.h"
#include "base/json/writer.h"

namespace zelk::app {
namespace {

// The panel shows it, if its task does.
void show(const ClientCall& call, std::string id) {
    // The thread is compared when the app handles the message, not when the tool runs, because the
    // person may have changed tasks by then.
    call.door->push([thread = call.thread_id, id = std::move(id)](App& app) {
        if (app.current_thread_id == thread) app.panel_wish = {"folios", id};
    });
}

ClientAnswer run(const ClientCall& call, const Cancel&) {
    const std::string_view action = call.input["action"].text(), id = call.input["id"].text();
    // Both actions go the same way; whether something is changed or made anew depends on the id
    // and, without one, on the title.
    if (action == "create" || action == "update") {
        const auto saved =
            save_folio(call.thread_id, id, call.input["title"].string().value_or("Untitled"),
                       call.input["kind"].string().value_or("markdown"), call.input["content"].text());
        if (!saved)
            return {.text = "Failed to save folio: " + error_reason(saved.error().name), .failed = true};
        show(call, saved->id);
        // The id is told because the store may have chosen it, and the agent needs it to change
        // this folio later.
        std::string told = "Folio '" + saved->title + "' saved (id: " + saved->id + ").";
        if (saved->kept)
            told += " The user had edited it. Their version is kept as '" + saved->kept->title +
                    "' (id: " + saved->kept->id + ").";
        return {.text = std::move(told)};
    }
    if (action == "delete") {
        delete_folio(call.thread_id, id);
        show(call, {});
        return {.text = "Deleted folio '" + std::string(id) + "'."};
    }
    // Any other action, a missing one included, ends here and changes nothing. The list leaves the
    // contents out, which keeps it short.
    std::string list;
    json::Writer out(list);
    out.begin_array();
    for (const Folio& folio : list_folios(call.thread_id))
        out.begin_object()
            .member("id", folio.id)
            .member("title", folio.title)
            .member("kind", folio.kind)
            .end_object();
    out.end_array();
    return {.text = std::move(list)};
}

}  // namespace

ClientTool folio_tool() {
    return {
        .definition =
            {.name = "folio",
             .description =
                 "Create, update, list, or delete a Folio (a rich interactive side-panel document, MDX "
                 "page, HTML app, chart, table/spreadsheet, presentation deck, diagram, code diff, 3D "
                 "model, media preview, or terminal output) beside the chat.",
             .parameters =
                 R"({"type":"object","properties":{"action":{"type":"string","enum":["create","update","list",)"
                 R"("delete"]},"id":{"type":"string"},"title":{"type":"string"},"kind":{"type":"string","enum":)"
                 R"(["markdown","mdx","code","html","chart","table","spreadsheet","presentation","diagram",)"
                 R"("diff","3d","media","terminal"]},"content":{"type":"string"}},"required":["action"]})"},
        .effects = {{.kind = CallEffect::Kind::nothing}},
        .run = run};
}

}  // namespace zelk::app

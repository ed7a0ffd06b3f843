/*
 * Runs the tools that the window offers to engines and sends their answers back. A call gets a
 * stop token, kept in the backstage's `client_calls` under its connection and request id, and
 * works apart from the state. Its result becomes one JSON text for the engine, if that still
 * lives, and then the entry goes. Cancelling only requests the stop: the entry stays until the
 * work itself has ended.
 */
#include "app/state/client_tools.h"

#include <new>
#include <utility>

#include "app/state/backstage.h"
#include "base/error_words.h"

namespace zelk::app {
namespace {

// A call stopped before its turn never reaches the tool, yet it still gets an answer, marked as
// failed. Running out of memory becomes such an answer too; other exceptions pass through.
ClientAnswer run_tool(const ClientTool& tool, const ClientCall& call, const Cancel& stop) {
    if (stop.requested()) return {.text = error_notice("Cancelled"), .failed = true};
    try {
        return tool.run(call, stop);
    } catch (const std::bad_alloc&) {
        return {.text = error_notice("OutOfMemory"), .failed = true};
    }
}

std::string chat_model_of(const ThreadState& thread) {
    const ConfigOption* model = find_option(thread.config_options, "model");
    return model ? model->current_value : "";
}

// A text with images is a JSON text of its own in the answer.
std::string answer_json(const ClientAnswer& answer) {
    // `rich` stays empty for an answer without images, and that decides below between the plain
    // text and the "rich" content type.
    std::string rich, result;
    if (!answer.images.empty()) {
        json::Writer out(rich);
        out.begin_object().member("text", answer.text).key("images").begin_array();
        for (const conversation::ToolImage& image : answer.images) {
            out.begin_object().member("type", "image").member("mimeType", image.media_type);
            out.member("data", *image.base64).end_object();
        }
        out.end_array().end_object();
    }
    json::Writer out(result);
    out.begin_object().member("content", rich.empty() ? answer.text : rich);
    if (!rich.empty()) out.member("contentType", "rich");
    if (answer.failed) out.member("isError", true);
    const auto name_files = [&](std::string_view member, const std::vector<std::string>& files) {
        if (files.empty()) return;
        out.key(member).begin_array();
        for (const std::string& path : files) out.value(path);
        out.end_array();
    };
    name_files("readable", answer.readable);
    name_files("changed", answer.changed);
    out.end_object();
    return result;
}

}  // namespace

void declare_client_tools(json::Writer& out, const background::AppStore& store) {
    out.begin_array();
    for (const ClientTool& tool : client_tools()) {
        if (!tool.offered) continue;
        // An empty preference means that no setting governs the tool. A tool left out here is
        // still found by begin_client_call, so a model that names it anyway gets it run.
        if (!tool.preference.empty() && !store.flag(tool.preference)) continue;
        const ToolDefinition& definition = tool.definition;
        out.begin_object().member("name", definition.name).member("description", definition.description);
        out.key("inputSchema").raw(definition.parameters).key("effects");
        write_call_effects(out, tool.effects);
        out.end_object();
    }
    out.end_array();
}

bool begin_client_call(App& app, const ThreadState& thread, std::string request_id, json::Document message) {
    // A view into `message`, so it may be used only until the message is moved on.
    const std::string_view name = message["params"]["name"].text();
    for (const ClientTool& tool : client_tools()) {
        if (tool.definition.name != name) continue;
        begin_client_call(app, thread, tool, std::move(request_id), std::move(message));
        return true;
    }
    return false;
}

void begin_client_call(App& app, const ThreadState& thread, const ClientTool& tool, std::string request_id,
                       json::Document message) {
    Backstage& backstage = *app.backstage;
    const Cancel stop;
    const std::pair place(thread.connection->id(), std::move(request_id));
    // Entered before the work starts, so that a cancel that comes early finds the token. This copy
    // and the one in the work stop together.
    backstage.client_calls.insert_or_assign(place, stop);
    const ConfigOption* mode = find_option(thread.config_options, "mode");
    // The call doesn't hold the engine: a task that is closed lets go of it, and then nobody asks any more.
    auto work = [&tool, &store = backstage.store, door = backstage.door, id = thread.id,
                 folder = thread.folder, engine = std::weak_ptr(thread.connection), stop, place,
                 &attention = backstage.attention, mode = mode ? mode->current_value : "",
                 chat_model = chat_model_of(thread),
                 message = std::move(message)](const Cancel& window_goes) {
        // When the window goes, the call's own token is requested, so the tool has just one to
        // watch.
        const Cancel::Callback with_window(window_goes, [&] { stop.request(); });
        // These values read from `message`, which the work owns and keeps for as long as the tool
        // runs.
        const json::Value params = message["params"];
        const json::Value more = params["_meta"]["zelk"];
        ClientCall call{id,    folder,     params["input"],
                        store, door,       &attention,
                        mode,  chat_model, std::string(more["persons_words"].text())};
        for (const json::Value path : more["unseen"].items()) call.unseen.emplace_back(path.text());
        const std::string answer = answer_json(run_tool(tool, call, stop));
        // The weak pointer doesn't keep the engine alive for a slow tool. If it has gone, the
        // answer is dropped, but `place` is returned all the same, so the entry is still erased.
        if (auto asking = engine.lock()) asking->answer(place.second, answer);
        return place;
    };
    backstage.run(std::move(work),
                  [](App& state, const auto& ended) { state.backstage->client_calls.erase(ended); });
}

void cancel_client_call(App& app, uint64_t connection, std::string_view request_id) {
    // A call that has ended is no longer in the map, so a late cancel does nothing.
    auto call = app.backstage->client_calls.find({connection, std::string(request_id)});
    if (call != app.backstage->client_calls.end()) call->second.request();
}

void cancel_client_calls(App& app, uint64_t connection) {
    for (const auto& [place, stop] : app.backstage->client_calls)
        if (place.first == connection) stop.request();
}

}  // namespace zelk::app

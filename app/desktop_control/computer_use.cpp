/*
 * Carries out desktop actions given as JSON and offers them to agents as the computer_use tool.
 * use_desktop sends a single action straight to run_step, and a batch through run_batch, which
 * calls run_step for one step after another and collects the answers. run_step deals with waits
 * and drawing itself and passes the rest to a script worker shared by all callers; if the worker
 * returns an error, without_worker decides whether something else can answer. Results travel as
 * JSON text, and is_ok reads their "ok" back to decide whether a batch goes on and whether the
 * call failed.
 */
#include "app/desktop_control/computer_use.h"

#include <algorithm>

#include "app/desktop_control/answer.h"
#include "app/desktop_control/overlay.h"
#include "app/desktop_control/script_worker.h"
#include "app/desktop_control/without_worker.h"
#include "app/state/client_tools.h"
#include "app/state/desktop_actions.h"
#include "base/error_words.h"
#include "base/json/values.h"
#include "base/json/writer.h"

namespace zelk::app {
namespace {

using std::chrono::milliseconds;

// Built on first use, and the language makes that safe when several threads arrive at once.
// Stopping also goes through here, so it builds the object if no step ever did.
ScriptWorker& desktop() {
    static ScriptWorker worker({.carried = "scripts/desktop_worker.py"});
    return worker;
}

std::string wait(json::Value input, const Cancel& cancel) {
    // A missing or non-integer "ms" counts as 300. Others are pulled into range: 5 becomes 10, and
    // 60000 becomes 10000.
    const int64_t time = std::clamp<int64_t>(input["ms"].integer().value_or(300), 10, 10'000);
    cancel.wait(Deadline::in_ms(time));
    return step_done("waited_ms", time);
}

// Picks what can still be done once the worker has returned an error. Cancellation and timeout are
// checked first, so neither is followed by a second attempt at the action.
std::string without_worker(std::string_view action, json::Value input, const Error& error,
                           const Cancel& cancel) {
    const std::string why = error_notice(error);
    if (cancel.requested() || error == "Timeout") return step_failed(why);
    if (action == "screenshot") return screenshot_without_worker(cancel);
    if (action == "open_app") return open_app_without_worker(input["app"].text(), cancel);
    const DesktopAction* row = desktop_action(action);
    // Actions with the cue "read" can be answered with a list of apps, along with the reason the
    // worker failed. click_text and the read_ actions are kept out, since such a list is neither a
    // click nor the text asked for. An action without a row in the table simply fails.
    const bool lists = row && (row->cue == "read" && action != "click_text" && !action.starts_with("read_"));
    return lists ? list_apps_without_worker(why, cancel) : step_failed(why);
}

// The worker's dialog for the person's permission may stand for three quarters of a minute.
std::string ask_worker(std::string_view action, json::Value input, const Cancel& cancel) {
    // The limit grows by 40 ms for each byte of "text": 500 bytes give 75 s + 20 s = 95 s.
    constexpr milliseconds kLongest{75'000}, kLetter{40};
    // Builds the inside of a JSON object, without its braces. The input's own "action" is skipped
    // because the name is already written, which also covers batch steps that gave it as "op"; a
    // caller's "id" is not passed on. The other values are copied as raw JSON.
    std::string members = "\"action\":" + json::quoted(action);
    for (const json::Member& each : input.members())
        if (each.key != "action" && each.key != "id")
            members.append(",").append(json::quoted(each.key)).append(":").append(each.value.raw());
    const auto answer = desktop().ask(members, kLongest + kLetter * input["text"].text().size(), cancel);
    if (!answer) return without_worker(action, input, answer.error(), cancel);
    std::string text;
    json::Writer out(text);
    out.begin_object();
    // The answer is copied member by member to leave out the worker's "id", which means nothing to
    // the caller.
    for (const json::Member& each : answer->root().members())
        if (each.key != "id") out.key(each.key).raw(each.value.raw());
    out.end_object();
    return text;
}

// Where it ended up is known only afterwards.
void mark_end(std::string_view name, json::Value input, const std::string& result) {
    const auto answer = json::Document::parse(result);
    if (!answer || (*answer)["ok"].boolean() != true) return;
    const bool drag = name == "drag";
    // A drag ends where the input said. For click_text only the worker knows where the label was,
    // so the point comes from its answer.
    const auto x = drag ? input["to_x"].number() : (*answer)["x"].number(),
               y = drag ? input["to_y"].number() : (*answer)["y"].number();
    // Every action but drag and click_text leaves here, even if its answer has coordinates.
    if (!x || !y || (!drag && name != "click_text")) return;
    const std::string_view clicked = (*answer)["clicked"]["name"].text();
    mark_on_overlay(drag ? "move" : "click", *x, *y,
                    drag              ? "Dropped"
                    : clicked.empty() ? "Clicked"
                                      : clicked);
}

// The order matters: a cancelled step does nothing at all, and wait and hide_overlay return before
// anything is drawn for them.
std::string run_step(std::string_view name, json::Value input, const Cancel& cancel) {
    if (cancel.requested()) return step_failed(error_notice("Cancelled"));
    if (name == "wait") return wait(input, cancel);
    if (name == "hide_overlay") {
        hide_overlay();
        return R"({"ok":true})";
    }
    // Drawn before the worker acts, so the person sees the step coming. Whether it worked matters
    // only for actions that do nothing but show something.
    const bool seen = show_on_overlay(name, input);
    const DesktopAction* action = desktop_action(name);
    // These actions end here and never reach the worker. A name missing from the table has no row,
    // so it goes on to the worker.
    if (action && action->kind == DesktopAction::Kind::shows)
        return seen ? step_done("shown", action->cue)
                    : step_failed("Nothing can be drawn over this desktop: it has no X server.");
    const std::string result = ask_worker(name, input, cancel);
    mark_end(name, input, result);
    return result;
}

// Text that does not parse, or that lacks a true "ok", counts as failed.
bool is_ok(const std::string& result) {
    const auto read = json::Document::parse(result);
    return read && (*read)["ok"].boolean() == true;
}

std::string run_batch(json::Value input, const Cancel& cancel) {
    const json::Value steps = input["actions"];
    if (!steps.is(json::Kind::array)) return step_failed("batch requires an 'actions' array of step objects");
    const bool goes_on = input["continue_on_error"].boolean().value_or(false);
    std::string records;
    json::Writer out(records);
    out.begin_array();
    bool all_ok = true;
    size_t count = 0;
    for (json::Value step : steps.items()) {
        // Without continue_on_error the first failure ends the batch. If the second of three steps
        // fails, "count" is 2, "results" holds two records and the third step leaves no trace.
        // With it, steps after a cancellation still get a record each, holding the failure from
        // run_step.
        if (count == kMostDesktopSteps || (!all_ok && !goes_on)) break;
        // "op" is read only when "action" is not a string.
        const std::string_view name = step["action"].string() ? step["action"].text() : step["op"].text();
        // Steps are numbered from 0, while count ends up as the number of steps begun.
        out.begin_object().member("step", count++).member("action", name);
        // Refusing a batch inside a batch keeps the depth at one, so kMostDesktopSteps bounds the
        // whole call.
        if (name.empty() || name == "batch") {
            all_ok = false;
            out.member("ok", false)
                .member("error",
                        "Expected a step object with a non-batch action, e.g. "
                        R"({"action":"wait","ms":500})");
        } else {
            const std::string result = run_step(name, step, cancel);
            // One failure keeps all_ok false to the end, even when later steps succeed.
            all_ok = is_ok(result) && all_ok;
            // Written unquoted, so run_step must always return one complete JSON value or the
            // whole batch answer becomes unreadable.
            out.key("result").raw(result);
        }
        out.end_object();
    }
    out.end_array();
    std::string text;
    json::Writer(text)
        .begin_object()
        .member("ok", all_ok)
        .member("count", count)
        .key("results")
        .raw(records)
        .end_object();
    return text;
}

// Who may look may also see what was taken.
std::vector<std::string> pictures_in(json::Value input, const std::string& result) {
    std::vector<std::string> found;
    const auto read = json::Document::parse(result);
    if (!read) return found;
    // Takes a path only from a screenshot; a "path" in another action's answer does not become
    // readable.
    const auto add = [&](std::string_view action, json::Value answer) {
        if (const std::string_view path = answer["path"].text(); action == "screenshot" && !path.empty())
            found.emplace_back(path);
    };
    // A single call names its action in the input. For a batch that name is "batch", so this line
    // adds nothing and the pictures come from the step records below.
    add(input["action"].text(), read->root());
    for (json::Value step : (*read)["results"].items()) add(step["action"].text(), step["result"]);
    return found;
}

ClientAnswer run_call(const ClientCall& call, const Cancel& cancel) {
    // Only a stored JSON false turns the tool off; a preference that does not parse leaves it on.
    const auto allowed = json::Document::parse(call.store.pref("computer_use"));
    std::string result =
        allowed && allowed->root().boolean() == false
            ? step_failed(
                  "Computer use is disabled. Enable it in Settings -> Agent & Runtime -> Computer use.")
            : use_desktop(call.input, cancel);
    // Both this and the pictures must be taken from result before it is moved into the answer.
    const bool ok = is_ok(result);
    std::vector<std::string> pictures = pictures_in(call.input, result);
    return {.text = std::move(result), .failed = !ok, .readable = std::move(pictures)};
}

// Gives conditions such as "action=pill", in the form the tool's effects use to match a call's
// arguments.
std::vector<std::string> names(DesktopAction::Kind kind) {
    std::vector<std::string> found;
    for (const DesktopAction& action : desktop_actions())
        if (action.kind == kind) found.push_back("action=" + std::string(action.name));
    return found;
}

constexpr std::string_view kDescription =
    "Control the desktop: any app, window or browser. Start with inspect_state (active window, open windows, "
    "clickable elements); it is much cheaper than a screenshot. Put a known sequence of steps in one batch "
    "call. click_text clicks a visible label. screenshot returns an image path: open it with read_file only "
    "when layout matters. callout, highlight, point and pill show the user something on screen. applescript "
    "is macOS only. Coordinates are 0..1 or screen pixels.";

// Writes the JSON schema of the arguments. Only "action" is required, since which of the others
// matter depends on it.
std::string schema() {
    std::string text;
    json::Writer out(text);
    const auto plain = [&](std::string_view name, std::string_view type, std::string_view about = {}) {
        out.key(name).begin_object().member("type", type);
        if (!about.empty()) out.member("description", about);
        out.end_object();
    };
    const auto one_of = [&](std::string_view name, std::initializer_list<std::string_view> words) {
        out.key(name).begin_object().member("type", "string").key("enum").begin_array();
        for (std::string_view word : words) out.value(word);
        out.end_array().end_object();
    };
    out.begin_object().member("type", "object").key("properties").begin_object();
    // This list is written out by hand, apart from the table behind desktop_actions(), so a new
    // action has to be added here as well.
    one_of("action",
           {"batch",        "inspect_state", "list_windows", "list_apps",   "focus_window",  "window_action",
            "read_ui",      "read_screen",   "click_text",   "screenshot",  "open_app",      "open_url",
            "browser",      "click",         "double_click", "right_click", "middle_click",  "move",
            "drag",         "type",          "key",          "scroll",      "clipboard_get", "clipboard_set",
            "pill",         "callout",       "highlight",    "point",       "circle",        "wait",
            "hide_overlay", "applescript"});
    plain("continue_on_error", "boolean");
    plain("app", "string", "App or window name/class (e.g. 'firefox', 'chrome', 'konsole', 'files').");
    plain("title", "string");
    one_of("window_op", {"focus", "activate", "maximize", "minimize", "close", "move_resize"});
    out.key("bounds").raw(R"({"type":"object","properties":{"x":{"type":"integer"},"y":{"type":"integer"},)"
                          R"("width":{"type":"integer"},"height":{"type":"integer"}}})");
    plain("browser", "string");
    one_of("browser_action", {"open_url", "new_tab", "close_tab", "next_tab", "prev_tab", "address_bar",
                              "navigate", "back", "forward", "refresh", "reload", "find", "history",
                              "scroll_down", "scroll_up", "zoom_in", "zoom_out", "devtools", "list_tabs"});
    plain("url", "string");
    plain("x", "number");
    plain("y", "number");
    plain("w", "number", "Box width for callout or highlight.");
    plain("h", "number", "Box height for callout or highlight.");
    plain("to_x", "number");
    plain("to_y", "number");
    plain("text", "string", "Text to type, search, copy, match in click_text, or show in pill/callout.");
    plain("combo", "string", "Such as 'return', 'ctrl+l', 'alt+left'.");
    plain("dx", "integer");
    plain("dy", "integer");
    // Repeats the limits that wait clamps to; change both together.
    plain("ms", "integer", "10..10000");
    plain("ttl", "number", "Seconds a pill or callout stays (default 5.5).");
    plain("max_width", "integer", "Screenshot width (default 1280).");
    plain("max_items", "integer",
          "Max UI elements. Use a small value for a quick check; increase it when a control is missing. On "
          "Linux inspect_state accepts 0 for windows only.");
    plain("script", "string");
    out.key("actions").begin_object().member("type", "array");
    out.member("description",
               R"(Ordered steps, each with an action and its arguments, e.g. [{"action":"wait","ms":500}].)");
    // The same constant at which run_batch stops, so the schema and the loop agree on the longest
    // batch.
    out.member("maxItems", kMostDesktopSteps)
        .key("items")
        .raw(R"({"type":"object","required":["action"]})")
        .end_object();
    out.end_object().key("required").raw(R"(["action"])").end_object();
    return text;
}

}  // namespace

std::string use_desktop(json::Value input, const Cancel& cancel) {
    const std::string_view name = input["action"].text();
    return name == "batch" ? run_batch(input, cancel) : run_step(name, input, cancel);
}

// The worker is started through desktop() and stopped through it too, so this reaches the one
// instance every step uses.
void stop_desktop_workers() {
    stop_overlay();
    desktop().stop();
}

// The effects go from narrow to general: showing something names no permission, looking names
// "look", and the last entry has no condition and names "act" for the rest.
ClientTool computer_tool() {
    return {.definition = {.name = "computer_use",
                           .description = std::string(kDescription),
                           .parameters = schema()},
            .effects = {{.when = names(DesktopAction::Kind::shows), .kind = CallEffect::Kind::nothing},
                        {.when = names(DesktopAction::Kind::looks),
                         .kind = CallEffect::Kind::other,
                         .permission = "look"},
                        {.kind = CallEffect::Kind::other, .permission = "act"}},
            .preference = "computer_use",
            .run = run_call};
}

}  // namespace zelk::app

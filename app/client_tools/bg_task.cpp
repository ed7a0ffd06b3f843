#include "app/client_tools/background_tasks.h"
#include "app/client_tools/rows.h"
#include "base/error_words.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

using Look = BackgroundTasks::Look;

constexpr size_t kStatusOutput = 4000, kWaitOutput = 6000;

std::string unknown(const std::string& id) { return "Unknown background task: " + id; }

void write_state(json::Writer& out, const Look& look, const bool* timed_out = nullptr) {
    out.member("status", look.finished ? "finished" : "running");
    if (timed_out) out.member("timed_out", *timed_out);
    write_or_null(out, "exit_code", look.exit_code);
    out.member("elapsed_secs", look.seconds);
}

ClientAnswer start(const ClientCall& call) {
    const std::string command(trim(call.input["command"].text()));
    if (command.empty())
        return {.text = "Provide a shell command to start in the background.", .failed = true};
    const std::string_view folder = call.input["cwd"].text();
    auto id = BackgroundTasks::of_window().start(command, folder.empty() ? call.folder : std::string(folder));
    if (!id)
        return {.text = "Could not start background task: " + error_reason(id.error().name), .failed = true};
    ClientAnswer answer;
    json::Writer out(answer.text);
    out.begin_object().member("task_id", *id).member("status", "running").member("command", command);
    out.end_object();
    return answer;
}

ClientAnswer tell(const std::string& id, const std::optional<Look>& look, const bool* timed_out) {
    if (!look) return {.text = unknown(id), .failed = true};
    ClientAnswer answer;
    json::Writer out(answer.text);
    out.begin_object().member("task_id", id);
    write_state(out, *look, timed_out);
    out.member("output", look->output).end_object();
    return answer;
}

ClientAnswer wait(const ClientCall& call, const std::string& id, const Cancel& cancel) {
    const uint64_t seconds =
        std::clamp<uint64_t>(call.input["timeout_secs"].unsigned_().value_or(120), 1, 600);
    auto look = BackgroundTasks::of_window().wait(
        id, kWaitOutput, Deadline::in_ms(static_cast<int64_t>(seconds) * 1000), cancel);
    if (!look) return {.text = error_notice(look.error().name), .failed = true};
    const bool timed_out = *look && !(*look)->finished;
    return tell(id, *look, &timed_out);
}

ClientAnswer stop(const std::string& id) {
    if (!BackgroundTasks::of_window().stop(id)) return {.text = unknown(id), .failed = true};
    ClientAnswer answer;
    json::Writer(answer.text).begin_object().member("task_id", id).member("status", "stopped").end_object();
    return answer;
}

ClientAnswer list() {
    ClientAnswer answer;
    json::Writer out(answer.text);
    out.begin_object().key("tasks").begin_array();
    for (const Look& look : BackgroundTasks::of_window().list()) {
        out.begin_object().member("task_id", look.id).member("command", look.command);
        write_state(out, look);
        out.end_object();
    }
    out.end_array().end_object();
    return answer;
}

ClientAnswer run_task_call(const ClientCall& call, const Cancel& cancel) {
    const std::string_view action = call.input["action"].text();
    const std::string id(call.input["task_id"].text());
    if (action == "start") return start(call);
    if (action == "status") return tell(id, BackgroundTasks::of_window().look(id, kStatusOutput), nullptr);
    if (action == "wait") return wait(call, id, cancel);
    if (action == "stop") return stop(id);
    return list();
}

}  // namespace

ClientTool background_tool() {
    return {
        .definition =
            {.name = "bg_task",
             .description =
                 "Run a long-running shell command in the background so you can do other tasks concurrently, "
                 "then check status or wait for it to finish. Actions: start (command, optional cwd), status "
                 "(task_id), wait (task_id, optional timeout_secs), stop (task_id), list.",
             .parameters =
                 R"({"type":"object","properties":{"action":{"type":"string","enum":["start","status","wait",)"
                 R"("stop","list"]},"command":{"type":"string"},"cwd":{"type":"string"},"task_id":{"type":)"
                 R"("string"},"timeout_secs":{"type":"integer"}},"required":["action"]})"},
        .effects = {{.when = {"action=start"},
                     .kind = CallEffect::Kind::command,
                     .subject = "command",
                     .folder = "cwd"},
                    {.kind = CallEffect::Kind::nothing}},
        .run = run_task_call};
}

}  // namespace zelk::app

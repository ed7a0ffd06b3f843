/*
 * Turns reports about tool calls into lines for people, JSON lines in events mode, and summaries
 * for the JSON result. The first report of a call puts an entry into open_, later ones find it by
 * call id, and end takes it out and adds its summary to finished_. blocked has to come before the
 * cancelled report of its call, or that call is summarized twice. The public methods take the
 * mutex, which isn't recursive, so the private ones rely on it being held and must not lock it.
 */
#include "engine/cli/ask/tool_calls.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/redaction/secrets.h"
#include "engine/conversation/refusal.h"
#include "engine/tools/mcp/command_bridge.h"
#include "engine/tools/wording/call_subject.h"
#include "engine/tools/wording/outcomes.h"
#include "engine/tools/wording/titles.h"

namespace zelk::cli {
namespace {

using Stage = agent::ToolActivity::Stage;

constexpr size_t kMostTargetBytes = 120;

std::string_view word(Stage stage) {
    switch (stage) {
        case Stage::completed: return "completed";
        case Stage::denied: return "denied";
        case Stage::cancelled: return "cancelled";
        case Stage::deferred: return "deferred";
        // report handles announced, started and progress itself, so only ends without a word of
        // their own arrive here.
        default: return "failed";
    }
}

// How the JSON result calls the end of a call; empty when it went well.
std::string_view category(const agent::ToolActivity& activity) {
    if (activity.stage == Stage::completed) return {};
    if (activity.stage == Stage::denied) return "rejected";
    // Cancelled and deferred calls come this far too: without a result they count as
    // runtime_failed, with one as tool_failed or command_failed.
    if (!activity.result) return "runtime_failed";
    return activity.result->command_result.empty() ? "tool_failed" : "command_failed";
}

}  // namespace

// Finds the call's entry or makes one, so a call whose first report is its end works as well. The
// reference points into a vector: it holds only until the next entry is added or removed.
ToolCalls::Open& ToolCalls::open(const ToolCall& call) {
    auto known = std::ranges::find(open_, call.id, [](const Open& each) { return each.summary.call_id; });
    if (known != open_.end()) return *known;
    open_.push_back({.summary = {.name = call.name, .call_id = call.id, .started_at = wall_ms()}});
    return open_.back();
}

void ToolCalls::show(Open& call, std::string_view text) {
    if (text.empty() || text == call.shown) return;
    // Kept even if the line is swallowed below, so that end can put the same line off once more.
    // The text is stored unmasked; masking happens at the output.
    call.shown = text;
    // One put-off line swallows one showing: the match is erased, and a further call with that
    // text is printed again.
    if (auto before = std::ranges::find(shown_, text); before != shown_.end())
        shown_.erase(before);
    else
        output_.line(redact_secrets(text));
}

void ToolCalls::tell_start(Open& call, const ToolCall& of) {
    // start_told is set in events mode alone, which lets close_open write JSON lines without
    // asking for the mode.
    if (output_.mode() == AskMode::events && !std::exchange(call.start_told, true))
        output_.json_line(start_line(call, of));
}

std::string ToolCalls::start_line(Open& call, const ToolCall& of) const {
    const tools::ToolRef tool = tools::find_tool(tools_, of.name);
    std::string target;
    auto arguments = json::Document::parse(of.arguments_json);
    // An unknown tool or arguments that don't parse leave the target empty; the start is told all
    // the same.
    if (tool && arguments) target = tools::call_subject(*tool, arguments->root()).value_or("");
    call.summary.arguments = summarize_call(of, nullptr, {}).arguments;
    // Secrets are masked before the cut. The other way round, a secret cut in half might no longer
    // be recognized and its first part would show.
    return tool_start_line(call.summary, cut_end(redact_secrets(target), kMostTargetBytes));
}

void ToolCalls::report(const agent::ToolActivity& activity) {
    std::lock_guard lock(mutex_);
    if (tools::is_commands_call(activity.call.id)) {  // not the model's: programs hear of the command alone
        if (activity.stage == Stage::started) output_.line(redact_secrets(activity.title));
        return;
    }
    switch (activity.stage) {
        case Stage::announced: open(activity.call); break;
        case Stage::started: {
            Open& call = open(activity.call);
            // open stamped the time of the announcement. The start replaces it, before tell_start
            // writes it out.
            call.summary.started_at = wall_ms();
            call.summary.name = activity.call.name;  // the toolbox may run another one
            tell_start(call, activity.call);
            show(call, activity.title);
            output_.separate();
            break;
        }
        case Stage::progress: show(open(activity.call), activity.text); break;
        default: end(activity, word(activity.stage));
    }
}

// Nobody watches, so what the safety review holds is told where it is read later.
void ToolCalls::tell_held(const agent::ToolActivity& activity) {
    using enum policy::PermissionOutcome;
    // Reads the result without a check: end calls this only when there is one.
    const auto why = tools::recorded_refusal(activity.result->output);
    if (why != review_caution && why != review_evidence_incomplete) return;
    const tools::CallSubject about = tools::subject_of(activity.call);
    const std::string advice = conversation::review_advice(activity.result->output);
    const bool is_command = about.kind == CallKind::command && !about.text.empty();
    output_.line("zelk ask: held action: " +
                 printable(redact_secrets(is_command ? about.text : activity.title)));
    output_.line("zelk ask: " + activity.text + (advice.empty() ? "" : ": " + printable(advice)));
}

void ToolCalls::end(const agent::ToolActivity& activity, std::string_view status) {
    // A copy, because the next line erases the entry that open's reference points to.
    Open call = open(activity.call);
    std::erase_if(open_, [&](const Open& each) { return each.summary.call_id == activity.call.id; });
    call.summary.ended_at = wall_ms();
    output_.end_line();
    if (activity.stage == Stage::denied && activity.result) tell_held(activity);
    if (output_.mode() == AskMode::events) {
        std::string lines;
        // A call that ends before any start was told still gets its start line, sent together with
        // its end.
        if (!call.start_told) lines = start_line(call, activity.call);
        std::string_view error = activity.stage == Stage::completed ? "" : std::string_view(activity.text);
        // Any call cancelled after blocked_ was set is told as denied, not just the blocked one.
        if (!blocked_.empty() && activity.stage == Stage::cancelled) {
            status = "denied";  // the turn ended for lack of a permission
            error = "NonInteractivePermissionRequired";
        }
        output_.json_line(lines + tool_end_line(call.summary, status, error));
    }
    // Its next try shows the same line: once is enough.
    if (activity.text.starts_with("Not executed: ") ||
        activity.text == "Reading project instructions before continuing:")
        shown_.push_back(call.shown);
    // blocked has already put this call's summary into finished_.
    if (!is_json(output_.mode()) || activity.call.id == blocked_) return;
    CallSummary summary = summarize_call(activity.call, activity.result.get(), category(activity));
    summary.started_at = call.summary.started_at;
    summary.ended_at = call.summary.ended_at;
    finished_.push_back(std::move(summary));
}

void ToolCalls::blocked(const policy::Action& action) {
    if (!is_json(output_.mode())) return;
    ToolCall call{.id = action.call_id, .name = action.tool, .arguments_json = action.arguments_json};
    ToolResult result{.failed = true, .output = "Permission required"};
    std::lock_guard lock(mutex_);
    blocked_ = action.call_id;
    CallSummary summary = summarize_call(call, &result, "rejected");
    // The entry stays in open_, so that the cancelled report or close_open can still write its end
    // line.
    summary.started_at = open(call).summary.started_at;
    summary.ended_at = wall_ms();
    finished_.push_back(std::move(summary));
}

void ToolCalls::close_open(std::string_view status, std::string_view error) {
    std::lock_guard lock(mutex_);
    // Emptying the list first means that a second close_open tells no end twice. Calls closed here
    // don't get into finished_.
    for (Open& call : std::exchange(open_, {})) {
        call.summary.ended_at = wall_ms();
        if (call.start_told) output_.json_line(tool_end_line(call.summary, status, error));
    }
}

std::vector<CallSummary> ToolCalls::take_finished() {
    std::lock_guard lock(mutex_);
    return std::move(finished_);
}

}  // namespace zelk::cli

/*
 * Turns the records of a run into single lines of JSON: the result of the whole run, the start of
 * a turn, and the start and end of a tool call. Each function writes one object through a Writer
 * into a local string and adds the line feed once the object is closed. The small helpers write
 * the members that several lines share, so that times, durations, arguments and usage look the
 * same in each. Members that are left out when empty and members that stay with null are different
 * cases to a reader.
 */
#include "engine/cli/ask/result.h"

#include <algorithm>

#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/sync/date.h"
#include "base/text/enum_words.h"
#include "engine/agent/retry/turn_state.h"

namespace zelk::cli {
namespace {

using json::Writer;

// A negative time means that there is none: it is passed on as an empty string instead of being
// formatted as a date before 1970.
void write_time(Writer& out, std::string_view key, int64_t at) {
    write_or_null(out, key, at < 0 ? std::string() : rfc3339(at, true));
}

// The difference is held at zero, because the end can lie before the start when the clock was set
// back: 5000 to 4800 gives 0, not -200.
void write_duration(Writer& out, const CallSummary& call) {
    out.member("duration_ms", std::max<int64_t>(0, call.ended_at - call.started_at));
}

// The text goes in as JSON, not as a quoted string, so it must be one complete value already. An
// empty text would leave the key without a value, hence the null.
void write_arguments(Writer& out, const CallSummary& call) {
    out.key("arguments");
    call.arguments.empty() ? out.null() : out.raw(call.arguments);
}

// Input and output counts keep their members even when unknown; the two cache counts appear only
// when they hold a value, and a known 0 is still written.
void write_usage(Writer& out, const UsageRecord& usage) {
    out.begin_object();
    write_or_null(out, "input_tokens", usage.input);
    write_or_null(out, "output_tokens", usage.output);
    if (usage.cache_read) out.member("cache_read_tokens", *usage.cache_read);
    if (usage.cache_write) out.member("cache_write_tokens", *usage.cache_write);
    out.end_object();
}

// The caller must have the writer where a value may stand, as inside the array of tool calls. What
// is specific to some tools comes after the common members and is left out when empty.
void write_call(Writer& out, const CallSummary& call) {
    out.begin_object()
        .member("name", call.name)
        .member("status", call.status)
        .member("call_id", call.call_id);
    write_arguments(out, call);
    write_time(out, "started_at", call.started_at);
    write_time(out, "ended_at", call.ended_at);
    write_duration(out, call);
    // The preview may be shorter than the output: "bytes" counts the whole, so it can't be used as
    // the length of "text".
    if (call.result)
        out.key("result")
            .begin_object()
            .member("text", call.result->text)
            .member("bytes", call.result->bytes)
            .member("truncated", call.result_cut)
            .end_object();
    if (!call.action.empty()) out.member("action", call.action);
    if (!call.error_category.empty())
        out.key("error")
            .begin_object()
            .member("category", call.error_category)
            .member("code", call.error_code)
            .end_object();
    if (!call.command_result.empty()) out.key("command_result").raw(call.command_result);
    if (!call.question.empty()) out.member("question", call.question);
    if (!call.web_search.empty()) out.key("web_search").raw(call.web_search);
    if (!call.web_fetch.empty()) out.key("web_fetch").raw(call.web_fetch);
    out.end_object();
}

}  // namespace

std::string result_line(const AskResult& result, bool streamed) {
    std::string line;
    const size_t text = result.output.size() + result.final_output.size();
    // For 8000 bytes of text this reserves 8000 + 1000 + 4096 = 13096. It only saves regrowing; a
    // longer line still fits.
    line.reserve(text + text / 8 + 4096);  // some of it is escaped
    Writer out(line);
    out.begin_object();
    if (streamed) out.member("type", "result");
    out.member("output", result.output)
        .member("final_output", result.final_output)
        .member("exit_code", result.exit_code)
        .member("model", result.model);
    if (!result.served_model.empty()) out.member("served_model", result.served_model);
    write_or_null(out, "resolved_provider", result.provider);
    out.member("session_id", result.session_id).member("steps", result.steps);
    out.key("tool_calls").begin_array();
    for (const CallSummary& call : result.tool_calls) write_call(out, call);
    // The key is left open here, and the object from write_usage becomes its value, so nothing may
    // be written between the two.
    out.end_array().key("usage");
    write_usage(out, result.usage);
    // Unlike "tool_calls" and "notices", which are there as empty arrays too, this member is
    // missing when no subagent is listed.
    if (!result.subagents.empty()) {
        out.key("subagents").begin_array();
        for (const SubagentUsage& subagent : result.subagents) {
            out.begin_object();
            write_or_null(out, "name", subagent.name);
            out.member("id", subagent.id).key("usage");
            write_usage(out, subagent.usage);
            out.end_object();
        }
        out.end_array();
    }
    if (!result.error.empty()) out.member("error", result.error);
    if (const auto& failure = result.auth_failure) {
        out.key("auth_failure")
            .begin_object()
            .member("source", failure->source)
            .member("reason", failure->refresh_failed ? "credential_refresh_failed" : "http_unauthorized");
        if (failure->http_status) out.member("http_status", *failure->http_status);
        out.end_object();
    }
    // The key is written as the argument is evaluated, and write_turn_state then supplies the
    // value.
    if (result.recovery) agent::write_turn_state(out.key("recovery"), *result.recovery);
    if (result.partial) out.member("partial", true);
    out.key("notices").begin_array();
    for (const ResultNotice& notice : result.notices)
        out.begin_object()
            .member("topic", notice.topic)
            .member("tone", notice.warning ? "warning" : "neutral")
            .member("text", notice.text)
            .end_object();
    out.end_array();
    if (result.notices_dropped) out.member("notices_dropped", result.notices_dropped);
    if (!result.unseen_changes.empty()) {
        out.key("unseen_changes").begin_array();
        for (const std::string& path : result.unseen_changes) out.value(path);
        out.end_array();
    }
    out.end_object();
    return line + "\n";
}

std::string turn_start_line(std::string_view session_id, std::string_view model, std::string_view provider) {
    std::string line;
    Writer(line)
        .begin_object()
        .member("type", "turn_start")
        .member("session_id", session_id)
        .member("model", model)
        .member("provider", provider)
        .end_object();
    return line + "\n";
}

std::string tool_start_line(const CallSummary& call, std::string_view target) {
    std::string line;
    Writer out(line);
    out.begin_object()
        .member("type", "tool_start")
        .member("call_id", call.call_id)
        .member("name", call.name)
        .member("target", target);
    write_arguments(out, call);
    write_time(out, "started_at", call.started_at);
    out.end_object();
    return line + "\n";
}

// Status and error are the caller's: call.status and call.error_category aren't read here, so the
// caller has to keep them in agreement with the result line.
std::string tool_end_line(const CallSummary& call, std::string_view status, std::string_view error) {
    std::string line;
    Writer out(line);
    out.begin_object()
        .member("type", "tool_end")
        .member("call_id", call.call_id)
        .member("name", call.name)
        .member("status", status);
    if (!error.empty()) out.member("error", error);
    write_time(out, "ended_at", call.ended_at);
    write_duration(out, call);
    out.end_object();
    return line + "\n";
}

}  // namespace zelk::cli

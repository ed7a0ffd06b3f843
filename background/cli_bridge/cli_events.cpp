/*
 * Turns the JSON events that two agent programs print into pieces of a reply: content, reasoning,
 * and done or failure at the end. The caller keeps one CliStreamState for a turn and hands over
 * the events in the order they were printed; the state remembers which message is running and how
 * much of its text went out, so that a message repeated whole isn't told twice. Usage is gathered
 * along the way, and compose_final_usage() merges it. What tools do, and where they fail or are
 * denied, goes out as reasoning.
 */
#include "background/cli_bridge/cli_events.h"

#include <fmt/format.h>

#include "base/json/values.h"
#include "base/text/cut.h"
#include "base/text/replace_all.h"

namespace zelk::background {
namespace {

using json::Kind, json::Value;
using Pieces = std::vector<ReplyPiece>;
using enum ReplyPiece::Kind;

uint64_t count(Value usage, std::string_view name) { return usage[name].unsigned_().value_or(0); }

std::optional<TokenUsage> read_claude_usage(Value usage) {
    const uint64_t cached = count(usage, "cache_read_input_tokens");
    // The prompt includes what was cached: 5 new tokens and 100 read from the cache make 105.
    // Without prompt tokens there is no usage, even if output was counted.
    const uint64_t prompt =
        cached + count(usage, "input_tokens") + count(usage, "cache_creation_input_tokens");
    if (prompt == 0) return {};
    return TokenUsage{prompt, cached, count(usage, "output_tokens")};
}

std::optional<TokenUsage> read_agy_usage(Value usage) {
    // Two examples with 100 cached and 5 output tokens: input 10 with total 115 means the cache
    // was left out, as 115 >= 10 + 100 + 5, and input becomes 110; input 110 with the same total
    // stays, as 115 < 215.
    uint64_t input = count(usage, "input_tokens");
    const uint64_t cached = count(usage, "cache_read_tokens"), output = count(usage, "output_tokens");
    // Some versions count what was cached, others leave it out.
    if (cached != 0 && count(usage, "total_tokens") >= input + cached + output) input += cached;
    if (input == 0) return {};
    return TokenUsage{input, cached, output};
}

// The first text of a message stands apart from those before it.
void push_content_text(CliStreamState& state, std::string_view key, std::string_view text, Pieces& pieces) {
    if (text.empty()) return;
    if (key != state.section) {
        state.section = key;
        state.section_length = 0;
    }
    const std::string_view gap = state.section_length == 0 && state.emitted ? "\n\n" : "";
    // Counts without the gap, because read_agy_step() compares it with the size of a whole text.
    state.section_length += text.size();
    state.emitted = true;
    pieces.push_back({content, std::string(gap) + std::string(text)});
}

void push_reasoning(std::string_view text, Pieces& pieces) {
    if (!text.empty()) pieces.push_back({reasoning, std::string(text)});
}

ReplyPiece as_piece(CliFailure failed) { return {failure, std::move(failed.message), failed.code}; }

// The result repeats what was streamed, so it only counts when nothing was. The push may set
// emitted, hence the second check: an empty result after silence ends as a failure, not as done.
void finish_result(CliStreamState& state, std::string_view result, Pieces& pieces) {
    if (!state.emitted) push_content_text(state, "result", result, pieces);
    if (state.emitted)
        pieces.push_back({done, {}});
    else
        pieces.push_back(as_piece(classify_cli_failure(state.cli, state.model, {}, {})));
}

// What a tool works on, in one line.
std::string summarize_tool_input(Value input) {
    constexpr size_t kCharacters = 120;
    // This order decides, not that of the input: with both description and command, the command is
    // shown. A key found with an empty string still ends the search.
    constexpr std::string_view kTelling[] = {
        "file_path",     "notebook_path", "command", "pattern",    "path",         "url",
        "query",         "description",   "skill",   "TargetFile", "AbsolutePath", "CommandLine",
        "DirectoryPath", "SearchPath",    "Query",   "Pattern",    "Url",          "file"};
    std::optional<std::string_view> found;
    for (std::string_view key : kTelling)
        if (!found) found = input[key].string();
    if (!found && input.is(Kind::object)) {
        for (const json::Member& member : input.members()) {
            if (member.value.text().empty()) continue;
            found = member.value.text();
            break;
        }
    }
    // White space is collapsed first, so that the 120 characters are spent on what shows.
    return truncate_chars(collapse_white_space(found.value_or("")), kCharacters);
}

// mcp__files__read becomes "files read"; an empty name becomes "tool". The line breaks around it
// keep it apart from the thoughts.
ReplyPiece tool_activity_line(CliKind cli, std::string_view name, Value input) {
    constexpr std::string_view kServerTool = "mcp__";
    std::string shown(name);
    if (name.starts_with(kServerTool)) {
        shown.erase(0, kServerTool.size());
        replace_all(shown, "__", " ");
    }
    if (shown.empty()) shown = "tool";
    return {reasoning,
            fmt::format("\n{} · {} {}\n", names_of(cli).label, shown, summarize_tool_input(input))};
}

ReplyPiece tool_failure_line(std::string_view text) {
    constexpr size_t kCharacters = 160;
    std::string_view reason;
    for (std::string_view line : split(text, '\n'))
        if (reason.empty()) reason = trim(line);
    return {reasoning, fmt::format("  failed: {}\n",
                                   reason.empty() ? "no reason given" : truncate_chars(reason, kCharacters))};
}

std::string describe_denial(Value denial) {
    const std::string tool(denial["tool_name"].string().value_or("tool"));
    return std::string(trim(tool + " " + summarize_tool_input(denial["tool_input"])));
}

std::string value_text(Value value) { return value ? json::compact(value) : "null"; }

void read_stream_event(CliStreamState& state, Value event, Pieces& pieces) {
    const std::string_view type = event["type"].text();
    if (type == "message_start") {
        const Value message = event["message"];
        // The fallback must be the one read_assistant() uses, or the whole message that follows
        // would count as a new one and its text would be told twice.
        state.section = message["id"].string().value_or("message");
        state.section_length = 0;
        if (!state.first_usage) state.first_usage = read_claude_usage(message["usage"]);
    } else if (type == "content_block_delta") {
        push_content_text(state, std::string(state.section), event["delta"]["text"].text(), pieces);
        push_reasoning(event["delta"]["thinking"].text(), pieces);
    }
}

void read_assistant(CliStreamState& state, Value event, Pieces& pieces) {
    const Value message = event["message"];
    if (event["is_api_error_message"].boolean().value_or(false) || event["error"].string()) {
        // Held back until the result event, where classify_cli_failure() gets it beside the
        // result's own text.
        state.saved_error = std::string(event["error"].text()) + " " + content_text(message["content"]);
        return;
    }
    const std::string key(message["id"].string().value_or("message"));
    // Taken before the loop, since push_content_text() moves state.section to this key; asked
    // later, it would drop thinking that stands behind a text.
    const bool same = key == state.section;  // it came in pieces before
    if (!message["content"].is(Kind::array)) return;
    // Tool calls are told in either case, as read_stream_event() passes none on.
    for (const Value block : message["content"].items()) {
        const std::string_view type = block["type"].text();
        if (type == "text" && !(same && state.section_length != 0))
            push_content_text(state, key, block["text"].text(), pieces);
        else if (type == "thinking" && !same)
            push_reasoning(block["thinking"].text(), pieces);
        else if (type == "tool_use")
            pieces.push_back(tool_activity_line(state.cli, block["name"].text(), block["input"]));
    }
}

void read_claude_result(CliStreamState& state, Value event, Pieces& pieces) {
    constexpr size_t kDenialCharacters = 400;
    if (auto usage = read_claude_usage(event["usage"])) state.result_usage = usage;
    std::vector<std::string> denials, errors;
    if (event["permission_denials"].is(Kind::array))
        for (const Value denial : event["permission_denials"].items())
            denials.push_back(describe_denial(denial));
    if (!denials.empty())
        pieces.push_back(permission_denied_line(state.cli, state.permission_mode,
                                                truncate_chars(join(denials, ", "), kDenialCharacters)));
    if (event["errors"].is(Kind::array))
        for (const Value error : event["errors"].items())
            if (error.string()) errors.emplace_back(*error.string());
    const std::string_view result = event["result"].text();
    // Either sign is enough for a failure: is_error, or a subtype that starts with error.
    if (!event["is_error"].boolean().value_or(false) && !event["subtype"].text().starts_with("error"))
        return finish_result(state, result, pieces);
    pieces.push_back(as_piece(classify_cli_failure(state.cli, state.model, state.saved_error.value_or(""),
                                                   result.empty() ? join(errors, " ") : result)));
    state.saved_error.reset();
}

void read_agy_step(CliStreamState& state, Value step, Pieces& pieces) {
    // For example c#2. The index is taken as JSON text, so a missing one gives c#null.
    const std::string key =
        std::string(step["conversation_id"].text()) + "#" + value_text(step["step_index"]);
    const bool over = step["state"].text() == "DONE";
    const std::string_view type = step["step_type"].text();
    if (type == "agent_response") {
        if (!state.first_usage) state.first_usage = read_agy_usage(step["usage"]);
        const std::string_view delta = step["text_delta"].text();
        // The last update of a step repeats all that was streamed.
        const bool repeated =
            over && key == state.section && state.section_length != 0 && delta.size() == state.section_length;
        // Only sizes are compared: "Hi" streamed and "Hi" at DONE are both 2 bytes, so the second
        // is dropped. A last update of another size is pushed.
        if (!repeated) push_content_text(state, key, delta, pieces);
        return;
    }
    const Value input = step["parameters"], tool = step["tool_info"];
    // The first update may come with empty parameters. It is passed over without an entry in
    // reported_steps, so that the later one, which has something to show, still gets its line.
    if (type != "tool" || !(over || (input.is(Kind::object) && input.size() > 0))) return;
    if (state.reported_steps.insert(key).second) {
        const std::string_view name = tool["name"].string().value_or(tool["tool_name"].text());
        pieces.push_back(tool_activity_line(state.cli, name, input));
    }
    if (auto error = tool["error"]["message"].string(); over && error)
        pieces.push_back(tool_failure_line(*error));
}

}  // namespace

// Takes a plain string or a list of parts, whose texts are joined by line feeds; parts without
// text are left out, and anything else gives an empty string.
std::string content_text(Value content) {
    if (auto text = content.string()) return std::string(trim(*text));
    std::vector<std::string> texts;
    if (content.is(Kind::array))
        for (const Value part : content.items())
            if (auto text = part["text"].string()) texts.emplace_back(*text);
    return std::string(trim(join(texts, "\n")));
}

ReplyPiece permission_denied_line(CliKind cli, std::optional<PermissionMode> mode, std::string_view what) {
    const std::string_view label = names_of(cli).label;
    const std::string advice =
        mode == PermissionMode::ask
            ? "Zelk is set to Ask, and it can't ask you from here. Switch to Auto to let it work."
            : fmt::format("Allow it in {}'s own permission settings.", label);
    return {reasoning, fmt::format("\n{} wasn't allowed to do this: {}. {}\n", label, what, advice)};
}

// Case doesn't matter; the first match comes back as it was, or an empty string if there is none.
std::string find_denied_line(std::string_view text) {
    for (std::string_view line : split(text, '\n'))
        if (lower_ascii(line).contains("denied")) return std::string(line);
    return {};
}

std::optional<TokenUsage> compose_final_usage(const CliStreamState& state) {
    if (!state.first_usage || !state.result_usage)
        return state.first_usage ? state.first_usage : state.result_usage;
    TokenUsage usage = *state.first_usage;
    // The prompt stays that of the first message, while the completion is the larger: 1 at the
    // start and 7 in the result give 7.
    usage.completion = std::max(usage.completion, state.result_usage->completion);
    return usage;
}

Pieces translate_claude_event(CliStreamState& state, Value event) {
    Pieces pieces;
    if (event["parent_tool_use_id"].string()) return pieces;  // of a helper of the program's own
    const std::string_view type = event["type"].text();
    if (type == "stream_event") {
        read_stream_event(state, event["event"], pieces);
    } else if (type == "assistant") {
        read_assistant(state, event, pieces);
    } else if (type == "user" && event["message"]["content"].is(Kind::array)) {
        // Results of tools come back as user messages; those that worked are left untold.
        for (const Value block : event["message"]["content"].items())
            if (block["type"].text() == "tool_result" && block["is_error"].boolean().value_or(false))
                pieces.push_back(tool_failure_line(content_text(block["content"])));
    } else if (type == "system" && event["subtype"].text() == "api_retry") {
        std::string error(event["error"].string().value_or("no answer"));
        for (char& c : error)
            if (c == '_') c = ' ';
        pieces.push_back(
            {reasoning, fmt::format("\n{} is trying again ({}, {} of {})\n", names_of(state.cli).label, error,
                                    value_text(event["attempt"]), value_text(event["max_retries"]))});
    } else if (type == "result") {
        read_claude_result(state, event, pieces);
    }
    return pieces;
}

Pieces translate_agy_event(CliStreamState& state, Value event) {
    Pieces pieces;
    const std::string_view type = event["event"].text();
    if (type == "step_update") {
        read_agy_step(state, event["step_update"], pieces);
    } else if (type == "result") {
        const Value result = event["result"];
        if (auto usage = read_agy_usage(result["usage"])) state.result_usage = usage;
        if (result["status"].text() == "SUCCESS") {
            finish_result(state, result["response"].text(), pieces);
        } else {
            // Each status but SUCCESS is a failure, a missing one too; without an error text the
            // status itself is the reason.
            const std::string_view why = result["error"].string().value_or(result["status"].text());
            pieces.push_back(as_piece(classify_cli_failure(state.cli, state.model, {}, why)));
        }
    }
    return pieces;
}

}  // namespace zelk::background

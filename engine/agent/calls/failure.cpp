/*
 * Words what the model reads when a call has no output of its own: a tool's error, unreadable
 * arguments, a refusal, or a tool that isn't there. Most of it fills a ToolFailure for
 * failure_json, a refusal without a message writes its own JSON, and texts about missing tools are
 * sentences that may differ for the model and for people. reads_as_failure goes the other way and
 * recognizes a failure in finished output. Nothing is shared between calls but a constant table.
 */
#include "engine/agent/calls/failure.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/letters.h"
#include "base/text/redaction/secrets.h"
#include "engine/conversation/tool_facts.h"
#include "engine/policy/outcomes.h"

namespace zelk::agent {
namespace {

// `name` must equal the error's name exactly, case included. An empty `suggestion` means that none
// is given.
struct KnownError {
    std::string_view name, detail, suggestion;
};
constexpr std::string_view kCompareFields =
    "Compare the input fields with the tool schema and retry with supported values.";
constexpr std::string_view kCheckJson =
    "Check that the tool arguments are valid JSON and retry with corrected input.";
constexpr KnownError kKnownErrors[] = {
    {"InvalidEnumTag", "invalid enum value while parsing data", kCompareFields},
    {"UnknownField", "unexpected field while parsing data", kCompareFields},
    {"MissingField", "required field missing while parsing data",
     "Add the required input field named by the tool schema, then retry."},
    {"SyntaxError", "invalid JSON syntax while parsing data", kCheckJson},
    {"UnexpectedEndOfInput", "incomplete JSON or internal response while parsing data", kCheckJson},
    {"ImageTooLarge",
     "image is larger than zelk attaches: over 64 MiB, or over 20 MiB and not a PNG zelk can shrink",
     "Use a smaller image or reduce the image before retrying."},
    {"McpInputTimedOut", "MCP elicitation timed out while user input was pending",
     "Tell the user the form timed out with input pending, then retry only if they want to complete it "
     "again."},
    {"StreamInterrupted", "provider response ended before completion", ""},
};

}  // namespace

// The view points into the constant table, so it stays good after the call.
std::string_view error_detail(std::string_view error_name) {
    const auto* known = std::ranges::find(kKnownErrors, error_name, &KnownError::name);
    return known == std::end(kKnownErrors) ? std::string_view() : known->detail;
}

std::string error_text(std::string_view tool, const Error& error) {
    tools::ToolFailure failure{.tool = std::string(tool),
                               .message = "Tool execution failed",
                               .details = {{"error", std::string(error.name)}},
                               .suggestion = {}};
    const auto* known = std::ranges::find(kKnownErrors, error.name, &KnownError::name);
    // The table wins over the error's own text. "MissingField" gives "Tool execution failed while
    // parsing or preparing data" with the table's detail and suggestion; an unknown error shows
    // its name, and its text if it has one.
    if (known != std::end(kKnownErrors)) {
        failure.message += " while parsing or preparing data";
        failure.details.push_back({"detail", std::string(known->detail)});
        if (!known->suggestion.empty()) failure.suggestion = known->suggestion;
    } else if (!error.text.empty()) {
        failure.details.push_back({"detail", error.text});
    }
    return tools::failure_json(failure);
}

std::string unreadable_arguments_text(const ToolCall& call) {
    tools::ToolFailure failure{.tool = call.name, .message = {}, .details = {}, .suggestion = {}};
    json::Document document;
    auto read = document.read(call.arguments_json, {.max_depth = 256, .refuse_duplicates = true});
    // Expects arguments that were already found unusable: whatever reads as JSON here, such as
    // [1], is taken for a non-object without looking.
    if (read) {
        failure.message = "Tool arguments must be a JSON object. The call was not executed.";
        failure.suggestion = "Reissue the tool call with a JSON object matching the tool schema.";
        return tools::failure_json(failure);
    }
    constexpr std::string_view kNotRun =
        ", so zelk did not run the call. The conversation shows its arguments as {}.";
    // Where reading stopped tells a cut text from a wrong one. {"a":1 stops at its end, 6 of 6
    // bytes, and counts as truncated; {"a":x} stops at the x, offset 5 of 7, and is a syntax
    // error.
    const uint64_t received = call.arguments_json.size(), stopped = json::fault_at(call.arguments_json);
    std::string kind;
    // Well-formed text can end here too, as {"a":1,"a":2} does because duplicates are refused.
    if (read.error() != "SyntaxError") {
        kind = "rejected_value";
        failure.message = "Tool arguments repeated an object key or held a value zelk cannot accept";
        failure.suggestion =
            "Reissue the call with each object key used once and values matching the tool schema.";
    } else if (stopped == received) {
        kind = "truncated";
        failure.message = "Tool arguments ended before the JSON was complete";
        failure.suggestion =
            "Reissue the complete call. Your arguments stopped after received_bytes; keep long arguments "
            "concise or split the work into smaller calls.";
    } else {
        kind = "syntax_error";
        failure.message = "Tool arguments were not valid JSON";
        failure.suggestion =
            "Reissue the call with valid JSON. Parsing failed at error_offset; escape quotes, backslashes, "
            "and newlines inside strings.";
    }
    failure.message += kNotRun;
    // The suggestions above speak of received_bytes and error_offset by name, so a key renamed
    // here must be renamed there as well.
    failure.details = {{"failure", kind}, {"received_bytes", received}};
    if (kind == "syntax_error") failure.details.push_back({"error_offset", stopped});
    return tools::failure_json(failure);
}

// Has two forms: a verdict with a message is passed on in those words, and one without is worded
// from its outcome.
std::string refusal_text(std::string_view tool, const policy::Verdict& verdict) {
    // It couldn't be judged at all: there is no outcome, only what was wrong.
    if (!verdict.message.empty())
        return tools::failure_json({.tool = std::string(tool),
                                    .message = verdict.message,
                                    .details = {},
                                    .suggestion = {},
                                    .denied = true});

    // `held` splits the rest. A held call gets the type tool_review_held, "held": true and, where
    // there are any, the review's cause and advice; otherwise it is tool_permission_denied with
    // "denied": true, and advice is left out.
    const policy::OutcomeWords words = policy::outcome_words(verdict.outcome, tool, verdict.review);
    std::string text;
    json::Writer json(text);
    json.begin_object().key("error").begin_object();
    json.member("type", words.held ? "tool_review_held" : "tool_permission_denied");
    json.member("tool_name", redact_secrets(tool))
        .member("message", redact_secrets(words.message))
        .member("reason", words.reason);
    if (words.held && verdict.review) json.member("review_cause", policy::review_code_word(*verdict.review));
    json.member(words.held ? "held" : "denied", true);
    if (words.held && !verdict.advice.empty()) json.member("advice", redact_secrets(verdict.advice));
    json.member("suggestion", words.suggestion).end_object().end_object();
    return text;
}

tools::DualText unknown_tool_text(std::string_view name, const tools::ToolSet& offered) {
    tools::DualText text;
    for (const ToolFacts& ours : tool_facts()) {
        const auto is_it = [&](std::string_view foreign) {
            // Without the first check, an empty entry would match a call whose name is empty.
            return !foreign.empty() && equal_ignoring_case(foreign, name);
        };
        // Another name is suggested only if that tool is offered now; otherwise the search goes
        // on, so the model isn't sent to a tool that it can't call.
        if (std::ranges::none_of(ours.foreign_names, is_it) || !tools::find_tool(offered, ours.name))
            continue;
        ((text += "Unsupported tool: ").quote(name) += ". Use ") += ours.name;
        text += " instead.";
        return text;
    }
    // Comes after the table, so an offered tool that answers to this name is suggested first.
    if (name == "monitor") {
        text += "monitor is not available here: only terminal UI instances run monitors.";
        return text;
    }
    (text += "Unsupported tool: ").quote(name);
    // Only the wording for people changes here. The model still reads "Unsupported tool: " with
    // the name.
    if (name.starts_with("mcp_")) text.user = "zelk can't find " + printable(name) + ".";
    return text;
}

// The model gets the exact name and a way to go on, while people get the noun: "search of github"
// becomes "Search of github is no longer available."
tools::DualText gone_tool_text(std::string_view name, std::string_view noun) {
    tools::DualText text;
    text.quote(name) += " is no longer available. Use toolbox search to find current tools.";
    text.user = capitalized(printable(noun)) + " is no longer available.";
    return text;
}

bool reads_as_failure(std::string_view output) {
    // The plain form: "failed:" may stand anywhere in an output that begins with "Tool ".
    if (output.starts_with("Tool ") && output.find("failed:") != output.npos) return true;
    // A cheap search first, so that most long outputs are never parsed. The word alone isn't
    // enough: a log that merely quotes it is no failure, as it must be the type within "error".
    // Refusals worded from their outcome carry other types and don't count.
    if (output.find("tool_execution_failed") == output.npos) return false;
    json::Document document;
    return document.read(output) && document["error"]["type"].text() == "tool_execution_failed";
}

}  // namespace zelk::agent

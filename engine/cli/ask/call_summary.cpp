
/*
 * Condenses a tool call and its result into a CallSummary: what was asked, how it ended and a
 * shortened, redacted preview of the output. The caller's category decides between success and
 * error, and for shell calls the result's JSON is read to name the failure more closely. JSON that
 * can't be parsed never stops the summary; it leads to a general code or an empty field.
 */
#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/plain_name.h"
#include "base/text/redaction/key_values.h"
#include "base/text/redaction/secrets.h"
#include "engine/cli/ask/tool_calls.h"

namespace zelk::cli {
namespace {

constexpr size_t kMostPreviewBytes = 4096, kMostQuestionBytes = 256;

bool is_true(json::Value value) { return value.boolean().value_or(false); }

// The first match wins, from the least certain outcome to the plainest. A command that timed out
// and also has exit code 137 is thus a "timeout", not a "nonzero_exit". Text that isn't JSON, such
// as the empty one used when there is no result, gives "command_failed".
std::string_view command_failure(std::string_view command_result) {
    auto result = json::Document::parse(std::string(command_result));
    if (!result) return "command_failed";
    json::Value root = result->root();
    if (is_true(root["termination_indeterminate"])) return "termination_indeterminate";
    if (is_true(root["output_incomplete"])) return "output_incomplete";
    if (is_true(root["timed_out"])) return "timeout";
    // The signal key can be present with null, which means that no signal ended the command.
    if (root["signal"] && !root["signal"].is(json::Kind::null)) return "signal";
    if (root["exit_code"].integer().value_or(0) != 0) return "nonzero_exit";
    return "command_failed";
}

bool is_code(std::string_view text) { return is_plain_name(text, 64); }

// The code comes from the tool's own output, so it is passed on only if the error names the shell
// and the code has the form of a plain name; otherwise the general word stands.
std::string tool_failure(std::string_view output) {
    auto failure = json::Document::parse(std::string(output));
    if (!failure) return "tool_failed";
    json::Value error = failure->root()["error"];
    bool usable = error["tool"].text() == "shell" && is_code(error["code"].text());
    return std::string(usable ? error["code"].text() : "tool_failed");
}

// The action may sit inside a request object or directly in the arguments. Any word but the three
// known ones gives an empty action.
std::string shell_action(json::Value arguments) {
    json::Value request = arguments["request"].is(json::Kind::object) ? arguments["request"] : arguments;
    std::string_view action = request["action"].text();
    return action == "run" || action == "interact" || action == "stop" ? std::string(action) : std::string();
}

std::string first_question(json::Value arguments) {
    json::Value questions = arguments["questions"];
    // Declared outside the branch because questions is pointed at its root and is still read after
    // the branch ends.
    json::Document inner;  // some models write the list as a text
    if (questions.is(json::Kind::string)) {
        auto parsed = json::Document::parse(std::string(questions.text()), {.max_depth = 64});
        if (!parsed) return {};
        inner = std::move(*parsed);
        questions = inner.root();
    }
    if (!questions.is(json::Kind::array)) return {};
    return cut_end(trim(questions[size_t{0}]["question"].text()), kMostQuestionBytes, "");
}

}  // namespace

CallSummary summarize_call(const ToolCall& call, const ToolResult* result, std::string_view category) {
    CallSummary summary{.name = call.name,
                        .status = category.empty() ? "success" : "error",
                        .call_id = call.id,
                        .arguments = displayed_arguments(call.arguments_json)};
    auto parsed = json::Document::parse(call.arguments_json);
    // Arguments that can't be parsed become an empty value, in which the lookups below find
    // nothing.
    json::Value arguments = parsed ? parsed->root() : json::Value();
    if (call.name == "shell") {
        summary.action = shell_action(arguments);
        summary.error_category = category;
        if (category == "command_failed")
            summary.error_code = command_failure(result ? result->command_result : "");
        else if (category == "tool_failed")
            summary.error_code = tool_failure(result ? result->output : "");
        else
            summary.error_code = category;
    }
    if (call.name == "ask_user_question") summary.question = first_question(arguments);
    if (result) {
        // Redaction comes before the cut: a secret split at the limit might no longer be
        // recognised, and its first half would stay in the preview.
        std::string shown = redact_key_values(redact_secrets(result->output));
        // The size is that of the raw output, while the cut is judged against the redacted text.
        // An output of 5000 bytes that redacts to 4800 keeps at most 4096 bytes of text, reports
        // 5000 and is marked as cut.
        summary.result = {cut_end(shown, kMostPreviewBytes, ""), result->output.size()};
        summary.result_cut = summary.result->text.size() < shown.size();
        summary.command_result = result->command_result;
        summary.web_search = result->web_search;
        summary.web_fetch = result->web_fetch;
    }
    return summary;
}

}  // namespace zelk::cli

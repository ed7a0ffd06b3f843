/*
 * Builds what a tool call gives back: plain answers, failures, and the JSON that tells a model why
 * a call failed. A failure is an answer with its flag set, and one made from a DualText also keeps
 * a text for the user where that differs. Both kinds of JSON come from failure_json, which masks
 * secrets in the tool's name, the message and the details that are text.
 */
#include "engine/tools/answer.h"

#include "base/json/writer.h"
#include "base/text/display.h"
#include "base/text/redaction/secrets.h"

namespace zelk::tools {
namespace {

// Lets a function stand in for a ToolRun class of its own; the action is fixed when it is made.
class PlainRun final : public ToolRun {
public:
    PlainRun(policy::Action action, std::function<Result<ToolOutput>(const ToolContext&)> run)
        : action_(std::move(action)), run_(std::move(run)) {}
    policy::Action action() const override { return action_; }
    Result<ToolOutput> run(const ToolContext& context) override { return run_(context); }

private:
    policy::Action action_;
    std::function<Result<ToolOutput>(const ToolContext&)> run_;
};

}  // namespace

// Adds the words unescaped to both texts, so text from outside belongs in quote().
DualText& DualText::operator+=(std::string_view own_words) {
    model += own_words;
    user += own_words;
    return *this;
}

DualText& DualText::quote(std::string_view outside_text) {
    model += escape_markup(outside_text);
    user += printable(outside_text);
    return *this;
}

ToolOutput answer(std::string output) {
    ToolOutput answered;
    answered.result.output = std::move(output);
    return answered;
}

ToolOutput failure(std::string output) {
    ToolOutput failed = answer(std::move(output));
    failed.result.failed = true;
    return failed;
}

ToolOutput failure(DualText output) {
    // The model's text is moved away here, so the comparison below must look at the result and no
    // longer at `output.model`.
    ToolOutput failed = failure(std::move(output.model));
    if (output.user != failed.result.output) failed.result.display_output = std::move(output.user);
    return failed;
}

std::string failure_json(const ToolFailure& failure) {
    std::string text;
    // The writer appends to `text`, which is complete once both objects are ended.
    json::Writer json(text);
    json.begin_object().key("error").begin_object();
    json.member("type", "tool_execution_failed").member("tool_name", redact_secrets(failure.tool));
    json.member("message", redact_secrets(failure.message));
    if (!failure.details.empty()) {
        json.key("details").begin_object();
        for (const FailureDetail& detail : failure.details) {
            json.key(detail.key);
            // Text is masked first; the other types are written as what they are, so int64_t 1
            // becomes 1 and not "1".
            if (auto* words = std::get_if<std::string>(&detail.value))
                json.value(redact_secrets(*words));
            else
                std::visit([&](const auto& value) { json.value(value); }, detail.value);
        }
        json.end_object();
    }
    // Left out when false, so its presence alone tells of a denial.
    if (failure.denied) json.member("denied", true);
    if (failure.suggestion) json.member("suggestion", *failure.suggestion);
    json.end_object().end_object();
    return text;
}

bool is_system_denial(const Error& error) { return error == "AccessDenied" || error == "PermissionDenied"; }

std::string system_denial_json(std::string_view tool, std::string_view path, const Error& error) {
    // The path is a detail and so passes through the masking as well.
    return failure_json({.tool = std::string(tool),
                         .message = "Operating system denied filesystem access",
                         .details = {{"path", std::string(path)}, {"error", std::string(error.name)}},
                         .suggestion =
                             "Do not retry this path unchanged or propose a symlink. zelk permissions "
                             "cannot override the operating system. Ask the user to correct OS "
                             "filesystem permissions or move/copy the project to an accessible "
                             "location."});
}

std::unique_ptr<ToolRun> make_run(policy::Action action,
                                  std::function<Result<ToolOutput>(const ToolContext&)> run) {
    return std::make_unique<PlainRun>(std::move(action), std::move(run));
}

}  // namespace zelk::tools

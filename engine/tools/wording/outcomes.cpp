/*
 * Reads from results how a call went wrong, and words it. Three functions recognise a refusal, a
 * call that was not executed and a cancelled one by the form of the output; subagent_failure_word
 * maps an error code to a word, and failed_use joins such a word with the tool's name. Output that
 * is not recognised gives no value, false or "Failed".
 */
#include "engine/tools/wording/outcomes.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/cut.h"

namespace zelk::tools {

UsePhrase failed_use(std::string_view tool, std::string_view how) {
    const std::string name(tool);
    if (how == "Failed") return {"Couldn't use", name};
    if (how == "Cancelled") return {"Cancelled using", name};
    // A text ending in ':' serves as the verb in front of the name. Other words go behind it with
    // a small first letter, so "Busy" gives "name · busy"; the min is for an empty how, where
    // substr(1) would throw.
    if (how.ends_with(':')) return {std::string(how), name};
    return {"Didn't use", name + " · " + lower_ascii(how.substr(0, 1)) +
                              std::string(how.substr(std::min<size_t>(how.size(), 1)))};
}

std::string_view subagent_failure_word(const std::string& output) {
    constexpr std::pair<std::string_view, std::string_view> kWords[] = {
        {"child_busy", "Busy"},
        {"feedback_capacity", "Message not sent to"},
        {"operation_conflict", "Message not sent to"},
        {"override_after_create", "Message not sent to"},
        {"child_cancelled", "Interrupted"},
        {"child_interrupted", "Interrupted"},
        {"child_lost", "Interrupted"}};
    const auto answer = json::Document::parse(output);
    // A missing ok has no value, which differs from false as well, so the error code is looked at
    // just when ok is really false.
    if (!answer || (*answer)["ok"].boolean() != false) return "Failed";
    const std::string_view code = (*answer)["error_code"].text();
    for (const auto& [name, word] : kWords)
        if (name == code) return word;
    return "Failed";
}

std::optional<policy::PermissionOutcome> recorded_refusal(const std::string& output) {
    if (!output.starts_with('{')) return std::nullopt;
    const auto document = json::Document::parse(output);
    const json::Value error = document ? (*document)["error"] : json::Value();
    const std::string_view type = error["type"].text(), reason = error["reason"].text();
    if (type != "tool_review_held" && type != "tool_permission_denied") return std::nullopt;
    using enum policy::PermissionOutcome;
    // The outcome is found by making the words of each candidate again and comparing them with the
    // record, so changing those words leaves records with the former ones unrecognised. The held
    // flag has to agree with the type too, and the first match wins.
    for (const auto outcome : {user_denied, auto_denied, review_caution, review_evidence_incomplete,
                               review_unavailable, policy_denied, permission_required}) {
        const policy::OutcomeWords words = policy::outcome_words(outcome, {});
        if (words.reason == reason && words.held == (type == "tool_review_held")) return outcome;
    }
    return std::nullopt;
}

bool was_not_executed(const ToolResult& result) {
    constexpr std::string_view kTexts[] = {
        "Not executed",
        "Scoped project instructions were added before execution. Review them and reissue this tool call if "
        "it is still appropriate.",
        "Not executed: new scoped project instructions apply to this path. Reissue this tool call so zelk "
        "can load them before execution.",
        "Not executed: the target of this call changed after this step was prepared. Reissue the call to run "
        "it on the current target.",
        "Not executed: the target of this call was deleted or can no longer be resolved after this step was "
        "prepared. Reissue the call if you still want to run it.",
        "Not executed: the file target of this mutation changed after this step was prepared. Reissue the "
        "call to prepare and run it on the current target.",
        "Not executed: this tool does not use built-in file-mutation target verification."};
    // The output has to equal one of the texts in full and the call has to have failed, so a
    // command that prints "Not executed" and succeeds does not count.
    return result.failed && std::ranges::find(kTexts, result.output) != std::end(kTexts);
}

bool was_cancelled(const ToolResult& result) {
    constexpr std::string_view kCancelled = "Cancelled";
    if (!result.failed || !result.output.starts_with(kCancelled)) return false;
    const std::string_view rest = std::string_view(result.output).substr(kCancelled.size());
    // "Cancelled" counts alone, or with an output handle behind it when the result has a replay
    // handle too; "Cancelled by the server" does not count.
    return rest.empty() ||
           (!result.command_replay.handle.empty() && rest.starts_with("\n<command_output_handle>"));
}

}  // namespace zelk::tools

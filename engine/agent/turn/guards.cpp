/*
 * Ends a turn whose tool steps keep going wrong in the same way. after_step() compares the results
 * of a step with what was kept from the one before, and after_unseen() does so for calls whose
 * results were too long. Both return an Ending to stop with, or nothing, and keep their counts
 * between calls, so they have to be called in the order of the steps.
 */
#include "engine/agent/turn/guards.h"

#include <algorithm>

#include "engine/tools/wording/outcomes.h"

namespace zelk::agent {
namespace {

constexpr unsigned kTooOften = 3;

Ending stop(std::string_view reason, std::string notice) {
    return {.outcome = TurnEnd::Outcome::completed,
            .finish_reason = std::string(reason),
            .notice = std::move(notice)};
}

// The shell tool found the request itself wrong and ran nothing.
bool is_refused_request(const ToolResult& result) {
    return result.failed && result.output.contains("\"invalid_shell_request\"");
}

}  // namespace

std::optional<Ending> LoopGuards::after_step(std::span<const ToolCall> calls,
                                             std::span<const ModelMessage> results, bool all_malformed,
                                             bool changed_things) {
    // Capped at the threshold: the third malformed step stops the turn, and if it goes on all the
    // same, the next malformed one stops it again.
    malformed_steps_ = all_malformed ? std::min(malformed_steps_ + 1, kTooOften) : 0;
    if (malformed_steps_ == kTooOften)
        return stop("repeated_malformed_tool_arguments",
                    "Repeated malformed tool arguments stopped the agent loop. The invalid calls were not "
                    "executed. Continue with a follow-up prompt if needed.");

    std::map<std::string, unsigned> refused, failed;
    bool refused_again = false, failed_again = false;
    for (const ModelMessage& message : results) {
        const auto* result = std::get_if<ToolResult>(&message);
        if (!result || !result->failed || result->tool_name != "shell") continue;
        if (tools::was_not_executed(*result)) continue;
        if (is_refused_request(*result)) {
            // One line of JSON; what may follow only counts how often it came.
            const std::string refusal = result->output.substr(0, result->output.find('\n'));
            refused.emplace(refusal, 1);
            // One repeat is enough. The lookup is in the last step's refusals, so two equal ones
            // within a single step don't count.
            refused_again |= refused_.contains(refusal);
            continue;
        }
        auto call = std::ranges::find(calls, result->call_id, &ToolCall::id);
        if (call == calls.end()) continue;
        // A change in between may be what the command was missing.
        auto before = failed_.find(call->arguments_json);
        // The same arguments failing in three steps in a row count 1, 2, 3 and stop the turn; a
        // step that changed things starts again at 1. Twice within one step counts once, as both
        // read the old map.
        unsigned times = changed_things || before == failed_.end() ? 1 : before->second + 1;
        failed.emplace(call->arguments_json, times);
        failed_again |= times >= kTooOften;
    }
    if (refused_again)
        return stop(
            "terminal_validation_retry",
            "Repeated shell validation failures stopped the tool loop. The invalid shell calls were not "
            "executed and produced no shell effect.");
    // Replaced, not merged: a command that didn't fail in this step loses its count.
    refused_ = std::move(refused);
    failed_ = std::move(failed);
    if (failed_again)
        return stop(
            "repeated_shell_execution_failure",
            "Repeated identical shell failures stopped the tool loop. The failed action was not retried "
            "again; inspect the environment or change the action before continuing.");
    return {};
}

std::optional<Ending> LoopGuards::after_unseen(std::span<const ToolCall> calls) {
    std::string all;
    for (const ToolCall& call : calls) all.append(call.name).append(" ").append(call.arguments_json) += '\n';
    // Equal means the same names and arguments in the same order. The third such step in a row
    // stops the turn.
    unseen_steps_ = all == unseen_ ? unseen_steps_ + 1 : 1;
    unseen_ = std::move(all);
    if (unseen_steps_ < kTooOften) return {};
    return stop("repeated_oversized_results",
                "The model asked again and again for what is too long for it. Ask for a part of that, or "
                "choose a model with a larger context window.");
}

}  // namespace zelk::agent

#include "engine/agent/compaction/retention.h"

#include <algorithm>

#include "base/text/cut.h"

namespace zelk::agent {
namespace {

constexpr size_t kMostTurns = 4;
constexpr uint64_t kFrame = 8;  // what a message costs besides its text

uint64_t cost_of(const ToolStep& step) {
    uint64_t cost = kFrame + estimate_tokens(step.assistant.text);
    if (step.assistant.replay) cost += estimate_tokens(step.assistant.replay->parts_json);
    for (const ToolCall& call : step.assistant.tool_calls)
        cost += kFrame + estimate_tokens(call.name) + estimate_tokens(call.arguments_json);
    for (const ToolResult& result : step.tool_results) cost += kFrame + estimate_tokens(result.output);
    return cost;
}

// Of what was said or noted right before the step of that number; behind the last one: all that came later.
uint64_t cost_before(const TurnRecord& record, size_t step) {
    const bool rest = step == record.tool_steps.size();
    auto here = [&](uint64_t after) { return rest ? after >= step : after == step; };
    uint64_t cost = 0;
    for (const SteeringEntry& entry : record.steering)
        if (here(entry.after_tool_step_count)) cost += kFrame + estimate_tokens(entry.text);
    for (const ContextNote& note : record.context_notes)
        if (here(note.after_tool_step_count)) cost += estimate_tokens(note.text);
    return cost;
}

}  // namespace

CompactionCut plan_cut(std::span<const conversation::Turn* const> turns, bool open, uint64_t budget,
                       std::optional<uint64_t> usable) {
    CompactionCut cut{.turn = turns.size()};
    uint64_t kept = 0;
    for (size_t i = turns.size(); i-- > 0 && turns.size() - i <= kMostTurns;) {
        const conversation::Turn& turn = *turns[i];
        const TurnRecord& record = turn.execution;
        const bool runs = open && i + 1 == turns.size();
        auto fits = [&](uint64_t cost) {
            return kept + cost <= budget && (kept > 0 || !usable || cost < *usable);
        };
        uint64_t cost = kFrame + estimate_tokens(turn.user.text) + estimate_tokens(turn.assistant.text) +
                        cost_before(record, record.tool_steps.size());
        size_t step = record.tool_steps.size();
        for (; step > 0; --step) {
            const uint64_t more = cost_of(record.tool_steps[step - 1]) + cost_before(record, step - 1);
            if (!fits(cost + more)) break;
            cost += more;
        }
        if (step == 0 && fits(cost)) {
            cut = {.turn = i};
            kept += cost;
            continue;
        }
        if (!runs) break;  // a turn that is over stays whole, or not at all
        cut = {.turn = i, .steps = step};
        cut.steering = static_cast<size_t>(std::ranges::count_if(
            record.steering, [&](const SteeringEntry& entry) { return entry.after_tool_step_count < step; }));
        break;
    }
    return cut;
}

}  // namespace zelk::agent

/*
 * Chooses how much of a conversation's end stays word for word. plan_cut walks from the newest
 * turn back, and within a turn from its last step back, adding estimated tokens until the next
 * piece no longer fits. The cut is moved after each piece that fits, so it always describes the
 * last state that was within the budget. cost_of and cost_before split a turn's cost so that
 * messages and notes go along with the step that follows them.
 */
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
    // Starts as a cut that keeps nothing: the first turn that stays lies past the end.
    CompactionCut cut{.turn = turns.size()};
    uint64_t kept = 0;  // by the newer turns
    for (size_t i = turns.size(); i-- > 0 && turns.size() - i <= kMostTurns;) {
        const conversation::Turn& turn = *turns[i];
        const TurnRecord& record = turn.execution;
        const bool first = kept == 0;
        auto fits = [&](uint64_t cost) {
            // Until a whole turn is kept, the cost must also stay below the usable size, if one is
            // given.
            return kept + cost <= budget && (!first || !usable || cost < *usable);
        };
        uint64_t cost = kFrame + estimate_tokens(turn.user.text) + estimate_tokens(turn.assistant.text) +
                        cost_before(record, record.tool_steps.size());
        size_t step = record.tool_steps.size();
        for (; step > 0; --step) {
            // Something must go: of a conversation that would stay whole, its very first step.
            if (i == 0 && step == 1 && cut.turn < turns.size()) break;
            const uint64_t more = cost_of(record.tool_steps[step - 1]) + cost_before(record, step - 1);
            if (!fits(cost + more)) break;
            cost += more;
            // Of five steps where the last two fit, steps becomes 3. If not even the last step
            // fits, the cut stays at the newer turn.
            cut = {.turn = i, .steps = step - 1, .kept_tokens = kept + cost};
        }
        // A turn without steps never moved the cut, so its cost is checked here. The very first
        // turn is refused if newer ones are kept, so that something goes.
        const bool whole =
            record.tool_steps.empty() ? fits(cost) && (i > 0 || cut.turn == turns.size()) : step == 0;
        if (!whole) break;
        kept += cost;
        cut = {.turn = i, .kept_tokens = kept};
    }
    // The running turn stays as a prompt even when nothing fits, and all its steps go. An open
    // conversation must therefore have at least one turn.
    if (open && cut.turn == turns.size()) {
        cut.turn = turns.size() - 1;
        cut.steps = turns.back()->execution.tool_steps.size();
    }
    // With 3 steps gone, messages that came after 0, 1 or 2 steps go too; one after the third
    // stays.
    if (cut.steps > 0)
        cut.steering = static_cast<size_t>(std::ranges::count_if(
            turns[cut.turn]->execution.steering,
            [&](const SteeringEntry& entry) { return entry.after_tool_step_count < cut.steps; }));
    return cut;
}

}  // namespace zelk::agent

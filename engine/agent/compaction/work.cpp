/*
 * Lists what a compaction takes out of a conversation, as turns made of ordered pieces and
 * numbered calls. taken_work goes through the turns up to the cut and gives each a TurnReader,
 * which appends steering messages and tool steps in the order in which they came. The readers
 * share one call counter, so numbers run on from turn to turn. Calls and results are kept as
 * pointers into the turns, which therefore have to outlive the list.
 */
#include "engine/agent/compaction/work.h"

#include <algorithm>

#include "base/contains.h"
#include "base/text/cut.h"
#include "engine/agent/compaction/records.h"
#include "engine/agent/conversation/history_replay.h"
#include "engine/agent/conversation/injected_frames.h"

namespace zelk::agent {
namespace {

// The pieces of one turn, with the numbers of its calls.
class TurnReader {
public:
    TurnReader(WorkTurn& taken, uint64_t& last_call) : taken_(taken), last_call_(last_call) {}

    void steering(const SteeringEntry& entry) {
        if (!trim(entry.assistant_prefix).empty()) add(WorkPiece::Kind::answer, entry.assistant_prefix);
        const UserMessage message = steering_message(entry);
        const bool by_user =
            message.kind == UserMessage::Kind::steering && message.source == SteeringSource::user;
        add(by_user ? WorkPiece::Kind::user : WorkPiece::Kind::note, message.content.text);
    }

    void step(const ToolStep& step) {
        if (!trim(step.assistant.text).empty()) add(WorkPiece::Kind::answer, step.assistant.text);
        for (const ToolCall& call : step.assistant.tool_calls) {
            auto result = std::ranges::find(step.tool_results, call.id, &ToolResult::call_id);
            this->call(call, result == step.tool_results.end() ? nullptr : &*result);
        }
        for (const ToolResult& result : step.tool_results)
            for (const std::string& text : result.permission_feedback)
                add(WorkPiece::Kind::user, "Permission feedback: " + text);
    }

    void call(const ToolCall& call, const ToolResult* result) {
        // The place is read before the call is added, so it is the index that the call is about to
        // get. The other way round it would be one too high.
        taken_.pieces.push_back({WorkPiece::Kind::call, {}, taken_.calls.size()});
        taken_.calls.push_back({++last_call_, &call, result});
    }

private:
    void add(WorkPiece::Kind kind, std::string text) { taken_.pieces.push_back({kind, std::move(text)}); }

    WorkTurn& taken_;
    uint64_t& last_call_;
};

}  // namespace

bool WorkCall::failed() const {
    // A call without a result doesn't count as failed. One whose output tells of exit code 2 does,
    // even if the result isn't marked as failed.
    return result && (result->failed || exit_code_in(result->output).value_or(0) != 0);
}

bool WorkTurn::has_work() const {
    return (before && (!before->work.empty() || before->last_part)) ||
           std::ranges::any_of(pieces,
                               [](const WorkPiece& piece) { return piece.kind != WorkPiece::Kind::user; });
}

Texts WorkTurn::users() const {
    Texts all{prompt};
    if (before) all.insert(all.end(), before->users.begin(), before->users.end());
    for (const WorkPiece& piece : pieces)
        if (piece.kind == WorkPiece::Kind::user) all.push_back(piece.text);
    return all;
}

std::vector<WorkTurn> taken_work(std::span<const conversation::Turn* const> turns, bool open,
                                 const CompactionCut& cut, const CompactionState& before) {
    std::vector<WorkTurn> work;
    uint64_t last_turn = before.turn_count, last_call = before.tool_count;
    // With cut.turn 2 and cut.steps 3, turns 0 and 1 are taken whole and turn 2 up to its third
    // step. With cut.steps 0, turn 2 stays out.
    for (size_t i = 0; i < turns.size() && (i < cut.turn || (i == cut.turn && cut.steps > 0)); ++i) {
        const conversation::Turn& turn = *turns[i];
        const TurnRecord& record = turn.execution;
        const bool cut_inside = i == cut.turn, runs = open && i + 1 == turns.size();
        WorkTurn& taken = work.emplace_back();
        // Only a turn that is finished and taken whole uses up a number: after a turn_count of 4,
        // the first such turn gets 5.
        if (!cut_inside && !runs) taken.number = ++last_turn;
        taken.prompt = turn.user.text;
        // What an earlier compaction took of a turn is the start of the first one that it left.
        if (i == 0 && before.open && before.open->text == turn.user.text) taken.before = before.open;

        TurnReader reader(taken, last_call);
        const size_t steps = cut_inside ? cut.steps : record.tool_steps.size();
        const size_t steering = cut_inside ? cut.steering : record.steering.size();
        size_t said = 0;
        for (size_t s = 0; s <= steps; ++s) {
            const bool rest = s == steps;
            // A message that came after two steps goes in at s = 2, before the step with index 2.
            // The extra pass at s = steps adds those that are left.
            for (; said < steering && (rest || record.steering[said].after_tool_step_count <= s); ++said)
                reader.steering(record.steering[said]);
            if (!rest) reader.step(record.tool_steps[s]);
        }
        // A turn that goes on after the cut has no closing call or final reply to add yet.
        if (cut_inside || runs) continue;
        if (turn.interruption && turn.interruption->tool_call)
            reader.call(*turn.interruption->tool_call, nullptr);
        taken.final_reply = last_reply(turn);
    }
    return work;
}

}  // namespace zelk::agent

#include "engine/agent/turn/ending.h"

#include "base/sync/deadline.h"

namespace zelk::agent {

TurnEnd finish_turn(RunningTurn& turn, Ending ending) {
    turn.record.assistant.text = turn.final_text;
    turn.summary.completed_at_ms = wall_ms();
    turn.summary.turn_duration_ms = turn.summary.completed_at_ms - turn.summary.started_at_ms;
    turn.record.execution.turn_summary = turn.summary;
    if (ending.outcome == TurnEnd::Outcome::interrupted) turn.record.interruption.emplace();
    if (turn.session.store && turn.number) {
        if (auto saved = turn.session.store->end_turn(turn.record); !saved) turn.save_error = saved.error();
    }
    auto entry = std::make_shared<const HistoryEntry>(turn.record);
    turn.session.history.push_back(entry);
    TurnEnd end{.outcome = ending.outcome,
                .finish_reason = std::move(ending.finish_reason),
                .turn = std::move(entry),
                .usage = turn.usage,
                .steps = turn.steps,
                .save_error = turn.save_error};
    turn.host.report(end);
    return end;
}

TurnEnd fail_turn(RunningTurn& turn, Error error) {
    turn.record.interruption.emplace().failed = true;
    if (turn.session.store && turn.number) {
        if (auto saved = turn.session.store->end_turn(turn.record); !saved) turn.save_error = saved.error();
    }
    TurnEnd end{.outcome = TurnEnd::Outcome::failed,
                .finish_reason = "error",
                .error = std::move(error),
                .save_error = turn.save_error};
    turn.host.report(end);
    return end;
}

}  // namespace zelk::agent

/*
 * Builds the answer about a terminal whose program is gone from what the terminal store still has.
 * It claims the terminal for the agent, inspects its record, and reads the kept output once into
 * both a short text and a full replay. Output with gaps or escape sequences is shown as the final
 * screen instead, if there is one. The answer is a failure even when the program exited with 0,
 * since the terminal can't be used any more.
 */
#include "engine/tools/shell/ended_terminal.h"

#include <algorithm>

#include "engine/terminal/session/terminals.h"
#include "engine/tools/answer.h"
#include "engine/tools/shell/held_output.h"
#include "engine/tools/shell/result_json.h"

namespace zelk::tools::shell {

std::optional<ToolOutput> ended_terminal(terminal::Terminals& terminals, const std::string& id,
                                         const ToolContext& context) {
    using terminal::Answer;
    using terminal::Operation;
    // The inspection and the screen below both go under this claim. Without one there is nothing
    // to tell, and the caller gets nothing.
    const auto claim = terminals.claim(id, terminal::Actor::agent);
    if (!claim) return std::nullopt;
    auto ask = [&](Operation action) {
        return terminals.run({.action = action, .session_id = id, .claim = *claim}, *context.cancel);
    };
    const terminal::Reply seen = ask(Operation::inspect);
    if (auto* refused = std::get_if<terminal::Failure>(&seen))
        return failure(terminal::failure_json(*refused));
    const terminal::TerminalRecord& record = std::get<Answer>(seen).session;

    CommandOutcome outcome;
    outcome.command = record.command;
    outcome.cwd = record.cwd;
    outcome.session_id = id;
    // Without a recorded termination nobody knows how the program ended, so it is lost and
    // outcome.end stays empty.
    outcome.state = record.termination ? CommandOutcome::State::completed : CommandOutcome::State::lost;
    if (const auto& end = record.termination)
        outcome.end = ChildEnd{end->by_signal ? ChildEnd::Kind::signaled : ChildEnd::Kind::exited,
                               static_cast<int>(end->value)};
    outcome.tty = outcome.persistent = true;
    outcome.error = "TerminalEnded";
    // A clock that was set back would make the difference negative, and huge as an unsigned
    // number; it counts as 0.
    outcome.elapsed_ms =
        static_cast<uint64_t>(std::max<int64_t>(record.updated_at_ms - record.created_at_ms, 0));
    Replay replay = Replay::in(context.session);
    HeldOutput held;
    for (terminal::RawCursor from = record.available_from; from < record.output_cursor;) {
        auto piece = terminal::read_output(terminals.state(), record, from);
        // An empty piece would leave the cursor where it is and the loop without an end.
        if (!piece || piece->data.empty()) break;
        held.add(piece->data);
        // A terminal has a single stream, so all of it is filed as standard output.
        replay.add(false, piece->data);
        from = piece->range.end;
    }
    const bool lost = record.raw_gap.has_value();
    // Must come after the pieces were added: with nothing added yet, lose() gives up the replay
    // altogether.
    if (lost) replay.lose();
    auto output = held.take();
    outcome.output = std::move(output.text);
    outcome.truncated = output.truncated || lost;
    // Counts what was printed, also the part that is no longer kept.
    outcome.stdout_bytes = record.output_cursor.offset;
    // If the screen can't be had, the raw text stays.
    if (lost || outcome.output.contains('\x1b')) {
        const terminal::Reply shown = ask(Operation::screen);
        if (auto* answer = std::get_if<Answer>(&shown); answer && answer->screen) {
            outcome.output = answer->screen->text;
            outcome.truncated |= answer->screen->rows_gone > 0;
        }
    }
    conversation::ReplayFile kept;
    if (!shows_all(outcome) && context.session) kept = replay.save(*context.session);
    outcome.full_output_handle = kept.handle;
    // Asked after save(), which can itself fail and set the loss.
    outcome.notice = replay.loss();
    ToolOutput answered = failure(result_json(outcome));
    answered.result.command_replay = std::move(kept);
    return answered;
}

}  // namespace zelk::tools::shell

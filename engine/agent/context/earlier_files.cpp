/*
 * Goes back through the conversation's turns, newest first, and hands the files they read, wrote
 * or edited to the workshop's `seen`, with the time up to which that turn's work counts. work_of
 * supplies files and time for one turn; recall_files filters them and resolves their paths. The
 * walk ends at the first history entry that is not a turn.
 */
#include "engine/agent/context/earlier_files.h"

#include <algorithm>
#include <ranges>
#include <utility>
#include <vector>

#include "base/files/resolve_path.h"
#include "base/trace/trace.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/conversation/tool_steps.h"
#include "engine/tools/files/seen_files.h"

namespace zelk::agent {
namespace {

struct Worked {
    std::vector<TurnFileEntry> files;
    int64_t until_ms{};  // what hooks and commands did until then belongs to the work
};
Worked work_of(const TurnRecord& turn) {
    if (turn.turn_summary) return {turn.files, turn.turn_summary->completed_at_ms};
    // Its process was killed: only the steps are there.
    std::vector<ModelMessage> messages;
    // The record is rebuilt from the turn's messages. After a failure there is a trace, and what
    // `again` holds by then is still used.
    append_messages(messages, turn);
    TurnRecord again;
    if (auto added = add_to_record(again, messages); !added)
        trace("agent", "files of a broken turn aren't known: {}", added.error().name);
    Worked worked{std::move(again.files), 0};
    // The newest tool result sets the time: results at 1000 and 3000 give 3000. Without results it
    // stays 0, and recall_files skips the turn.
    for (const conversation::ToolStep& step : turn.tool_steps)
        for (const ToolResult& result : step.tool_results)
            worked.until_ms = std::max(worked.until_ms, result.created_at_ms);
    return worked;
}

}  // namespace

void recall_files(AgentSession& session) {
    using Action = TurnFileEntry::Action;
    // The flag is set even where there is no `seen`, so a second call does nothing either way.
    if (std::exchange(context_memory(session).files_recalled, true) || !session.workshop.seen) return;
    for (const auto& entry : std::views::reverse(session.dialogue.history)) {
        const auto* turn = std::get_if<conversation::Turn>(entry.get());
        if (!turn) break;
        const Worked worked = work_of(turn->execution);
        if (worked.until_ms == 0) continue;  // earlier versions didn't say
        for (const TurnFileEntry& file : worked.files) {
            const bool seen =
                file.action == Action::read || file.action == Action::write || file.action == Action::edit;
            if (!seen || file.failed) continue;
            if (auto path = resolve_path(session.setup.workspace_root, file.path, {.reach = Reach::by_name}))
                session.workshop.seen->recall(*path, worked.until_ms);
        }
    }
}

}  // namespace zelk::agent

/*
 * Finds out whether earlier shell results name sessions that the current process doesn't know, and
 * if so returns a note for the model. lost_shells walks the turns from the newest back, and look
 * scans the output of each shell result for ids and checks them against the live jobs. The walk
 * ends at an entry that is not a turn, or at a turn that already carries the note.
 */
#include "engine/agent/context/lost_shells.h"

#include <algorithm>
#include <ranges>

#include "base/text/number.h"
#include "engine/agent/context/context_memory.h"
#include "engine/tools/shell/jobs.h"

namespace zelk::agent {
namespace {

// lost_shells also recognises an earlier note by this text. If the wording changes, notes in older
// conversations are no longer found.
constexpr std::string_view kRestarted =
    "Runtime context: zelk restarted since this session was last active, so earlier shell session_id handles "
    "no longer exist; stopping or interacting with them fails with ExecutionNotFound. Their processes are "
    "normally terminated when zelk exits but can survive an unclean exit, so check for a survivor before "
    "starting a duplicate. Otherwise start fresh shell sessions instead of reusing earlier handles.";

constexpr std::string_view kTerminals =
    " Only a terminal (tty=true) still answers interact: with TerminalEnded and what it printed.";

struct Lost {
    bool any{}, terminal{};
};
// The commands it names that nobody has any more.
void look(std::string_view text, const tools::shell::Jobs* jobs, Lost& lost) {
    constexpr std::string_view kMarker = R"("session_id":"shell-)", kName = "shell-";
    for (size_t at = text.find(kMarker); at != text.npos; at = text.find(kMarker, at + 1)) {
        // Steps back over the end of the marker, so that the id begins with "shell-" again:
        // `"session_id":"shell-12"` gives shell-12.
        std::string_view id = text.substr(at + kMarker.size() - kName.size());
        id = id.substr(0, id.find('"'));
        if (id.size() <= kName.size() || (jobs && jobs->find(id))) continue;
        lost.any = true;
        // A number after "shell-" means a plain command; other endings mean a terminal. Once set,
        // the flag stays set.
        lost.terminal |= !read_number<uint64_t>(id.substr(kName.size()));
    }
}

}  // namespace

std::string lost_shells(AgentSession& session) {
    if (std::exchange(context_memory(session).shells_checked, true)) return {};
    const tools::shell::Jobs* jobs = session.workshop.jobs.get();
    Lost lost;
    for (const auto& entry : std::views::reverse(session.dialogue.history)) {
        const auto* turn = std::get_if<conversation::Turn>(entry.get());
        if (!turn) break;
        // Compares the beginning only, because kTerminals may follow in the same note.
        if (std::ranges::any_of(turn->execution.context_notes, [](const ContextNote& note) {
                return std::string_view(note.text).starts_with(kRestarted);
            }))
            break;
        for (const conversation::ToolStep& step : turn->execution.tool_steps)
            for (const ToolResult& result : step.tool_results)
                if (result.tool_name == "shell") look(result.output, jobs, lost);
    }
    if (!lost.any) return {};
    return std::string(kRestarted).append(lost.terminal ? kTerminals : "");
}

}  // namespace zelk::agent

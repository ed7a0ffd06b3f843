/*
 * Puts the newest answer, or a named part of the recent ones, on the clipboard. run_copy and
 * copy_words both ask copy_targets about the shown tab's answers, so the words offered are names
 * that can be found. copy_text does the copying, through the terminal or by a program in a job,
 * and reports through a callback.
 */
#include "engine/tui/commands/copy.h"

#include <algorithm>
#include <utility>

#include "base/text/display.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/clipboard.h"
#include "engine/tui/app/face.h"
#include "engine/tui/commands/copy_targets.h"

namespace zelk::tui {

void run_copy(Face& face, std::string_view target) {
    AgentTab& tab = face.agents.shown();
    auto tell = [&](Notice::Tone tone, std::string_view text) { say(tab, tone, "clipboard", text); };
    const auto& answers = tab.transcript().last_answers();
    // This has to come first: copy_targets gives an "all" without text even when there are no
    // answers.
    if (answers.empty()) return tell(Notice::Tone::info, "No assistant reply to copy.");
    const std::vector<CopyTarget> targets = copy_targets(answers);
    auto found = std::ranges::find(targets, target.empty() ? "all" : target, &CopyTarget::name);
    if (found == targets.end())
        return tell(Notice::Tone::error,
                    "Copy target not found. Type /copy followed by a space to see targets.");
    // The callback can come after the tab has closed, so it keeps the agent's id and looks the tab
    // up again, and doesn't use tab or tell.
    copy_text(face, found->text, [&face, agent = face.agents.shown_id()](bool copied) {
        AgentTab* its = face.agents.find(agent);
        if (!its) return;
        if (copied) return say(*its, Notice::Tone::info, "clipboard", "Copied to clipboard.");
        say(*its, Notice::Tone::error, "clipboard", "Failed to copy to clipboard.",
            "The terminal was asked to take it instead.");
    });
}

std::vector<PaletteWord> copy_words(Face& face) {
    std::vector<PaletteWord> words;
    for (const CopyTarget& target : copy_targets(face.agents.shown().transcript().last_answers()))
        words.push_back({.name = target.name, .detail = one_line(target.text, 60)});
    return words;
}

void copy_text(Face& face, std::string text, std::function<void(bool copied)> told) {
    if (!has_copying_program()) {
        // Here told(true) means only that the terminal was asked.
        face.screen.copy(text);  // it never answers
        if (told) told(true);
        return;
    }
    auto started = face.jobs.start("clipboard",
                                   [&face, told, text = std::move(text)](const Cancel& cancel) -> Jobs::Done {
                                       // The program runs in the job itself, and what touches the
                                       // face waits for the returned function.
                                       return [&face, told, text, copied = copy_by_program(text, cancel)] {
                                           if (!copied)
                                               face.screen.copy(text);  // many terminals can do it too
                                           if (told) told(copied);
                                       };
                                   });
    if (!started && told) told(false);
}

}  // namespace zelk::tui

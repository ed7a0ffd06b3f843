/*
 * Runs queued commands one at a time as jobs and tells their output in the tab that asked, or in
 * the shown one if that is gone. The front of waiting_ stays there while its work runs; the job's
 * Done removes it, tells the output and starts the next.
 */
#include "engine/tui/commands/beside_commands.h"

#include <utility>

#include "base/error_words.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/jobs.h"

namespace zelk::tui {
namespace {

// Text of nothing but line feeds comes out empty: npos + 1 wraps to 0.
std::string_view without_line_feeds(std::string_view text) {
    return text.substr(0, text.find_last_not_of("\r\n") + 1);
}

}  // namespace

void BesideCommands::run(std::string about, Work work, bool quiet) {
    waiting_.push_back({face_.agents.shown_id(), std::move(about), std::move(work), quiet});
    // A size of 1 means that nothing was running before; otherwise the running command's Done gets
    // to this one.
    if (waiting_.size() == 1) run_next();
}

void BesideCommands::run_next() {
    if (waiting_.empty()) return;
    auto started = face_.jobs.start("command", [this, work = waiting_.front().work](const Cancel& cancel) {
        return Jobs::Done([this, output = work(cancel)] {
            const Waiting command = std::move(waiting_.front());
            waiting_.pop_front();
            tell(command, output);
            run_next();
        });
    });
    if (started) return;
    tell(waiting_.front(), {.out = {}, .err = error_notice(started.error().name)});
    waiting_.clear();
}

void BesideCommands::tell(const Waiting& command, const Output& output) const {
    AgentTab* asked = face_.agents.find(command.agent);
    AgentTab& tab = asked ? *asked : face_.agents.shown();
    const std::string_view out = without_line_feeds(output.out), err = without_line_feeds(output.err);
    if (!command.quiet && !out.empty()) say(tab, Notice::Tone::info, command.about, out);
    if (!err.empty()) say(tab, Notice::Tone::error, command.about, err);
}

}  // namespace zelk::tui

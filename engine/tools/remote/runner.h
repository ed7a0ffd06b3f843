#pragma once
#include <span>
#include <string>

#include "engine/tools/remote/back/bring_back.h"
#include "engine/tools/remote/platform/live_command.h"
#include "engine/tools/remote/runner_words.h"
#include "engine/tools/remote/stop_signals.h"
#include "engine/tools/remote/there/push.h"

namespace zelk::tools::remote {

// Runs the command that the words tell of in the maker's sandbox, and answers this process' status: the
// command's own; 125 when it didn't run, 128 and the signal's number when it was stopped, 255 when nobody
// knows. Standard output is the command's alone.
int run_runner(std::span<const std::string> words);

// --- what both kinds of runs share ---

struct RunContext {
    const RunnerOrder& order;
    const Secret& token;
    const StopSignals& signals;
};
int run_isolated(const RunContext& run, Folder state);

void say(std::string_view line);  // on standard error, printable
void say_not_sent(const Pushed& pushed);
int say_outcome(const Outcome& outcome, const StopSignals& signals);
void say_brought_back(const RunnerOrder& order, const BroughtBack& counts, const std::string& saved_in = {});
// Before anything was sent: stopped, or refused.
int end_before_sending(const Refusal& refusal, const StopSignals& signals);
Outcome run_and_relay(Sandbox& sandbox, const RunnerOrder& order, const std::string& run_id,
                      const StopSignals& signals);

}  // namespace zelk::tools::remote

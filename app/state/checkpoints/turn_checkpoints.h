#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "app/state/app_state.h"
#include "app/state/checkpoints/record_turn.h"
#include "app/state/checkpoints/restore.h"

// The way of a turn's files: saved before its prompt leaves, compared when it has ended, taken back when the
// person says so. All of it on the UI thread; what runs git is done behind the scenes, in order for each
// folder.
namespace zelk::app {

struct PendingTurn {
    std::string prompt, folder;
    uint64_t ord{};
    bool sent = false;
    Captured<TurnStartCapture> start = std::unexpected(CaptureProblem::slow);
    std::map<uint64_t, std::vector<std::string>> told;  // undone files that the prompt names, by turn
};

// The first snapshot of a folder takes the longest: it is made before anybody asks for one.
void prepare_checkpoints(App& app, const std::string& folder);

// Calls `send` when the files are saved, after 1.5 s at the latest; never when the turn ends before.
using SendPrompt = std::function<void(App&, ThreadState&)>;
void send_after_snapshot(App& app, ThreadState& thread, const QueuedPrompt& prompt, SendPrompt send);

// The prompt's content, with what the agent doesn't know yet of files that were taken back.
std::string with_restored_files(ThreadState& thread, const std::string& content);

void finish_turn_checkpoint(App& app, ThreadState& thread, bool heard);  // did the agent read the prompt?
void load_checkpoints(App& app, const std::string& thread);              // when a stored one is opened
void request_turn_restore(App& app, ThreadState& thread, uint64_t ord, RestoreMode mode);

std::string format_file_list(const std::vector<std::string>& paths);

}  // namespace zelk::app

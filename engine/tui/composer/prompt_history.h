#pragma once
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/thread.h"

namespace zelk::tui {

// The prompts of all sessions, in history.jsonl of the state folder, one JSON object a line: later sessions
// in the same workspace recall them.

// The newest ones of the workspace, the oldest of them first. None when there is no such file.
Result<std::vector<std::string>> read_prompts(std::string_view workspace);

// Does nothing when the workspace's newest prompt is the same, or when it is too long to be kept.
// PromptHistoryLockBusy when other processes keep the file for 2 seconds.
Result<void> save_prompt(std::string_view workspace, std::string_view text);

// Saves prompts in their order without letting anyone wait. What is under way is finished when this goes.
class PromptSaver {
public:
    explicit PromptSaver(std::string workspace) : workspace_(std::move(workspace)) {}
    void save(std::string text);
    // The name of an error, once for those that follow each other; mostly empty.
    std::string take_failure();

private:
    void work();

    std::string workspace_;
    std::mutex mutex_;
    std::vector<std::string> waiting_;
    bool working_{}, failed_{};
    std::string failure_;
    Thread thread_;  // the last member: joined before the others go
};

}  // namespace zelk::tui

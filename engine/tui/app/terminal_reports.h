#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>

namespace zelk::tui {

// What the agent is doing, for the terminal program around it: its tabs and windows can show who waits.
struct AgentState {
    enum class Kind { finished, working, permission, question } kind{};
    enum class Outcome { idle, done, error } outcome{};  // of the last turn, once it is finished
    std::string message;                                 // what is asked, with its choices
    bool operator==(const AgentState&) const = default;
};

struct ChildState {  // of a subagent out of sight
    std::string id, name;
    AgentState state;
};

class TerminalReports {
public:
    TerminalReports();

    // What must be written for it to be known; mostly empty.
    std::string take(const AgentState& state, int64_t now_ms);
    // All who work or wait out of sight; of at most 63 it hears.
    std::string take(std::span<const ChildState> children);

private:
    std::string progress(const AgentState& state, int64_t now_ms);

    const bool shows_progress_;
    std::optional<AgentState> told_;
    std::map<std::string, std::string> told_children_;  // the last of each, by its id
    int progress_ = 0;                                  // as last told; 0: none
    int64_t progress_at_ = 0;
};

}  // namespace zelk::tui

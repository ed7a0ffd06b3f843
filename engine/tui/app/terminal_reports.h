#pragma once
#include <cstdint>
#include <optional>
#include <string>

namespace zelk::tui {

// What the agent is doing, for the terminal program around it: its tabs and windows can show who waits.
struct AgentState {
    enum class Kind { finished, working, permission, question } kind{};
    enum class Outcome { idle, done, error } outcome{};  // of the last turn, once it is finished
    std::string message;                                 // what is asked, with its choices
    bool operator==(const AgentState&) const = default;
};

class TerminalReports {
public:
    TerminalReports();

    // What must be written for it to be known; mostly empty.
    std::string take(const AgentState& state, int64_t now_ms);

private:
    std::string progress(const AgentState& state, int64_t now_ms);

    const bool shows_progress_;
    std::optional<AgentState> told_;
    int progress_ = 0;  // as last told; 0: none
    int64_t progress_at_ = 0;
};

// Whether the terminal is known to show how far a program is.
bool terminal_shows_progress();

}  // namespace zelk::tui

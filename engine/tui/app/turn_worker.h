#pragma once
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <vector>

#include "base/files/fd.h"
#include "base/sync/thread.h"
#include "engine/agent/host.h"

namespace zelk::tui {

// Runs an agent's turns on a thread of their own. What happens there reaches the loop as events that it takes
// when event_fd() is readable; what the turn asks waits here for the loop's answer.
class TurnWorker final : public agent::TurnHost {
public:
    explicit TurnWorker(agent::AgentSession& session);
    ~TurnWorker() override;  // cancels a running turn and waits for its end

    int event_fd() const { return wake_.get(); }
    std::vector<agent::SessionEvent> take_events();

    bool running() const { return running_; }  // until the loop has taken the turn's end
    Result<void> start(agent::PromptBegun begun);
    void cancel();

    // Joins the running turn at its next step; what it doesn't take any more comes back from take_unread().
    void steer(UserContent content);
    std::vector<UserContent> take_unread();
    std::vector<std::string> waiting() const;  // their texts

    // The request that waits for a yes or a no has a number of its own; 0 when none does. An answer counts
    // only for the request that was seen.
    uint64_t question() const;
    std::optional<policy::ApprovalRequest> request(uint64_t question) const;
    void answer(uint64_t question, policy::ApprovalAnswer answer);

    void set_mode(PermissionMode mode);

    void report(const agent::SessionEvent& event) override;
    PermissionMode permission_mode(PermissionMode at_start) override;
    agent::SteeringDecision next_input(agent::StepBoundary boundary, Deadline until) override;
    Result<policy::ApprovalAnswer> approve(const policy::ApprovalRequest& request,
                                           const Cancel& cancel) override;
    bool person_can_help() const override { return true; }

private:
    void wake() const;

    agent::AgentSession& session_;
    Fd wake_;
    bool running_ = false;  // the loop's
    Cancel cancel_;
    Thread thread_;

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<agent::SessionEvent> events_;
    std::deque<UserContent> steering_;
    const policy::ApprovalRequest* request_ = nullptr;
    uint64_t question_ = 0;  // the number of the last one
    std::optional<policy::ApprovalAnswer> answer_;
    std::optional<PermissionMode> mode_;
    std::mutex asking_;  // one question at a time
};

}  // namespace zelk::tui

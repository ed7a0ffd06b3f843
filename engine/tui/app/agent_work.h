#pragma once
#include <memory>
#include <mutex>
#include <vector>

#include "base/files/fd.h"
#include "engine/agent/questions.h"
#include "engine/agent/worker.h"

namespace zelk::tui {

// An agent at work beside the loop. What happens there is events that the loop takes when event_fd() is
// readable; what the agent asks waits for the loop's answer. Ending it may take a while: whoever does that is
// no loop.
class AgentWork final : public agent::TurnHost {
public:
    explicit AgentWork(agent::AgentSession session);

    int event_fd() const { return wake_.get(); }
    std::vector<agent::SessionEvent> take_events();
    // Cancels what runs and gives the session back. A turn that goes on all the same is noted as closed.
    Result<void> end();

    agent::Worker& worker() { return worker_; }
    agent::Questions& questions() { return questions_; }
    std::shared_ptr<void> begin_sign_in();  // for the turn that waits for it, as long as the answer lives

    void report(const agent::SessionEvent& event) override;
    Result<policy::ApprovalAnswer> approve(const policy::ApprovalRequest& request,
                                           const Cancel& cancel) override;
    Result<Texts> ask(const std::vector<tools::UserQuestion>& questions, const Cancel& cancel) override;
    bool person_can_help() const override { return true; }
    bool signing_in() const override;

private:
    void wake() const;

    Fd wake_;
    mutable std::mutex mutex_;
    std::weak_ptr<void> signing_in_;
    std::vector<agent::SessionEvent> events_;
    agent::Questions questions_;
    agent::Worker worker_;  // it reports to all of the above
};

}  // namespace zelk::tui

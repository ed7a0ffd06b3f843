#pragma once
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <vector>

#include "base/files/fd.h"
#include "base/sync/thread.h"
#include "engine/agent/host.h"
#include "engine/agent/questions.h"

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
    Result<void> compact();  // the conversation, in place of a turn
    void cancel();

    // Joins the running turn at its next step; what it doesn't take any more comes back from take_unread().
    // A turn's steering is text: for an image it makes room for a turn of its own.
    void steer(UserContent content);
    std::vector<UserContent> take_unread();
    std::optional<UserContent> take_back();    // the newest one that is only text
    std::vector<std::string> waiting() const;  // their texts

    agent::Questions& questions() { return questions_; }  // that wait for the person
    // At once, where the turn waits because of trouble with its model; on another one from now on, if given.
    void retry(std::optional<agent::ModelRoute> route = {});

    void report(const agent::SessionEvent& event) override;
    agent::SteeringDecision next_input(agent::StepBoundary boundary, Deadline until) override;
    Result<policy::ApprovalAnswer> approve(const policy::ApprovalRequest& request,
                                           const Cancel& cancel) override;
    Result<Texts> ask(const std::vector<tools::UserQuestion>& questions, const Cancel& cancel) override;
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
    bool compacted_ = false;  // a compaction ended, which no event says
    std::deque<UserContent> steering_;
    bool retry_ = false;
    std::optional<agent::ModelRoute> route_;
    agent::Questions questions_{[this] { wake(); }};
};

}  // namespace zelk::tui

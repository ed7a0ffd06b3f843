#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "engine/agent/questions.h"
#include "engine/agent/subagents/team.h"
#include "engine/agent/worker.h"
#include "engine/tui/app/event_queue.h"

namespace zelk::tui {

// Whether somebody signs in here for a turn that waits for it.
class SignInDesk {  // any thread
public:
    std::shared_ptr<void> open();  // for as long as the answer lives
    bool is_open() const;

private:
    mutable std::mutex mutex_;
    std::weak_ptr<void> here_;
};

// A subagent's events, and the person who sees them. Its team has the worker.
struct TeamView final : agent::TurnHost {
    void report(const agent::SessionEvent& event) override { events.push(event); }
    bool person_can_help() const override { return true; }
    bool signing_in() const override { return sign_in.is_open(); }
    EventQueue events;
    SignInDesk sign_in;
};

// An agent at work beside the loop. What happens there is events that the loop takes when event_fd() is
// readable; what the agent asks waits for the loop's answer. Ending it may take a while: whoever does that is
// no loop.
class AgentWork final : public agent::TurnHost {
public:
    explicit AgentWork(agent::AgentSession session);

    int event_fd() const { return events_.fd(); }
    std::vector<agent::SessionEvent> take_events() { return events_.take(); }
    // Cancels what runs and gives the session back. A turn that goes on all the same is noted as closed.
    Result<void> end();

    agent::Worker& worker() { return worker_; }
    agent::Questions& questions() { return questions_; }
    SignInDesk& sign_in() { return sign_in_; }

    // Of the subagent with that session; a new one, if it has none yet.
    std::shared_ptr<TeamView> view_of(const std::string& id);

    void report(const agent::SessionEvent& event) override { events_.push(event); }
    std::shared_ptr<agent::TurnHost> child_begins(const agent::AgentSession& session) override {
        return view_of(session.setup.session_id);
    }
    Result<policy::ApprovalAnswer> approve(const policy::ApprovalRequest& request,
                                           const Cancel& cancel) override;
    Result<Texts> ask(const std::vector<tools::UserQuestion>& questions, const Cancel& cancel) override;
    bool person_can_help() const override { return true; }
    bool signing_in() const override { return sign_in_.is_open(); }

private:
    EventQueue events_;
    mutable std::mutex mutex_;
    std::map<std::string, std::weak_ptr<TeamView>> views_;
    SignInDesk sign_in_;
    agent::Questions questions_;
    agent::Worker worker_;  // it reports to all of the above
};

}  // namespace zelk::tui

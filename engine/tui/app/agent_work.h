#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/agent/questions.h"
#include "engine/agent/worker.h"
#include "engine/tui/app/event_queue.h"
#include "engine/tui/app/team_member.h"
#include "engine/tui/app/working_agent.h"

namespace zelk::tui {

// An agent at work beside the loop. What happens there is events that the loop takes when event_fd() is
// readable; what the agent asks waits for the loop's answer. Ending it may take a while: whoever does that is
// no loop.
class AgentWork final : public agent::TurnHost, public WorkingAgent {
public:
    explicit AgentWork(agent::AgentSession session);

    // Cancels what runs and gives the session back. A turn that goes on all the same is noted as closed.
    Result<void> end();

    agent::Worker& worker() { return worker_; }
    // Of the subagent with that session; a new one, if it has none yet.
    std::shared_ptr<TeamView> view_of(const std::string& id);

    int event_fd() const override { return events_.fd(); }
    std::vector<agent::SessionEvent> take_events() override { return events_.take(); }
    bool at_rest() const override { return worker_.at_rest(); }
    std::vector<agent::Questions::Waiting> questions() const override { return questions_.waiting(); }
    bool answer(uint64_t question, agent::Questions::Answer answer) override {
        return questions_.answer(question, std::move(answer));
    }
    void help(const sessions::SteeringDecision& decision) override { inbox_->help(decision); }
    SignInDesk& sign_in() override { return sign_in_; }
    void choose(const ModelChoice& model) override { worker_.choose({.model = model, .credential = {}}); }
    void stop() override { worker_.cancel(); }
    bool post(UserContent prompt, Texts skills) override;
    Texts unread() const override;
    std::optional<UserContent> take_back() override;
    UnsentPrompts unsent() const override;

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
    std::vector<sessions::Mail> of_person() const;

    const std::shared_ptr<sessions::Inbox> inbox_;
    EventQueue events_;
    mutable std::mutex mutex_;
    std::map<std::string, std::weak_ptr<TeamView>> views_;
    SignInDesk sign_in_;
    agent::Questions questions_;
    agent::Worker worker_;  // it reports to all of the above
};

}  // namespace zelk::tui

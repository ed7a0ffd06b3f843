#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "engine/agent/events.h"
#include "engine/agent/questions.h"
#include "engine/conversation/choices.h"
#include "engine/conversation/message.h"
#include "engine/sessions/inbox.h"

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

// Prompts that no turn has read when their agent ends. Those that are kept come back with its session.
struct UnsentPrompts {
    size_t unstarted{}, kept{}, lost{}, of_subagents{};  // unstarted: hooks still thought about them
    void operator+=(UnsentPrompts other) {
        unstarted += other.unstarted, kept += other.kept, lost += other.lost;
        of_subagents += other.of_subagents;
    }
};

// Who works behind a tab: an agent with a worker of its own (AgentWork), or one of another agent's team
// (TeamMember).
class WorkingAgent {
public:
    virtual ~WorkingAgent() = default;

    virtual int event_fd() const = 0;  // readable once there are events
    virtual std::vector<agent::SessionEvent> take_events() = 0;
    virtual bool at_rest() const = 0;

    virtual std::vector<agent::Questions::Waiting> questions() const = 0;  // the oldest first
    virtual bool answer(uint64_t question,
                        agent::Questions::Answer answer) = 0;           // false: nobody waits for it
    virtual void help(const sessions::SteeringDecision& decision) = 0;  // where it waits because of its model
    virtual SignInDesk& sign_in() = 0;
    virtual void choose(const ModelChoice& model) = 0;
    virtual void stop() = 0;  // what runs

    // For the turn that runs, or the next one; false: it is lost. `skills` come with a turn of their own.
    virtual bool post(UserContent prompt, Texts skills) = 0;
    virtual Texts unread() const = 0;
    virtual std::optional<UserContent> take_back() = 0;  // the newest of these, unless it has images
    virtual UnsentPrompts unsent() const = 0;            // of them
};

}  // namespace zelk::tui

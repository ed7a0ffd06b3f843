#pragma once
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/sync/cancel.h"
#include "engine/conversation/message.h"

namespace zelk::sessions {

class OpenSession;

struct Mail {           // of a person, a parent, a child, a monitor
    uint64_t number{};  // given by the inbox
    UserContent content;
    SteeringSource from = SteeringSource::user;
    Texts skills;          // by their places
    std::string ref;       // its sender's own name for it: a request's id
    std::string sender{};  // who of that kind it is: limits are each one's own
    // Its sender has it on disk, and sends it again should the process die before it was read: it always
    // comes in, and isn't saved once more.
    bool kept_by_sender{};
    bool this_turn{};  // read by the turn that runs, else handed back at its end
    bool begins_turn() const { return !this_turn && (!content.images.empty() || !skills.empty()); }
};

enum class StepBoundary { model, cancelled, finalizing };
struct SteeringDecision {
    // The last two answer a turn that waits for the person: ask the model again; the sign-in was closed.
    enum class Kind { none, continue_turn, handoff, interrupt, retry, sign_in_closed } kind{};
    std::vector<Mail> mail;
    std::optional<ModelRoute> route;  // with retry: another one, from now on
};

// What waits for an agent: whoever has something for it posts mail here. A turn reads it between its steps;
// what it leaves begins the next one. Any thread; may outlive the agent.
class Inbox {
public:
    explicit Inbox(std::shared_ptr<OpenSession> store = {});

    // Its number. With a store it is saved before, so that it comes back should the process die: an error of
    // that counts only if it must be saved. QueueFull, but never for a person's prompt. TurnOver: too late
    // for this turn.
    Result<uint64_t> post(Mail mail, bool must_be_saved = false);
    std::optional<Mail> take_back(uint64_t number);  // nothing: it was read
    // The same, but it comes back with the session until a turn has it on disk, or its sender withdraws it.
    std::optional<Mail> take(uint64_t number);
    // What its sender has back, or nobody is to read, must not come back with the session as well.
    void withdraw(uint64_t input) const;
    std::vector<Mail> waiting() const;  // the oldest first

    Result<void> wait(Deadline until, const Cancel& cancel) const;  // until something waits
    // Requested once something waits; when all is read there is a new one.
    Cancel news() const;
    void help(SteeringDecision decision);  // to the turn that waits for the person

    // For who runs the turns, which are one at a time.
    std::optional<Mail> take_next();  // that begins a turn
    void begin_turn();                // from here on mail can be for this turn; again: nothing
    // Its mail goes on waiting until the turn takes it, one by one.
    SteeringDecision next(StepBoundary boundary, Deadline until, const Cancel& cancel);
    std::vector<Mail> end_turn();  // until here; what was for it alone and wasn't read

private:
    Result<void> check(const Mail& mail) const;
    void note_if_empty();

    const std::shared_ptr<OpenSession> store_;
    mutable std::mutex mutex_;
    mutable std::condition_variable changed_;
    std::deque<Mail> waiting_;
    Cancel news_;
    uint64_t last_ = 0, turn_ = 0;  // turn_: the number of the last one
    bool in_turn_ = false;
    std::optional<SteeringDecision> help_;
};

}  // namespace zelk::sessions

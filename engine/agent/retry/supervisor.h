#pragma once
#include <functional>
#include <vector>

#include "engine/agent/host.h"
#include "engine/agent/retry/machine.h"
#include "engine/agent/turn/mail.h"

namespace zelk::agent {

// Leads one model request of a turn through its tries: it feeds the retry machine, waits between the tries
// and tells the host what goes on. Its waits end at once when the turn is cancelled or the person steers it.
class RetrySupervisor {
public:
    // `boundary`: at which it asks for the person's messages; cancelled: it takes none.
    RetrySupervisor(AgentSession& session, TurnHost& host, const Cancel& cancel,
                    StepBoundary boundary = StepBoundary::model);
    ~RetrySupervisor();

    // Asked each second while the turn waits for a sign-in: whether there has been one, in whatever process.
    void look_for_sign_in(std::function<bool()> signed_in) { signed_in_ = std::move(signed_in); }

    void answer_began();
    void answered();  // the next request begins anew

    struct Next {
        enum class Kind {
            again,
            give_up,
            cancelled,
            interrupted,  // the person stopped the turn
            handoff       // the host takes the turn over
        } kind{};
        RetryOptions options;             // of the next try
        std::vector<UserMessage> input;   // that came while it waited
        std::optional<ModelRoute> route;  // that the person chose for the next try
        bool ordered{};                   // a person wants it though the allowance is used up
    };
    // Goes on where an earlier process was: it may have to wait first.
    Next resume(std::string_view recovery);
    Next failed(const RetryFailure& failure);

    unsigned try_number() const { return machine_.try_number(); }

private:
    Next follow(RetryStep step);
    void tell(const StatusLine& line);
    void report(TurnState state);
    void keep(const std::optional<RetryCheckpoint>& checkpoint);
    RetryStart fresh() const;
    std::optional<RetryStep> ask_person(Next& next);
    bool answer(SteeringDecision decision, Next& next, RetryStep& step);

    AgentSession& session_;
    TurnHost& host_;
    const Cancel& cancel_;
    const StepBoundary boundary_;
    RetryMachine machine_;
    std::function<bool()> signed_in_;
    std::optional<TurnFailureKind> last_failure_;
    bool on_plan_ = false;                                       // of the last failure
    bool kept_ = false;                                          // the store has a checkpoint
    std::optional<std::pair<TurnState::State, uint64_t>> told_;  // countdowns aren't stored again and again
};

// Trouble that time may heal. The rest is told in the provider's own words.
bool is_passing(TurnFailureKind kind);

}  // namespace zelk::agent

#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "engine/agent/session.h"
#include "engine/policy/review/reviewer.h"

namespace zelk::agent {

struct RunningTurn;

// What the person has said until now, for who must know whether they want something.
std::string persons_words(const RunningTurn& turn);

// Once a session, on the turn's thread: how to name a reviewer, where the person is asked for lack of one.
void tell_missing_reviewer(const RunningTurn& turn, const policy::Verdict& open);

// The safety reviews of a turn: what they go by, who makes them, and what they cost.
class TurnReviews {
public:
    // On the turn's thread, once the request that may bring calls is on its way: what the reviewer will see
    // of the conversation. Nothing in modes that have no review.
    void prepare(const RunningTurn& turn);
    void prepare_late(const RunningTurn& turn);  // when the mode changed meanwhile

    // Any thread, also of commands that outlive their call. `tool` may be null.
    Result<policy::Verdict> review(const RunningTurn& turn, const policy::Action& action,
                                   const ToolDefinition* tool, const Cancel& cancel);

    // On the turn's thread: the model calls that were made since, for the turn's record and its bill.
    void settle(RunningTurn& turn);

private:
    struct Ground;
    policy::Hearing hearing(const RunningTurn& turn, const std::shared_ptr<const Ground>& ground);

    std::atomic<unsigned> left_ = policy::kReviewsOfTurn;
    std::mutex mutex_;
    std::shared_ptr<const Ground> ground_;
    std::vector<ModelCallRecord> calls_;
    UsageRecord usage_;
};

}  // namespace zelk::agent

/*
 * Decides on calls made by an agent's commands and reports their progress to the turn that is
 * running. judge settles what the guard and rules can and takes the rest to the turn's Judge,
 * waiting for a turn if there is none. mutex_ guards the turn's state but is released around
 * callbacks, and asking_ counts those under way so that end_turn can wait for them.
 */
#include "engine/tools/command_calls.h"

#include <algorithm>
#include <utility>

#include "engine/policy/rules.h"

namespace zelk::tools {

Result<policy::Verdict> CommandCalls::judge(const policy::Action& action, const Cancel& cancel) {
    if (std::string why = guard_ ? guard_(action, cancel) : std::string(); !why.empty())
        return policy::Verdict{.decision = policy::Verdict::Decision::refuse,
                               .outcome = policy::PermissionOutcome::policy_denied,
                               .message = std::move(why)};
    for (;;) {
        // Judged anew in each round, with the access as it is now, because it may have changed
        // during the wait. The patience starts anew too.
        policy::Verdict verdict = TRY(policy::judge(action, *access_->now(), {.rules_only = true}, cancel));
        if (verdict.decision != policy::Verdict::Decision::ask) return verdict;

        std::unique_lock lock(mutex_);
        TRY(wait_until(lock, changed_, Deadline::in_ms(patience_ms_), cancel,
                       [&] { return static_cast<bool>(judge_); }));
        // Copied under the lock, since end_turn may clear the member while the question is open.
        const Judge judge = judge_;
        const Cancel over = over_, withdrawn = cancel.child();
        ++asking_;
        lock.unlock();
        auto answer = [&] {
            // The end of the turn withdraws the question through a child of cancel, so the
            // caller's own cancel stays untouched and can be told apart below.
            Cancel::Callback with_turn(over, [&] { withdrawn.request(); });
            return judge(action, withdrawn);
        }();
        lock.lock();
        --asking_;
        changed_.notify_all();
        // A question that went with its turn is asked again in the next.
        if (answer || cancel.requested() || !over.requested()) return answer;
    }
}

bool CommandCalls::is_denied(const policy::Action& action) const {
    const auto now = access_->now();
    return now->mode != PermissionMode::full_access && policy::is_tool_denied(now->rules, action);
}

void CommandCalls::tell(const Called& call, Step step) {
    std::unique_lock lock(mutex_);
    const auto same = [&](const Called& other) { return other.action.call_id == call.action.call_id; };
    if (!show_) return;
    if (step == Step::begins)
        open_.push_back(call);
    else if (std::erase_if(open_, same) == 0)
        return;  // of an earlier turn, which has closed it
    const Show show = show_;
    ++asking_;
    lock.unlock();
    show(call, step);
    lock.lock();
    --asking_;
    changed_.notify_all();
}

void CommandCalls::begin_turn(Judge judge, Show show) {
    std::lock_guard lock(mutex_);
    judge_ = std::move(judge);
    show_ = std::move(show);
    over_ = Cancel();
    changed_.notify_all();
}

// Clears the judge first, so new questions wait for the next turn.
void CommandCalls::end_turn() {
    std::unique_lock lock(mutex_);
    judge_ = nullptr;
    const Show show = std::exchange(show_, nullptr);
    const std::vector<Called> open = std::exchange(open_, {});
    const Cancel over = over_;
    lock.unlock();
    over.request();
    lock.lock();
    changed_.wait(lock, [&] { return asking_ == 0; });
    lock.unlock();
    // Told after the wait, so that goes_on cannot overtake a begins still being shown.
    for (const Called& call : open) show(call, Step::goes_on);
}

}  // namespace zelk::tools

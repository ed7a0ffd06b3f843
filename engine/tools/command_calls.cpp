#include "engine/tools/command_calls.h"

#include <utility>

namespace zelk::tools {

Result<policy::Verdict> CommandCalls::judge(const policy::Action& action, const Cancel& cancel) {
    if (std::string why = guard_ ? guard_(action, cancel) : std::string(); !why.empty())
        return policy::Verdict{.decision = policy::Verdict::Decision::refuse,
                               .outcome = policy::PermissionOutcome::policy_denied,
                               .message = std::move(why)};
    for (;;) {
        policy::Verdict verdict = TRY(policy::judge(action, *access_->now(), {.rules_only = true}, cancel));
        if (verdict.decision != policy::Verdict::Decision::ask) return verdict;

        std::unique_lock lock(mutex_);
        TRY(wait_until(lock, changed_, Deadline::in_ms(patience_ms_), cancel,
                       [&] { return static_cast<bool>(judge_); }));
        const Judge judge = judge_;
        const Cancel over = over_, withdrawn = cancel.child();
        ++asking_;
        lock.unlock();
        auto answer = [&] {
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

void CommandCalls::begin_turn(Judge judge) {
    std::lock_guard lock(mutex_);
    judge_ = std::move(judge);
    over_ = Cancel();
    changed_.notify_all();
}

void CommandCalls::end_turn() {
    std::unique_lock lock(mutex_);
    judge_ = nullptr;
    const Cancel over = over_;
    lock.unlock();
    over.request();
    lock.lock();
    changed_.wait(lock, [&] { return asking_ == 0; });
}

}  // namespace zelk::tools

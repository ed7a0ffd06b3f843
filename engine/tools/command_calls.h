#pragma once
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "engine/policy/access.h"

namespace zelk::tools {

// Leave for what an agent's commands ask this process to do, as a script that calls a server's tool does.
// They may run on between turns, when nobody can be asked: what the agent's Access leaves open then waits for
// the next turn. Any thread.
class CommandCalls {
public:
    using Judge = std::function<Result<policy::Verdict>(const policy::Action&, const Cancel&)>;
    static constexpr int64_t kPatienceMs = 120'000;  // for the next turn
    explicit CommandCalls(std::shared_ptr<const policy::Access> access, int64_t patience_ms = kPatienceMs)
        : access_(std::move(access)), patience_ms_(patience_ms) {}

    // Never ask: what to do with the call. Cancelled; Timeout: no turn came in which somebody could be asked.
    Result<policy::Verdict> judge(const policy::Action& action, const Cancel& cancel);

    // Asked ahead of the rules: why a call may not be made; empty: it may. Once, before there are any.
    using Guard = std::function<std::string(const policy::Action&, const Cancel&)>;
    void set_guard(Guard guard) { guard_ = std::move(guard); }

    // Whether the rules deny that tool whatever it is asked: nobody hears of it.
    bool is_denied(const policy::Action& action) const;

    // What becomes of a call that may run. `goes_on`: its turn ends before it does.
    enum class Step { begins, done, failed, cancelled, goes_on };
    struct Called {
        policy::Action action;
        std::string by;  // the agent's call whose command makes it
    };
    void tell(const Called& call, Step step);  // between turns nobody is told

    // For who runs the turns.
    using Show = std::function<void(const Called&, Step)>;
    void begin_turn(Judge judge, Show show = {});  // who can ask, and whom to tell
    void end_turn();  // withdraws its questions, and waits until they have left it

private:
    const std::shared_ptr<const policy::Access> access_;
    const int64_t patience_ms_;
    Guard guard_;
    std::mutex mutex_;
    std::condition_variable changed_;
    Judge judge_;  // none: between turns, as the next
    Show show_;
    std::vector<Called> open_;  // that it has seen begin
    Cancel over_;               // the turn
    unsigned asking_ = 0;
};

}  // namespace zelk::tools

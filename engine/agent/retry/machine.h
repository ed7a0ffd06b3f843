#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "engine/agent/retry/status_line.h"

namespace zelk::agent {

// Enough of a RetryMachine to go on after the process is gone: versioned and checked, so
// that it may be stored.
using RetryCheckpoint = std::array<uint8_t, 32>;

struct RetryOptions {  // what the next try does otherwise
    bool without_fast{}, without_effort_change{};
};
struct RetryStart {
    std::optional<uint64_t> budget_ms;  // for one trouble, from its first failure on
    std::optional<RetryCheckpoint> checkpoint;
    bool fast_mode{}, quiet{};  // quiet: go on without a line
    unsigned restarts{};        // how often the turn took its process with it
};
struct RetryFailure {
    TurnFailureKind kind{};
    std::string title;                                  // in place of the kind's own; at most 160 bytes
    std::optional<uint32_t> retry_after_ms;             // of a daily limit: until it resets
    std::optional<std::span<const uint32_t>> schedule;  // the only delays; then it gives up
    bool changed_effort{};                              // the request carried a change of the effort
    bool on_plan{};  // of a daily limit: it is the plan's, and a key would go around it
};
struct RetryStep {  // what to do now
    enum class Outcome { succeeded, cancelled, failed, crash_loop };
    bool try_now{};
    RetryOptions options;            // of that try
    std::optional<StatusLine> line;  // to show in place of the last one
    std::optional<Outcome> outcome;
    std::optional<RetryCheckpoint> checkpoint;
};

// Decides whether a failed model request is tried again, when and how, and when the person is needed. It owns
// no clock: `now` is a monotonic time in milliseconds. What the state doesn't expect changes nothing.
class RetryMachine {
public:
    RetryStep start(const RetryStart& how, uint64_t now);
    RetryStep responding(uint64_t now);  // the answer began
    RetryStep succeeded();
    RetryStep failed(const RetryFailure& failure, uint64_t now);
    RetryStep tick(uint64_t now);  // time passes: due tries, countdowns
    RetryStep user_continue(uint64_t now);
    RetryStep sign_in_closed(uint64_t now);
    RetryStep user_cancel();

    enum class Phase : uint8_t { idle, in_flight, backing_off, need_user };
    Phase phase() const { return state_.phase; }
    NeedUser need() const { return state_.need; }
    unsigned try_number() const { return state_.tries; }
    uint64_t next_try_at() const { return state_.next_try_at; }
    std::optional<TurnFailureKind> trouble() const { return state_.current; }

private:
    struct State {
        Phase phase{};
        NeedUser need{};
        std::optional<TurnFailureKind> current, last;  // last: of the run of the same kind
        uint64_t started_at{}, wait_started_at{}, next_try_at{};
        std::optional<uint64_t> first_failure_at, budget_ms;
        uint32_t random = 1, carried_ms{};
        uint16_t tries{};
        uint8_t backoff_step{}, offline_step{}, repeat{}, schedule_at{};
        RetryReason reason{};
        std::string title, shown;  // shown: the line's text
        bool fast_mode{}, without_fast{}, effort_dropped{}, compacted{};
        bool response_started{}, sign_in_probe{}, signed_in{};
    };

    RetryStep begin_try(uint64_t now);
    RetryStep probe_sign_in(uint64_t now);
    RetryStep wait_for_user(NeedUser need, StatusLine line, uint64_t now);
    RetryStep wait_for_sign_in(uint64_t now);
    RetryStep back_off(const RetryFailure& failure, uint64_t now);
    RetryStep end(RetryStep::Outcome outcome);
    RetryStep refresh(const StatusLine& line);
    void count_repeat(TurnFailureKind kind);
    uint32_t jittered_delay();
    std::string_view title() const;
    StatusLine countdown(uint64_t now) const;
    StatusLine sign_in_wait(uint64_t now) const;
    RetryCheckpoint checkpoint(uint64_t now) const;
    static std::optional<State> restore(const RetryCheckpoint& checkpoint);
    void show(RetryStep& step, StatusLine line);

    State state_;
};

}  // namespace zelk::agent

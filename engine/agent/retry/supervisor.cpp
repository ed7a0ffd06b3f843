/*
 * Carries one model request from failure to its next try or its end. failed() and resume() get a
 * step from the retry machine and hand it to follow(), which loops: it keeps the checkpoint, shows
 * the line, then waits in short slices on the inbox until the machine wants a try or somebody ends
 * the turn. tell() turns lines into turn states, and report() passes them to the host and notes
 * changes in the store. Once a request has succeeded, answered() has to be called so that the next
 * one starts with a fresh machine.
 */
#include "engine/agent/retry/supervisor.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/json/writer.h"
#include "base/text/counted.h"
#include "base/trace/trace.h"
#include "engine/agent/hook_events.h"
#include "engine/agent/retry/limit_question.h"
#include "engine/agent/retry/turn_state.h"

namespace zelk::agent {
namespace {

using Kind = RetrySupervisor::Next::Kind;

// A negative clock value would turn into a huge number when made unsigned, so it is held at 0.
uint64_t now_ms() { return static_cast<uint64_t>(std::max<int64_t>(0, monotonic_ms())); }

// "⚠ Rate limited · stopped after 3 attempts"
std::string stopped_notice(TurnFailureKind kind, uint64_t attempts) {
    auto title = [&]() -> std::string_view {
        switch (kind) {
            case TurnFailureKind::offline: return "Connection lost";
            case TurnFailureKind::dropped: return "Network interrupted";
            case TurnFailureKind::unreadable: return "Response ended early";
            case TurnFailureKind::rate_limited: return "Rate limited";
            case TurnFailureKind::sign_in:
            case TurnFailureKind::refused: return "Authentication expired";
            case TurnFailureKind::too_long: return "Provider request limit reached";
            default: return "Provider unavailable";
        }
    };
    return fmt::format("⚠ {} · stopped after {}", title(), counted(attempts, "attempt"));
}

}  // namespace

// failed() writes its "stopped after" notice for these kinds. For the others it leaves the message
// empty.
bool is_passing(TurnFailureKind kind) {
    switch (kind) {
        case TurnFailureKind::offline:
        case TurnFailureKind::dropped:
        case TurnFailureKind::server:
        case TurnFailureKind::rate_limited:
        case TurnFailureKind::unreadable:
        case TurnFailureKind::refused: return true;
        default: return false;
    }
}

RetrySupervisor::RetrySupervisor(AgentSession& session, TurnHost& host, const Cancel& cancel,
                                 StepBoundary boundary)
    : session_(session), host_(host), cancel_(cancel), boundary_(boundary) {
    machine_.start(fresh(), now_ms());
}

// Reached when the turn ends in the ordinary way, so no checkpoint is left to resume from. A
// process that dies skips this, and its checkpoint stays in the store.
RetrySupervisor::~RetrySupervisor() { keep({}); }

// Reads the session at each call and sets no checkpoint, so a machine started with it carries
// nothing over from earlier failures. An empty budget means that the tries have no end.
RetryStart RetrySupervisor::fresh() const {
    return {.budget_ms = session_.setup.retry_budget_ms, .fast_mode = session_.route.model.fast_mode};
}

// Should this process end while the turn waits, the next one goes on from here.
void RetrySupervisor::keep(const std::optional<RetryCheckpoint>& checkpoint) {
    sessions::OpenSession* store = session_.saved_in();
    // With nothing stored and nothing to store, no record is written: a request that succeeds at
    // once leaves no trace here.
    if (!store || (!checkpoint && !kept_)) return;
    std::string json = R"({"record":null})";
    if (checkpoint) json = fmt::format(R"({{"record":"{}"}})", hex(*checkpoint));
    // A failed write is traced and the turn goes on. `kept_` then stays as it was, so a removal
    // that failed is tried again at the next keep({}).
    if (auto noted = store->note("recovery", json); !noted)
        trace("recovery", "checkpoint not kept: {}", noted.error().name);
    else
        kept_ = checkpoint.has_value();
}

RetrySupervisor::Next RetrySupervisor::resume(std::string_view recovery) {
    RetryStart start = fresh();
    start.checkpoint = digest_from_hex(recovery);
    // Text that is no valid checkpoint gives a default Next, whose kind is `again`: the request
    // goes out at once, as a first try.
    if (!start.checkpoint) return {};
    RetryStep step = machine_.start(start, now_ms());
    // Somebody was to help, and nobody is there now: perhaps it has been settled since.
    if (machine_.phase() == RetryMachine::Phase::need_user && !host_.person_can_help())
        step = machine_.start(fresh(), now_ms());
    // failed() has not run in this process yet, so the cause that tell() reports has to come from
    // the machine.
    last_failure_ = machine_.trouble();
    return follow(std::move(step));
}

void RetrySupervisor::report(TurnState state) {
    host_.report(state);
    // The store hears of a change of state or attempt only. Three countdown lines for attempt 2
    // reach the host three times and the store once.
    const auto before = std::exchange(told_, std::pair(state.state, state.attempt));
    sessions::OpenSession* store = session_.saved_in();
    if (before == told_ || !store) return;
    TurnState kept = state;
    // Countdown texts would be stale when read later, so the message is stored for a failure
    // alone.
    if (state.state != TurnState::State::failed) kept.message.clear();
    // `cleared` has an empty word in kTurnStates, so the store gets `recovered` in its place.
    if (state.state == TurnState::State::cleared) kept.state = TurnState::State::recovered;
    std::string json;
    json::Writer writer(json, json::Writer::Style::store);
    write_turn_state(writer, kept);
    if (auto noted = store->note("model_recovery", json); !noted)
        trace("recovery", "{} not noted: {}", kTurnStates[kept.state], noted.error().name);
}

void RetrySupervisor::tell(const StatusLine& line) {
    TurnState state{.attempt = machine_.try_number(),
                    .cause = last_failure_,
                    .need = as_failure(line.need),
                    .message = line.text,
                    .short_message = line.short_text,
                    .on_plan = on_plan_};
    switch (line.phase) {
        case StatusLine::Phase::clear: state.state = TurnState::State::cleared; break;
        case StatusLine::Phase::waiting: state.state = TurnState::State::waiting; break;
        case StatusLine::Phase::retrying: state.state = TurnState::State::retrying; break;
        case StatusLine::Phase::need_user: state.state = TurnState::State::need_user; break;
    }
    // Must be worked out before report(), which overwrites `told_`. The hook runs on entering
    // need_user, not again as the waiting line is refreshed.
    const bool asks = state.state == TurnState::State::need_user && (!told_ || told_->first != state.state);
    report(std::move(state));
    if (asks) notify_waiting(session_, "route_recovery");
}

// The machine's line only tells that there is something to take back. Its text isn't used, as the
// host gets the state `recovered`.
void RetrySupervisor::answer_began() {
    if (auto step = machine_.responding(now_ms()); step.line)
        report({.state = TurnState::State::recovered, .attempt = machine_.try_number()});
}

// The restart comes last, because tell() still reads the try number of the request that has just
// succeeded.
void RetrySupervisor::answered() {
    keep({});
    if (auto step = machine_.succeeded(); step.line) tell(*step.line);
    machine_.start(fresh(), now_ms());
}

// What the person's answer changes. Whether the wait is over.
bool RetrySupervisor::answer(SteeringDecision decision, Next& next, RetryStep& step) {
    const uint64_t now = now_ms();
    auto try_now = [&] {
        // While backing off, the machine is given the time at which the try is due. With now at
        // 10000 and the try at 14000 it gets 14000, and the rest of the wait is skipped.
        step = machine_.phase() == RetryMachine::Phase::backing_off
                   ? machine_.tick(std::max(now, machine_.next_try_at()))
                   : machine_.user_continue(now);
        return false;
    };
    switch (decision.kind) {
        case SteeringDecision::Kind::none: return false;
        case SteeringDecision::Kind::handoff:
        case SteeringDecision::Kind::interrupt:
            next.kind = decision.kind == SteeringDecision::Kind::handoff ? Kind::handoff : Kind::interrupted;
            step = machine_.user_cancel();
            return true;
        case SteeringDecision::Kind::retry:
            // A retry against the daily limit without another route is marked for the caller, and
            // the machine starts afresh instead of going on with its present trouble.
            next.ordered = !decision.route && machine_.need() == NeedUser::daily_limit;
            if (!decision.route && !next.ordered) return try_now();
            // Another model or account has nothing to do with the trouble so far.
            next.route = decision.route;
            step = machine_.start(fresh(), now);
            return false;
        case SteeringDecision::Kind::sign_in_closed: step = machine_.sign_in_closed(now); return false;
        case SteeringDecision::Kind::continue_turn: break;
    }
    // Added to what earlier rounds of the same wait brought, so several messages go out together
    // with the next try.
    std::ranges::move(as_messages(session_, std::move(decision.mail), host_, cancel_),
                      std::back_inserter(next.input));
    return try_now();  // a new message is worth a try of its own
}

// A front end that shows no card can still ask. Nothing: the turn ends with what is to be told.
std::optional<RetryStep> RetrySupervisor::ask_person(Next& next) {
    // Other needs have no question to put. The empty result makes follow() give up.
    if (machine_.need() != NeedUser::daily_limit && machine_.need() != NeedUser::quota) return {};
    const auto choice = ask_about_limit(
        host_, {machine_.need() == NeedUser::quota, on_plan_, session_.route.model.model}, cancel_);
    if (!choice) return {};
    if (*choice == LimitChoice::cancel) {
        next.kind = Kind::interrupted;
        return machine_.user_cancel();
    }
    if (*choice != LimitChoice::retry) return {};
    return machine_.user_continue(now_ms());
}

// Runs until the caller has something to do. `next` is filled across the rounds, while `step`
// holds what the machine said last.
RetrySupervisor::Next RetrySupervisor::follow(RetryStep step) {
    Next next;
    for (;;) {
        // Kept before the wait begins, so a process that dies while waiting leaves it behind. A
        // step that tries at once has no wait to come back to.
        if (step.checkpoint && !step.try_now) keep(step.checkpoint);
        // The line of a final failure is held back, since failed() reports that state itself.
        if (step.line && step.outcome != RetryStep::Outcome::failed) tell(*step.line);
        if (step.outcome == RetryStep::Outcome::failed) {
            next.kind = Kind::give_up;
            return next;
        }
        // Looked at after tell(), so the line that comes with a cancel or an interrupt still
        // reaches the host.
        if (next.kind != Kind::again) return next;
        if (step.try_now) {
            next.options = step.options;
            return next;
        }
        if (cancel_.requested()) {
            next.kind = Kind::cancelled;
            // One more round shows the machine's last line, then the check of `next.kind` returns.
            step = machine_.user_cancel();
            continue;
        }
        const bool waits_for_user = machine_.phase() == RetryMachine::Phase::need_user;
        if (waits_for_user && !host_.person_can_help()) {
            if (auto asked = ask_person(next)) {
                step = std::move(*asked);
                continue;
            }
            // The step is dropped on purpose of the flow: a cleared line here would hide the
            // trouble that the caller is about to tell.
            machine_.user_cancel();
            next.kind = Kind::give_up;
            return next;
        }
        // The line on the screen counts seconds.
        int64_t wait = 1000;
        // Waits until the next try, but between 1 ms and 1 s: 400 ms left gives 400, 5000 gives
        // 1000, and a time already past gives 1. The subtraction is signed, so a past time can't
        // wrap. Needs other than a sign-in have no next try to aim at and use the full second.
        if (!waits_for_user || machine_.need() == NeedUser::sign_in)
            wait = std::clamp<int64_t>(
                static_cast<int64_t>(machine_.next_try_at()) - static_cast<int64_t>(now_ms()), 1, wait);
        const Deadline until = Deadline::in_ms(wait);
        SteeringDecision decision = session_.inbox->next(boundary_, until, cancel_);
        // The old step has been acted on. Left in place, its line would be told again in the next
        // round.
        step = {};
        if (answer(std::move(decision), next, step) || step.try_now || step.line) continue;
        // Whoever signs in will do, which the file can't tell.
        if (waits_for_user && host_.signing_in()) continue;
        // `signed_in_` may be unset, and is asked after the cheaper tests have passed.
        if (waits_for_user && machine_.need() == NeedUser::sign_in && signed_in_ && signed_in_()) {
            step = machine_.user_continue(now_ms());
            continue;
        }
        // After a cancel the machine isn't moved on, as the next round handles the cancel first.
        if (!cancel_.requested()) step = machine_.tick(now_ms());
    }
}

RetrySupervisor::Next RetrySupervisor::failed(const RetryFailure& failure) {
    last_failure_ = failure.kind;
    on_plan_ = failure.on_plan;
    // Read before follow(), which may start the machine anew and so change the number. The notice
    // needs the tries made up to this failure.
    const unsigned tries = machine_.try_number();
    Next next = follow(machine_.failed(failure, now_ms()));
    if (next.kind != Kind::give_up) return next;
    TurnState state{.state = TurnState::State::failed, .attempt = tries, .cause = failure.kind};
    if (is_passing(failure.kind)) state.message = stopped_notice(failure.kind, tries);
    report(std::move(state));
    return next;
}

}  // namespace zelk::agent

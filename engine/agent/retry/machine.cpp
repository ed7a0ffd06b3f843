/*
 * Decides what follows each outcome of a turn's request: another try, a timed wait, a wait for the
 * person, or the end. It sends nothing and reads no clock: the caller passes the time, carries out
 * a step that says try_now, and reports through responding, succeeded or failed, while tick moves
 * the waits on. The methods share state_, whose phase decides which reports count; one that
 * doesn't fit gets an empty step. Steps that begin a try or a wait carry a checkpoint from which
 * start can go on after a restart.
 */
#include "engine/agent/retry/machine.h"

#include <zlib.h>

#include <algorithm>
#include <limits>

namespace zelk::agent {
namespace {

constexpr uint64_t kSignInProbeMs = 180000;
constexpr uint32_t kLongestDelayMs = 30000;
constexpr size_t kMaxTitle = 160;

// Stops at the type's maximum, since wrapping to 0 would make a long run of failures look like a
// new one.
template <typename Count>
void count_up(Count& count) {
    if (count < std::numeric_limits<Count>::max()) ++count;
}
// Stops at the maximum too: a sum that wrapped would lie in the past and be due at once.
uint64_t later(uint64_t now, uint64_t by) {
    return by > std::numeric_limits<uint64_t>::max() - now ? std::numeric_limits<uint64_t>::max() : now + by;
}
// Gives 0 when the clock went back. With the arguments turned round it is the time left until a
// moment, 0 once that has passed.
uint64_t since(uint64_t then, uint64_t now) { return now > then ? now - then : 0; }

// The lowest byte goes first whatever the machine's own order, and get32 reads it the same way.
void put32(RetryCheckpoint& to, size_t at, uint32_t value) {
    for (size_t i = 0; i < 4; ++i) to[at + i] = static_cast<uint8_t>(value >> (8 * i));
}
uint32_t get32(const RetryCheckpoint& from, size_t at) {
    uint32_t value = 0;
    for (size_t i = 0; i < 4; ++i) value |= uint32_t{from[at + i]} << (8 * i);
    return value;
}
// Covers bytes 0 to 27; the sum itself lies in 28 to 31, so it has to be written after everything
// else.
uint32_t checksum(const RetryCheckpoint& of) { return static_cast<uint32_t>(crc32(0, of.data(), 28)); }

// 0 means no kind, which works only as long as no TurnFailureKind has that value.
uint8_t stored(const std::optional<TurnFailureKind>& kind) {
    return kind ? static_cast<uint8_t>(*kind) : uint8_t{0};
}
std::optional<TurnFailureKind> loaded(uint8_t kind) {
    if (kind == 0) return {};
    return static_cast<TurnFailureKind>(kind);
}

}  // namespace

std::string_view RetryMachine::title() const {
    if (!state_.title.empty()) return state_.title;
    std::string_view own = state_.current ? failure_title(*state_.current) : std::string_view();
    return own.empty() ? "Retrying" : own;
}

StatusLine RetryMachine::countdown(uint64_t now) const {
    unsigned next = std::min<unsigned>(state_.tries + 1u, std::numeric_limits<uint16_t>::max());
    return countdown_line(title(), since(now, state_.next_try_at), next);
}

// While a probe is in flight there is no next look to count down to, so only the time waited so
// far is passed.
StatusLine RetryMachine::sign_in_wait(uint64_t now) const {
    return sign_in_line(state_.title, since(state_.wait_started_at, now),
                        state_.sign_in_probe ? std::nullopt : std::optional(since(now, state_.next_try_at)));
}

// Remembers the text for refresh and end, so a line that bypassed this would be repeated or never
// cleared.
void RetryMachine::show(RetryStep& step, StatusLine line) {
    state_.shown = line.text;
    step.line = std::move(line);
}

// Gives a line only when its text changed, so frequent ticks don't redraw the same one.
RetryStep RetryMachine::refresh(const StatusLine& line) {
    RetryStep step;
    if (line.text != state_.shown) show(step, line);
    return step;
}

RetryStep RetryMachine::end(RetryStep::Outcome outcome) {
    RetryStep step;
    // An empty line clears what is shown, while no line at all leaves it; this has to be read
    // before the state is reset.
    if (!state_.shown.empty()) step.line.emplace();
    step.outcome = outcome;
    state_ = {};
    return step;
}

RetryStep RetryMachine::begin_try(uint64_t now) {
    state_.phase = Phase::in_flight;
    state_.response_started = false;
    // Counted before the checkpoint is made, so a restart knows of this try: after a first
    // failure, tries goes from 1 to 2 here.
    count_up(state_.tries);
    RetryStep step{.try_now = true,
                   .options = {state_.without_fast, state_.effort_dropped},
                   .checkpoint = checkpoint(now)};
    // The line mentions the dropped fast mode only after a server failure, though the option
    // itself stays in force for later tries.
    bool without_fast = state_.without_fast && state_.current == TurnFailureKind::server;
    show(step, retrying_line({.reason = state_.reason,
                              .title = title(),
                              .try_number = state_.tries,
                              .repeat = state_.repeat,
                              .without_fast = without_fast}));
    return step;
}

RetryStep RetryMachine::wait_for_user(NeedUser need, StatusLine line, uint64_t now) {
    state_.phase = Phase::need_user;
    state_.need = need;
    state_.response_started = false;
    RetryStep step{.checkpoint = checkpoint(now)};
    show(step, std::move(line));
    return step;
}

RetryStep RetryMachine::wait_for_sign_in(uint64_t now) {
    // Set first, because both the line and later ticks count down to it.
    state_.next_try_at = later(now, kSignInProbeMs);
    return wait_for_user(NeedUser::sign_in, sign_in_wait(now), now);
}

// Looks whether the person has signed in elsewhere by now.
RetryStep RetryMachine::probe_sign_in(uint64_t now) {
    state_.phase = Phase::in_flight;
    // Marks the try so that its failure leads back to the sign-in wait, and so that ticks go on
    // showing that wait meanwhile.
    state_.sign_in_probe = true;
    state_.signed_in = false;
    state_.need = NeedUser::none;
    state_.response_started = false;
    count_up(state_.tries);
    RetryStep step{.try_now = true,
                   .options = {state_.without_fast, state_.effort_dropped},
                   .checkpoint = checkpoint(now)};
    show(step, sign_in_wait(now));
    return step;
}

RetryStep RetryMachine::start(const RetryStart& how, uint64_t now) {
    if (how.restarts >= 3) {
        state_ = {};
        return {.outcome = RetryStep::Outcome::crash_loop};
    }
    // A checkpoint that restore refuses counts as none, and the turn starts from its first try.
    auto before = how.checkpoint ? restore(*how.checkpoint) : std::nullopt;
    state_ = before ? std::move(*before) : State();
    // The clocks start anew here; the time before the restart lives on in carried_ms, which
    // checkpoint adds again.
    state_.started_at = state_.wait_started_at = now;
    state_.budget_ms = how.budget_ms;
    state_.fast_mode = how.fast_mode;
    if (!before) {
        state_.phase = Phase::in_flight;
        state_.tries = 1;
        // The lowest bit is set because the generator in jittered_delay would stay at 0 for good.
        state_.random = static_cast<uint32_t>(((now >> 32) ^ now) * 2654435769u) | 1;
        return {.try_now = true, .checkpoint = checkpoint(now)};
    }
    // A wait for the person goes on as a wait. A backoff doesn't: its end isn't in the checkpoint,
    // so the request is tried at once.
    if (state_.phase == Phase::need_user) {
        if (state_.need == NeedUser::sign_in) return wait_for_sign_in(now);
        return wait_for_user(state_.need, need_user_line(state_.need), now);
    }
    // A quiet start neither counts another try nor shows a line.
    if (how.quiet) {
        state_.phase = Phase::in_flight;
        return {.try_now = true,
                .options = {state_.without_fast, state_.effort_dropped},
                .checkpoint = checkpoint(now)};
    }
    state_.reason = RetryReason::resumed;
    return begin_try(now);
}

RetryStep RetryMachine::responding(uint64_t) {
    if (state_.phase != Phase::in_flight || state_.response_started) return {};
    state_.response_started = true;
    // An answer that begins settles the sign-in, so a failure later in this try is handled as an
    // ordinary one.
    state_.sign_in_probe = state_.signed_in = false;
    RetryStep step;
    if (!state_.shown.empty()) show(step, {});
    return step;
}

RetryStep RetryMachine::succeeded() {
    if (state_.phase != Phase::in_flight) return {};
    return end(RetryStep::Outcome::succeeded);
}

// Counts failures of one kind in a row. The third server failure in fast mode turns fast mode off,
// and a failure of another kind later doesn't turn it on again. Offline failures without a
// schedule never come here, so they don't break a run.
void RetryMachine::count_repeat(TurnFailureKind kind) {
    if (state_.last == kind) {
        count_up(state_.repeat);
        if (state_.repeat >= 3 && kind == TurnFailureKind::server && state_.fast_mode)
            state_.without_fast = true;
        return;
    }
    state_.last = kind;
    state_.repeat = 1;
}

// Takes 80 to 100 percent of the base, so that many clients don't return together. The fourth
// delay has base 8000: if x % 21 is 10, it is 90 percent, 7200 ms. From the sixth on the base
// stays 30000.
uint32_t RetryMachine::jittered_delay() {
    constexpr std::array<uint32_t, 6> kBase{1000, 2000, 4000, 8000, 16000, kLongestDelayMs};
    uint32_t base = kBase[std::min<size_t>(state_.backoff_step, kBase.size() - 1)];
    count_up(state_.backoff_step);
    uint32_t& x = state_.random;
    x ^= x << 13;
    x ^= x >> 17;
    x ^= x << 5;
    return static_cast<uint32_t>(uint64_t{base} * (80 + x % 21) / 100);
}

RetryStep RetryMachine::back_off(const RetryFailure& failure, uint64_t now) {
    // The budget runs from the first failure and isn't restarted by the tries in between.
    if (!state_.first_failure_at) state_.first_failure_at = now;
    state_.title = failure.title.size() <= kMaxTitle ? failure.title : std::string();
    state_.current = failure.kind;
    state_.reason = RetryReason::plain;

    uint64_t delay = 0, tested = 0;
    // A schedule replaces the built-in delays, and the turn fails once its entries are used up.
    if (failure.schedule) {
        if (state_.schedule_at >= failure.schedule->size()) return end(RetryStep::Outcome::failed);
        delay = tested = (*failure.schedule)[state_.schedule_at];
        count_up(state_.schedule_at);
        state_.offline_step = 0;
        count_repeat(failure.kind);
    } else {
        if (failure.kind == TurnFailureKind::offline) {
            constexpr std::array<uint32_t, 3> kOffline{1000, 2000, 5000};
            delay = kOffline[std::min<size_t>(state_.offline_step, kOffline.size() - 1)];
            count_up(state_.offline_step);
        } else {
            state_.offline_step = 0;
            count_repeat(failure.kind);
            uint32_t asked = failure.retry_after_ms.value_or(0);
            // The wait itself is capped, but the budget is tested with the whole time. If the
            // provider asks for 60000 ms and the budget is 50000, the turn fails now; with a
            // budget of 90000 it waits 30000 and tries again.
            delay = asked ? std::min(asked, kLongestDelayMs) : jittered_delay();
        }
        // What the provider asked for counts whole: a shorter wait would only fail again.
        tested = failure.retry_after_ms.value_or(static_cast<uint32_t>(delay));
    }
    // Tests the moment when the next try would begin: 7000 ms since the first failure and a delay
    // of 4000 exceed a budget of 10000. Reaching it exactly is still allowed.
    if (state_.budget_ms && later(since(*state_.first_failure_at, now), tested) > *state_.budget_ms)
        return end(RetryStep::Outcome::failed);

    state_.phase = Phase::backing_off;
    state_.next_try_at = later(now, delay);
    RetryStep step{.checkpoint = checkpoint(now)};
    show(step, countdown(now));
    return step;
}

RetryStep RetryMachine::failed(const RetryFailure& failure, uint64_t now) {
    if (state_.phase != Phase::in_flight) return {};
    state_.response_started = false;
    // Both flags belong to the try that just failed, so they are read and cleared together before
    // any branch can begin another.
    const bool was_probe = std::exchange(state_.sign_in_probe, false);
    const bool signed_in = std::exchange(state_.signed_in, false);

    auto again = [&](RetryReason reason) {
        state_.current = failure.kind;
        state_.title.clear();
        state_.reason = reason;
        return begin_try(now);
    };
    switch (failure.kind) {
        case TurnFailureKind::too_long:
            // The exchange allows one retry for compacting; when the request is too long again,
            // the person has to decide.
            if (std::exchange(state_.compacted, true))
                return wait_for_user(NeedUser::too_long, need_user_line(NeedUser::too_long), now);
            return again(RetryReason::compacting);
        case TurnFailureKind::rejected:
            // A retry makes sense only if the effort changes, and only once; the flag isn't
            // touched when changed_effort is false.
            if (!failure.changed_effort || std::exchange(state_.effort_dropped, true))
                return wait_for_user(NeedUser::rejected, need_user_line(NeedUser::rejected), now);
            return again(RetryReason::effort_dropped);
        case TurnFailureKind::sign_in:
            // The person said during the probe that they had signed in. The probe may have gone
            // out before that, so its failure proves nothing and another try follows at once.
            if (signed_in) {
                state_.need = NeedUser::none;
                state_.reason = RetryReason::signed_in;
                return begin_try(now);
            }
            // A failed probe keeps the old start, so the line shows the whole wait and not just
            // the part since the last look.
            if (!was_probe) state_.wait_started_at = now;
            state_.title = failure.title;
            return wait_for_sign_in(now);
        case TurnFailureKind::quota:
            return wait_for_user(NeedUser::quota, need_user_line(NeedUser::quota), now);
        case TurnFailureKind::daily_limit:
            return wait_for_user(NeedUser::daily_limit, usage_limit_line(failure.retry_after_ms), now);
        case TurnFailureKind::content_filter:
            count_repeat(failure.kind);
            // The first three in a row are tried again at once; the fourth goes to the person.
            if (state_.repeat >= 4)
                return wait_for_user(NeedUser::content_filter, need_user_line(NeedUser::content_filter), now);
            return again(RetryReason::content_filter);
        default: break;
    }
    // A probe that failed for another reason, such as being offline, says nothing about the
    // sign-in, so the wait goes on without using up backoff or budget.
    if (was_probe && !signed_in) return wait_for_sign_in(now);
    return back_off(failure, now);
}

RetryStep RetryMachine::tick(uint64_t now) {
    // next_try_at has a meaning only in the two waits below, so due is looked at only there.
    const bool due = now >= state_.next_try_at;
    if (state_.phase == Phase::backing_off) return due ? begin_try(now) : refresh(countdown(now));
    if (state_.phase == Phase::need_user && state_.need == NeedUser::sign_in)
        return due ? probe_sign_in(now) : refresh(sign_in_wait(now));
    if (state_.phase == Phase::in_flight && state_.sign_in_probe) return refresh(sign_in_wait(now));
    return {};
}

RetryStep RetryMachine::user_continue(uint64_t now) {
    // The probe is already on its way, so this is only noted; failed reads it if the probe comes
    // back refused.
    if (state_.phase == Phase::in_flight && state_.sign_in_probe) state_.signed_in = true;
    // A daily limit can't be continued from here; the other needs begin a new try.
    if (state_.phase != Phase::need_user || state_.need == NeedUser::daily_limit) return {};
    // Gives the filter its full count again: the next failure makes repeat 1, so three more
    // retries follow before the person is asked.
    if (state_.last == TurnFailureKind::content_filter) state_.repeat = 0;
    state_.reason = state_.need == NeedUser::sign_in ? RetryReason::signed_in : RetryReason::asked;
    state_.need = NeedUser::none;
    return begin_try(now);
}

// A closed sign-in doesn't prove that it worked, so this only brings the next probe forward
// instead of waiting out the three minutes.
RetryStep RetryMachine::sign_in_closed(uint64_t now) {
    if (state_.phase != Phase::need_user || state_.need != NeedUser::sign_in) return {};
    return probe_sign_in(now);
}

RetryStep RetryMachine::user_cancel() {
    if (state_.phase == Phase::idle) return {};
    return end(RetryStep::Outcome::cancelled);
}

// Packs what a restart needs into fixed places. Bytes 16 to 19 and 24 to 27 stay 0, and restore
// refuses a checkpoint where they aren't.
RetryCheckpoint RetryMachine::checkpoint(uint64_t now) const {
    RetryCheckpoint out{};
    out[0] = 1;  // version
    out[1] = static_cast<uint8_t>(state_.phase);
    // Bit 1 is without_fast and bit 2 compacted, so both together give 6.
    out[2] = static_cast<uint8_t>(state_.without_fast << 1 | state_.compacted << 2);
    out[3] = static_cast<uint8_t>(state_.need);
    out[4] = static_cast<uint8_t>(state_.tries);
    out[5] = static_cast<uint8_t>(state_.tries >> 8);
    out[6] = state_.repeat;
    out[8] = state_.backoff_step;
    out[9] = stored(state_.current);
    out[10] = stored(state_.last);
    out[11] = state_.offline_step;
    // Adds the time carried over from before the last restart, so it grows over several; it is
    // capped to fit 32 bits.
    uint64_t elapsed = later(since(state_.started_at, now), state_.carried_ms);
    put32(out, 12, static_cast<uint32_t>(std::min<uint64_t>(elapsed, std::numeric_limits<uint32_t>::max())));
    put32(out, 20, state_.random);
    put32(out, 28, checksum(out));
    return out;
}

// Reads back what checkpoint wrote, and gives nothing if a single check fails. The ranges are
// tested before the casts, so no unknown phase or need enters the state, and a need may be set
// only in the phase that waits for the person.
std::optional<RetryMachine::State> RetryMachine::restore(const RetryCheckpoint& from) {
    const uint8_t phase = from[1], need = from[3];
    const bool known_need = (need >= 1 && need <= 5) || need == 8;
    const bool needs_user = phase == static_cast<uint8_t>(Phase::need_user);
    if (get32(from, 28) != checksum(from) || from[0] != 1 || get32(from, 16) != 0 || get32(from, 24) != 0 ||
        phase < 1 || phase > 3 || from[2] > 7 || (needs_user ? !known_need : need != 0) || from[9] > 12 ||
        from[10] > 12)
        return {};
    State state;
    state.phase = static_cast<Phase>(phase);
    state.without_fast = from[2] & 2;
    state.compacted = from[2] & 4;
    state.need = static_cast<NeedUser>(need);
    state.tries = static_cast<uint16_t>(from[4] | from[5] << 8);
    state.repeat = from[6];
    state.backoff_step = from[8];
    state.current = loaded(from[9]);
    state.last = loaded(from[10]);
    state.offline_step = from[11];
    state.carried_ms = get32(from, 12);
    // At least 1, for the same reason as in start: the generator can't leave 0.
    state.random = std::max<uint32_t>(1, get32(from, 20));
    return state;
}

}  // namespace zelk::agent

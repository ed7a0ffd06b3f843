/*
 * Keeps a bounded history of network calls in memory. `note_network_call` cleans texts of the
 * call, adds it to the sums under the mutex and then puts it into the rings; `network_history`
 * copies both out. Sums and rings are not read at one moment, so a snapshot taken while a call is
 * noted may count it without listing it yet.
 */
#include "engine/providers/network_calls.h"

#include <algorithm>
#include <mutex>

#include "base/sync/ring.h"
#include "base/text/redaction/secrets.h"
#include "base/text/utf8.h"

namespace zelk::providers {
namespace {

constexpr size_t kCallsKept = 32, kTurnsKept = 16;

// Failures have a ring of their own, so a run of good calls doesn't push them out.
struct Calls {
    Ring<NetworkCall> recent{kCallsKept}, failed{kCallsKept};
    std::mutex mutex;  // of the sums
    NetworkHistory sums;
};
Calls& calls() {
    static Calls& calls = *new Calls;  // requests may outlive main()
    return calls;
}

// On one line, without quotes that would end a quoted value, and without what is no text.
std::string clean(std::string_view text, size_t most) {
    // Cuts between characters: 63 letters and a three-byte "€" cut at 64 leave just the letters.
    text = text.substr(0, safe_cut(text, most));
    std::string out;
    for (size_t at = 0; at < text.size();) {
        const Utf8Step step = utf8_step(text, at);
        if (!step.valid)
            out += '?';
        else if (step.character < 32 || step.character == 127)
            out += ' ';
        else if (step.character == '"')
            out += '\'';
        else
            out += text.substr(at, step.size);
        at += step.size;
    }
    return out;
}

void add_to_turn(NetworkHistory& sums, const NetworkCall& call) {
    if (call.turn == 0) return;
    auto turn = std::ranges::find(sums.turns, call.turn, &TurnCalls::turn);
    if (turn == sums.turns.end()) {
        if (sums.turns.size() == kTurnsKept) {
            // Drops the lowest turn number, not the one added first. A later call of a forgotten
            // turn starts again from zero.
            sums.turns.erase(std::ranges::min_element(sums.turns, {}, &TurnCalls::turn));
            ++sums.turns_forgotten;
        }
        // Takes the new iterator from `insert`, as the erase and the insertion make the old one
        // invalid.
        turn = sums.turns.insert(sums.turns.end(), {.turn = call.turn});
    }
    ++turn->calls;
    turn->errors += call.failed();
    turn->by_subagents += call.by_subagent;
    turn->total_ms += call.duration_ms;
    // The earliest time wins, whatever order the calls are noted in; 0 on either side means that
    // none is known.
    if (call.at_ms > 0 && (turn->first_at_ms == 0 || call.at_ms < turn->first_at_ms))
        turn->first_at_ms = call.at_ms;
}

void add_to_session(NetworkHistory& sums, const NetworkCall& call) {
    constexpr size_t kSessionsKept = 64;
    if (call.session.empty()) return;
    SessionTokens tokens{.session = call.session};
    const auto known = std::ranges::find(sums.sessions, call.session, &SessionTokens::session);
    if (known != sums.sessions.end()) {
        tokens = std::move(*known);
        // Taken out and put back at the end, which keeps the list in order of last use. It also
        // makes room, so a known session never pushes out another.
        sums.sessions.erase(known);
    }
    tokens.input += call.input_tokens.value_or(0);
    tokens.output += call.output_tokens.value_or(0);
    // The first is the one unused for longest; its totals are lost.
    if (sums.sessions.size() == kSessionsKept) sums.sessions.erase(sums.sessions.begin());
    sums.sessions.push_back(std::move(tokens));
}

}  // namespace

void note_network_call(NetworkCall call) {
    // Refers to a field of `call`, so the loop below changes the call itself before anything is
    // stored.
    struct Width {
        std::string& text;
        size_t most;
    };
    for (const Width& one :
         {Width{call.model, 64}, Width{call.provider, 64}, Width{call.error, 48}, Width{call.stop_reason, 48},
          Width{call.provider_stop_reason, 48}, Width{call.request_shape, 512},
          Width{call.provider_error, 200}, Width{call.generation_id, 256}, Width{call.served_by, 256},
          Width{call.effort, 64}})
        one.text = clean(one.text, one.most);
    {
        std::lock_guard lock(calls().mutex);
        NetworkHistory& sums = calls().sums;
        ++sums.calls;
        sums.errors += call.failed();
        sums.total_ms += call.duration_ms;
        add_to_turn(sums, call);
        add_to_session(sums, call);
    }
    // Copied here first, because the next line moves the call away.
    if (call.failed()) calls().failed.add(call);
    calls().recent.add(std::move(call));
}

NetworkHistory network_history() {
    NetworkHistory history;
    {
        std::lock_guard lock(calls().mutex);
        history = calls().sums;
    }
    history.recent = calls().recent.read().entries;
    history.failed = calls().failed.read().entries;
    return history;
}

}  // namespace zelk::providers

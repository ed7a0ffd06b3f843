/*
 * Runs a connection's sign-in helper, reads the token it prints as JSON and keeps it in memory for
 * later requests. A request first looks for a usable token in its connection's entry; failing
 * that, it joins the run under way or starts one on a detached thread, then waits. The run's end
 * stores the token or the failure text and wakes the waiters. One mutex guards the entries and the
 * runs' shared fields, but the helper itself runs without it. A token leaves its entry when a
 * request finds it expired or when it is refused under its generation.
 */
#include "engine/providers/direct/command_token.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "base/files/home.h"
#include "base/json/json.h"
#include "base/process/child.h"
#include "base/sync/deadline.h"
#include "base/sync/thread.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/config/connection_checks.h"
#include "engine/config/key_files.h"

namespace zelk::providers {

namespace {

constexpr size_t kMaxConnections = 32;
// A run gets 30 s of its own, whatever deadline the waiting requests have.
constexpr int64_t kRunMs = 30'000, kRenewBeforeS = 60;

// Holds either a token, with its expiry if one was given, or a failure kind for the trace and a
// sentence for people.
struct Outcome {
    std::optional<CommandToken> token;
    std::optional<int64_t> expires_at_s;
    std::string_view failure_kind;
    std::string failure;
};

// Absent headers are fine and give an empty list, but a single bad one rejects the whole output.
// At most 16 are taken, with names of up to 64 letters, digits or hyphens and values of up to 4096
// printable ASCII characters, so no value can carry a line break.
Result<http::Headers> read_headers(json::Value members) {
    http::Headers headers;
    if (!members) return headers;
    if (!members.is(json::Kind::object) || members.size() > 16) return fail("BadHeaders");
    for (auto [name, value] : members.members()) {
        bool plain = !name.empty() && name.size() <= 64 &&
                     std::ranges::all_of(name, [](char c) { return is_letter_or_digit(c) || c == '-'; });
        auto text = value.string();
        // Names that differ only in case count as the same header, so "X-Org" and "x-org" together
        // are refused.
        bool twice = std::ranges::any_of(
            headers, [&](const auto& one) { return equal_ignoring_case(one.name, name); });
        if (!plain || twice || config::is_reserved_header(name) || !text || text->size() > 4096 ||
            !std::ranges::all_of(*text, [](char c) { return c >= ' ' && c <= '~'; }))
            return fail("BadHeaders");
        headers.push_back({std::string(name), std::string(*text)});
    }
    return headers;
}

Result<Outcome> read_output(std::string_view output) {
    json::Document document;
    if (!document.read(output)) return fail("NotJson");
    if (!document.root().is(json::Kind::object)) return fail("NotAnObject");
    auto token = document["token"].string();
    if (!token) return fail("MissingToken");
    if (!config::is_key(*token)) return fail("BadToken");
    Outcome outcome;
    if (json::Value expiry = document["expires_at"]) {
        outcome.expires_at_s = expiry.integer();
        // The expiry is in whole seconds, from 1 up to just below 2^40, about 1.1 trillion. A
        // present-day time given in milliseconds, some 1.7 trillion, is therefore refused instead
        // of being taken for a date far ahead.
        if (!outcome.expires_at_s || *outcome.expires_at_s < 1 || *outcome.expires_at_s >= int64_t{1} << 40)
            return fail("BadExpiry");
    }
    outcome.token = CommandToken{Secret(*token), TRY(read_headers(document["headers"]))};
    return outcome;
}

Outcome failed(std::string_view kind, std::string message) {
    // The helper's own words may be part of the message, so it is cut to 300 bytes at a character
    // boundary.
    return {.failure_kind = kind, .failure = std::string(utf8_prefix(message, 300))};
}

Outcome run_helper(const std::vector<std::string>& command, const std::string& folder, const Cancel& cancel) {
    Command helper{.argv = command, .cwd = folder.empty() ? home_folder() : folder};
    RunLimits limits{
        .deadline = Deadline::in_ms(kRunMs), .out_bytes = 16384, .err_bytes = 4096, .stop_at_limit = true};
    auto ran = run(std::move(helper), limits, cancel);
    if (!ran) return failed("spawn_failed", "the helper could not be run: " + std::string(ran.error().name));
    // Why the run was stopped is looked at before the exit status, so a helper ended by the time
    // limit is reported as such and not as killed by a signal.
    switch (ran->stop) {
        case RunResult::Stop::cancelled: return failed("cancelled", "the helper was cancelled");
        case RunResult::Stop::output_limit:
            return failed("output_too_large", "the helper printed more output than zelk reads");
        case RunResult::Stop::timeout:
            return failed("timed_out", "the helper did not finish within " + std::to_string(kRunMs) + " ms");
        case RunResult::Stop::none: break;
    }
    std::string value = std::to_string(ran->end.value);
    if (ran->end.kind == ChildEnd::Kind::signaled)
        return failed("exited", "the helper was stopped by signal " + value);
    if (ran->end.value != 0) {
        // Only the first line of the error output is quoted, made printable. Without a line break
        // find gives npos, and substr then takes the whole text.
        std::string_view said = trim(std::string_view(ran->err).substr(0, ran->err.find('\n')));
        return failed("exited", "the helper exited with status " + value +
                                    (said.empty() ? "" : ": " + printable(said)));
    }
    auto outcome = read_output(ran->out);
    // The raw output contains the token, so it is wiped once read, whether or not it could be
    // understood.
    wipe(ran->out);
    if (!outcome)
        return failed("unreadable_output",
                      "the helper did not print a valid token: " + std::string(outcome.error().name));
    return std::move(*outcome);
}

// One run of a helper, shared by those who wait for it.
struct Run {
    // Requested when the last waiter gives up; run_helper watches it on the helper's thread.
    Cancel cancel;
    size_t waiting = 0;
    bool done = false;
    std::optional<CommandToken> token;
};

struct Entry {
    // The expiry belongs to this token and is replaced with it. The count of generations only
    // grows, so no two tokens of an entry share a number.
    std::optional<CommandToken> token;
    std::optional<int64_t> expires_at_s;
    uint64_t generations = 0;
    std::string failure;
    std::shared_ptr<Run> run;  // while one goes on

    bool is_usable() const {
        // With an expiry of 1000 the token is handed out through second 939 and no longer from
        // 940, which leaves a minute for the request that carries it. A token without an expiry
        // stays usable until it is refused.
        return token && (!expires_at_s || wall_ms() / 1000 < *expires_at_s - kRenewBeforeS);
    }
};

class Tokens {
public:
    Result<CommandToken> get(const Digest& connection, const std::vector<std::string>& command,
                             const Cancel& cancel, Deadline deadline, const std::string& folder) {
        std::unique_lock lock(mutex_);
        // Only a connection not seen before can hit the limit. Entries are never removed, so those
        // already known go on working.
        if (!entries_.contains(connection) && entries_.size() == kMaxConnections)
            return fail("TooManyConnections");
        Entry& entry = entries_[connection];  // stays where it is, for good
        if (entry.is_usable()) return *entry.token;
        // A token still here has just proved unusable, so it expired. A refused one was already
        // cleared and causes no such event.
        if (std::exchange(entry.token, {})) note(connection, "token_expired");
        if (!entry.run) TRY(start(connection, entry, command, folder));
        // A share of its own keeps the run alive for this waiter, because finish takes it out of
        // the entry before the waiter wakes.
        std::shared_ptr<Run> run = entry.run;
        ++run->waiting;
        auto waited = wait_until(lock, changed_, deadline, cancel, [&] { return run->done; });
        --run->waiting;
        if (!waited) {
            // With two waiters, the first to time out lowers the count to 1 and the helper goes
            // on; the second brings it to 0 and cancels it. Clearing entry.run lets the next
            // request start afresh without waiting for the old helper to end.
            if (run->waiting == 0 && !run->done) {
                run->cancel.request();
                entry.run = nullptr;
                note(connection, "run_stopped");
            }
            return std::unexpected(std::move(waited).error());
        }
        // The run's copy is read and not the entry's, since another request may have had the
        // entry's token refused before this waiter got the lock back.
        if (!run->token) return fail("HelperFailed");
        return *run->token;
    }

    void refuse(const Digest& connection, uint64_t generation) {
        std::lock_guard lock(mutex_);
        auto found = entries_.find(connection);
        // The generation protects a newer token from a late refusal. If two requests fail with
        // generation 3, the first clears it; once a new run has delivered 4, the second refusal
        // matches nothing.
        bool cleared =
            found != entries_.end() && found->second.token && found->second.token->generation == generation;
        if (cleared) found->second.token.reset();
        note(connection, "token_refused", cleared ? " cleared=true" : " cleared=false");
    }

    std::string failure(const Digest& connection) {
        std::lock_guard lock(mutex_);
        auto found = entries_.find(connection);
        return found == entries_.end() ? "" : found->second.failure;
    }

private:
    static void note(const Digest& connection, std::string_view event, std::string_view more = {}) {
        trace("command_auth", "event={} conn={}{}", event, hex(connection).substr(0, 8), more);
    }

    Result<void> start(const Digest& connection, Entry& entry, const std::vector<std::string>& command,
                       const std::string& folder) {
        auto run = std::make_shared<Run>();
        // Called with the mutex held, which finish also needs, so even a helper that ends at once
        // can't finish before entry.run is set below. The thread may keep a reference to the entry
        // because the map never erases or moves it.
        auto thread = Thread::start("zelk-helper", [this, connection, &entry, command, folder, run] {
            finish(connection, entry, *run, run_helper(command, folder, run->cancel));
        });
        if (!thread) {
            entry.failure = "zelk could not start the sign-in helper";
            return fail("HelperFailed");
        }
        thread->detach();
        entry.run = run;
        note(connection, "run_started");
        return {};
    }

    void finish(const Digest& connection, Entry& entry, Run& run, Outcome outcome) {
        std::lock_guard lock(mutex_);
        run.done = true;
        if (entry.run.get() != &run) return;  // nobody waited any more, and another may be under way
        entry.run = nullptr;
        // Empty after a good run, so an earlier failure is forgotten.
        entry.failure = std::move(outcome.failure);
        if (outcome.token) {
            outcome.token->generation = ++entry.generations;
            entry.token = run.token = std::move(outcome.token);
            entry.expires_at_s = outcome.expires_at_s;
            note(connection, "token_delivered");
        } else {
            note(connection, "run_failed", " kind=" + std::string(outcome.failure_kind));
        }
        // All connections share this condition variable; each waiter wakes and checks whether its
        // own run is done.
        changed_.notify_all();
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    std::map<Digest, Entry> entries_;
};

Tokens& tokens() {
    static auto* tokens = new Tokens;  // never destroyed: a run may outlast main
    return *tokens;
}

}  // namespace

Result<CommandToken> get_command_token(const Digest& connection, const std::vector<std::string>& command,
                                       const Cancel& cancel, Deadline deadline, const std::string& folder) {
    return tokens().get(connection, command, cancel, deadline, folder);
}

void refuse_command_token(const Digest& connection, uint64_t generation) {
    tokens().refuse(connection, generation);
}

std::string command_token_failure(const Digest& connection) { return tokens().failure(connection); }

}  // namespace zelk::providers

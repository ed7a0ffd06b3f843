/*
 * Runs one command in a sandbox session and reports how it ended. The calling thread sends the
 * request and relays output as it arrives; when the connection breaks after the command's id is
 * known, it reads the log from the start and skips what was already passed on. A second thread
 * extends the session during long runs, and on a stop signals the command and finally cancels the
 * hearing. The two share the id, the exit code and some flags under one mutex, and wake each other
 * through one condition variable. Each LiveCommand serves a single run.
 */
#include "engine/tools/remote/platform/live_command.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <condition_variable>
#include <mutex>

#include "base/error_words.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/sync/thread.h"
#include "base/trace/trace.h"
#include "engine/tools/remote/platform/command_stream.h"
#include "engine/tools/remote/there/deleted.h"
#include "engine/tools/remote/there/manifest.h"

namespace zelk::tools::remote {
namespace {

using std::chrono::milliseconds;

constexpr uint64_t kLongestRun = 18'000'000;
// Each extension asks for 30 minutes and the next try comes about 20 minutes later, so one that is
// granted covers the gap with some to spare.
constexpr milliseconds kExtendEvery{1'200'000}, kAcknowledged{30'000};
// Alone it proves nothing, as the command may exit with 125 too, so run() also wants kNoCwdText on
// stderr. That text must match the echo in kWrapper.
constexpr int kNoCwd = 125;
constexpr std::string_view kNoCwdText = "zelk: did not run: the sandbox could not prepare the cwd";
// Between attempts to hear from a command again whose connection broke.
constexpr std::array<milliseconds, 7> kPauses{milliseconds(0),     milliseconds(500),  milliseconds(1000),
                                              milliseconds(2000),  milliseconds(4000), milliseconds(8000),
                                              milliseconds(15'000)};

// $1: marks the run's start, and holds the command's process; $2: where it runs; $3: the command. What this
// machine deleted goes first, unless it has come back since. Files that the command writes are newer than the
// mark, however coarse their times.
constexpr std::string_view kWrapper =
    R"(mkdir -p -- "$2" && { printf %s "$$" >"$1" || [ -e "$1" ]; } 2>/dev/null && sleep 0.05 && cd -- "$2" || {
    echo "zelk: did not run: the sandbox could not prepare the cwd" >&2
    exit 125
}
exec bash -c "$3")";

std::string body_of(const Sandbox& sandbox, const RemoteCommand& command) {
    std::string body;
    json::Writer out(body);
    out.begin_object().member("command", "bash").key("args").begin_array();
    // After "-c" and the script, "zelk" becomes $0, so the stamp path, the cwd and the text land
    // in $1, $2 and $3. As separate arguments they need no quoting.
    out.value("-c").value(std::string(kDeleteThere).append(kWrapper)).value("zelk");
    out.value(sandbox.folder + "/.git/" + stamp_name(command.run_id)).value(command.cwd).value(command.text);
    out.end_array().member("cwd", sandbox.folder).key("env").begin_object();
    for (const auto& [name, value] : command.environment) out.member(name, value);
    out.end_object().member("wait", true).member("logs", true);
    // The limit leaves room for the grace period: 60000 ms with a grace of 5000 gives 65000.
    // Without a timeout it is five hours.
    out.member("timeout", command.timeout_ms ? *command.timeout_ms + command.grace_ms : kLongestRun);
    out.end_object();
    return body;
}

class LiveCommand {
public:
    LiveCommand(Sandbox& sandbox, const RemoteCommand& command, const Cancel& stop,
                const CommandOutput& output)
        : sandbox_(sandbox),
          command_(command),
          stop_(stop),
          output_(output),
          expires_at_ms_(sandbox.record.session.expires_at_ms) {}

    Outcome run() {
        if (stop_.requested()) return {.kind = Outcome::Kind::stopped_before};
        auto watching = Thread::start("watch", [this] { watch(); });
        if (!watching) return {.kind = Outcome::Kind::not_sent, .text = "a task could not start"};
        Outcome outcome = send();
        {
            // Set under the mutex, so that the watching thread can't miss it between its check and
            // its wait, which would leave join() waiting.
            std::lock_guard lock(mutex_);
            over_ = true;
            changed_.notify_all();
        }
        watching->join();
        if (outcome.kind == Outcome::Kind::exited && outcome.exit_code == kNoCwd && no_cwd_)
            outcome.kind = Outcome::Kind::told;
        outcome.not_extended = not_extended_;
        if (extended_ && !sandbox_.isolated) {
            sandbox_.record.session.expires_at_ms = expires_at_ms_;
            (void)save_record(sandbox_.state, sandbox_.record);
        }
        return outcome;
    }

private:
    struct Heard {
        bool whole = false;  // the stream came to its end
        int status = 0;
    };

    Outcome send() {
        SandboxApi& api = sandbox_.api;
        const auto path = api.session_path("exec", sandbox_.record.session.id, "cmd");
        if (!path) return {.kind = Outcome::Kind::not_sent, .text = path.error().message};
        const std::string body = body_of(sandbox_, command_);
        http::Request request = api.request("POST", *path);
        request.body = body;
        request.reuse = false;  // what a kept connection loses is sent again, and this must not be
        bool sent = false;
        // From here on the command may be running, so a failure no longer counts as not_sent.
        request.sent = [&] {
            std::lock_guard lock(mutex_);
            sent = sent_ = true;
            changed_.notify_all();
        };
        std::optional<Error> failure;
        const Heard heard = hear("exec", request, failure);
        if (heard.status == 404 || heard.status == 410) {
            if (!sandbox_.isolated) sandbox_.note_gone();
            return refused("the session ended before the command started; run it again", heard.status);
        }
        if (heard.status == 401 || heard.status == 403)
            return refused("the login was rejected", heard.status);
        std::unique_lock lock(mutex_);
        if (!sent && failure) {
            if (stop_.requested()) return {.kind = Outcome::Kind::stopped_before};
            return {.kind = Outcome::Kind::not_sent, .text = error_reason(failure->name)};
        }
        if (exit_code_) return exited();
        // Without an id there is nothing to attach to again, so a connection that broke this early
        // ends as lost, or as stopped.
        if (id_.empty() || (heard.status && heard.status != 200)) return given_up();
        lock.unlock();
        return hear_again();
    }

    static Outcome refused(std::string why, int status) {
        return {.kind = Outcome::Kind::refused, .refusal = {"exec", std::move(why), status}};
    }

    // The caller holds mutex_ and has seen an exit code. A requested stop wins over the code, even
    // over 0. Otherwise the code is cut to its low byte: 256 becomes 0 and -1 becomes 255.
    Outcome exited() const {
        if (stop_.requested()) return {.kind = Outcome::Kind::stopped, .confirmed = true};
        return {.kind = Outcome::Kind::exited, .exit_code = static_cast<int>(*exit_code_ & 0xff)};
    }

    Outcome given_up() const {
        if (stop_.requested()) return {.kind = Outcome::Kind::stopped, .confirmed = false};
        return {.kind = Outcome::Kind::lost, .text = id_};
    }

    // Its connection broke, which says nothing about the command. All that it printed comes again.
    Outcome hear_again() {
        for (size_t tries = 0; tries < kPauses.size(); ++tries) {
            if (!pause(kPauses[tries])) break;
            std::fill(std::begin(skip_), std::end(skip_), 0);
            // The log starts at the first byte, so each stream must skip what it has relayed:
            // after 100 bytes of stdout, the first 100 that return are dropped. This is set anew
            // for each attempt, since a replay that broke may have used up part of the count.
            std::copy(std::begin(relayed_), std::end(relayed_), std::begin(skip_));
            const uint64_t before = relayed_[0] + relayed_[1];
            const auto logs = sandbox_.api.command_path("reattach", sandbox_.record.session.id, id_, "logs");
            if (!logs) break;
            std::optional<Error> failure;
            const Heard heard = hear("reattach", sandbox_.api.request("GET", *logs), failure);
            if (heard.status == 404 || heard.status == 410) return session_over();
            // The log can end without having told an exit code, so that is asked for separately.
            if (heard.whole && !has_ended()) ask_for_end();
            std::lock_guard lock(mutex_);
            if (exit_code_) return exited();
            // Progress starts the count over; the loop then adds one, so the next pause is 500 ms.
            // Without progress the pauses add up to 30.5 seconds.
            if (relayed_[0] + relayed_[1] > before) tries = 0;  // it was there again
        }
        std::lock_guard lock(mutex_);
        return exit_code_ ? exited() : given_up();
    }

    // A session that is gone after its expiry, extensions counted, has run into the time limit.
    // One that is gone earlier, or after a stop, ends as lost or stopped.
    Outcome session_over() {
        if (!sandbox_.isolated) sandbox_.note_gone();
        std::lock_guard lock(mutex_);
        if (!stop_.requested() && wall_ms() >= expires_at_ms_) return {.kind = Outcome::Kind::time_limit};
        return given_up();
    }

    // Without what it prints.
    void ask_for_end() {
        const auto path =
            sandbox_.api.command_path("wait", sandbox_.record.session.id, id_, {}, "wait=true&");
        if (!path) return;
        // Waits until the command ends or give_up_ is requested. A failure is passed over here,
        // because the loop in hear_again() tries again.
        const auto answer = sandbox_.api.send("wait", sandbox_.api.request("GET", *path), give_up_);
        if (!answer || answer->status != 200) return;
        const auto body = json::Document::parse(answer->body);
        if (!body) return;
        if (const auto code = (*body)["command"]["exitCode"].integer()) note_end(*code);
    }

    // Serves the first request and each later attempt alike. Every call has its own CommandStream,
    // so half a line from a broken connection never runs into the next one. A status other than
    // 200 stops it before the body, and the status stays 0 when no answer began.
    Heard hear(std::string_view step, const http::Request& request, std::optional<Error>& failure) {
        Heard heard;
        bool well_formed = true;
        CommandStream stream([&](const CommandNews& news) { take(news); });
        const http::BodySink sink{
            .head = [&](const http::Response& head) { return (heard.status = head.status) == 200; },
            .data = [&](std::string_view piece) { return well_formed = stream.add(piece); }};
        const auto answer = sandbox_.api.send(step, request, give_up_, &sink);
        if (!answer) failure = answer.error().error;
        heard.whole = answer && well_formed && stream.finish();
        return heard;
    }

    void take(const CommandNews& news) {
        if (news.kind != CommandNews::Kind::output) {
            {
                std::lock_guard lock(mutex_);
                if (id_.empty()) id_ = news.id;
                changed_.notify_all();
            }
            if (news.kind == CommandNews::Kind::ended) note_end(news.exit_code);
            return;
        }
        std::string_view bytes = news.data;
        uint64_t& skip = skip_[news.to_stderr];
        // With 100 bytes left to skip, a piece of 60 vanishes and leaves 40; a next piece of 50
        // then passes on its last 10.
        const size_t known = std::min<uint64_t>(skip, bytes.size());
        skip -= known;
        bytes.remove_prefix(known);
        if (bytes.empty()) return;
        no_cwd_ |= news.to_stderr && bytes.contains(kNoCwdText);
        relayed_[news.to_stderr] += bytes.size();
        output_(news.to_stderr, bytes);
    }

    void note_end(int64_t code) {
        std::lock_guard lock(mutex_);
        exit_code_ = code;
        changed_.notify_all();
    }
    bool has_ended() {
        std::lock_guard lock(mutex_);
        return exit_code_.has_value();
    }

    // False: nobody waits for it any more.
    bool pause(milliseconds time) {
        std::unique_lock lock(mutex_);
        // The condition is never true, so the wait ends with "Timeout" once the pause is over, or
        // with another error when give_up_ is requested.
        const auto waited = wait_until(lock, changed_, Deadline::in(time), give_up_, [&] { return false; });
        return waited.error() == "Timeout";
    }

    // --- beside all that ---

    // Gives the session more time while the command runs, and ends the command once that is asked.
    void watch() {
        std::unique_lock lock(mutex_);
        // Sent, but it has no number yet.
        auto waited = wait_until(lock, changed_, {}, stop_, [&] { return over_ || sent_; });
        const Deadline known_by = Deadline::in(kAcknowledged);
        if (waited)
            waited = wait_until(lock, changed_, known_by, stop_, [&] { return over_ || !id_.empty(); });
        if (over_) return;
        // No id within 30 seconds of sending: the hearing is cancelled, and send() then reports
        // the command as lost.
        if (!waited && waited.error() == "Timeout") return give_up_.request();
        while (!over_ && !stop_.requested()) {
            waited = wait_until(lock, changed_, Deadline::in(kExtendEvery), stop_,
                                [&] { return over_ || exit_code_.has_value(); });
            if (waited) {  // it has ended; what it printed may still come
                (void)wait_until(lock, changed_, {}, stop_, [&] { return over_; });
                break;
            }
            if (waited.error() != "Timeout") break;
            // extend() waits for an answer and takes mutex_ itself, so the lock has to be let go.
            lock.unlock();
            extend();
            lock.lock();
        }
        if (over_) return;
        end_command(lock);
    }

    // Called with the lock held, after a stop. Each wait and each kill request gets a quarter of
    // the grace period, at least 1 ms: 8000 ms gives 2000. Signal 15 lets the command clean up; 9
    // follows only if no end was heard by then.
    void end_command(std::unique_lock<std::mutex>& lock) {
        const milliseconds step(std::max<uint64_t>(command_.grace_ms / 4, 1));
        auto wait = [&](const auto& condition) {
            // stop_ is already requested and would end these waits at once, hence Cancel::never().
            return wait_until(lock, changed_, Deadline::in(step), Cancel::never(), condition).has_value();
        };
        const auto has_ended = [&] { return over_ || exit_code_.has_value(); };
        if (!sent_) return give_up_.request();
        if (wait([&] { return has_ended() || !id_.empty(); })) {
            for (const int signal : {15, 9}) {
                if (has_ended()) break;
                const std::string id = id_;
                lock.unlock();
                kill(id, signal, step);
                lock.lock();
                if (wait(has_ended)) break;
            }
        }
        // Its last words are on their way; but nobody waits for them for long.
        if (has_ended()) (void)wait([&] { return over_; });
        if (!over_) give_up_.request();
    }

    void kill(const std::string& id, int signal, milliseconds limit) {
        const auto path = sandbox_.api.command_path("kill", sandbox_.record.session.id, id, "kill");
        if (!path) return;
        const std::string body = fmt::format(R"({{"signal":{}}})", signal);
        http::Request request = sandbox_.api.request("POST", *path);
        request.body = body;
        request.limits.connect = std::min(limit, request.limits.connect);
        request.limits.total = Deadline::in(limit);
        (void)sandbox_.api.send("kill", request, Cancel::never());
    }

    void extend() {
        const auto path = sandbox_.api.session_path("extend", sandbox_.record.session.id, "extend-timeout");
        if (!path) return;
        const auto answer = sandbox_.api.ask("extend", "POST", *path, R"({"duration":1800000})");
        if (answer && answer->ok()) {
            std::lock_guard lock(mutex_);
            // Counts on from the known expiry: at 12:20 an expiry of 12:30 becomes 13:00. One that
            // has already passed is counted from now.
            expires_at_ms_ = std::max(expires_at_ms_, wall_ms()) + 1'800'000;
            extended_ = true;
        } else if (not_extended_.empty()) {
            // The first failure is kept and reported, even when a later extension succeeds.
            not_extended_ = answer ? fmt::format("HTTP {}", answer->status) : answer.error().message;
        }
    }

    Sandbox& sandbox_;
    const RemoteCommand& command_;
    const Cancel& stop_;
    const CommandOutput& output_;
    // Separate from stop_, because after a stop the connection must stay open for the exit code
    // and the last output while the command is being ended.
    const Cancel give_up_;  // on hearing from it

    // Guards id_, exit_code_, sent_, over_ and expires_at_ms_ while both threads run. A change to
    // one of the first four must notify changed_, or a waiting thread sleeps on.
    std::mutex mutex_;
    std::condition_variable changed_;
    std::string id_;
    std::optional<int64_t> exit_code_;
    bool sent_ = false, over_ = false;
    int64_t expires_at_ms_;

    uint64_t relayed_[2]{}, skip_[2]{};
    bool no_cwd_ = false;
    bool extended_ = false;  // these two: the watching thread's until it is joined
    std::string not_extended_;
};

}  // namespace

Outcome run_command(Sandbox& sandbox, const RemoteCommand& command, const Cancel& stop,
                    const CommandOutput& output) {
    return LiveCommand(sandbox, command, stop, output).run();
}

}  // namespace zelk::tools::remote

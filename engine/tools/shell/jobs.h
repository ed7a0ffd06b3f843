#pragma once
#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/process/tree.h"
#include "base/sync/thread.h"
#include "engine/policy/action.h"
#include "engine/terminal/session/record.h"
#include "engine/tools/shell/command_session.h"
#include "engine/tools/shell/held_output.h"
#include "engine/tools/shell/result_json.h"

namespace zelk::terminal {
class LiveTerminal;
}

namespace zelk::tools::shell {

// A command that runs on a thread of its own, for as long as it takes: calls look in on it.
class Job {
public:
    using Listener = std::function<void(bool to_stderr, std::string_view)>;
    struct Start {
        std::string command{}, cwd{};
        std::optional<uint64_t> timeout_ms{};
        std::shared_ptr<terminal::LiveTerminal> terminal{};  // it runs there, and has its id
        uint64_t turn{};                                     // that began it
        policy::CommandAction::Placement placement{};        // elsewhere it takes time to end it
        // Somebody follows it from its start: gets what it prints, which reports then lack, and is told of
        // its end. Both on the command's thread.
        Listener sink{};
        std::function<void()> over{};
        // Runs the command to its end, stopped by the first token, at once by the second.
        std::function<Result<CommandEnd>(const CommandHooks&, const Cancel& stop, const Cancel& force)> run{};
    };

    Job(std::string id, Start start) : id_(std::move(id)), start_(std::move(start)), turn_(start_.turn) {}
    ~Job();
    Result<void> begin(sessions::OpenSession* session);

    const std::string& id() const { return id_; }
    const std::string& command() const { return start_.command; }
    const std::string& cwd() const { return start_.cwd; }
    std::optional<uint64_t> timeout_ms() const { return start_.timeout_ms; }
    terminal::LiveTerminal* terminal() const { return start_.terminal.get(); }
    bool is_here() const { return start_.placement == policy::CommandAction::Placement::local; }
    uint64_t turn() const { return turn_; }
    void belong_to_no_turn() { turn_ = 0; }
    bool ended() const;
    int64_t age_ms() const;  // since it was started
    void stop(bool force);
    void end() { stop(is_here()); }  // nobody wants it any more

    // Waits for its end, and tells the listener what it prints meanwhile. Returns early when it is steered:
    // the user has said something that the model should read. Cancelled.
    Result<void> wait(Deadline until, const Cancel& cancel, const Cancel& steer, const Listener& listener);
    // The same, but in a terminal it is also enough that the program seems to wait for more keys: it has
    // answered, prints no more and doesn't work. `printed`: how much it had before the keys were typed, since
    // some programs answer nothing to some keys; none: it has only begun.
    Result<void> wait_for_answer(Deadline until, std::optional<uint64_t> printed, const Cancel& cancel,
                                 const Cancel& steer, const Listener& listener);
    uint64_t printed() const;  // bytes so far

    // How it stands, with the output that nobody has taken yet. What the model can't be shown whole is kept
    // in the session; `keep_all`: all of it, as the model is shown nothing.
    struct Report {
        CommandOutcome outcome;
        conversation::ReplayFile replay;
        std::optional<Error> failure;  // it never ran
    };
    Report report(sessions::OpenSession* session, bool keep_all = false);
    std::optional<CommandOutcome::Quiet> quiet();  // it runs, and has printed nothing for long

private:
    void run();
    void take_output(bool to_stderr, std::string_view bytes);
    void show_screen(CommandOutcome& outcome);
    Replay printed_there(sessions::OpenSession* session, uint64_t printed);
    uint64_t cpu_time();
    std::optional<CommandOutcome::Quiet> look_at_quiet();

    const std::string id_;
    Start start_;
    std::atomic<uint64_t> turn_;
    Cancel stop_, force_;
    Thread thread_;

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::optional<Result<CommandEnd>> end_;
    int64_t began_ = monotonic_ms(), ended_ = 0, last_output_ = began_;
    uint64_t stdout_bytes_ = 0, stderr_bytes_ = 0;
    HeldOutput held_;
    bool has_escapes_ = false;    // what is held
    uint64_t rows_gone_ = 0;      // of the terminal, when it was last reported
    terminal::RawCursor told_{};  // as far as its output was
    Replay replay_;
    pid_t pid_ = 0;
    struct Activity {
        uint64_t cpu_ns{}, written{};
    };
    std::optional<Activity> activity_;  // when it was last found quiet

    std::mutex listener_mutex_;  // held while the listener runs
    const Listener* listener_ = nullptr;
};

// The commands of one session that run, or have ended unseen. Those that still run end with this.
class Jobs {
public:
    ~Jobs();

    // ExecutionCapacityExceeded when 64 run.
    Result<std::shared_ptr<Job>> start(Job::Start start, sessions::OpenSession* session);
    std::shared_ptr<Job> find(std::string_view id) const;
    void forget(const std::shared_ptr<Job>& job);
    void end_terminals(uint64_t turn);  // that this one began
    void change_session();              // another one's turns go on with them
    struct Running {
        std::string command;
        int64_t for_ms{};
    };
    std::vector<Running> running() const;  // the oldest first

private:
    mutable std::mutex mutex_;
    std::vector<std::shared_ptr<Job>> jobs_;  // the oldest first
    uint64_t next_ = 1;
};

}  // namespace zelk::tools::shell

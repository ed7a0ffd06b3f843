#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/sync/thread.h"
#include "base/sync/watchers.h"
#include "engine/policy/access.h"
#include "engine/sessions/inbox.h"
#include "engine/tools/monitor/request.h"
#include "engine/tools/shell/commands.h"

namespace zelk::tools::monitor {

enum class Kind {
    watch,
    schedule,
    reminder
};  // a command that streams, one that runs on a schedule, a prompt
std::string_view word(Kind kind);
inline constexpr unsigned kMostEvents = 100;

// What goes on beside an agent's turns, and writes to it: commands that it watches, and reminders. They end
// by their pattern, with their command, after 100 events, by a new rule, or with this. Any thread.
class Monitors {
public:
    struct Times {
        int64_t gap = 10'000;            // between two messages of a command that streams
        int64_t looks = 2000;            // at a command's start, whether it keeps running
        int64_t run_limit = 60'000;      // of a scheduled run
        std::optional<int64_t> every{};  // in place of all intervals
    };
    explicit Monitors(std::shared_ptr<const policy::Access> access);
    Monitors(std::shared_ptr<const policy::Access> access, Times times);
    ~Monitors();

    // Before the first one starts: whom they write to. What ran when this session was last closed, or died,
    // is told to the agent, once. Whether there was any.
    bool connect(std::shared_ptr<sessions::Inbox> inbox, const std::string& session);

    struct Order {
        Request request;
        policy::Action action;  // as it was approved: judged again before each run and reminder
        shell::Order command;   // of a command
        std::string workspace_root{};
    };
    struct Answer {
        std::string text;  // for the model
        bool failed{};
    };
    Result<Answer> start(Order order, const shell::Commands& commands, const Cancel& cancel);  // Cancelled
    bool stop(std::string_view id);  // false: unknown

    struct Shown {
        std::string id, label, text;  // the command or the prompt
        std::string every, until, log;
        Kind kind{};
        unsigned events{};
    };
    std::vector<Shown> list() const;
    // For who takes a monitor, or its command, for a session of the shell tool; empty: it is none.
    std::string notice(std::string_view named) const;
    std::shared_ptr<void> watch(std::function<void()> changed) { return watchers_.add(std::move(changed)); }

private:
    struct Bell;
    struct Feed;
    struct One;
    using Ref = std::shared_ptr<One>;

    std::string take_id();
    std::shared_ptr<shell::Job> run(One& one, std::string& error);
    std::optional<Answer> add(const Ref& one);
    void work();
    int64_t due(const One& one) const;
    void step(const Ref& one);
    void follow(const Ref& one);
    void look_at_run(const Ref& one);
    static void let_go(const One& one, const std::shared_ptr<shell::Job>& job);
    void run_again(const Ref& one);
    bool may_go_on(const Ref& one);
    enum class Last { no, until, ended, denied };
    void tell(const Ref& one, std::string text, Last last = Last::no);
    void save();
    bool has_room() const;

    const std::shared_ptr<const policy::Access> access_;
    const Times times_;
    const std::shared_ptr<Bell> bell_;
    Watchers watchers_;

    mutable std::mutex mutex_;  // of all below
    std::shared_ptr<sessions::Inbox> inbox_;
    std::string session_id_;
    std::vector<Ref> all_;  // the oldest first
    uint64_t next_id_ = 1;
    bool closing_{}, unsaved_{};
    int64_t saved_at_{};
    Thread thread_;
};

}  // namespace zelk::tools::monitor
